#pragma once

#include "runtime/sync/sync.h"
#include "sysvars/registry/sysvars.h"
#include "telemetry/manager/manager.h"

#include <array>
#include <functional>

namespace telemetry {

// ---------------------------------------------------------------- one camera

struct camera_state : tlm_camera {
    const tlm_ops *ops = nullptr;
    int owner = 0;
    std::int64_t last_command_ms = 0; // the owner's
    int aux = 0;
    int preset = -1;
    // Movements that a preset, a tour or a target has taken over. They may still go on, so that a
    // stop is sent, but a new start begins afresh.
    std::uint32_t under_way = 0;
    int told_failure = 0; // the last one in the log, and when
    std::int64_t told_ms = 0;

    bool moves() const { return motion != 0 || patrol != 0 || autopan != 0; }
};

using camera_work = std::function<int(camera_state &camera)>;

// The way of every request: checks it, waits for its turn, has the client take the camera over,
// works, and tells the others what has changed. `what` is for the log.
int with_camera(int camera, int client, const char *what, const camera_work &work);

// Those that drivers read may have changed.
void take_settings(camera_state &camera);

int copy_state(int camera, camera_state &state);

// What somebody else has made the camera do.
void take_state(int camera, const tlm_camera_state &state);

// Calls the driver and sends what it says.
int run(camera_state &camera, tlm_operation operation, int value = 0, int state = 0,
        std::string_view text = {});
// The same for whatever ends a movement.
int run_stop(camera_state &camera, tlm_operation operation, int value = 0, int state = 0);

void stop_camera(camera_state &camera);
// For what would leave cameras turning that move now, as the loss of their line: they stop before
// the change, and none starts in between.
void stop_and(const std::function<bool(const tlm_camera &camera)> &is_concerned,
              const std::function<void()> &change);
void close_menu(camera_state &camera);
// Whether cameras of the protocol are steered over the port, from 0.
bool uses_port(int protocol, int port);

// ---------------------------------------------------------------- settings

struct settings {
    std::array<sv_int, tlm_cameras> protocols;
    std::array<sv_int, 9> port_protocols;
    sv_int offset;
    sv_int activity_mode;
    std::array<sv_int, tlm_cameras> park_presets;
    std::array<sv_int, tlm_cameras> park_minutes;
    std::array<sv_int, 32> fixed_zoom_speeds;
    std::array<sv_int, tlm_cameras> flags;
};
extern settings set;

int baud_of(const tlm_protocol &protocol);
void list_protocols();

// On the line, from 0; -1 when there is none. By the offset that was taken last.
int address_of(int camera);

// ---------------------------------------------------------------- motion detection and parking

// Looks away from the camera, and back after `ms`; 0 until somebody says so.
void look_away(int camera, std::int64_t ms);
// Once the picture of a camera that has just stopped is still.
void look_back(int camera);
// For a camera that goes to a preset.
void look_away_for_preset(int camera, int preset);
void change_activity_mode();
void check_vmd_timers();

void restart_park_timer(int camera);
void stop_park_timer(int camera); // it is home
void park_idle_cameras();

} // namespace telemetry
