#include "analytics/motion/motion.h"

#include "analytics/motion/grid.h"
#include "cameras/resolution/resolution.h"
#include "capture/collection/img_collection.h"
#include "capture/sequence/seqcam.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <mutex>
#include <utility>

using namespace motion_detection;

namespace {

constexpr int motion_stream = 28; // its pictures aren't coded
constexpr int interval_ms = 160;
constexpr int viewers_priority = 2; // recording comes first
constexpr int bad_camera = -2;

struct camera_state {
    detector zones;
    activity_grid grid;
    bool is_on = false;
    bool wants_zones = false, wants_activity = false;
    // An alarm has ended otherwise than by a picture.
    bool tell_zones = false, tell_activity = false;
};
using all_cameras = std::array<camera_state, vmd_most_cameras>;

os_guarded<all_cameras> &states() {
    static os_guarded<all_cameras> made("vmd_single");
    return made;
}

int camera_count = 0;
vmd_result_calls calls{};
os_sem work;

bool is_camera(int camera) {
    return camera >= 1 && camera <= camera_count;
}

camera_state &of(all_cameras &all, int camera) {
    return all.at(static_cast<std::size_t>(camera - 1));
}

// ---------------------------------------------------------------- pictures

// The newest picture of each camera, or that it gave none.
struct news {
    PICREQ picture;
    bool is_lost = false;
};
std::mutex news_lock; // guards these
std::array<news, vmd_most_cameras> latest;

void give_news(int camera, news next) {
    {
        const std::lock_guard hold(news_lock);
        std::swap(latest.at(static_cast<std::size_t>(camera - 1)), next);
    }
    if (next.picture.image != nullptr) img_collection_free_image(next.picture);
    os_sem_post(&work);
}

news take_news(int camera) {
    const std::lock_guard hold(news_lock);
    return std::exchange(latest.at(static_cast<std::size_t>(camera - 1)), {});
}

void look_at_queue(seqcam_context *collector) {
    img_ref image;
    while (seqcam_read(collector, &image, nullptr) == 0)
        if ((image->picture->flags & IMG_FAIL_REASON) == PICTURE_GRAB_FAILED)
            give_news(image->picture->camera, {.picture = {}, .is_lost = true});
}

std::array<seqcam_context *, vmd_most_cameras> collectors; // of "VMD_BG"

void collect(int camera, bool wanted) {
    seqcam_context *&collector = collectors.at(static_cast<std::size_t>(camera - 1));
    if (wanted == (collector != nullptr)) return;
    if (!wanted) {
        seqcam_destroy(std::exchange(collector, nullptr));
        register_stream_handler_func(camera, motion_stream, nullptr);
        if (news last = take_news(camera); last.picture.image != nullptr)
            img_collection_free_image(last.picture);
        return;
    }
    register_stream_handler_func(camera, motion_stream, [](PICREQ &request) {
        give_news(request.camera, {.picture = request, .is_lost = false});
    });
    collector = seqcam_init({.sequence = mask64{1} << (camera - 1),
                             .priority = viewers_priority,
                             .queue_size = 4,
                             .resolution = RES_MOTION,
                             .interval = interval_ms,
                             .stream = motion_stream,
                             .drop_and_restart = true,
                             .hook = look_at_queue});
}

grey_picture pixels_of(const news &given) {
    if (given.picture.image == nullptr) return {};
    const image_descriptor &image = given.picture.image->picture;
    if (image.format != image_format::ycc420 && image.format != image_format::gray) return {};
    return {static_cast<const std::uint8_t *>(image.planes[0]) +
                static_cast<std::ptrdiff_t>(image.y) * image.stride + image.x,
            image.width, image.height, image.stride};
}

// ---------------------------------------------------------------- "VMD_BG"

void look(camera_state &own, const news &given) {
    own.zones.fit(pixels_of(given));
    const bool has_image = own.zones.results().no_image == 0;
    if (own.wants_zones) {
        if (has_image) own.zones.look_at_zones(timer_get_ticks64());
        own.tell_zones = true;
    }
    if (own.wants_activity) {
        if (has_image)
            own.grid.look(own.zones.picture(), own.zones.height());
        else
            own.grid.tell_no_image();
        own.tell_activity = true;
    }
}

// What is to be told of a camera.
struct tidings {
    bool has_zones = false, has_activity = false;
    vmd_zone_results zones;
    vmd_activity_results activity;
};

tidings look_at(int camera, const news &given) {
    const auto all = states().lock();
    camera_state &own = of(*all, camera);
    if (given.is_lost || given.picture.image != nullptr) look(own, given);
    const std::uint32_t before = own.zones.results().active;
    own.zones.pass_time(timer_get_ticks64());
    const bool has_ended = own.zones.results().active != before;
    return {std::exchange(own.tell_zones, false) || has_ended,
            std::exchange(own.tell_activity, false), own.zones.results(), own.grid.results()};
}

bool is_wanted(int camera) {
    const auto all = states().lock();
    const camera_state &own = of(*all, camera);
    return own.is_on && (own.wants_zones || own.wants_activity);
}

// Whether an alarm goes on.
bool follow(int camera) {
    collect(camera, is_wanted(camera));
    news given = take_news(camera);
    const tidings found = look_at(camera, given);
    if (given.picture.image != nullptr) img_collection_free_image(given.picture);
    if (found.has_zones) calls.zones(camera, found.zones);
    if (found.has_activity) calls.activity(camera, found.activity);
    return found.zones.active != 0;
}

void run(std::intptr_t, void *) {
    constexpr int to_end_an_alarm = 2; // ticks
    for (bool has_alarm = false;;) {
        os_sem_timedwait(&work, has_alarm ? to_end_an_alarm : -1);
        has_alarm = false;
        for (int camera = 1; camera <= camera_count; ++camera)
            has_alarm = follow(camera) || has_alarm;
    }
}

template <typename Change> int change(int camera, Change apply) {
    if (!is_camera(camera)) return bad_camera;
    {
        const auto all = states().lock();
        apply(of(*all, camera));
    }
    os_sem_post(&work);
    return 0;
}

void end_zones(camera_state &own) {
    own.tell_zones = own.tell_zones || own.zones.results().active != 0;
    own.zones.end_alarms();
}

void end_activity(camera_state &own) {
    own.tell_activity = own.tell_activity || own.grid.results().alarm != 0;
    own.grid.end_alarm();
}

} // namespace

int local_vmd_server_init(int cameras, bool ntsc, const vmd_result_calls &given) {
    if (camera_count != 0) return 0;
    calls = given;
    for (const auto all = states().lock(); auto &each : *all) {
        each.zones = detector(ntsc);
        each.grid = activity_grid(ntsc);
    }
    camera_count = std::clamp(cameras, 1, vmd_most_cameras);
    OS_SEM_CREATE(&work, "vmd_bg_msg", 0);
    if (create_task("VMD_BG", run, 0, nullptr, 0x4000, 10) != nullptr) return 0;
    log_printf(LOG_ERROR, "VMD_SERVER_SLAVE: background task create fail\n");
    return -1;
}

int local_vmd_server_set_mode(int camera, bool on) {
    return change(camera, [on](camera_state &own) {
        own.is_on = on;
        if (on) return;
        end_zones(own);
        end_activity(own);
    });
}

int local_vmd_server_set_vmd(int camera, const vmd_zone_configs *zones) {
    return change(camera, [zones](camera_state &own) {
        own.wants_zones = zones != nullptr;
        if (zones == nullptr)
            end_zones(own);
        else if (own.zones.configure(*zones))
            own.tell_zones = true;
    });
}

int local_vmd_server_set_activity(int camera, const vmd_activity_config *activity) {
    return change(camera, [activity](camera_state &own) {
        own.wants_activity = activity != nullptr && own.grid.configure(*activity);
        if (!own.wants_activity) end_activity(own);
    });
}

int local_vmd_server_get_image(int camera, std::span<std::uint8_t> pixels, int kind) {
    if (!is_camera(camera) || pixels.empty() || kind < VMD_CURRENT || kind > VMD_DIFFERENCE)
        return bad_camera;
    const auto all = states().lock();
    const detector &zones = of(*all, camera).zones;
    const std::size_t count =
        std::min(pixels.size(), static_cast<std::size_t>(vmd_width * zones.height()));
    for (std::size_t i = 0; i < count; ++i) {
        const int now = zones.picture().at(i);
        const int then = zones.reference().at(i);
        pixels[i] = static_cast<std::uint8_t>(kind == VMD_CURRENT     ? now
                                              : kind == VMD_REFERENCE ? then
                                                                      : std::abs(now - then));
    }
    return static_cast<int>(count);
}
