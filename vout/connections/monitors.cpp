#include "cameras/camfail/camfail.h"
#include "cameras/capabilities/capabilities.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"
#include "vout/connections/internal.h"

#include <array>
#include <optional>
#include <utility>

namespace {

constexpr int cameras_of_type = 32;

// ---------------------------------------------------------------- the cameras

mask64 bit_of(int camera) {
    return camera > 0 && camera <= most_cameras ? mask64{1} << (camera - 1) : 0;
}

bool is_on(int camera) {
    return (sys_nonlive_cam_mask() & bit_of(camera)) != 0;
}

// Once a second.
void watch_cameras(std::uint32_t, void *) {
    static mask64 last = 0;
    const mask64 now = sys_nonlive_cam_mask();
    if (std::exchange(last, now) != now) vout_schedule_update();
}

// Over the live picture, which comes back by itself.
void tell_failure(int monitor, int segment, int camera) {
    vout_show_status(
        {.monitor = monitor, .segment = segment, .camera = camera, .file = "camfail.jpg"});
}

// ---------------------------------------------------------------- what the monitors show

struct shown_segment {
    int type = VOUT2_NONE;
    std::string url;
    int camera = 0;       // at the source; for live ones that of this unit
    bool is_live = false; // this unit's own camera, which is switched on
    bool operator==(const shown_segment &) const = default;
};

struct shown_monitor {
    bool is_ours = false; // until something is connected the temporary picture has the monitor
    int layout = -1;
    std::array<std::optional<shown_segment>, most_vout_segments> segments{};
};
std::array<shown_monitor, most_monitors> monitors; // for "ERR_DISPLAY"

shown_segment describe(const vout_segment_state &state) {
    if (!is_local_live(state)) return {state.type, state.url, state.server_camera};
    const int camera =
        state.local_camera + (state.type == VOUT2_LOCAL_AUX_LIVE ? cameras_of_type : 0);
    return {state.type, "", camera, is_on(camera)};
}

std::vector<shown_segment> describe(const std::vector<vout_segment_state> &wanted) {
    std::vector<shown_segment> all;
    for (const vout_segment_state &each : wanted) all.push_back(describe(each));
    // A monitor has a camera's live picture once, where it was put last.
    for (std::size_t one = 0; one < all.size(); ++one)
        for (std::size_t other = 0; other < all.size(); ++other)
            if (all[one].is_live && all[other] == all[one] && wanted[one].turn < wanted[other].turn)
                all[one] = {};
    return all;
}

// Nothing else is shown there yet.
void begin(int monitor, int segment, const shown_segment &wanted) {
    constexpr int not_connected_delay_ms = 1000;
    const int camera = wanted.camera;
    vout_status missing = {
        .monitor = monitor, .segment = segment, .camera = camera, .file = "notconn.jpg"};
    if (wanted.is_live) {
        decoder_set_lens(monitor, segment, lens_of_own_camera(camera));
        if (live_image_fstore(monitor, segment, camera) == 0) {
            if ((camfail_get_mask() & bit_of(camera)) != 0) tell_failure(monitor, segment, camera);
            return;
        }
        missing.delay_ms = not_connected_delay_ms;
    } else if (wanted.type == VOUT2_NONE) {
        log_printf(LOG_DEBUG, "VOUTPUT2: voutput_update_connections, [%d,%d] not connected\n",
                   monitor, segment);
        missing.delay_ms = not_connected_delay_ms;
    } else if (wanted.url.empty()) {
        log_printf(LOG_DEBUG, "VOUTPUT2: Camera %d disabled, not displaying live\n", camera);
    } else {
        return; // its connection brings pictures
    }
    vout_show_status(missing);
}

void tell_live_cameras(int monitor, const std::vector<shown_segment> &all,
                       const std::vector<vout_segment_state> &wanted) {
    if (vout_sound_calls.show_live == nullptr) return;
    std::vector<int> cameras;
    for (std::size_t segment = 0; segment < all.size(); ++segment)
        if (all[segment].is_live && !wanted[segment].is_silent)
            cameras.push_back(all[segment].camera);
    vout_sound_calls.show_live.load()(monitor, cameras);
}

} // namespace

void monitor_update(int monitor, const wanted_monitor &wanted) {
    shown_monitor &own = monitors.at(static_cast<std::size_t>(monitor));
    own.is_ours = own.is_ours || vout_is_connected(monitor);
    if (!own.is_ours) return;
    const vout_pause changing(monitor);
    if (wanted.layout != own.layout) {
        for (int segment = 0; segment < most_vout_segments; ++segment)
            vout_forget_status(monitor, segment);
        own.segments = {};
        decoder_set_layout(monitor, wanted.layout); // which is black
        own.layout = wanted.layout;
    }
    // First all ends, then all beginnings: a camera may change its place.
    const std::vector<shown_segment> all = describe(wanted.segments);
    for (std::size_t segment = 0; segment < all.size(); ++segment) {
        auto &shown = own.segments.at(segment);
        if (!shown || shown == all[segment]) continue;
        vout_forget_status(monitor, static_cast<int>(segment));
        decoder_clear_segment(monitor, static_cast<int>(segment), false);
        shown.reset();
    }
    for (std::size_t segment = 0; segment < all.size(); ++segment) {
        auto &shown = own.segments.at(segment);
        if (shown && shown->is_live) // others bring theirs with each picture
            decoder_set_lens(monitor, static_cast<int>(segment), lens_of_own_camera(shown->camera));
        if (shown) continue;
        begin(monitor, static_cast<int>(segment), all[segment]);
        shown = all[segment];
    }
    tell_live_cameras(monitor, all, wanted.segments);
}

void monitors_init() {
    decoder_set_camfail_hook(tell_failure);
    capability_calls.changed = [](int) { vout_schedule_update(); };
    timer_add_second_callback(watch_cameras, nullptr, 0, "vout");
}
