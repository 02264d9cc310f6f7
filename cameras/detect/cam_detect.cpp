#include "cameras/detect/cam_detect.h"

#include "board/hwconfig/hwconfig.h"
#include "cameras/grab/img_grab.h"
#include "cameras/vidfncs/vidfncs.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/sync/guarded.h"
#include "runtime/sync/sync.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <span>
#include <utility>

namespace {

// A look at a camera that nobody watches takes the grab engine from the others for a moment. One
// without signal isn't recorded before it was looked at.
constexpr std::uint32_t look_again_ms = 60'000;
constexpr std::uint32_t look_for_signal_ms = 10'000;
constexpr std::uint32_t change_is_new_ms = 5000;

struct input {
    std::atomic<int> state{CAM_UNKNOWN};
    std::atomic<std::uint32_t> last_news{0};
    // The thread's.
    int told = CAM_UNKNOWN;
    std::uint32_t changed = 0;
};
std::array<input, 32> inputs;

std::span<input> cameras() {
    return std::span(inputs).first(
        std::min(static_cast<std::size_t>(hw_config.camera_inputs), inputs.size()));
}

using callback_list = std::array<cam_detect_callback, 8>;
os_guarded<callback_list> &callbacks() {
    static os_guarded<callback_list> list("cam detect");
    return list;
}

void note(int camera, bool has_signal) {
    input &seen = inputs.at(static_cast<std::size_t>(camera - 1));
    seen.state = has_signal ? CAM_PRESENT : CAM_FAILED;
    seen.last_news = timer_get_ticks();
}

os_sem looked;

// What comes of it is noted as with every other grab.
void look_at(int camera) {
    static img_grab test;
    test = {};
    test.operation = IMG_GRAB_CAMERA_TEST;
    test.camera = camera;
    test.callback = [](img_grab *) { os_sem_post(&looked); };
    if (img_grab_request(&test, 1) == 0) OS_SEM_WAIT(&looked);
}

void tell(int camera, int state) {
    const callback_list all = *callbacks().lock();
    for (const cam_detect_callback each : all)
        if (each != nullptr) each(camera, static_cast<cam_detect_state>(state));
}

[[noreturn]] void run(std::intptr_t, void *) {
    for (;; OS_SLEEP(os_ticks_per_second())) {
        int camera = 0;
        for (input &each : cameras()) {
            ++camera;
            if (vidfncs_is_network_camera(camera)) { // its plug is told anew when it counts again
                each.state = each.told = CAM_UNKNOWN;
                continue;
            }
            const std::uint32_t patience =
                each.state == CAM_FAILED ? look_for_signal_ms : look_again_ms;
            if (each.state == CAM_UNKNOWN || timer_ticks_since(each.last_news) > patience)
                look_at(camera);
            const int state = each.state;
            if (std::exchange(each.told, state) != state) each.changed = timer_get_ticks();
            if (timer_ticks_since(each.changed) < change_is_new_ms) tell(camera, state);
        }
    }
}

} // namespace

void cam_detect_start() {
    static std::atomic<bool> runs{false};
    if (runs.exchange(true)) return;
    OS_SEM_CREATE(&looked, "CAM_DTCT", 0);
    img_grab_watch(note);
    create_task("CAM_DTCT_TASK", run, 0, nullptr, 8192, 10);
}

bool cam_detect_done() {
    int camera = 0;
    return std::ranges::none_of(cameras(), [&](const input &each) {
        ++camera;
        return each.state == CAM_UNKNOWN && !vidfncs_is_network_camera(camera);
    });
}

int cam_detect_status(int camera) {
    const std::span<input> all = cameras();
    if (camera < 1 || camera > static_cast<int>(all.size())) return CAM_UNKNOWN;
    return all[static_cast<std::size_t>(camera - 1)].state;
}

int cam_detect_register(cam_detect_callback callback, int add) {
    const auto list = callbacks().lock();
    const auto place = std::ranges::find(*list, add != 0 ? nullptr : callback);
    if (place == list->end()) return -1;
    *place = add != 0 ? callback : nullptr;
    return 0;
}
