// "TLM_IO": what the keys of each keyboard do.
#include "fs/posix/posix.h"
#include "runtime/logger/logger.h"
#include "telemetry/frontend/internal.h"
#include "telemetry/keys/keys.h"
#include "telemetry/lines/lines.h"
#include "telemetry/manager/manager.h"

#include <atomic>
#include <cstdio>
#include <string>

namespace telemetry_frontend {

namespace {

struct keyboard {
    int client = 0;
    tlm_key_reader reader;
    int camera = 0;
    int pan_speed = -1, tilt_speed = -1; // -1: the protocol's usual ones
};

// The unit's own, and the network's, which may be very many.
peer_table<keyboard> own_keyboards, network_keyboards;

constexpr int local_client = 0x103;
// One for each camera: two that are sent to their positions at once stay the alarms' for a second,
// since whoever turns to another camera sets his own free.
constexpr int client_of_alarms(int camera) {
    return camera * 256 + 0x104;
}
std::atomic<int> selected_camera{1}; // by it

// The low byte is the priority: alarms come before the unit's own guards, and those before the
// network's.
int client_of(std::uint32_t address, int port, int number) {
    if (address == 0 && port == TELEM_LOCAL) return local_client;
    if (address == 0 && port == TELEM_ALARMS) return client_of_alarms(0);
    return number * 256 + (address == 0 ? 0x203 : 0x101);
}

bool is_network_one(const keyboard &from) {
    return (from.client & 0xff) == 1;
}
bool is_of_alarms(const keyboard &from) {
    return (from.client & 0xff) == 4;
}

// ---------------------------------------------------------------- movements

// What this keyboard moves, and nobody else has taken over.
void let_go(const keyboard &from) {
    tlm_camera_state state;
    if (tlm_get_camera_state(from.camera, &state) == 0 && state.owner == from.client &&
        state.motion != 0)
        tlm_motion_control(from.camera, from.client,
                           TLM_STOP_PAN | TLM_STOP_TILT | TLM_STOP_ZOOM | TLM_STOP_FOCUS);
}

bool moves_cursor(const keyboard &from, std::uint32_t motion) {
    const int key = motion == TLM_TILT_UP     ? 2
                    : motion == TLM_TILT_DOWN ? 8
                    : motion == TLM_PAN_LEFT  ? 4
                    : motion == TLM_PAN_RIGHT ? 6
                                              : 0;
    tlm_camera_state state;
    return key != 0 && tlm_get_camera_state(from.camera, &state) == 0 && state.menu_open &&
           tlm_menu_cursor(from.camera, from.client, key) != TLM_UNSUPPORTED;
}

// Drivers rely on a speed that was set before.
void move(const keyboard &from, std::uint32_t motion) {
    if (moves_cursor(from, motion)) return;
    if ((motion & (TLM_PAN | TLM_TILT)) != 0 &&
        (tlm_speed_control(from.camera, from.client, TLM_AXIS_PAN, from.pan_speed) ==
             TLM_CAMERA_BUSY ||
         tlm_speed_control(from.camera, from.client, TLM_AXIS_TILT, from.tilt_speed) ==
             TLM_CAMERA_BUSY))
        return;
    tlm_motion_control(from.camera, from.client, motion);
}

// A camera that rests learns it with its next movement.
void change_speed(const keyboard &from, tlm_axis axis, int speed) {
    tlm_camera_state state;
    if (tlm_get_camera_state(from.camera, &state) == 0 && state.owner == from.client &&
        (state.motion & (axis == TLM_AXIS_PAN ? TLM_PAN : TLM_TILT)) != 0)
        tlm_speed_control(from.camera, from.client, axis, speed);
}

void select_camera(keyboard &from, int camera) {
    if (camera < 1 || camera > tlm_cameras) {
        if (!is_network_one(from) || tlm_verbose()) // strangers would fill the log
            log_printf(LOG_DEBUG, "TLM_DRV: %d is not a valid camera select\n", camera);
        return;
    }
    if (from.camera != camera - 1 && !is_of_alarms(from)) let_go(from);
    from.camera = camera - 1;
    if (is_of_alarms(from)) from.client = client_of_alarms(from.camera);
    if (from.client == local_client) selected_camera = camera;
}

// ---------------------------------------------------------------- everything else

void reset(const keyboard &from, int code) {
    constexpr int weaker = 911;
    constexpr int stronger = 912;
    if (code == 0)
        tlm_set_origin(from.camera, from.client);
    else if (code == weaker || code == stronger)
        tlm_reset_dome(from.camera, from.client, code == stronger ? 1 : 0);
}

void switch_output(const keyboard &from, int output, int state) {
    constexpr int on = 5;
    if (state == on || state == 0)
        tlm_aux_control(from.camera, from.client, state == on ? TLM_AUX_ON : TLM_AUX_OFF, output);
}

void act(keyboard &from, const tlm_key_request &asked) {
    const int camera = from.camera;
    const int client = from.client;
    const auto [key, first, second] = asked;
    const int tour = first != 0 ? TLM_TOUR_START : TLM_TOUR_STOP;
    switch (key) {
    case tlm_key::motion: return move(from, static_cast<std::uint32_t>(first));
    case tlm_key::pan_speed: return change_speed(from, TLM_AXIS_PAN, from.pan_speed = first);
    case tlm_key::tilt_speed: return change_speed(from, TLM_AXIS_TILT, from.tilt_speed = first);
    case tlm_key::camera: return select_camera(from, first);
    case tlm_key::aux: return switch_output(from, first, second);
    case tlm_key::reset: return reset(from, first);
    case tlm_key::monitor: tlm_select_monitor(camera, client, first); break;
    case tlm_key::goto_preset: tlm_preset_control(camera, client, first, TLM_PRESET_GOTO); break;
    case tlm_key::store_preset: tlm_preset_control(camera, client, first, TLM_PRESET_STORE); break;
    case tlm_key::clear_preset: tlm_preset_control(camera, client, first, TLM_PRESET_CLEAR); break;
    case tlm_key::preset_function: tlm_preset_function(camera, client, first, second); break;
    case tlm_key::tour: tlm_patrol(camera, client, tour, first); break;
    case tlm_key::dome_scan: tlm_autopan(camera, client, tour, first); break;
    case tlm_key::zone: tlm_define_zone(camera, client, second, first); break;
    case tlm_key::menu:
        if (first != 0)
            tlm_menu_on(camera, client);
        else
            tlm_menu_exit(camera, client);
        break;
    case tlm_key::menu_select: tlm_menu_select(camera, client, first); break;
    case tlm_key::auto_focus: tlm_auto_focus(camera, client); break;
    case tlm_key::auto_iris: tlm_auto_iris(camera, client); break;
    case tlm_key::colour_mono: tlm_colour_mono(camera, client); break;
    case tlm_key::absolute_pan_tilt: tlm_absolute_pan_tilt(camera, client, first, second); break;
    case tlm_key::relative_pan_tilt: tlm_relative_pan_tilt(camera, client, first, second); break;
    case tlm_key::zoom_in_by: tlm_relative_zoom(camera, client, first); break;
    case tlm_key::zoom_out_by: tlm_relative_zoom(camera, client, -first); break;
    case tlm_key::sequence:
    case tlm_key::maintenance: break; // for domes only
    }
}

// ---------------------------------------------------------------- the pipe

void take_line(const std::string &line) {
    constexpr std::uint32_t this_machine = 0x7F000001;
    int key = 0;
    int is_remote = 0;
    long address = 0;
    int port = 0;
    if (std::sscanf(line.c_str(), "%d,%d,%ld,%d", &key, &is_remote, &address, &port) != 4) {
        log_printf(LOG_DEBUG, "TLM_DRV: ERROR Bad data format in telemetry pipe\n");
        return;
    }
    const auto host = is_remote != 0 ? static_cast<std::uint32_t>(address) : 0;
    if (host == this_machine) port = 1; // its programs are one client
    peer_table<keyboard> &keyboards = host == 0 ? own_keyboards : network_keyboards;
    bool is_new = false;
    const int number = keyboards.find(host, port, is_new);
    keyboard &from = keyboards.at(number);
    if (is_new) {
        let_go(from); // whose place it takes
        from = {};
        from.client = client_of(host, port, number);
        // Whoever sits down at a console steers what the unit's own keyboard shows.
        if (host == 0 && port != TELEM_ALARMS) from.camera = selected_camera - 1;
    }
    if (static_cast<char>(key) == end_of_keys) {
        let_go(from);
        if (port != TELEM_LOCAL) keyboards.forget(number);
        return;
    }
    if (const auto asked = from.reader.take(static_cast<char>(key))) act(from, *asked);
}

} // namespace

void run_keys(std::intptr_t, void *) {
    const int pipe = posix::open(local_pipe, posix::RDONLY);
    std::string text;
    std::array<char, 2048> bytes;
    for (;;) {
        const int count = posix::read(pipe, bytes.data(), bytes.size());
        if (count <= 0) {
            kernel::thread_sleep(1000);
            continue;
        }
        text.append(bytes.data(), static_cast<std::size_t>(count));
        for (std::size_t end = 0; (end = text.find('\n')) != text.npos; text.erase(0, end + 1))
            take_line(text.substr(0, end));
        if (text.size() > bytes.size()) text.clear(); // no line is that long
    }
}

} // namespace telemetry_frontend

int telem_selected_camera() {
    return telemetry_frontend::selected_camera;
}
