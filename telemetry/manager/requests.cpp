// Presets, tours, outputs, menus and the rest of what a dome can do.
#include "runtime/text/text.h"
#include "telemetry/lines/lines.h"
#include "telemetry/manager/internal.h"

#include <string>
#include <utility>

using namespace telemetry;

namespace {

using operation = tlm_operation tlm_ops::*;

int simply(int camera, int client, const char *what, operation say, int value = 0, int state = 0) {
    return with_camera(camera, client, what, [=](camera_state &found) {
        return run(found, found.ops->*say, value, state);
    });
}

// ---------------------------------------------------------------- presets

// The preset takes over whatever moves.
int go_to_preset(camera_state &camera, int preset) {
    restart_park_timer(camera.index);
    camera.preset = -1;
    const int result = run_stop(camera, camera.ops->goto_preset, preset);
    if (result != TLM_SUCCESS) return result;
    look_away_for_preset(camera.index, preset);
    camera.under_way |= std::exchange(camera.motion, 0);
    camera.preset = preset;
    if (preset == set.park_presets[camera.index]) stop_park_timer(camera.index);
    return result;
}

int store_preset(camera_state &camera, int preset) {
    const int result = run(camera, camera.ops->store_preset, preset);
    if (result == TLM_SUCCESS) camera.preset = preset;
    return result;
}

// ---------------------------------------------------------------- tours

// Both kinds, as seen from the one that is asked for. Drivers look at what runs until the call is
// over.
struct tour_kind {
    int tlm_camera::*running, tlm_camera::*other;
    operation say, say_by_command;
};
constexpr tour_kind patrols = {&tlm_camera::patrol, &tlm_camera::autopan, &tlm_ops::stop_patrol,
                               &tlm_ops::patrol_goto_preset};
constexpr tour_kind autopans = {&tlm_camera::autopan, &tlm_camera::patrol,
                                &tlm_ops::patrol_goto_preset, &tlm_ops::stop_patrol};

int tour(camera_state &camera, const tour_kind &kind, int action, int number) {
    const bool by_command = action == TLM_TOUR_BY_COMMAND;
    const bool starts = number > 0 && (action == TLM_TOUR_START || by_command ||
                                       (action == TLM_TOUR_TOGGLE && camera.*kind.running == 0));
    if (!starts && kind.running == patrols.running) restart_park_timer(camera.index);

    camera.preset = -1;
    if (by_command) run_stop(camera, camera.ops->*kind.say, 0);
    const int result = run_stop(camera, camera.ops->*(by_command ? kind.say_by_command : kind.say),
                                starts ? number : 0);
    if (result != TLM_SUCCESS) return result;
    camera.*kind.running = starts ? number : 0;
    if (starts || by_command) camera.*kind.other = 0;
    if (starts) {
        camera.under_way |= std::exchange(camera.motion, 0);
        look_away(camera.index, 0);
    } else if (!camera.moves()) {
        look_back(camera.index);
    }
    return result;
}

int control_tour(int camera, int client, const char *what, const tour_kind &kind, int action,
                 int number) {
    if (action < TLM_TOUR_STOP || action > TLM_TOUR_BY_COMMAND || number < 0)
        return TLM_BAD_PARAMETER;
    return with_camera(camera, client, what, [&kind, action, number](camera_state &state) {
        return tour(state, kind, action, number);
    });
}

// ---------------------------------------------------------------- outputs

int switch_output(camera_state &camera, int output, bool on) {
    const int result = run(camera, camera.ops->aux_control, output, on ? 1 : 0);
    if (result == TLM_SUCCESS)
        camera.aux = on ? camera.aux | 1 << output : camera.aux & ~(1 << output);
    return result;
}

int control_output(camera_state &camera, int action, int output) {
    const bool is_on = (camera.aux & 1 << output) != 0;
    if (action == TLM_AUX_TOGGLE) return switch_output(camera, output, !is_on);
    if (action != TLM_AUX_PULSE) return switch_output(camera, output, action == TLM_AUX_ON);
    const int result = switch_output(camera, output, true);
    const int then = switch_output(camera, output, false);
    return result != TLM_SUCCESS ? result : then;
}

// ---------------------------------------------------------------- menus

int in_menu(int camera, int client, const char *what, const camera_work &work) {
    return with_camera(camera, client, what, [&work](camera_state &state) {
        if (tlm_protocol_table[state.protocol].poll_mode == 0) return +TLM_UNSUPPORTED;
        return work(state);
    });
}

// ---------------------------------------------------------------- targets

// The dome stops by itself, and a stop is understood meanwhile.
int go_to_target(int camera, int client, const char *what, operation say, int value, int state,
                 std::uint32_t axes) {
    return with_camera(camera, client, what, [=](camera_state &found) {
        restart_park_timer(found.index);
        found.preset = -1;
        const int result = run_stop(found, found.ops->*say, value, state);
        if (result != TLM_SUCCESS) return result;
        look_away_for_preset(found.index, -1);
        found.under_way |= std::exchange(found.motion, 0) | axes;
        return result;
    });
}

} // namespace

int tlm_preset_control(int camera, int client, int preset, int action) {
    static constexpr const char *names[] = {"Goto Preset", "Store Preset", "Clear Preset"};
    if (action < TLM_PRESET_GOTO || action > TLM_PRESET_CLEAR) return TLM_BAD_PARAMETER;
    return with_camera(camera, client, names[action], [preset, action](camera_state &state) {
        if (std::exchange(state.patrol, 0) + std::exchange(state.autopan, 0) != 0)
            look_back(state.index);
        if (action == TLM_PRESET_GOTO) return go_to_preset(state, preset);
        if (action == TLM_PRESET_STORE) return store_preset(state, preset);
        return run(state, state.ops->clear_preset, preset);
    });
}

int tlm_preset_function(int camera, int client, int function, int state) {
    return simply(camera, client, "Preset Function", &tlm_ops::preset_function, function, state);
}

int tlm_patrol(int camera, int client, int action, int number) {
    return control_tour(camera, client, "Patrol", patrols, action, number);
}

int tlm_autopan(int camera, int client, int action, int number) {
    return control_tour(camera, client, "Autopan", autopans, action, number);
}

int tlm_aux_control(int camera, int client, int action, int output) {
    if (action < TLM_AUX_OFF || action > TLM_AUX_PULSE || output < 1 || output > 15)
        return TLM_BAD_PARAMETER;
    return with_camera(camera, client, "Aux control", [action, output](camera_state &state) {
        return control_output(state, action, output);
    });
}

int tlm_aux_on(int camera, int client, int output) {
    return tlm_aux_control(camera, client, TLM_AUX_ON, output);
}
int tlm_aux_toggle(int camera, int client, int output) {
    return tlm_aux_control(camera, client, TLM_AUX_TOGGLE, output);
}
int tlm_aux_pulse(int camera, int client, int output) {
    return tlm_aux_control(camera, client, TLM_AUX_PULSE, output);
}

int tlm_auto_focus(int camera, int client) {
    return simply(camera, client, "Auto Focus", &tlm_ops::auto_focus);
}
int tlm_auto_iris(int camera, int client) {
    return simply(camera, client, "Auto Iris", &tlm_ops::auto_iris);
}
int tlm_colour_mono(int camera, int client) {
    return simply(camera, client, "Colour_mono", &tlm_ops::colour_mono);
}

int tlm_absolute_pan_tilt(int camera, int client, int pan, int tilt) {
    if (pan < 0 || pan > 999 || tilt < 0 || tilt > 999) return TLM_BAD_PARAMETER;
    return go_to_target(camera, client, "Absolute pan tilt", &tlm_ops::absolute_pan_tilt, pan, tilt,
                        TLM_PAN | TLM_TILT);
}

int tlm_relative_pan_tilt(int camera, int client, int pan, int tilt) {
    if (pan < 0 || pan > 100 || tilt < 0 || tilt > 100) return TLM_BAD_PARAMETER;
    return go_to_target(camera, client, "Relative pan tilt", &tlm_ops::relative_pan_tilt, pan, tilt,
                        TLM_PAN | TLM_TILT);
}

int tlm_relative_zoom(int camera, int client, int percent) {
    if (percent < -99 || percent > 99 || percent == 0) return TLM_BAD_PARAMETER;
    return go_to_target(camera, client, "Relative zoom", &tlm_ops::relative_zoom, percent, 0,
                        TLM_ZOOM);
}

int tlm_menu_on(int camera, int client) {
    return in_menu(camera, client, "Menu activation", [](camera_state &state) {
        const int result = run(state, state.ops->menu_on);
        state.menu_open = result == TLM_SUCCESS;
        return result;
    });
}

int tlm_menu_exit(int camera, int client) {
    return in_menu(camera, client, "Exit menu", [](camera_state &state) {
        const int result = run(state, state.ops->menu_exit); // domes have to know that it is open
        state.menu_open = false;
        return result;
    });
}

int tlm_menu_cursor(int camera, int client, int key) {
    const operation say = key == 2   ? &tlm_ops::menu_cursor_up
                          : key == 8 ? &tlm_ops::menu_cursor_down
                          : key == 4 ? &tlm_ops::menu_cursor_left
                          : key == 6 ? &tlm_ops::menu_cursor_right
                                     : nullptr;
    if (say == nullptr) return TLM_BAD_PARAMETER;
    return in_menu(camera, client, "Menu cursor",
                   [say](camera_state &state) { return run(state, state.ops->*say); });
}

int tlm_menu_select(int camera, int client, int value) {
    return simply(camera, client, "Menu item select", &tlm_ops::menu_select, value);
}
int tlm_menu_numeric_key(int camera, int client, int key) {
    return simply(camera, client, "Menu numeric key", &tlm_ops::menu_numeric_key, key);
}

int tlm_define_zone(int camera, int client, int zone, int stage) {
    return simply(camera, client, "Define zone", &tlm_ops::define_zone, zone, stage);
}
int tlm_set_origin(int camera, int client) {
    return simply(camera, client, "Set absolute origin", &tlm_ops::set_origin);
}
int tlm_reset_dome(int camera, int client, int mode) {
    if (mode != 0 && mode != 1) return TLM_BAD_PARAMETER;
    return simply(camera, client, "Reset dome", &tlm_ops::reset_dome, 0, mode);
}

int tlm_select_monitor(int camera, int client, int monitor) {
    return simply(camera, client, "Select monitor", &tlm_ops::select_monitor, monitor);
}
int tlm_alarm_state(int camera, int client, int state) {
    return simply(camera, client, "Alarm state", &tlm_ops::alarm_state, 0, state != 0 ? 1 : 0);
}
int tlm_raw_command(int camera, int client, const char *text, int value) {
    return with_camera(camera, client, "Raw command", [text, value](camera_state &state) {
        return run(state, state.ops->raw_command, value, 0, text);
    });
}

// ---------------------------------------------------------------- a dome's variables

int tlm_read_dome_variable(int camera, int client, const char *name, char *buffer,
                           std::size_t size) {
    std::string value;
    const int result =
        with_camera(camera, client, "Read dome variable", [name, &value](camera_state &state) {
            take_settings(state);
            return state.ops->read_variable({state, 0, 0, name}, value);
        });
    strncpy_term({buffer, size}, result == TLM_SUCCESS ? value : "");
    return result;
}

int tlm_write_dome_variable(int camera, int client, const char *text, std::size_t length) {
    constexpr std::size_t shortest = 3;
    if (length < shortest) return TLM_BAD_PARAMETER;
    return with_camera(camera, client, "Write dome variable", [=](camera_state &state) {
        int result = TLM_SUCCESS;
        for (const std::string &part : str_split({text, length}, '\r')) {
            const std::string line(str_strip_chars(part, "\n"));
            if (line.empty()) continue;
            if (const int failed = run(state, state.ops->write_variable, 0, 0, line); failed != 0)
                result = failed;
            if (result == TLM_TIMEOUT) break; // nobody steers while a dome is waited for
        }
        return result;
    });
}

// ---------------------------------------------------------------- for scripts

const tlm_api tlm_api_table = {
    tlm_change_protocol,
    tlm_init_cameras,
    tlm_assign_port,
    tlm_release_port,
    tlm_select_monitor,
    tlm_motion_control,
    tlm_speed_control,
    tlm_aux_control,
    tlm_aux_toggle,
    tlm_aux_pulse,
    tlm_aux_on,
    tlm_autopan,
    tlm_patrol,
    tlm_preset_control,
    tlm_alarm_state,
    tlm_define_zone,
    tlm_relative_pan_tilt,
    tlm_relative_zoom,
    tlm_raw_command,
};
