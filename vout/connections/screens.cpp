/*
 * Keeps a record, for each monitor, of what every segment shows, and changes only what differs
 * from what is wanted. An update describes the wanted segments as comparable values, ends those
 * that no longer match the record, then begins each segment whose entry is empty. Camera trouble
 * takes a detour: the decoder's hook and the timer callback touch no monitor themselves, they only
 * change the shared mask of cameras without a picture or schedule an update. The next description
 * then differs in its condition, and the segment is started again with live video or a status
 * picture.
 */
#include "capture/camfail/camfail.h"
#include "capture/capabilities/capabilities.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"
#include "vout/connections/internal.h"

#include <array>
#include <atomic>
#include <optional>
#include <utility>

namespace {

constexpr int cameras_of_type = 32;

// ---------------------------------------------------------------- the cameras

enum class condition { none, works, failed, off };

// The framestore got no picture of them, whatever their inputs say. They are tried again.
std::atomic<mask64> without_picture{0};

mask64 failed_cameras() {
    return camfail_get_mask() | without_picture;
}

condition condition_of(int camera) {
    // Camera 1 is bit 0, camera 33 bit 32. A number out of range gets an empty mask, which matches
    // nothing and so comes out as off; shifting by it would be undefined.
    const mask64 bit = camera > 0 && camera <= most_cameras ? mask64{1} << (camera - 1) : 0;
    if ((sys_nonlive_cam_mask() & bit) == 0) return condition::off;
    return (failed_cameras() & bit) != 0 ? condition::failed : condition::works;
}

void no_picture(int, int, int camera) {
    if (camera <= 0 || camera > most_cameras) return;
    without_picture |= mask64{1} << (camera - 1);
    vout_schedule_update();
}

// Once a second.
void watch_cameras(std::uint32_t seconds, void *) {
    constexpr std::uint32_t seconds_to_next_try = 10;
    static mask64 last_working = 0;
    // Must come before the mask is computed: a camera marked by no_picture then counts as working
    // again, the mask changes, and the scheduled update gives it another try.
    if (seconds % seconds_to_next_try == 0) without_picture = 0;
    const mask64 working = sys_nonlive_cam_mask() & ~failed_cameras();
    // Stores the new mask and compares the old one, so a change schedules one update and not one
    // every second.
    if (std::exchange(last_working, working) != working) vout_schedule_update();
}

// ---------------------------------------------------------------- what the monitors show

struct shown_segment {
    int type = VOUT2_NONE;
    std::string url;
    int camera = 0;                    // at the source; for live ones that of this unit
    condition state = condition::none; // of a live camera
    bool operator==(const shown_segment &) const = default;
};

struct screen {
    bool is_ours = false; // until something is connected the temporary picture has the monitor
    int layout = -1;
    // An empty entry means that the segment is to be begun at the next update. A status picture
    // fills it just as live video does.
    std::array<std::optional<shown_segment>, most_vout_segments> segments{};
};
std::array<screen, most_monitors> screens; // for "ERR_DISPLAY"

shown_segment describe(const vout_segment_state &state) {
    if (!is_local_live(state)) return {state.type, state.url, state.server_camera};
    // Auxiliary cameras are numbered behind the first 32: auxiliary camera 3 becomes 35.
    const int camera =
        state.local_camera + (state.type == VOUT2_LOCAL_AUX_LIVE ? cameras_of_type : 0);
    return {state.type, "", camera, condition_of(camera)};
}

void set_lens(int monitor, int segment, int camera) {
    // The lens is sent even when nothing is known of the camera; otherwise the segment would keep
    // that of the camera before. A ratio_x100 of 133 becomes 1.33.
    camera_capabilities known;
    fsto_lens lens;
    if (capability_str_get_lens_params(camera, &known) == 0) {
        if (known.lens.type != 0)
            lens = {.type = known.lens.type,
                    .pitch = known.lens.pitch,
                    .ratio = known.lens.ratio_x100 / 100.0,
                    .centre_x = known.lens.centre_x,
                    .centre_y = known.lens.centre_y};
        if (known.pixel_aspect.horizontal > 0 && known.pixel_aspect.vertical > 0) {
            lens.pixel_aspect_x = known.pixel_aspect.horizontal;
            lens.pixel_aspect_y = known.pixel_aspect.vertical;
        }
    }
    decoder_set_lens(monitor, segment, lens);
}

// Nothing else is shown there yet.
void begin(int monitor, int segment, const shown_segment &wanted) {
    constexpr int not_connected_delay_ms = 1000;
    vout_status status = {.monitor = monitor, .segment = segment, .camera = wanted.camera};
    switch (wanted.state) {
    case condition::works:
        set_lens(monitor, segment, wanted.camera);
        // On success no status picture is wanted. On failure the segment gets the delayed one and
        // still counts as filled, so it is not begun again at each update.
        if (live_image_fstore(monitor, segment, wanted.camera) == 0) return;
        status.file = "notconn.jpg";
        status.delay_ms = not_connected_delay_ms;
        break;
    case condition::failed: status.file = "camfail.jpg"; break;
    case condition::off:
        log_printf(LOG_DEBUG, "VOUTPUT2: Camera %d disabled, not displaying live\n", wanted.camera);
        status.file = "notconn.jpg";
        break;
    case condition::none:
        if (wanted.type != VOUT2_NONE) return; // its connection brings pictures
        log_printf(LOG_DEBUG, "VOUTPUT2: voutput_update_connections, [%d,%d] not connected\n",
                   monitor, segment);
        status.file = "notconn.jpg";
        status.delay_ms = not_connected_delay_ms;
    }
    vout_show_status(status);
}

void end(screen &own, int monitor, int segment) {
    // Empties the entry first, so the segment is begun anew whichever way this function is left.
    // Only a working live camera has a decoder to halt.
    const auto shown = std::exchange(own.segments.at(static_cast<std::size_t>(segment)), {});
    vout_forget_status(monitor, segment);
    if (!shown || shown->state != condition::works) return;
    decoder_halt_segment(monitor, segment, shown->camera);
    // That ends the camera everywhere; where it is still wanted it begins anew.
    for (auto &other : own.segments)
        if (other && other->state == condition::works && other->camera == shown->camera)
            other.reset();
}

} // namespace

// The list has to name segments 0, 1, 2 and so on in order: the first loop goes by each.segment,
// the last by position.
void screen_update(int monitor, std::span<const wanted_segment> wanted) {
    screen &own = screens.at(static_cast<std::size_t>(monitor));
    own.is_ours = own.is_ours || vout_is_connected(monitor);
    if (!own.is_ours) return;
    // Lives until the function returns, so ending, the new layout and beginning all fall within
    // one pause.
    const vout_pause changing(monitor);
    if (const int layout = vout_layout(monitor); layout != own.layout) {
        for (int segment = 0; segment < most_vout_segments; ++segment) end(own, monitor, segment);
        decoder_set_layout(monitor, layout);
        own.layout = layout;
    }
    std::vector<shown_segment> all;
    for (const wanted_segment &each : wanted) {
        all.push_back(describe(each.state));
        const auto &shown = own.segments.at(static_cast<std::size_t>(each.segment));
        // Ending one segment can also empty others with the same camera, even some compared
        // before. That is why beginning waits for a loop of its own.
        if (shown && shown != all.back()) end(own, monitor, each.segment);
    }
    for (std::size_t segment = 0; segment < all.size(); ++segment) {
        auto &shown = own.segments.at(segment);
        if (shown) continue;
        begin(monitor, static_cast<int>(segment), all[segment]);
        shown = all[segment];
    }
}

void screens_init() {
    decoder_set_camfail_hook(no_picture);
    timer_add_second_callback(watch_cameras, nullptr, 0, "vout");
}
