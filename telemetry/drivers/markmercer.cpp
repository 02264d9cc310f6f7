// Mark Mercer: commands as text in brackets. One of them lists every axis that moves, with its
// direction and speed.
#include "runtime/text/text.h"
#include "telemetry/drivers/drivers.h"
#include "telemetry/drivers/frames.h"

#include <array>
#include <string>
#include <utility>

namespace {

constexpr std::uint32_t gap_ms = 30;
constexpr int cameras = 32;
constexpr int presets = 130;

struct state {
    char pan = 0, tilt = 0, zoom = 0, focus = 0, iris = 0; // the direction's letter, 0 at rest
    int recorded_preset = 0;                               // 0 for none
};
std::array<state, tlm_cameras> states;
bool zone_toggle = false;

int number_of(const tlm_camera &camera) {
    return camera.address + 1;
}
bool has_number(const tlm_camera &camera) {
    return camera.index < cameras && number_of(camera) >= 1 && number_of(camera) <= 999;
}

int send(const tlm_camera &camera, tlm_script &script, const std::string &text) {
    if (!has_number(camera)) return TLM_BAD_PARAMETER;
    script.send(tlm_frame(text.begin(), text.end()));
    script.pause(gap_ms);
    return TLM_SUCCESS;
}

int send_short(const tlm_camera &camera, tlm_script &script, const std::string &command) {
    return send(camera, script, str_printf("[@%02d%s]", number_of(camera), command.c_str()));
}
// Some functions want three digits.
int send_long(const tlm_camera &camera, tlm_script &script, const std::string &command) {
    return send(camera, script, str_printf("[@%03d%s]", number_of(camera), command.c_str()));
}

// ---------------------------------------------------------------- motion

// What a preset or tour has ended isn't in the camera's motion any more.
void forget_ended(const tlm_camera &camera) {
    state &now = states[camera.index];
    const auto moves = [&](std::uint32_t axis) { return (camera.motion & axis) != 0; };
    if (!moves(TLM_PAN)) now.pan = 0;
    if (!moves(TLM_TILT)) now.tilt = 0;
    if (!moves(TLM_ZOOM)) now.zoom = 0;
    if (!moves(TLM_FOCUS)) now.focus = 0;
    if (!moves(TLM_IRIS)) now.iris = 0;
}

int send_motion(const tlm_camera &camera, tlm_script &script) {
    static constexpr int turn_speeds[] = {5,  5,  5,  10, 10, 15, 15, 20,
                                          25, 30, 35, 40, 45, 50, 55, 60};
    static constexpr int zoom_speeds[] = {5,  5,  5,  5,  10, 10, 10, 15,
                                          15, 15, 20, 20, 20, 25, 25, 30};
    forget_ended(camera);
    const state &now = states[camera.index];
    std::string moving;
    const auto add = [&](char letter, const int *speeds = nullptr, int speed = 0) {
        if (letter == 0) return;
        moving += letter;
        if (speed > 0) moving += str_printf("%02d", speeds[speed_of(speed)]);
    };
    add(now.pan, turn_speeds, camera.pan_speed);
    add(now.tilt, turn_speeds, camera.tilt_speed);
    add(now.zoom, zoom_speeds, camera.zoom_speed);
    add(now.focus);
    add(now.iris);
    return send_short(camera, script, moving.empty() ? "*" : "T" + moving);
}

// Letter 0 stops the axis.
template <char state::*axis, char letter> int move(const tlm_request &request, tlm_script &script) {
    states[request.camera.index].*axis = letter;
    return send_motion(request.camera, script);
}

template <char state::*axis> int set_speed(const tlm_request &request, tlm_script &script) {
    if (request.value < 1) states[request.camera.index].*axis = 0;
    script.paced(tlm_script::waiting::newest_motion, 0);
    return send_motion(request.camera, script);
}

int stop_all(const tlm_request &request, tlm_script &script) {
    state &now = states[request.camera.index];
    now = {.recorded_preset = now.recorded_preset};
    return send_motion(request.camera, script);
}

// ---------------------------------------------------------------- presets

// "%02d" also writes the three digits of numbers above 99.
template <const char *format> int preset(const tlm_request &request, tlm_script &script) {
    if (request.value < 0 || request.value > presets) return TLM_BAD_PARAMETER;
    return send_short(request.camera, script, str_printf(format, request.value));
}
constexpr char goto_format[] = "L%02d", clear_format[] = "XE%02d";

int store_preset(const tlm_request &request, tlm_script &script) {
    const int number = request.value;
    if (number < 0 || number > presets) return TLM_BAD_PARAMETER;
    const char *zone = number <= 30    ? "YNNN"
                       : number <= 60  ? "NYNN"
                       : number <= 90  ? "NNYN"
                       : number <= 120 ? "NNNY"
                                       : "NNNN";
    return send_short(request.camera, script, str_printf("P%02d0103%s", number, zone));
}

// ---------------------------------------------------------------- tours, zones and the output

int run_tour(const tlm_request &request, tlm_script &script) {
    const tlm_camera &camera = request.camera;
    switch (request.value) {
    case 0: {
        const int result = send_long(camera, script, "X8");
        return result == TLM_SUCCESS ? stop_all(request, script) : result;
    }
    case 1:
    case 2:
    case 3:
    case 4:
    case 5: return send_short(camera, script, str_printf("XP%d", request.value));
    case 6: return send_short(camera, script, "XP0");
    case 7:
    case 8: return send_long(camera, script, str_printf("L%03d", 126 + request.value));
    case 11:
    case 12:
    case 14:
    case 15: return send_short(camera, script, str_printf("CP%d", request.value - 10));
    default: return TLM_BAD_PARAMETER;
    }
}

int record_pattern(const tlm_request &request, tlm_script &script) {
    if (request.value != 7 && request.value != 8) return TLM_BAD_PARAMETER;
    int &recorded = states[request.camera.index].recorded_preset;
    recorded = 126 + request.value;
    return send_long(request.camera, script, str_printf("P%03d", recorded));
}

int menu_select(const tlm_request &request, tlm_script &script) {
    if (std::exchange(states[request.camera.index].recorded_preset, 0) == 0) return TLM_BAD_CONTEXT;
    return send_long(request.camera, script, "X8");
}

int define_zone(const tlm_request &request, tlm_script &script) {
    const tlm_camera &camera = request.camera;
    if (request.value < 1 || request.value > 8 || !has_number(camera)) return TLM_BAD_PARAMETER;
    switch (request.state) {
    case 0:
        send_long(camera, script, "XMP0E");
        script.pause(100);
        return send_long(camera, script, "XMP0E");
    case 1: return send_long(camera, script, "XMP0F");
    case 2:
        zone_toggle = !zone_toggle;
        return send_long(camera, script, zone_toggle ? "XMP00" : "XMP01");
    default: return TLM_BAD_PARAMETER;
    }
}

int aux_control(const tlm_request &request, tlm_script &script) {
    if (request.value != 3 || request.state < 0 || request.state > 1) return TLM_BAD_PARAMETER;
    return send_short(request.camera, script, request.state != 0 ? "X2" : "X3");
}

int init(const tlm_request &request, tlm_script &) {
    states[request.camera.index] = {};
    return TLM_SUCCESS;
}

} // namespace

const tlm_ops markmercer_ops = {
    .init = init,
    .aux_control = aux_control,
    .goto_preset = preset<goto_format>,
    .store_preset = store_preset,
    .stop_patrol = run_tour,
    .zoom_in = move<&state::zoom, 'I'>,
    .zoom_out = move<&state::zoom, 'O'>,
    .zoom_stop = move<&state::zoom, 0>,
    .focus_near = move<&state::focus, 'N'>,
    .focus_far = move<&state::focus, 'F'>,
    .focus_stop = move<&state::focus, 0>,
    .iris_open = move<&state::iris, 'E'>,
    .iris_close = move<&state::iris, 'C'>,
    .iris_stop = move<&state::iris, 0>,
    .pan_left = move<&state::pan, 'L'>,
    .pan_right = move<&state::pan, 'R'>,
    .pan_stop = move<&state::pan, 0>,
    .tilt_up = move<&state::tilt, 'U'>,
    .tilt_down = move<&state::tilt, 'D'>,
    .tilt_stop = move<&state::tilt, 0>,
    .stop_all = stop_all,
    .tilt_speed = set_speed<&state::tilt>,
    .pan_speed = set_speed<&state::pan>,
    .zoom_speed = set_speed<&state::zoom>,
    .clear_preset = preset<clear_format>,
    .menu_select = menu_select,
    .patrol_select = record_pattern,
    .define_zone = define_zone,
};
