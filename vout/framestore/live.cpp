// Live pictures: each camera that is shown somewhere is collected once, as fast as it comes, and
// its pictures go to all segments that show it. While nobody looks at the monitor, one a second
// keeps it fresh.
#include "vout/framestore/internal.h"

#include "board/hwconfig/hwconfig.h"
#include "cameras/resolution/resolution.h"
#include "cameras/vidfncs/vidfncs.h"
#include "capture/sequence/seqcam.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "vout/port/port.h"

#include <algorithm>
#include <atomic>
#include <utility>

namespace framestores {

namespace {

constexpr int monitor_stream = 29; // its pictures aren't coded
constexpr int last_priority = 2;   // that of viewers; recording comes first
constexpr int most_scaling = 2;    // pictures of a segment that wait to be scaled
// A camera that is silent, because it's switched off for example, isn't shown as it once was.
constexpr std::uint32_t patience_ms = 3000;

struct camera {
    seqcam_context *collector = nullptr; // "FSTO_BG" has it
    int interval = 0;                    // of the collector
    int resolution = RES_4CIF;
    std::atomic<std::uint32_t> last_news{0};
};
std::array<camera, most_collected_cameras> cameras;

os_sem changes;

// ---------------------------------------------------------------- what cameras give

// The camera's next picture, or what became of it, for all that wait for it.
void live_collection_callback(int number, const raw_ref &picture, int status) {
    cameras[number - 1].last_news = timer_get_ticks();
    const auto all = shared().lock();
    const raw_ref &substitute = all->substitutes[number - 1];
    std::vector<pending> rest;
    for (pending &each : all->live) {
        const fsto_display &display = each.request->display;
        segment_state &segment = all->segments[display.segment];
        if (display.camera != number || display.hold || segment.scaling == most_scaling) {
            rest.push_back(each);
            continue;
        }
        job next{.where = place_of(*all, each), .whose = each, .status = status};
        next.where.moment = all->moment;
        if (picture != nullptr) {
            next.picture = substitute != nullptr ? substitute : picture;
            ++segment.scaling;
        }
        next.is_last = each.left != fsto_endless && --each.left == 0;
        if (!next.is_last) rest.push_back(each);
        post(std::move(next));
    }
    if (rest.size() != all->live.size()) update_cameras();
    all->live = std::move(rest);
}

void take_picture(PICREQ &collected) {
    auto picture = std::make_shared<raw_picture>();
    picture->image = collected.image->picture;
    picture->camera = collected.camera;
    picture->collected = collected;
    live_collection_callback(collected.camera, picture, FSTO_DONE);
}

// Raw pictures come to take_picture; the queue tells of those that failed. Where only memory was
// short the next one comes.
void look_at_queue(seqcam_context *collector) {
    img_ref image;
    while (seqcam_read(collector, &image, nullptr) == 0)
        if ((image->picture->flags & IMG_FAIL_REASON) == PICTURE_GRAB_FAILED)
            live_collection_callback(image->picture->camera, nullptr, FSTO_NO_SIGNAL);
}

// ---------------------------------------------------------------- who is collected

// Own cameras come as they are, those of the network no larger than they are shown.
int resolution_now(int number) {
    if (!vidfncs_is_network_camera(number)) return RES_4CIF;
    constexpr int lines_of_a_frame = 576;
    const auto all = shared().lock();
    const bool is_large = std::ranges::any_of(all->live, [number](const pending &each) {
        const fsto_display &display = each.request->display;
        return display.camera == number && display.height > lines_of_a_frame;
    });
    return is_large ? RES_HD_1080 : RES_4CIF;
}

void start_collecting(int number, int interval, int resolution) {
    constexpr int queue_size = 4;
    camera &one = cameras[number - 1];
    one.interval = interval;
    one.resolution = resolution;
    register_stream_handler_func(number, monitor_stream, take_picture);
    one.collector = seqcam_init({.sequence = mask64{1} << (number - 1),
                                 .priority = last_priority,
                                 .queue_size = queue_size,
                                 .resolution = resolution,
                                 .interval = interval,
                                 .stream = monitor_stream,
                                 .drop_and_restart = true,
                                 .hook = look_at_queue});
}

void stop_collecting(int number) {
    seqcam_destroy(std::exchange(cameras[number - 1].collector, nullptr));
    register_stream_handler_func(number, monitor_stream, nullptr);
}

// Milliseconds from one picture to the next.
int interval_now() {
    constexpr int kept_fresh = 1000;
    constexpr std::uint32_t rest_ms = 5000; // somebody who looks now and then sees movement
    static std::uint32_t last_look = timer_get_ticks() - rest_ms;
    if (vo_is_watched(0) == 1) last_look = timer_get_ticks();
    if (timer_ticks_since(last_look) >= rest_ms) return kept_fresh;
    return hw_config.ntsc ? 33 : 40;
}

mask64 shown_cameras() {
    mask64 shown = 0;
    const auto all = shared().lock();
    for (const pending &each : all->live)
        if (!each.request->display.hold) shown |= mask64{1} << (each.request->display.camera - 1);
    return shown;
}

void follow_request(int number, bool is_shown, int interval) {
    camera &one = cameras[number - 1];
    const int resolution = is_shown ? resolution_now(number) : one.resolution;
    const bool is_same = one.interval == interval && one.resolution == resolution;
    if (one.collector != nullptr && (!is_shown || !is_same)) stop_collecting(number);
    if (!is_shown) {
        one.interval = 0;
        return;
    }
    if (one.interval == 0) one.last_news = timer_get_ticks(); // it gets its time to begin
    if (one.collector == nullptr) start_collecting(number, interval, resolution);
    if (timer_ticks_since(one.last_news) > patience_ms)
        live_collection_callback(number, nullptr, FSTO_NO_SIGNAL);
}

void follow_requests(std::intptr_t, void *) {
    for (;;) {
        const mask64 shown = shown_cameras();
        const int interval = interval_now();
        for (int number = 1; number <= most_collected_cameras; ++number)
            follow_request(number, mask64_test_bit(shown, static_cast<unsigned>(number - 1)),
                           interval);
        if (shown != 0)
            os_sem_timedwait(&changes, os_ticks_per_second());
        else
            OS_SEM_WAIT(&changes);
    }
}

} // namespace

void update_cameras() {
    os_sem_post(&changes);
}

int start_cameras_task() {
    if (OS_SEM_CREATE(&changes, "tqsem", 0) != 0) {
        log_printf(LOG_DEBUG, "FSTO_DRV_CW: bg queue semaphore creation failed\n");
        return -1;
    }
    if (create_task("FSTO_BG", follow_requests, 0, nullptr, 16384, 10) != nullptr) return 0;
    log_printf(LOG_DEBUG, "FSTO_DRV_CW: bg task create fail\n");
    return -1;
}

} // namespace framestores
