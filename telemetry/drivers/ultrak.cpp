// Ultrak domes: frames of six bytes, whose last one holds three check bits. Presets and tours are
// edited in the dome's menu, by the keys that somebody would press there.
#include "telemetry/drivers/drivers.h"
#include "telemetry/drivers/frames.h"

#include <array>
#include <utility>

namespace {

constexpr std::uint32_t key_ms = 600; // how long a menu wants a key to be held
constexpr std::uint32_t store_ms = 1500;
constexpr int cameras = 32;
constexpr std::uint8_t rest = 0x80; // of pan, tilt and zoom; one way above, the other below

constexpr std::uint8_t enter = 0x0d, escape = 0x1b;
enum command : std::uint8_t {
    cmd_key = 0x4a,
    cmd_edit_patrol = 0x4b,
    cmd_function = 0x50, // the presets, too
    cmd_edit_preset = 0x51,
    cmd_run_pattern = 0x53,
};

struct state {
    std::uint8_t outputs = 0;
    int recorded_patrol = 0; // 0 for none
};
std::array<state, tlm_cameras> states;

std::uint8_t with_check_bits(const tlm_frame &frame) {
    const int folded =
        (frame[0] ^ frame[3]) << 2 ^ (frame[1] ^ frame[4]) << 1 ^ frame[2] ^ (frame[5] & 0x1f);
    const int mixed = folded ^ folded >> 3 ^ folded << 3 ^ folded << 6;
    return std::uint8_t((frame[5] & 0x1f) | (mixed & 0xe0));
}

int send(const tlm_camera &camera, tlm_script &script, std::uint8_t kind, tlm_frame said) {
    if (camera.index >= cameras || camera.address < 0 || camera.address > 0xff)
        return TLM_BAD_PARAMETER;
    said.insert(said.begin(), {kind, std::uint8_t(camera.address)});
    said[5] = with_check_bits(said);
    script.send(said);
    return TLM_SUCCESS;
}

int send_command(const tlm_camera &camera, tlm_script &script, command code, int argument) {
    return send(camera, script, 0xb0, {code, std::uint8_t(argument), 0, 0});
}

int type(const tlm_camera &camera, tlm_script &script, std::initializer_list<int> keys) {
    for (const int key : keys)
        if (const int result = send_command(camera, script, cmd_key, key); result != TLM_SUCCESS)
            return result;
    return TLM_SUCCESS;
}

// ---------------------------------------------------------------- motion

// In a menu every speed is the usual one, and the cursor moves by a field each time.
std::uint8_t speed_byte(const tlm_camera &camera, int speed, tlm_motion up, tlm_motion down,
                        bool in_menu) {
    if ((camera.motion & (up | down)) == 0) return rest;
    speed = speed_of(speed);
    if (in_menu && speed > 0) speed = 7;
    const int distance = speed * 17 / 2;
    return std::uint8_t((camera.motion & up) != 0 ? rest + distance : rest - distance);
}

int send_motion(const tlm_camera &camera, tlm_script &script) {
    static constexpr motion_bit lens[] = {{TLM_IRIS_OPEN, 0x02},
                                          {TLM_IRIS_CLOSE, 0x04},
                                          {TLM_FOCUS_NEAR, 0x08},
                                          {TLM_FOCUS_FAR, 0x10}};
    const bool menu = camera.menu_open;
    return send(camera, script, 0x00,
                {speed_byte(camera, camera.pan_speed, TLM_PAN_RIGHT, TLM_PAN_LEFT, menu),
                 speed_byte(camera, camera.tilt_speed, TLM_TILT_DOWN, TLM_TILT_UP, menu),
                 speed_byte(camera, camera.zoom_speed, TLM_ZOOM_IN, TLM_ZOOM_OUT, false),
                 motion_bits(camera, lens)});
}

int motion(const tlm_request &request, tlm_script &script) {
    return send_motion(request.camera, script);
}

template <int tlm_camera::*speed> int start(const tlm_request &request, tlm_script &script) {
    const int result = send_motion(request.camera, script);
    if (result == TLM_SUCCESS && request.camera.menu_open && request.camera.*speed > 0)
        script.pause(key_ms);
    return result;
}

template <std::uint32_t axis> int set_speed(const tlm_request &request, tlm_script &script) {
    if ((request.camera.motion & axis) == 0) return TLM_SUCCESS;
    return send_motion(request.camera, script);
}

// The keys of the iris, held for a moment.
int press(const tlm_camera &camera, tlm_script &script, tlm_motion key) {
    tlm_camera pressed = camera;
    pressed.motion = (camera.motion & ~TLM_IRIS) | key;
    if (const int result = send_motion(pressed, script); result != TLM_SUCCESS) return result;
    script.pause(key_ms);
    pressed.motion &= ~TLM_IRIS;
    return send_motion(pressed, script);
}

int stop_all(const tlm_request &request, tlm_script &script) {
    return send(request.camera, script, 0x00, {rest, rest, rest, 0});
}

// ---------------------------------------------------------------- presets

template <int number> int function(const tlm_request &request, tlm_script &script) {
    return send_command(request.camera, script, cmd_function, number);
}

bool is_preset(int number) {
    return number >= 0 && number <= 99;
}

int goto_preset(const tlm_request &request, tlm_script &script) {
    if (!is_preset(request.value)) return TLM_BAD_PARAMETER;
    return send_command(request.camera, script, cmd_function, request.value);
}

int store_preset(const tlm_request &request, tlm_script &script) {
    if (!is_preset(request.value)) return TLM_BAD_PARAMETER;
    const int tens = '0' + request.value / 10, ones = '0' + request.value % 10;
    const tlm_camera &camera = request.camera;
    if (const int result = send_command(camera, script, cmd_edit_preset, 0); result != TLM_SUCCESS)
        return result;
    type(camera, script, {tens, ones, enter, 'P', 'S', tens, ones, 0x20 + request.value % 10});
    script.pause(store_ms);
    return type(camera, script, {enter, 'S'});
}

int clear_preset(const tlm_request &request, tlm_script &script) {
    if (!is_preset(request.value)) return TLM_BAD_PARAMETER;
    const int tens = '0' + request.value / 10, ones = '0' + request.value % 10;
    if (const int result = send_command(request.camera, script, cmd_edit_preset, 0);
        result != TLM_SUCCESS)
        return result;
    return type(request.camera, script, {tens, ones, enter, enter, 'D', escape});
}

// ---------------------------------------------------------------- patrols, outputs and the menu

// 1 to 3 are the dome's own, 4 to 13 those that its menu edits.
int run_patrol(const tlm_request &request, tlm_script &script) {
    const tlm_camera &camera = request.camera;
    if (request.value < 0 || request.value > 13) return TLM_BAD_PARAMETER;
    if (request.value >= 4) return send_command(camera, script, cmd_run_pattern, request.value - 4);
    if (request.value >= 1) return send_command(camera, script, cmd_function, request.value + 79);
    // Any movement ends one.
    const int result = send(camera, script, 0x00, {0x70, rest, rest, 0});
    return result == TLM_SUCCESS ? stop_all(request, script) : result;
}

int record_patrol(const tlm_request &request, tlm_script &script) {
    if (request.value < 1 || request.value > 13) return TLM_BAD_PARAMETER;
    const tlm_camera &camera = request.camera;
    states[camera.index].recorded_patrol = request.value;
    if (request.value <= 3) return send_command(camera, script, cmd_function, request.value + 82);
    if (const int result = send_command(camera, script, cmd_edit_patrol, 0); result != TLM_SUCCESS)
        return result;
    const int name = request.value - 4 + '0';
    return type(camera, script, {name, enter, 'V', 'S', name, ' ', enter});
}

int menu_select(const tlm_request &request, tlm_script &script) {
    const tlm_camera &camera = request.camera;
    switch (request.value) {
    case 0: {
        const int recorded = std::exchange(states[camera.index].recorded_patrol, 0);
        if (recorded == 0) return press(camera, script, TLM_IRIS_OPEN);
        if (recorded <= 3) return send_command(camera, script, cmd_function, 86);
        return type(camera, script, {enter, 'S', escape});
    }
    case 1: return type(camera, script, {enter});
    case 2: return type(camera, script, {'S', escape});
    case 3: return type(camera, script, {escape});
    default: return TLM_BAD_PARAMETER;
    }
}

int menu_exit(const tlm_request &request, tlm_script &script) {
    return press(request.camera, script, TLM_IRIS_CLOSE);
}

int menu_digit(const tlm_request &request, tlm_script &script) {
    if (request.value < 0 || request.value > 9) return TLM_BAD_PARAMETER;
    return type(request.camera, script, {'0' + request.value});
}

int aux_control(const tlm_request &request, tlm_script &script) {
    if (request.value < 1 || request.value > 6 || request.state < 0 || request.state > 1)
        return TLM_BAD_PARAMETER;
    std::uint8_t &on = states[request.camera.index].outputs;
    const int bit = 1 << (request.value - 1);
    on = std::uint8_t(request.state != 0 ? on | bit : on & ~bit);
    return send(request.camera, script, 0xb0, {0xf5, on, std::uint8_t(~on & 0x3f), 0});
}

int init(const tlm_request &request, tlm_script &) {
    states[request.camera.index] = {};
    return TLM_SUCCESS;
}

} // namespace

const tlm_ops ultrak_ops = {
    .init = init,
    .aux_control = aux_control,
    .goto_preset = goto_preset,
    .store_preset = store_preset,
    .stop_patrol = run_patrol,
    .zoom_in = motion,
    .zoom_out = motion,
    .zoom_stop = motion,
    .focus_near = motion,
    .focus_far = motion,
    .focus_stop = motion,
    .iris_open = motion,
    .iris_close = motion,
    .iris_stop = motion,
    .pan_left = start<&tlm_camera::pan_speed>,
    .pan_right = start<&tlm_camera::pan_speed>,
    .pan_stop = motion,
    .tilt_up = start<&tlm_camera::tilt_speed>,
    .tilt_down = start<&tlm_camera::tilt_speed>,
    .tilt_stop = motion,
    .stop_all = stop_all,
    .tilt_speed = set_speed<TLM_TILT>,
    .pan_speed = set_speed<TLM_PAN>,
    .zoom_speed = set_speed<TLM_ZOOM>,
    .clear_preset = clear_preset,
    .auto_iris = function<92>,
    .menu_on = function<90>,
    .menu_exit = menu_exit,
    .menu_select = menu_select,
    .menu_numeric_key = menu_digit,
    .patrol_select = record_patrol,
};
