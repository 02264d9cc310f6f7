// Kalatel: a camera moves for as long as it hears its movements again and again, one command for
// each axis, and stops when they no longer come.
#include "telemetry/drivers/drivers.h"
#include "telemetry/drivers/frames.h"

#include <array>

namespace {

// At 4800 baud a full round of ten movements takes this long.
constexpr std::uint32_t round_ms = 80;

enum command : std::uint8_t {
    cmd_pan_right = 0x81,
    cmd_store_preset = 0x82,
    cmd_goto_preset = 0x83,
    cmd_tilt_up = 0x88,
    cmd_tilt_down = 0x8a,
    cmd_scan = 0x8b,
    cmd_tour = 0x8c,
    cmd_pan_left = 0x91, // with 4 it ends tours and scans
    cmd_auto_focus = 0x9c,
    cmd_menu = 0x9e,
    cmd_zoom_out = 0xa0,
    cmd_focus_far = 0xa1,
    cmd_iris_close = 0xa2,
    cmd_zoom_in = 0xa8,
    cmd_focus_near = 0xa9,
    cmd_iris_open = 0xaa,
};
constexpr std::uint8_t key_up = 0x21, key_down = 0x22, key_right = 0x23, key_left = 0x24;

enum axis { pan, tilt, zoom, focus, iris, axes };
constexpr std::uint32_t motion_of[] = {TLM_PAN, TLM_TILT, TLM_ZOOM, TLM_FOCUS, TLM_IRIS};
struct movement {
    std::uint8_t command = 0; // 0: the axis rests
    std::uint8_t data = 0;
};
std::array<std::array<movement, axes>, tlm_cameras> movements;

std::uint8_t speed_byte(int speed) {
    return std::uint8_t(speed_of(speed) * 2);
}

bool has_number(const tlm_camera &camera) {
    return camera.address >= 0 && camera.address <= 0xff;
}

int send(const tlm_camera &camera, tlm_script &script, std::uint8_t code, int data) {
    if (!has_number(camera)) return TLM_BAD_PARAMETER;
    script.send({std::uint8_t(camera.address), code, std::uint8_t(data)});
    return TLM_SUCCESS;
}

// What a preset or tour has ended isn't in the camera's motion any more.
int keep_moving(const tlm_camera &camera, tlm_script &script) {
    if (!has_number(camera)) return TLM_BAD_PARAMETER;
    tlm_frame round;
    for (int which = pan; which < axes; ++which) {
        movement &each = movements[camera.index][which];
        if ((camera.motion & motion_of[which]) == 0) each = {};
        if (each.command != 0)
            round.insert(round.end(), {std::uint8_t(camera.address), each.command, each.data});
    }
    script.replace_repeated();
    if (round.empty())
        script.pause(0); // silence is the stop
    else
        script.repeat(round, round_ms);
    return TLM_SUCCESS;
}

int init(const tlm_request &request, tlm_script &) {
    movements[request.camera.index] = {};
    return TLM_SUCCESS;
}

// ---------------------------------------------------------------- motion

int speed_on(const tlm_camera &camera, axis which) {
    switch (which) {
    case pan: return speed_byte(camera.pan_speed);
    case tilt: return speed_byte(camera.tilt_speed);
    case zoom: return speed_byte(camera.zoom_speed);
    default: return 0;
    }
}

// An open menu gets the key, too.
template <axis which, command code, std::uint8_t menu_key = 0>
int start(const tlm_request &request, tlm_script &script) {
    const tlm_camera &camera = request.camera;
    if (menu_key != 0 && camera.menu_open) send(camera, script, cmd_menu, menu_key);
    movements[camera.index][which] = {code, std::uint8_t(speed_on(camera, which))};
    return keep_moving(camera, script);
}

template <axis which> int stop(const tlm_request &request, tlm_script &script) {
    movements[request.camera.index][which] = {};
    return keep_moving(request.camera, script);
}

int stop_all(const tlm_request &request, tlm_script &script) {
    movements[request.camera.index] = {};
    return keep_moving(request.camera, script);
}

template <axis which, tlm_motion one, command one_way, tlm_motion other, command other_way>
int set_speed(const tlm_request &request, tlm_script &script) {
    if (request.value == 0) return stop<which>(request, script);
    const std::uint32_t motion = request.camera.motion;
    if ((motion & (one | other)) == 0) return TLM_SUCCESS;
    movements[request.camera.index][which] = {(motion & one) != 0 ? one_way : other_way,
                                              speed_byte(request.value)};
    return keep_moving(request.camera, script);
}

int auto_focus(const tlm_request &request, tlm_script &script) {
    movements[request.camera.index][focus] = {};
    send(request.camera, script, cmd_auto_focus, 0);
    return keep_moving(request.camera, script);
}

// ---------------------------------------------------------------- presets, tours and the menu

template <command code> int preset(const tlm_request &request, tlm_script &script) {
    if (request.value < 0 || request.value > 63) return TLM_BAD_PARAMETER;
    return send(request.camera, script, code, request.value);
}

template <command code> int tour(const tlm_request &request, tlm_script &script) {
    if (request.value < 0 || request.value > 0xff) return TLM_BAD_PARAMETER;
    if (request.value == 0) return send(request.camera, script, cmd_pan_left, 4);
    return send(request.camera, script, code, request.value);
}

template <std::uint8_t key> int menu_key(const tlm_request &request, tlm_script &script) {
    return send(request.camera, script, cmd_menu, key);
}

int menu_on(const tlm_request &request, tlm_script &script) {
    for (const std::uint8_t key : {0x2b, 0x3a, 0x28}) send(request.camera, script, cmd_menu, key);
    return TLM_SUCCESS;
}

int menu_select(const tlm_request &request, tlm_script &script) {
    static constexpr std::uint8_t keys[] = {0x26, 0x28, 0x27, 0x2d, 0x20};
    if (request.value < 0 || request.value >= int(std::size(keys))) return TLM_BAD_PARAMETER;
    return send(request.camera, script, cmd_menu, keys[request.value]);
}

int menu_digit(const tlm_request &request, tlm_script &script) {
    if (request.value < 0 || request.value > 9) return TLM_BAD_PARAMETER;
    return send(request.camera, script, cmd_menu, request.value + 0x10);
}

} // namespace

const tlm_ops kalatel_ops = {
    .init = init,
    .goto_preset = preset<cmd_goto_preset>,
    .store_preset = preset<cmd_store_preset>,
    .stop_patrol = tour<cmd_tour>,
    .zoom_in = start<zoom, cmd_zoom_in>,
    .zoom_out = start<zoom, cmd_zoom_out>,
    .zoom_stop = stop<zoom>,
    .focus_near = start<focus, cmd_focus_near>,
    .focus_far = start<focus, cmd_focus_far>,
    .focus_stop = stop<focus>,
    .iris_open = start<iris, cmd_iris_open>,
    .iris_close = start<iris, cmd_iris_close>,
    .iris_stop = stop<iris>,
    .pan_left = start<pan, cmd_pan_left, key_left>,
    .pan_right = start<pan, cmd_pan_right, key_right>,
    .pan_stop = stop<pan>,
    .tilt_up = start<tilt, cmd_tilt_up, key_up>,
    .tilt_down = start<tilt, cmd_tilt_down, key_down>,
    .tilt_stop = stop<tilt>,
    .stop_all = stop_all,
    .tilt_speed = set_speed<tilt, TLM_TILT_UP, cmd_tilt_up, TLM_TILT_DOWN, cmd_tilt_down>,
    .pan_speed = set_speed<pan, TLM_PAN_LEFT, cmd_pan_left, TLM_PAN_RIGHT, cmd_pan_right>,
    .zoom_speed = set_speed<zoom, TLM_ZOOM_IN, cmd_zoom_in, TLM_ZOOM_OUT, cmd_zoom_out>,
    .release_camera = stop_all,
    .patrol_goto_preset = tour<cmd_scan>,
    .auto_focus = auto_focus,
    .menu_on = menu_on,
    .menu_exit = menu_key<0x2f>,
    .menu_cursor_up = menu_key<key_up>,
    .menu_cursor_down = menu_key<key_down>,
    .menu_cursor_left = menu_key<key_left>,
    .menu_cursor_right = menu_key<key_right>,
    .menu_select = menu_select,
    .menu_numeric_key = menu_digit,
};
