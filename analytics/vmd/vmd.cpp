#include "analytics/vmd/vmd.h"

#include "analytics/settings/settings.h"
#include "analytics/vmd/internal.h"
#include "analytics/vmdserv/vmdserv.h"
#include "board/hwconfig/hwconfig.h"
#include "cameras/detect/cam_detect.h"
#include "cameras/vidfncs/vidfncs.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/sync/sync.h"
#include "runtime/threads/threads.h"
#include "sysvars/core/core.h"
#include "telemetry/manager/manager.h"

#include <algorithm>
#include <atomic>

namespace vmd {

namespace {

os_sem work;
std::atomic<std::uint32_t> turning_cameras{0};

bool is_inhibited(int camera) {
    return (turning_cameras >> (camera - 1) & 1) != 0;
}

bool is_own(int mode) {
    return mode == CAMERA_ON || mode == CAMERA_ALTERNATE_INPUT;
}

// An own camera without a signal has nothing to show. Of the others their units tell.
bool is_active(int camera, int mode) {
    return mode != CAMERA_OFF && (!is_own(mode) || cam_detect_status(camera) == CAM_PRESENT);
}

// What "VMD_CLI" has told the services of a camera.
struct told {
    int mode = CAMERA_OFF;
    std::optional<vmd_zone_configs> zones;
    std::optional<vmd_activity_config> activity;
};
std::array<told, vmd_most_cameras> all_told;

template <typename Config>
void tell(int camera, std::optional<Config> &last, const std::optional<Config> &now,
          int (*set)(int camera, const Config *config)) {
    if (now == last) return;
    last = now;
    set(camera, now ? &*now : nullptr);
}

// A network camera's pictures have to be decoded for it: only where its movements are wanted.
bool is_wanted(int camera, int mode) {
    const bool is_decoded = mode == CAMERA_IP || mode == CAMERA_STREAM;
    return !is_decoded || vmd_serv_is_for_others(camera) || activity_is_alarm(camera) ||
           vmd_zones_configured(camera) || // by a program, too
           mask64_test_bit(settings.enabled.get(), static_cast<unsigned>(camera - 1));
}

void follow(int camera) {
    told &last = all_told.at(static_cast<std::size_t>(camera - 1));
    const int mode = vidfncs_camera_mode(camera);
    if (mode != last.mode) { // another camera, perhaps of a unit that has heard nothing yet
        vmd_serv_set_vmd(camera, nullptr);
        vmd_serv_set_activity(camera, nullptr);
        last = {.mode = mode, .zones = {}, .activity = {}};
        vmd_serv_set_mode(camera, mode);
    }
    std::optional<vmd_zone_configs> zones;
    std::optional<vmd_activity_config> activity;
    const bool watches = is_wanted(camera, mode);
    // Analytics decode it anyway, and what they find is heard of with the zones.
    const bool is_analysed = va_is_looking(camera);
    if (is_active(camera, mode) && (watches || is_analysed)) {
        zones = zones_of(camera);
        if (vmd_serv_is_for_others(camera))
            for (vmd_zone_config &each : *zones) each.enabled = 1;
        // What another unit is told takes the place of its own settings.
        if (watches && (mode != CAMERA_REMOTE || activity_is_alarm(camera)))
            activity = activity_config(camera);
    }
    tell(camera, last.zones, zones, vmd_serv_set_vmd);
    tell(camera, last.activity, activity, vmd_serv_set_activity);
    end_unheard_zones(camera);
}

void run(std::intptr_t, void *) {
    for (;;) {
        follow_zone_settings();
        for (int camera = 1; camera <= std::min(sys_camera_count(), vmd_most_cameras); ++camera)
            follow(camera);
        os_sem_timedwait(&work, os_ticks_per_second());
    }
}

} // namespace

void look_again() {
    os_sem_post(&work);
}

} // namespace vmd

using namespace vmd;

void vmd_settings_init() {
    OS_SEM_CREATE(&work, "vmd", 0);
    const int cameras = std::clamp(sys_camera_count(), 1, vmd_most_cameras);
    create_activity_settings(cameras);
    create_alarm_settings(cameras);
}

void vmd_start() {
    if (safe_mode != SAFE_MODE_NONE) return;
    if (vmd_serv_init(sys_camera_count(), hw_config.ntsc) != 0) return;
    vmd_serv_register_activity_handler([](int camera, const vmd_activity_results &results) {
        take_activity(camera, results, is_inhibited(camera));
    });
    vmd_serv_register_zone_handler([](int camera, const vmd_zone_results &results) {
        take_zones(camera, results, is_inhibited(camera));
    });
    hear_analytics();
    vidfncs_set_comment_writer(COMMENT_ACTIVITY, write_activity);
    vidfncs_set_comment_writer(COMMENT_MOTION_ZONES, write_zones);
    tlm_set_vmd_handler([](int camera, bool inhibit) { // from 0
        if (camera < 0 || camera >= vmd_most_cameras) return;
        const std::uint32_t bit = 1U << camera;
        // What it saw while it turned is no alarm.
        if (!inhibit && is_inhibited(camera + 1)) vmd_serv_end_zones(camera + 1);
        inhibit ? turning_cameras |= bit : turning_cameras &= ~bit;
    });
    start_alarms();
    create_task("VMD_CLI", run, 0, nullptr, 0x4000, 10);
}
