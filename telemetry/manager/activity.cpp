// Cameras that move look like motion everywhere: whoever detects it looks away meanwhile. And
// cameras that nobody steers any more go home.
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "telemetry/lines/lines.h"
#include "telemetry/manager/internal.h"

#include <atomic>
#include <utility>

namespace telemetry {

namespace {

enum activity_mode : int {
    AWAY_UNTIL_PARKED = 0, // a steered camera has no motion detection until it is home
    AWAY_WHILE_MOVING = 1,
    NEVER_AWAY = 2,
};

constexpr std::int64_t way_to_preset_ms = 10'000;
constexpr int park_client = 0x3;

std::atomic<tlm_vmd_handler> vmd_handler{nullptr};
std::array<std::atomic<std::int64_t>, tlm_cameras> look_back_ms; // 0: not by itself
std::array<std::atomic<std::int64_t>, tlm_cameras> park_ms;      // 0: not at all

} // namespace

// ---------------------------------------------------------------- motion detection

void look_away(int camera, std::int64_t ms) {
    if (set.activity_mode == NEVER_AWAY) return;
    look_back_ms[camera] = ms != 0 ? kernel::now_ms() + ms : 0;
    tlm_inhibit_vmd(camera, 1);
}

void look_back(int camera) {
    constexpr std::int64_t rest_ms = 1000;
    if (set.activity_mode != AWAY_WHILE_MOVING) return;
    look_back_ms[camera] = kernel::now_ms() + rest_ms;
    if (tlm_verbose())
        log_printf(LOG_DEBUG, "TLM_MGR: Started VMD resume timer for camera %d\n", camera + 1);
}

void look_away_for_preset(int camera, int preset) {
    const bool comes_back =
        set.activity_mode == AWAY_WHILE_MOVING || preset == set.park_presets[camera];
    look_away(camera, comes_back ? way_to_preset_ms : 0);
}

// Stored settings tell the old mode again after a start.
void change_activity_mode() {
    static int mode = AWAY_UNTIL_PARKED; // "TLM_CONF"'s
    if (std::exchange(mode, set.activity_mode) == set.activity_mode) return;
    log_printf(LOG_DEBUG, "TLM_MGR: Changed global activity mode = %d\n", mode);
    for (int camera = 0; camera < tlm_cameras; ++camera) {
        look_back_ms[camera] = 0;
        tlm_inhibit_vmd(camera, mode == AWAY_UNTIL_PARKED);
    }
}

void check_vmd_timers() {
    for (int camera = 0; camera < tlm_cameras; ++camera) {
        std::int64_t due = look_back_ms[camera];
        if (due == 0 || kernel::now_ms() < due) continue;
        if (!look_back_ms[camera].compare_exchange_strong(due, 0)) continue; // it moves again
        if (tlm_verbose())
            log_printf(LOG_DEBUG, "TLM_MGR: temporary VMD inhibit timer expired for Camera %d\n",
                       camera + 1);
        tlm_inhibit_vmd(camera, 0);
    }
}

// ---------------------------------------------------------------- parking

void restart_park_timer(int camera) {
    constexpr std::int64_t minute_ms = 60'000;
    const std::int64_t minutes = set.park_minutes[camera];
    park_ms[camera] = minutes > 0 ? kernel::now_ms() + minutes * minute_ms : 0;
}

void stop_park_timer(int camera) {
    park_ms[camera] = 0;
}

void park_idle_cameras() {
    for (int camera = 0; camera < tlm_cameras; ++camera) {
        std::int64_t due = park_ms[camera];
        if (due == 0 || kernel::now_ms() < due) continue;
        const int preset = set.park_presets[camera];
        log_printf(LOG_DEBUG, "TLM_MGR: cam %d going to park preset %d\n", camera + 1, preset);
        // Somebody may just have begun to steer it. What can't be sent is tried again after the
        // same time, unless the camera doesn't turn at all.
        if (tlm_preset_control(camera, park_client, preset, TLM_PRESET_GOTO) == TLM_OFF)
            park_ms[camera].compare_exchange_strong(due, 0);
    }
}

} // namespace telemetry

using namespace telemetry;

tlm_vmd_handler tlm_set_vmd_handler(tlm_vmd_handler handler) {
    return vmd_handler.exchange(handler);
}

// A camera that can't turn is never looked away from.
int tlm_inhibit_vmd(int camera, int on) {
    if (camera < 0 || camera >= tlm_cameras) return TLM_BAD_PARAMETER;
    if (tlm_cam_protocol(camera + 1) == 0) on = 0;
    if (const tlm_vmd_handler handler = vmd_handler) handler(camera, on != 0);
    return TLM_SUCCESS;
}

int tlm_take_remote_state(int camera, const tlm_camera_state &state) {
    tlm_camera_state before;
    if (tlm_get_camera_state(camera, &before) != TLM_SUCCESS) return TLM_BAD_PARAMETER;
    const auto moves = [](const tlm_camera_state &at) {
        return at.motion != 0 || at.patrol != 0 || at.autopan != 0;
    };
    if (moves(state) && !moves(before))
        look_away(camera, 0);
    else if (!moves(state) && moves(before))
        look_back(camera);
    else if (state.preset != before.preset)
        look_away_for_preset(camera, state.preset);
    take_state(camera, state);
    return TLM_SUCCESS;
}
