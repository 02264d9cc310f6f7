// Vantage domes: messages of any length, whose end byte is marked wherever it occurs inside.
#include "telemetry/drivers/drivers.h"
#include "telemetry/drivers/frames.h"

#include <array>
#include <numeric>
#include <utility>

namespace {

constexpr std::uint8_t escape = 0x1b;
constexpr int presets = 160; // behind them stand 28 zones
constexpr int zones = 28;
constexpr int default_speed = 7;

struct state {
    std::uint8_t pan = 0, tilt = 0, zoom = 0; // signed speeds
    std::uint8_t focus_mode = 2, focus = 0;   // 1 as told, 2 automatic
    std::uint8_t iris_mode = 2, iris = 0;
    int recorded_pattern = 0; // 0 for none
};
std::array<state, tlm_cameras> states;

int send(const tlm_camera &camera, tlm_script &script, const tlm_frame &data) {
    const int address = camera.address + 1;
    if (address < 1 || address > 0xfff) return TLM_BAD_PARAMETER;
    tlm_frame message = {'A', std::uint8_t(0x20 | address >> 8), std::uint8_t(address)};
    append(message, data);
    message.push_back(-std::accumulate(message.begin(), message.end(), int(data.size()) + 4));

    tlm_frame wire;
    for (const std::uint8_t byte : message) {
        wire.push_back(byte);
        if (byte == escape) wire.push_back(0x03);
    }
    wire.insert(wire.end(), {escape, 0x00});
    script.send(wire);
    return TLM_SUCCESS;
}

int send_number(const tlm_camera &camera, tlm_script &script, std::uint8_t group, std::uint8_t what,
                int number) {
    return send(camera, script,
                {0x40, group, what, std::uint8_t(number >> 8), std::uint8_t(number)});
}

int send_tour(const tlm_camera &camera, tlm_script &script, std::uint8_t group, std::uint8_t what,
              int number) {
    return send(camera, script, {0x40, group, what, std::uint8_t(number)});
}

int init(const tlm_request &request, tlm_script &script) {
    states[request.camera.index] = {};
    send(request.camera, script, {0x40, 0x0b, 0x02, 0, 0, 0, 0, 0});
    return send(request.camera, script, {0x40, 0x15, 0x02});
}

// ---------------------------------------------------------------- motion

// What a preset or tour has ended isn't in the camera's motion any more.
int send_motion(const tlm_camera &camera, tlm_script &script) {
    state &now = states[camera.index];
    if ((camera.motion & TLM_PAN) == 0) now.pan = 0;
    if ((camera.motion & TLM_TILT) == 0) now.tilt = 0;
    if ((camera.motion & TLM_ZOOM) == 0) now.zoom = 0;
    return send(camera, script, {0x02, 0x40, now.pan, now.tilt, now.zoom});
}

std::uint8_t speed_byte(int speed, int way) {
    return std::uint8_t(way * (speed_of(speed) * 17 >> 1));
}

struct axis {
    std::uint8_t state::*value;
    int tlm_camera::*speed;
    std::uint32_t forward, backward; // motion bits
};
constexpr axis pan = {&state::pan, &tlm_camera::pan_speed, TLM_PAN_RIGHT, TLM_PAN_LEFT};
constexpr axis tilt = {&state::tilt, &tlm_camera::tilt_speed, TLM_TILT_UP, TLM_TILT_DOWN};
constexpr axis zoom = {&state::zoom, &tlm_camera::zoom_speed, TLM_ZOOM_IN, TLM_ZOOM_OUT};

// Way: 1, -1, or 0 to stop. A camera whose speed nobody has chosen moves at the usual one.
template <const axis &which, int way> int move(const tlm_request &request, tlm_script &script) {
    const int speed = request.camera.*which.speed;
    states[request.camera.index].*which.value = speed_byte(speed != 0 ? speed : default_speed, way);
    return send_motion(request.camera, script);
}

template <const axis &which> int set_speed(const tlm_request &request, tlm_script &script) {
    const std::uint32_t motion = request.camera.motion;
    if (request.value != 0 && (motion & (which.forward | which.backward)) == 0) return TLM_SUCCESS;
    states[request.camera.index].*which.value =
        speed_byte(request.value, (motion & which.backward) != 0 ? -1 : 1);
    return send_motion(request.camera, script);
}

int stop_all(const tlm_request &request, tlm_script &script) {
    state &now = states[request.camera.index];
    now.pan = now.tilt = now.zoom = 0;
    return send_motion(request.camera, script);
}

// ---------------------------------------------------------------- the lens

int send_lens(const tlm_camera &camera, tlm_script &script) {
    const state &now = states[camera.index];
    return send(camera, script, {0x03, 0x40, now.focus_mode, now.focus, now.iris_mode, now.iris});
}

template <int mode, int value> int focus(const tlm_request &request, tlm_script &script) {
    states[request.camera.index].focus_mode = mode;
    states[request.camera.index].focus = value;
    return send_lens(request.camera, script);
}

template <int mode, int value> int iris(const tlm_request &request, tlm_script &script) {
    states[request.camera.index].iris_mode = mode;
    states[request.camera.index].iris = value;
    return send_lens(request.camera, script);
}

// ---------------------------------------------------------------- presets, zones and tours

int zone(const tlm_camera &camera, tlm_script &script, int number, int stage) {
    static constexpr std::uint8_t stages[] = {0x01, 0x05, 0x02}; // begin, end, show
    if (number < 1 || number > zones || stage < 0 || stage > 2) return TLM_BAD_PARAMETER;
    return send_number(camera, script, 0x07, stages[stage], number);
}

int define_zone(const tlm_request &request, tlm_script &script) {
    return zone(request.camera, script, request.value, request.state);
}

template <int what, int zone_stage> int preset(const tlm_request &request, tlm_script &script) {
    if (request.value > presets)
        return zone(request.camera, script, request.value - presets, zone_stage);
    if (request.value < 0) return TLM_BAD_PARAMETER;
    return send_number(request.camera, script, 0x04, what, request.value);
}

int clear_preset(const tlm_request &request, tlm_script &script) {
    if (request.value < 0) return TLM_BAD_PARAMETER;
    if (request.value <= presets) return TLM_UNSUPPORTED;
    return zone(request.camera, script, request.value - presets, 1);
}

int record_pattern(const tlm_request &request, tlm_script &script) {
    if (request.value < 1 || request.value > 3) return TLM_BAD_PARAMETER;
    states[request.camera.index].recorded_pattern = request.value;
    return send_tour(request.camera, script, 0x12, 0x01, request.value);
}

int menu_select(const tlm_request &request, tlm_script &script) {
    const int recorded = std::exchange(states[request.camera.index].recorded_pattern, 0);
    if (recorded == 0) return TLM_SUCCESS;
    return send_tour(request.camera, script, 0x12, 0x02, recorded);
}

// 1 to 3 are patterns, 4 to 8 tours of presets.
int run_tour(const tlm_request &request, tlm_script &script) {
    const tlm_camera &camera = request.camera;
    const int number = request.value != 0 ? request.value : camera.patrol;
    const bool runs = request.value != 0;
    if (number >= 1 && number <= 3)
        return send_tour(camera, script, 0x12, runs ? 0x03 : 0x06, number);
    if (number >= 4 && number <= 8)
        return send_tour(camera, script, 0x05, runs ? 0x02 : 0x01, number - 3);
    if (runs) return TLM_BAD_PARAMETER;
    const int result = send_tour(camera, script, 0x05, 0x01, 0);
    return result == TLM_SUCCESS ? send_tour(camera, script, 0x12, 0x06, 0) : result;
}

} // namespace

const tlm_ops vantage_ops = {
    .init = init,
    .goto_preset = preset<0x02, 2>,
    .store_preset = preset<0x01, 0>,
    .stop_patrol = run_tour,
    .zoom_in = move<zoom, 1>,
    .zoom_out = move<zoom, -1>,
    .zoom_stop = move<zoom, 0>,
    .focus_near = focus<1, 0xc0>,
    .focus_far = focus<1, 0x40>,
    .focus_stop = focus<1, 0>,
    .iris_open = iris<1, 0x40>,
    .iris_close = iris<1, 0xc0>,
    .iris_stop = iris<1, 0>,
    .pan_left = move<pan, -1>,
    .pan_right = move<pan, 1>,
    .pan_stop = move<pan, 0>,
    .tilt_up = move<tilt, 1>,
    .tilt_down = move<tilt, -1>,
    .tilt_stop = move<tilt, 0>,
    .stop_all = stop_all,
    .tilt_speed = set_speed<tilt>,
    .pan_speed = set_speed<pan>,
    .zoom_speed = set_speed<zoom>,
    .clear_preset = clear_preset,
    .auto_focus = focus<2, 0>,
    .auto_iris = iris<2, 0>,
    .menu_select = menu_select,
    .status_poll = tlm_nothing_to_do,
    .patrol_select = record_pattern,
    .define_zone = define_zone,
};
