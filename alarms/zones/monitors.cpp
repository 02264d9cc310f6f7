// What active zones show on the monitors: their names, and the camera of the latest one in the
// first segment of the last monitor.
#include "alarms/zones/internal.h"

#include "runtime/logger/logger.h"
#include "vout/monitors/monitors.h"
#include "vout/statusline/statusline.h"

#include <optional>

namespace zones {

namespace {

constexpr int segment = 0;
constexpr const char *live_camera = "localhost/imgtext.cgi";

// Handles of the status lines, by zone from 0. -1 stands for none, as show_name() would take 0 for
// a line to remove.
std::array<int, most> messages = [] {
    std::array<int, most> none{};
    none.fill(-1);
    return none;
}();

// Filled when zones borrow the segment, emptied when they give it back.
std::optional<vout_segment_state> shown_before;
int shown_camera = 0;

int spot_monitor() {
    return vout_monitor_count() - 1;
}

void show_camera(int camera) {
    const vout_segment_state present = vout_wanted(spot_monitor(), segment);
    // Kept once: from one zone's camera to the next, the present state is the zones' own.
    if (!shown_before) shown_before = present;
    vout_segment_state wanted;
    wanted.url = live_camera;
    wanted.local_camera = wanted.server_camera = camera;
    // Unchanged on failure, so that the next look tries again.
    if (setup_segment(spot_monitor(), segment, wanted) == 0) shown_camera = camera;
}

// Unless a guard has chosen something else meanwhile.
void show_as_before() {
    const vout_segment_state present = vout_wanted(spot_monitor(), segment);
    const bool is_ours = present.url == live_camera && present.local_camera == shown_camera;
    if (is_ours && shown_before) setup_segment(spot_monitor(), segment, *shown_before);
    shown_before.reset();
    shown_camera = 0;
}

void follow_spot_monitor() {
    // Without monitors the count less one is -1.
    if (spot_monitor() < 0) return;
    int camera = 0;
    // The last one in the list wins: with cameras 2 and then 5 it is 5.
    for (const activation_ptr &each : active_ones())
        if ((each->mode & ZONE_SPOT_MONITOR) != 0 && each->camera >= 1 &&
            each->camera <= get_num_cameras())
            camera = each->camera;
    if (camera == shown_camera) return;
    camera != 0 ? show_camera(camera) : show_as_before();
}

void show_name(const activation &zone, bool on) {
    int &message = messages.at(static_cast<std::size_t>(zone.zone - 1));
    // An older line goes first, or a zone that begins twice would leave one behind whose handle is
    // lost.
    if (message >= 0) status_line_remove_message(message);
    message = on ? status_line_add_message("Alarm: " + zone.title, -1) : -1;
}

void show(const activation &zone, bool on) {
    if ((zone.mode & ZONE_OVERLAY) != 0 && zone.zone <= most) show_name(zone, on);
    if ((zone.mode & ZONE_SPOT_MONITOR) != 0) follow_spot_monitor();
}

} // namespace

} // namespace zones

void zones_use_monitors() {
    zones::show_on_monitors = zones::show;
}
