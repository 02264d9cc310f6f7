// BBV over RS-485: frames of eight bytes. Menu and tours hide behind preset numbers.
#include "telemetry/drivers/drivers.h"
#include "telemetry/drivers/frames.h"

#include <array>
#include <functional>
#include <numeric>

namespace {

constexpr int cameras = 32;

enum command : std::uint8_t {
    cmd_store_preset = 0x03,
    cmd_clear_preset = 0x05,
    cmd_goto_preset = 0x07,
    cmd_aux_on = 0x09,
    cmd_aux_off = 0x0b,
    cmd_menu_cancel = 0x0f,
    cmd_zoom_speed = 0x25,
};

int send(const tlm_camera &camera, tlm_script &script, const std::array<int, 4> &said) {
    if (camera.index >= cameras || camera.address < 0 || camera.address > 0xff)
        return TLM_BAD_PARAMETER;
    tlm_frame frame = {0xb0, std::uint8_t(camera.address)};
    append(frame, said);
    frame.push_back(0xbf);
    frame.push_back(std::accumulate(frame.begin(), frame.end(), 0, std::bit_xor<>()));
    script.send(frame);
    return TLM_SUCCESS;
}

int send_command(const tlm_camera &camera, tlm_script &script, command code, int argument) {
    if (argument < 0 || argument > 0xff) return TLM_BAD_PARAMETER;
    return send(camera, script, {0, code, 0, argument});
}

// ---------------------------------------------------------------- motion

int speed_byte(int speed) {
    return (speed_of(speed) * 17 + 1) >> 2;
}

int motion(const tlm_request &request, tlm_script &script) {
    static constexpr motion_bit lens[] = {{TLM_FOCUS_NEAR, 0x01},
                                          {TLM_FOCUS_FAR, 0x02},
                                          {TLM_IRIS_OPEN, 0x04},
                                          {TLM_IRIS_CLOSE, 0x08}};
    static constexpr motion_bit directions[] = {{TLM_PAN_RIGHT, 0x02}, {TLM_PAN_LEFT, 0x04},
                                                {TLM_TILT_UP, 0x08},   {TLM_TILT_DOWN, 0x10},
                                                {TLM_ZOOM_IN, 0x20},   {TLM_ZOOM_OUT, 0x40}};
    const tlm_camera &camera = request.camera;
    return send(camera, script,
                {motion_bits(camera, lens), motion_bits(camera, directions),
                 speed_byte(camera.pan_speed), speed_byte(camera.tilt_speed)});
}

int stop_all(const tlm_request &request, tlm_script &script) {
    return send(request.camera, script, {0, 0, 0, 0});
}

int zoom_speed(const tlm_request &request, tlm_script &script) {
    return send_command(request.camera, script, cmd_zoom_speed, speed_of(request.value) / 5);
}

// ---------------------------------------------------------------- presets, tours and outputs

template <command code> int preset(const tlm_request &request, tlm_script &script) {
    return send_command(request.camera, script, code, request.value);
}

// Any movement ends a tour: a slow one to the left, and rest.
int end_tour(const tlm_request &request, tlm_script &script) {
    tlm_camera slow = request.camera;
    slow.pan_speed = 1;
    slow.motion = 0;
    if (const int result = motion({slow}, script); result != TLM_SUCCESS) return result;
    slow.motion = TLM_PAN_LEFT;
    motion({slow}, script);
    return stop_all(request, script);
}

int run_tour(const tlm_request &request, tlm_script &script) {
    if (request.value < 0 || request.value > 2) return TLM_BAD_PARAMETER;
    if (request.value == 0) return end_tour(request, script);
    return send_command(request.camera, script, cmd_goto_preset, 96 + request.value);
}

int dome_scan(const tlm_request &request, tlm_script &script) {
    if (request.value == 0) return end_tour(request, script);
    return send_command(request.camera, script, cmd_goto_preset, 99);
}

int aux_control(const tlm_request &request, tlm_script &script) {
    static constexpr std::uint8_t outputs[] = {0, 3, 2, 1, 4, 5, 6, 7, 8};
    if (request.value < 1 || request.value > 8 || request.state < 0 || request.state > 1)
        return TLM_BAD_PARAMETER;
    return send_command(request.camera, script, request.state != 0 ? cmd_aux_on : cmd_aux_off,
                        outputs[request.value]);
}

// ---------------------------------------------------------------- the menu

int menu_on(const tlm_request &request, tlm_script &script) {
    return send_command(request.camera, script, cmd_store_preset, 95);
}

int press(const tlm_camera &camera, tlm_script &script, int key) {
    switch (key) {
    case 0: return send_command(camera, script, cmd_store_preset, 95);
    case 1: return send_command(camera, script, cmd_goto_preset, 33);
    case 2: return send_command(camera, script, cmd_goto_preset, 94);
    case 3: return send_command(camera, script, cmd_menu_cancel, 0);
    default: return TLM_SUCCESS;
    }
}

int menu_select(const tlm_request &request, tlm_script &script) {
    return press(request.camera, script, request.value);
}

int menu_digit(const tlm_request &request, tlm_script &script) {
    if (request.value < 1 || request.value > 4) return TLM_BAD_PARAMETER;
    return press(request.camera, script, request.value - 1);
}

} // namespace

const tlm_ops bbv_ops = {
    .aux_control = aux_control,
    .goto_preset = preset<cmd_goto_preset>,
    .store_preset = preset<cmd_store_preset>,
    .stop_patrol = run_tour,
    .zoom_in = motion,
    .zoom_out = motion,
    .zoom_stop = motion,
    .focus_near = motion,
    .focus_far = motion,
    .focus_stop = motion,
    .iris_open = motion,
    .iris_close = motion,
    .iris_stop = motion,
    .pan_left = motion,
    .pan_right = motion,
    .pan_stop = motion,
    .tilt_up = motion,
    .tilt_down = motion,
    .tilt_stop = motion,
    .stop_all = stop_all,
    .tilt_speed = motion,
    .pan_speed = motion,
    .zoom_speed = zoom_speed,
    .patrol_goto_preset = dome_scan,
    .clear_preset = preset<cmd_clear_preset>,
    .menu_on = menu_on,
    .menu_select = menu_select,
    .menu_numeric_key = menu_digit,
};
