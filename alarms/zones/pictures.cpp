// Pictures of active zones: on the monitors their names, and the camera of the latest one in the
// first segment of the last monitor; in a file for mails.
#include "alarms/zones/internal.h"

#include "board/eeprom/eeprom.h"
#include "fs/posix/posix.h"
#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "store/snapshots/snapshots.h"
#include "sysvars/core/core.h"
#include "vout/monitors/monitors.h"
#include "vout/statusline/statusline.h"

#include <atomic>
#include <optional>

namespace zones {

namespace {

constexpr int segment = 0;
constexpr const char *live_camera = "localhost/imgtext.cgi";

std::atomic<int> camera_in_motion{0};           // is shown while no zone shows one
std::atomic<int> new_motion{0};                 // whose alarm has begun since the last look
std::optional<vout_segment_state> shown_before; // whose viewers, if any, are gone
int shown_camera = 0;

int spot_monitor() {
    return vout_monitor_count() - 1;
}

// What a guard has chosen during an alarm counts as much as what he chose before.
void keep(vout_segment_state present) {
    if (present.is_transient) present = {};
    present.data = nullptr;
    present.argument = nullptr;
    shown_before = present;
}

void show_camera(int camera) {
    const vout_segment_state present = vout_wanted(spot_monitor(), segment);
    if (!present.is_alarm) keep(present);
    const vout_segment_state wanted = {
        .url = live_camera, .local_camera = camera, .server_camera = camera, .is_alarm = true};
    if (setup_segment(spot_monitor(), segment, wanted) == 0) shown_camera = camera;
}

// Unless a guard has chosen something else meanwhile.
void show_as_before() {
    if (vout_wanted(spot_monitor(), segment).is_alarm && shown_before) {
        setup_segment(spot_monitor(), segment, *shown_before);
        if (shown_before->url.empty()) vout_follow_setting(spot_monitor(), segment);
    }
    shown_before.reset();
    shown_camera = 0;
}

// The camera of an alarm that begins is shown also where a guard has dismissed its last one.
void follow_spot_monitor(int begins) {
    if (spot_monitor() < 0) return;
    const auto can_be_shown = [on = sys_nonlive_cam_mask()](int camera) {
        return camera >= 1 && camera <= sys_camera_count() && mask64_test_bit(on, camera - 1);
    };
    const int in_motion = camera_in_motion;
    int camera = can_be_shown(in_motion) ? in_motion : 0;
    for (const activation_ptr &each : active_ones())
        if ((each->mode & ZONE_SPOT_MONITOR) != 0 && can_be_shown(each->camera))
            camera = each->camera;
    const bool is_dismissed =
        camera != 0 && camera == begins && !vout_wanted(spot_monitor(), segment).is_alarm;
    if (camera == shown_camera && !is_dismissed) return;
    camera != 0 ? show_camera(camera) : show_as_before();
}

void show_name(activation &zone, bool on) {
    if (on)
        zone.name_on_monitors = status_line_add_message("Alarm: " + zone.title, -1);
    else if (zone.name_on_monitors >= 0)
        status_line_remove_message(zone.name_on_monitors);
}

// ---------------------------------------------------------------- pictures for mails

std::string store_picture(int camera, const std::string &size, const std::string &title,
                          const std::string &name) {
    const std::string picture = record_alarm_pic_take(camera, size, title);
    if (picture.empty()) return "";
    // Programs may have filled the RAM disk.
    for (const std::string drive : {eeprom_boot.tempdrive, eeprom_boot.datadrive}) {
        const std::string path = "/" + drive + "/" + name + ".jpg";
        if (fs_store_text(path, picture) == 0) return path;
        posix::unlink(path.c_str());
    }
    log_printf(LOG_ERROR, "ZONES: there is no room for a mail's picture\n");
    return "";
}

// In the size that is set for the zone.
std::string picture_of(const activation &zone) {
    return store_picture(zone.camera, mail_size(zone.zone), zone.title,
                         str_printf("zone_cam%d_%d", zone.camera, zone.zone));
}

// ---------------------------------------------------------------- together

// "ZONE_ACT" has the monitors.
void show(activation &zone, bool on) {
    if ((zone.mode & ZONE_OVERLAY) != 0) show_name(zone, on);
    if ((zone.mode & ZONE_SPOT_MONITOR) == 0) return;
    follow_spot_monitor(on ? zone.camera : 0);
}

} // namespace

} // namespace zones

void zones_use_pictures() {
    zones::show_on_monitors = zones::show;
    zones::take_picture = zones::picture_of;
    zones::follow_motion = [] { zones::follow_spot_monitor(zones::new_motion.exchange(0)); };
}

std::string zones_picture_for_mail(int camera, const std::string &size, const std::string &title) {
    return zones::store_picture(camera, size, title, str_printf("vmd_cam%d", camera));
}

void zones_show_motion(int camera, bool begins) {
    zones::camera_in_motion = camera;
    if (begins) zones::new_motion = camera;
}
