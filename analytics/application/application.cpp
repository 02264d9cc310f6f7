#include "analytics/application/application.h"

#include "analytics/settings/settings.h"
#include "cameras/resolution/resolution.h"
#include "cameras/vidfncs/vidfncs.h"
#include "capture/collection/img_collection.h"
#include "capture/sequence/seqcam.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <deque>
#include <mutex>
#include <utility>

namespace {

constexpr int analytics_stream = 23; // its pictures aren't coded
constexpr int interval_ms = 200;
constexpr std::size_t most_waiting = 4;

std::atomic<va_results_hook> results{nullptr};

// ---------------------------------------------------------------- pictures

struct camera_state {
    std::mutex lock; // guards the pictures
    std::deque<PICREQ> waiting;

    // "IMG_PROC" has the rest.
    std::unique_ptr<camera_analysis> analysis;
    seqcam_context *collector = nullptr;
    int priority = 0;
};
std::array<camera_state, analytics_cameras> cameras;
os_sem work;

camera_state &state_of(int camera) {
    return cameras.at(static_cast<std::size_t>(camera - 1));
}

// Of pictures that come too fast the newest one stays.
void take_picture(PICREQ &collected) {
    camera_state &own = state_of(collected.camera);
    PICREQ surplus;
    {
        const std::lock_guard hold(own.lock);
        if (own.waiting.size() == most_waiting) {
            surplus = own.waiting.back();
            own.waiting.pop_back();
        }
        own.waiting.push_back(collected);
    }
    if (surplus.image != nullptr) img_collection_free_image(surplus);
    os_sem_post(&work);
}

bool next_picture(int camera, PICREQ *picture) {
    camera_state &own = state_of(camera);
    const std::lock_guard hold(own.lock);
    if (own.waiting.empty()) return false;
    *picture = own.waiting.front();
    own.waiting.pop_front();
    return true;
}

void look_at_queue(seqcam_context *collector) {
    img_ref image;
    while (seqcam_read(collector, &image, nullptr) == 0) image.reset();
}

// ---------------------------------------------------------------- which cameras

bool has_region(const analysis_settings &settings) {
    return std::ranges::any_of(settings.regions,
                               [](const region_settings &each) { return each.capability != 0; });
}

bool is_wanted(int camera) {
    return camera <= sys_camera_count() && vidfncs_camera_mode(camera) != CAMERA_OFF &&
           va_is_running() && va_camera_is_enabled(camera) && has_region(va_settings_of(camera));
}

void stop(int camera) {
    camera_state &own = state_of(camera);
    if (own.collector == nullptr) return;
    seqcam_destroy(std::exchange(own.collector, nullptr));
    register_stream_handler_func(camera, analytics_stream, nullptr);
    PICREQ picture;
    while (next_picture(camera, &picture)) img_collection_free_image(picture);
    own.analysis.reset();
}

void start(int camera, int priority) {
    camera_state &own = state_of(camera);
    own.priority = priority;
    own.analysis = std::make_unique<camera_analysis>(camera);
    register_stream_handler_func(camera, analytics_stream, take_picture);
    own.collector = seqcam_init({.sequence = mask64{1} << (camera - 1),
                                 .priority = priority,
                                 .queue_size = 4,
                                 .resolution = RES_CIF,
                                 .interval = interval_ms,
                                 .stream = analytics_stream,
                                 .drop_and_restart = true,
                                 .hook = look_at_queue});
}

// Somebody who crosses a wire is near it for less than a second, so that these cameras go before
// viewers.
void choose_cameras() {
    for (int camera = 1; camera <= analytics_cameras; ++camera) {
        const camera_state &own = state_of(camera);
        const int priority = va_has_wire(camera) ? 1 : 2;
        if (!is_wanted(camera) || (own.collector != nullptr && own.priority != priority))
            stop(camera);
        if (is_wanted(camera) && own.collector == nullptr) start(camera, priority);
    }
}

// ---------------------------------------------------------------- the analysis

void analyse(int camera, const PICREQ &picture) {
    camera_state &own = state_of(camera);
    const image_descriptor &image = picture.image->picture;
    if (image.format != image_format::ycc420 && image.format != image_format::gray) return;
    if (va_take_reset(camera)) own.analysis = std::make_unique<camera_analysis>(camera);
    const analysis_settings settings = va_settings_of(camera);
    const auto *const luma = static_cast<const std::uint8_t *>(image.planes[0]) +
                             static_cast<std::ptrdiff_t>(image.y) * image.stride + image.x;
    const background_model *const known = own.analysis->background();
    if (known == nullptr || known->width() != image.width || known->height() != image.height ||
        va_take_commit(camera))
        va_tell_size(camera, image.width, image.height);
    const std::string text = own.analysis->analyse(luma, image.width, image.height, image.stride,
                                                   settings, timer_get_ticks64());
    const va_results_hook hook = results;
    if (!text.empty() && hook != nullptr) hook(camera, text);
}

void run(std::intptr_t, void *) {
    for (std::uint32_t last_choice = timer_get_ticks() - 1000;;) {
        if (timer_ticks_since(last_choice) >= 1000) {
            last_choice = timer_get_ticks();
            choose_cameras();
        }
        os_sem_timedwait(&work, os_ticks_per_second());
        for (int camera = 1; camera <= analytics_cameras; ++camera) {
            PICREQ picture;
            if (!next_picture(camera, &picture)) continue;
            if (state_of(camera).collector != nullptr) analyse(camera, picture);
            img_collection_free_image(picture);
        }
    }
}

void say_state(int camera, std::string &text, std::uint32_t *) {
    if (va_is_forensic(camera)) text += "VSD:ForensicsMode,1\r\n";
    if (va_is_paused(camera)) text += "Analytics: Paused\r\n";
}

} // namespace

void va_set_results_hook(va_results_hook hook) {
    results = hook;
}

void video_analytics_start() {
    vidfncs_set_comment_writer(COMMENT_ANALYTICS_STATE, say_state);
    OS_SEM_CREATE(&work, "analytics_image", 0);
    create_task("IMG_PROC", run, 0, nullptr, 0x4000, 7);
    va_run_request();
}
