// Philips, over RS-485 and RS-232: one packet tells the whole motion, another one a function.
#include "telemetry/drivers/drivers.h"
#include "telemetry/drivers/frames.h"

#include <array>
#include <numeric>
#include <utility>

namespace {

constexpr std::uint32_t gap_ms = 20;
constexpr std::uint32_t preparation_ms = 250;
constexpr int cameras = 32;

std::array<int, tlm_cameras> recorded_tours; // 0 for none

int send(const tlm_camera &camera, tlm_script &script, std::uint8_t kind, tlm_frame data) {
    if (camera.index >= cameras || camera.address < 0 || camera.address > 0xffff)
        return TLM_BAD_PARAMETER;
    data.insert(data.begin(),
                {kind, std::uint8_t(camera.address >> 8), std::uint8_t(camera.address)});
    data.push_back(std::accumulate(data.begin(), data.end(), 0) & 0x7f);
    script.send(data);
    script.pause(gap_ms);
    return TLM_SUCCESS;
}

int send_command(const tlm_camera &camera, tlm_script &script, int one, int two) {
    return send(camera, script, 0x86, {0x07, std::uint8_t(one), std::uint8_t(two)});
}

// ---------------------------------------------------------------- motion

// The speeds of resting axes are told where the request is about them (`told`, motion bits).
int send_motion(const tlm_camera &camera, tlm_script &script, std::uint32_t told = 0) {
    static constexpr motion_bit lens[] = {
        {TLM_FOCUS_FAR, 0x01}, {TLM_IRIS_CLOSE, 0x02}, {TLM_IRIS_OPEN, 0x04}};
    static constexpr motion_bit directions[] = {
        {TLM_PAN_RIGHT, 0x01}, {TLM_PAN_LEFT, 0x02}, {TLM_TILT_DOWN, 0x04}, {TLM_TILT_UP, 0x08},
        {TLM_ZOOM_OUT, 0x10},  {TLM_ZOOM_IN, 0x20},  {TLM_FOCUS_NEAR, 0x40}};
    told |= camera.motion;
    int speeds = 0;
    if ((told & TLM_TILT) != 0) speeds |= speed_of(camera.tilt_speed);
    if ((camera.motion & TLM_ZOOM) != 0) speeds |= speed_of(camera.zoom_speed) / 2 << 4;
    int pan = motion_bits(camera, lens);
    if ((told & TLM_PAN) != 0) pan |= speed_of(camera.pan_speed) << 3;
    return send(camera, script, 0x87,
                {0x05, std::uint8_t(speeds), std::uint8_t(pan), motion_bits(camera, directions)});
}

template <std::uint32_t told = 0> int motion(const tlm_request &request, tlm_script &script) {
    return send_motion(request.camera, script, told);
}

// A resting axis hears its speed again when it moves.
template <std::uint32_t told> int set_speed(const tlm_request &request, tlm_script &script) {
    script.paced(tlm_script::waiting::newest_motion, 0);
    return send_motion(request.camera, script, told);
}

int stop_all(const tlm_request &request, tlm_script &script) {
    return send(request.camera, script, 0x87, {0x05, 0, 0, 0});
}

// Presses a key of the lens for a moment: so the dome's menu is worked, and left.
int press(const tlm_camera &camera, tlm_script &script, std::uint32_t key) {
    tlm_camera pressed = camera;
    pressed.motion |= key;
    if (const int result = send_motion(pressed, script); result != TLM_SUCCESS) return result;
    pressed.motion &= ~key;
    return send_motion(pressed, script);
}

// ---------------------------------------------------------------- functions

template <int one, int two> int function(const tlm_request &request, tlm_script &script) {
    return send_command(request.camera, script, one, two);
}

// Some functions work only behind this one, and a moment later.
int prepared(const tlm_camera &camera, tlm_script &script, int one, int two) {
    if (const int result = send_command(camera, script, 0x02, 0x5a); result != TLM_SUCCESS)
        return result;
    script.pause(preparation_ms);
    return send_command(camera, script, one, two);
}
template <int one, int two> int prepared_function(const tlm_request &request, tlm_script &script) {
    return prepared(request.camera, script, one, two);
}

template <int code> int preset(const tlm_request &request, tlm_script &script) {
    if (request.value < 1 || request.value > 1023) return TLM_BAD_PARAMETER;
    return send_command(request.camera, script, (request.value / 8 & 0x70) | code,
                        request.value & 0x7f);
}

int menu_exit(const tlm_request &request, tlm_script &script) {
    if (!request.camera.menu_open) return TLM_SUCCESS;
    return press(request.camera, script, TLM_IRIS_OPEN);
}

// Outside the menu it ends the recording of a tour.
int menu_select(const tlm_request &request, tlm_script &script) {
    const tlm_camera &camera = request.camera;
    if (camera.menu_open) {
        if (request.value == 1) return press(camera, script, TLM_IRIS_OPEN);
        if (request.value == 0) return press(camera, script, TLM_FOCUS_FAR);
        return TLM_SUCCESS;
    }
    int &recorded = recorded_tours[camera.index];
    if (recorded == 0) return TLM_BAD_CONTEXT;
    return send_command(camera, script, 0x02, std::exchange(recorded, 0) + 0x63);
}

// ---------------------------------------------------------------- tours and zones

int run_tour(const tlm_request &request, tlm_script &script) {
    switch (request.value) {
    case 0: { // any movement ends one
        tlm_camera nudged = request.camera;
        nudged.motion = TLM_PAN_LEFT;
        if (const int result = send_motion(nudged, script); result != TLM_SUCCESS) return result;
        return stop_all(request, script);
    }
    case 1:
    case 2: return send_command(request.camera, script, 0x01, 2 * request.value + 0x30);
    case 3: return send_command(request.camera, script, 0x01, 0x08);
    default: return TLM_BAD_PARAMETER;
    }
}

int record_tour(const tlm_request &request, tlm_script &script) {
    if (request.value < 1 || request.value > 2) return TLM_BAD_PARAMETER;
    recorded_tours[request.camera.index] = request.value;
    return send_command(request.camera, script, 0x01, request.value + 0x63);
}

int dome_scan(const tlm_request &request, tlm_script &script) {
    if (request.value != 0) return send_command(request.camera, script, 0x01, 0x02);
    if (const int result = send_command(request.camera, script, 0x02, 0x02); result != TLM_SUCCESS)
        return result;
    return stop_all(request, script);
}

int define_zone(const tlm_request &request, tlm_script &script) {
    if (request.value < 1 || request.value > 8) return TLM_BAD_PARAMETER;
    switch (request.state) {
    case 0: return prepared(request.camera, script, 0x01, 0x56);
    case 1: return prepared(request.camera, script, 0x01, 0x3f);
    default: return TLM_BAD_PARAMETER;
    }
}

int init(const tlm_request &request, tlm_script &) {
    recorded_tours[request.camera.index] = 0;
    return TLM_SUCCESS;
}

} // namespace

const tlm_ops philips_ops = {
    .init = init,
    .goto_preset = preset<0x05>,
    .store_preset = preset<0x04>,
    .stop_patrol = run_tour,
    .zoom_in = motion<TLM_PAN | TLM_TILT>,
    .zoom_out = motion<TLM_PAN | TLM_TILT>,
    .zoom_stop = motion<TLM_PAN | TLM_TILT>,
    .focus_near = motion<>,
    .focus_far = motion<>,
    .focus_stop = motion<>,
    .iris_open = motion<>,
    .iris_close = motion<>,
    .iris_stop = motion<>,
    .pan_left = motion<>,
    .pan_right = motion<>,
    .pan_stop = motion<>,
    .tilt_up = motion<>,
    .tilt_down = motion<>,
    .tilt_stop = motion<>,
    .stop_all = stop_all,
    .tilt_speed = set_speed<TLM_TILT>,
    .pan_speed = set_speed<TLM_PAN>,
    .zoom_speed = motion<>,
    .patrol_goto_preset = dome_scan,
    .auto_focus = prepared_function<0x01, 0x04>,
    .auto_iris = prepared_function<0x01, 0x03>,
    .menu_on = prepared_function<0x01, 0x2e>,
    .menu_exit = menu_exit,
    .menu_select = menu_select,
    .patrol_select = record_tour,
    .define_zone = define_zone,
};
