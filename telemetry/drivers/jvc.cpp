// JVC domes over RS-485: packets of six or seven bytes without a checksum; the line's parity guards
// them.
#include "telemetry/drivers/drivers.h"
#include "telemetry/drivers/frames.h"

#include <array>
#include <utility>

namespace {

constexpr int cameras = 32;

struct state {
    int patrol = 0; // the one that the dome runs, 0 for none
    bool iris_flag = false;
};
std::array<state, tlm_cameras> states;

enum group : std::uint8_t { group_camera = 0x45, group_dome = 0x42 };

int send(const tlm_camera &camera, tlm_script &script, const tlm_frame &said) {
    if (camera.index >= cameras || camera.address < 0 || camera.address + 1 > 0xff)
        return TLM_BAD_PARAMETER;
    tlm_frame packet = {0xb1, 0x01, std::uint8_t(camera.address + 1),
                        std::uint8_t(0x80 + said.size())};
    append(packet, said);
    script.send(packet);
    return TLM_SUCCESS;
}

template <std::uint8_t... said> int say(const tlm_request &request, tlm_script &script) {
    return send(request.camera, script, {said...});
}

// ---------------------------------------------------------------- patrols

int run_patrol(const tlm_request &request, tlm_script &script) {
    const tlm_camera &camera = request.camera;
    if (request.value < 0 || request.value > 3) return TLM_BAD_PARAMETER;
    states[camera.index].patrol = request.value;
    if (request.value == 0) return send(camera, script, {group_dome, 0x26, 0});
    const int result = send(camera, script, {group_dome, 0x26, 1});
    if (result != TLM_SUCCESS) return result;
    return send(camera, script, {group_dome, 0x27, std::uint8_t(request.value - 1)});
}

// A dome on patrol doesn't heed the stick.
void end_patrol(const tlm_camera &camera, tlm_script &script) {
    if (std::exchange(states[camera.index].patrol, 0) != 0)
        send(camera, script, {group_dome, 0x26, 0});
}

int dome_scan(const tlm_request &request, tlm_script &script) {
    return send(request.camera, script,
                {group_dome, 0x19, std::uint8_t(request.value != 0 ? 1 : 0)});
}

// ---------------------------------------------------------------- motion

struct axis {
    std::uint32_t one, other; // motion bits
    std::uint8_t one_way, other_way;
    int tlm_camera::*speed;
    bool turns; // the camera, not its lens
};
constexpr axis pan = {TLM_PAN_RIGHT, TLM_PAN_LEFT, 0x00, 0x01, &tlm_camera::pan_speed, true};
constexpr axis tilt = {TLM_TILT_UP, TLM_TILT_DOWN, 0x03, 0x04, &tlm_camera::tilt_speed, true};
constexpr axis zoom = {TLM_ZOOM_IN, TLM_ZOOM_OUT, 0x0c, 0x0d, &tlm_camera::zoom_speed, false};
constexpr axis focus = {TLM_FOCUS_NEAR, TLM_FOCUS_FAR, 0x0a, 0x09, &tlm_camera::focus_speed, false};

// Starts the axis as the camera's motion says, and tells its new speed.
template <const axis &which> int move(const tlm_request &request, tlm_script &script) {
    const tlm_camera &camera = request.camera;
    if ((camera.motion & (which.one | which.other)) == 0) return TLM_SUCCESS;
    end_patrol(camera, script);
    const int speed = speed_of(camera.*which.speed);
    return send(camera, script,
                {group_camera, (camera.motion & which.one) != 0 ? which.one_way : which.other_way,
                 std::uint8_t(which.turns ? speed | 0x10 : speed >> 2)});
}

// ---------------------------------------------------------------- presets, outputs and the iris

template <group where, std::uint8_t code, int last>
int preset(const tlm_request &request, tlm_script &script) {
    if (request.value < 0 || request.value > last) return TLM_BAD_PARAMETER;
    return send(request.camera, script, {where, code, std::uint8_t(request.value)});
}

int aux_control(const tlm_request &request, tlm_script &script) {
    if (request.value < 1 || request.value > 3) return TLM_BAD_PARAMETER;
    return send(request.camera, script,
                {group_camera, std::uint8_t(0x18 + request.value),
                 std::uint8_t(request.state != 0 ? 1 : 0)});
}

int auto_iris(const tlm_request &request, tlm_script &script) {
    bool &flag = states[request.camera.index].iris_flag;
    flag = !flag;
    return send(request.camera, script, {group_dome, 0x11, std::uint8_t(flag)});
}

int init(const tlm_request &request, tlm_script &) {
    states[request.camera.index] = {};
    return TLM_SUCCESS;
}

} // namespace

const tlm_ops jvc_ops = {
    .init = init,
    .aux_control = aux_control,
    .goto_preset = preset<group_dome, 0x00, 99>,
    .store_preset = preset<group_camera, 0x28, 99>,
    .stop_patrol = run_patrol,
    .zoom_in = move<zoom>,
    .zoom_out = move<zoom>,
    .zoom_stop = say<group_camera, 0x0e>,
    .focus_near = move<focus>,
    .focus_far = move<focus>,
    .focus_stop = say<group_camera, 0x0b>,
    .iris_open = say<group_camera, 0x06>,
    .iris_close = say<group_camera, 0x07>,
    .iris_stop = say<group_camera, 0x08>,
    .pan_left = move<pan>,
    .pan_right = move<pan>,
    .pan_stop = say<group_camera, 0x02>,
    .tilt_up = move<tilt>,
    .tilt_down = move<tilt>,
    .tilt_stop = say<group_camera, 0x05>,
    .stop_all = say<group_camera, 0x0f>,
    .tilt_speed = move<tilt>,
    .pan_speed = move<pan>,
    .zoom_speed = move<zoom>,
    .focus_speed = move<focus>,
    .patrol_goto_preset = dome_scan,
    .clear_preset = preset<group_camera, 0x1d, 63>,
    .auto_focus = say<group_camera, 0x1f>,
    .auto_iris = auto_iris,
    .menu_on = say<group_camera, 0x29>, // opens and closes it
    .menu_exit = say<group_camera, 0x29>,
    .menu_select = say<group_camera, 0x2a>,
};
