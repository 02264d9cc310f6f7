/*
 * Keeps the detection state of the cameras behind one lock, shared by callers and a background
 * task. Callers change settings through change(), which wakes the task. The task runs follow() for
 * each camera: it says whether pictures are wanted, looks at what the feed hands over, then takes
 * a copy of the news and passes it to the callbacks. The tell flags mark what is still to be
 * reported. local_vmd_server_init() has to come first, as no camera number is accepted before it.
 */
#include "analytics/motion/motion.h"

#include "analytics/feed/feed.h"
#include "analytics/motion/grid.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

using namespace motion_detection;

namespace {

constexpr int motion_stream = 28; // its pictures aren't coded
constexpr int interval_ms = 160;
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

// 0 until the init, which makes is_camera() refuse every number. The task reads this and calls
// without the lock, so both have to be set before it starts.
int camera_count = 0;
vmd_result_calls calls{};

bool is_camera(int camera) {
    return camera >= 1 && camera <= camera_count;
}

camera_state &of(all_cameras &all, int camera) {
    return all.at(static_cast<std::size_t>(camera - 1));
}

picture_feed &feed() {
    static picture_feed of_all({.stream = motion_stream,
                                .interval_ms = interval_ms,
                                .resolution = RES_MOTION,
                                .most_waiting = 1,
                                .tells_lost = true});
    return of_all;
}

// ---------------------------------------------------------------- "VMD_BG"

void look(camera_state &own, const grey_picture &picture) {
    // Needed for the activity too: the grid reads the detector's small picture, and no_image is
    // decided here.
    own.zones.fit(picture);
    const bool has_image = own.zones.results().no_image == 0;
    if (own.wants_zones) {
        if (has_image) own.zones.look_at_zones(timer_get_ticks64());
        // Without an image the zones aren't looked at, but their results still go out, with
        // no_image set.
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

tidings find_news(int camera) {
    const auto all = states().lock();
    camera_state &own = of(*all, camera);
    // Compared around pass_time(), since an alarm that runs out sets no flag.
    const std::uint32_t before = own.zones.results().active;
    own.zones.pass_time(timer_get_ticks64());
    const bool has_ended = own.zones.results().active != before;
    // Reading a flag clears it, so the same news isn't told twice. The results are copied, which
    // lets the callbacks run after the lock is released.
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
    feed().collect(camera, is_wanted(camera) ? picture_feed::with_viewers : picture_feed::none);
    feed().take(camera, [camera](const grey_picture &picture) {
        // The temporary lock lasts to the end of the statement, so it covers the whole of look().
        look(of(*states().lock(), camera), picture);
    });
    const tidings found = find_news(camera);
    if (found.has_zones) calls.zones(camera, found.zones);
    if (found.has_activity) calls.activity(camera, found.activity);
    // Only the zones count here: their alarms run out with time, while the grid's change with a
    // picture or a setting.
    return found.zones.active != 0;
}

void run(std::intptr_t, void *) {
    constexpr int to_end_an_alarm = 2; // ticks
    for (bool has_alarm = false;;) {
        // During an alarm the wait has a limit, so that the hold can end even if no picture comes.
        feed().wait(has_alarm ? to_end_an_alarm : -1);
        has_alarm = false;
        // follow() stands before the ||, so that an alarm on one camera doesn't skip the cameras
        // after it.
        for (int camera = 1; camera <= camera_count; ++camera)
            has_alarm = follow(camera) || has_alarm;
    }
}

// Applies a change under the lock and releases it before waking the task, which needs the same
// lock.
template <typename Change> int change(int camera, Change apply) {
    if (!is_camera(camera)) return bad_camera;
    {
        const auto all = states().lock();
        apply(of(*all, camera));
    }
    feed().wake();
    return 0;
}

// The flag has to be set first, as end_alarms() clears the active bits it depends on. A flag that
// is already set stays.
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
    // The lock made in the loop's head is held until the loop ends.
    for (const auto all = states().lock(); auto &each : *all) {
        each.zones = detector(ntsc);
        each.grid = activity_grid(ntsc);
    }
    // A count of 0 or less still gives one camera, and more than 32 are cut to 32.
    camera_count = std::clamp(cameras, 1, vmd_most_cameras);
    if (create_task("VMD_BG", run, 0, nullptr, 0x4000, 10) != nullptr) return 0;
    log_printf(LOG_ERROR, "VMD_SERVER_SLAVE: background task create fail\n");
    return -1;
}

// Switching off keeps the settings and what is wanted, so switching on again goes on with them.
int local_vmd_server_set_mode(int camera, bool on) {
    return change(camera, [on](camera_state &own) {
        own.is_on = on;
        if (on) return;
        end_zones(own);
        end_activity(own);
    });
}

// The settings are copied during the call and needn't outlive it. Null leaves the old ones in the
// zones, so sending the same again later finds nothing changed and keeps the references.
int local_vmd_server_set_vmd(int camera, const vmd_zone_configs *zones) {
    return change(camera, [zones](camera_state &own) {
        own.wants_zones = zones != nullptr;
        if (zones == nullptr)
            end_zones(own);
        else if (own.zones.configure(*zones))
            own.tell_zones = true;
    });
}

// A sensitivity that the grid refuses works like null: the detection ends, and the result is still
// 0.
int local_vmd_server_set_activity(int camera, const vmd_activity_config *activity) {
    return change(camera, [activity](camera_state &own) {
        own.wants_activity = activity != nullptr && own.grid.configure(*activity);
        if (!own.wants_activity) end_activity(own);
    });
}

int local_vmd_server_end_zones(int camera) {
    return change(camera, end_zones);
}

// Copies as much as fits: up to 80 * 64 = 5120 bytes, or 4800 with NTSC. An empty span or an
// unknown kind also gives -2. The reference is the detector's single one, shared by its zones.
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
