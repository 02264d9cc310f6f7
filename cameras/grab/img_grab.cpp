/*
 * Checks grab requests in the caller's context and hands them to the engines through the queue of
 * deferred calls. img_grab_request posts take_request and img_grab_set_run posts withdraw_request,
 * so the engines see the two in the order of posting. The flag in_use joins both sides: it is set
 * here with interrupts masked and cleared when the request finishes. Requests are refused until
 * is_initialised is set, either by img_grab_init or by the task that it leaves trying.
 */
#include "cameras/grab/internal.h"

#include "board/hwconfig/hwconfig.h"
#include "cameras/iproc/iproc.h"
#include "platform/kernel/kernel.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"

#include <atomic>

namespace {

// Returned by img_grab_request, and what fsto_strerror explains for -2. As the result of a
// finished request the same number means IMG_GRAB_NO_SIGNAL.
constexpr int not_initialised = -2;
constexpr int most_lines = 1200;
constexpr int most_pixels = 1600;

std::atomic<bool> is_initialised{false};

bool is_camera(int camera) {
    return camera >= 1 && camera <= hw_config.camera_inputs;
}

// Compressed pictures and sensors need buffer 0 alone. Otherwise each wanted field needs its own
// buffer: with IMG_GRAB_FIRST_FIELD, buffer 1 may be null.
bool has_buffers(const img_grab &request) {
    if (request.operation == IMG_GRAB_COMPRESSED || hw_config.image_sensors)
        return request.buffers[0] != nullptr;
    return (request.buffers[0] != nullptr || request.fields == IMG_GRAB_SECOND_FIELD) &&
           (request.buffers[1] != nullptr || request.fields == IMG_GRAB_FIRST_FIELD);
}

// What is wrong with a request for a picture, or null. `value` is what it says.
const char *find_fault(const img_grab &request, int &value) {
    // The first wrong row is the one reported, so the order matters when several values are bad.
    // The window must end within the limits: from start_line 20, 1180 lines pass and 1181 don't.
    const struct {
        bool wrong;
        const char *text;
        int value;
    } checks[] = {
        {!is_camera(request.camera), "camera num", request.camera},
        {request.start_line < 0 || request.start_line >= most_lines, "start_line",
         request.start_line},
        {request.start_pixel < 0 || request.start_pixel >= most_pixels, "start_pixel",
         request.start_pixel},
        {request.lines <= 0 || request.lines > most_lines - request.start_line, "line count",
         request.lines},
        {request.pixels <= 0 || request.pixels > most_pixels - request.start_pixel, "pixel count",
         request.pixels},
        {request.fields < IMG_GRAB_FIRST_FIELD || request.fields > IMG_GRAB_BOTH_FIELDS,
         "ilace req", request.fields},
        {!has_buffers(request), "buffer, ilace", request.fields},
        {request.line_bytes <= 0, "buff line len", request.line_bytes},
        {request.callback == nullptr, "callback", 0},
    };
    for (const auto &check : checks) {
        if (!check.wrong) continue;
        value = check.value;
        return check.text;
    }
    return nullptr;
}

const char *name_of(int operation) {
    switch (operation) {
    case IMG_GRAB_CAMERA_TEST: return "camtest";
    case IMG_GRAB_HALT: return "halt";
    case IMG_GRAB_VIDEO_RATE: return "vidrate";
    default: return nullptr;
    }
}

bool is_sound(const img_grab &request) {
    if (request.operation == IMG_GRAB_PICTURE || request.operation == IMG_GRAB_COMPRESSED) {
        int value = 0;
        const char *const fault = find_fault(request, value);
        if (fault != nullptr) log_printf(LOG_DEBUG, "IMG_GRAB: Bad %s (%d)\n", fault, value);
        return fault == nullptr;
    }
    const char *const name = name_of(request.operation);
    if (name == nullptr) {
        log_printf(LOG_DEBUG, "IMG_GRAB: Bad operation (%d)\n", request.operation);
        return false;
    }
    const bool needs_camera = request.operation != IMG_GRAB_HALT;
    // A halt concerns all cameras, so its camera number isn't looked at, but it needs a callback
    // like the others.
    if (request.callback != nullptr && (!needs_camera || is_camera(request.camera))) return true;
    log_printf(LOG_DEBUG, "IMG_GRAB: Bad %s request (cam %d)\n", name, request.camera);
    return false;
}

// Has the engine call the function. False when too many calls wait.
template <void (*function)(img_grab *)> bool post(img_grab *request) {
    // The function is a template argument, so the lambda captures nothing and converts to the
    // plain pointer that iproc_post takes.
    return iproc_post([](void *posted) { function(static_cast<img_grab *>(posted)); }, request) ==
           0;
}

} // namespace

// A front end that is silent at power-on may answer later.
static void keep_trying(std::intptr_t standard, void *) {
    constexpr int ticks_between = 1000;
    do OS_SLEEP(ticks_between);
    while (!grabbing::start_engines(static_cast<int>(standard)));
    is_initialised = true;
}

int img_grab_init(int standard) {
    if (standard != 0 && standard != 1) return -1;
    if (is_initialised) return 0;
    iproc_init();
    if (!grabbing::start_engines(standard)) {
        create_task("GRAB_START", keep_trying, standard, nullptr, 8192, 6);
        return -1;
    }
    is_initialised = true;
    return 0;
}

int img_grab_request(img_grab *request, int queue) {
    if (request == nullptr || queue == 0) return -1;
    if (!is_initialised) return not_initialised;
    if (!is_sound(*request)) return IMG_GRAB_BAD_REQUEST;
    // The mask spans test, post and assignment. Without it two callers could both find the request
    // free, or it could finish before in_use is set and then stay busy for good.
    kernel::interrupt_mask masked;
    if (request->in_use) return IMG_GRAB_BUSY;
    request->in_use = post<grabbing::take_request>(request);
    return request->in_use ? 0 : IMG_GRAB_BUSY;
}

int img_grab_set_run(img_grab *request, int on) {
    kernel::interrupt_mask masked;
    if (request == nullptr || !request->in_use) return -1;
    // A non-zero `on` changes nothing and succeeds. With 0, the answer is also -1 when the queue
    // has no room for the withdrawal.
    return on != 0 || post<grabbing::withdraw_request>(request) ? 0 : -1;
}
