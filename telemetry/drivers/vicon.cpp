// Vicon: two bytes that name the camera, then its whole state, with speeds or a command behind it.
// Only bytes of the address have their highest bit set.
#include "telemetry/drivers/drivers.h"
#include "telemetry/drivers/frames.h"

#include <array>

namespace {

constexpr std::uint32_t gap_ms = 20;
constexpr int cameras = 32;
constexpr int presets = 127;

constexpr std::uint8_t pulse_bit = 0x04, menu_exit_bit = 0x02; // of the first byte

struct state {
    std::uint8_t outputs = 0;
    bool scans = false;
    bool pulsed_last = false; // the last packet had the pulse in it
    bool next_scan = true;    // what the menu's key does next
};
std::array<state, tlm_cameras> states;

using tail = std::array<std::uint8_t, 4>;

tail speeds(const tlm_camera &camera) {
    const auto scaled = [](int speed) { return speed_of(speed) * 1024 / 15; };
    const int pan = scaled(camera.pan_speed), tilt = scaled(camera.tilt_speed);
    return {std::uint8_t(pan >> 7 & 0x0f), std::uint8_t(pan & 0x7f), std::uint8_t(tilt >> 7 & 0x0f),
            std::uint8_t(tilt & 0x7f)};
}

int send(const tlm_camera &camera, tlm_script &script, std::uint8_t extra, std::uint8_t preset,
         const tail &behind) {
    static constexpr motion_bit directions[] = {
        {TLM_PAN_LEFT, 0x40}, {TLM_PAN_RIGHT, 0x20}, {TLM_TILT_UP, 0x10}, {TLM_TILT_DOWN, 0x08}};
    static constexpr motion_bit lens[] = {{TLM_ZOOM_IN, 0x20},    {TLM_ZOOM_OUT, 0x40},
                                          {TLM_FOCUS_NEAR, 0x08}, {TLM_FOCUS_FAR, 0x10},
                                          {TLM_IRIS_OPEN, 0x04},  {TLM_IRIS_CLOSE, 0x02}};
    const int address = camera.address + 1;
    if (camera.index >= cameras || address < 1 || address > 0xff) return TLM_BAD_PARAMETER;

    script.send({std::uint8_t(0x80 | address >> 4), std::uint8_t(0x50 | (address & 0x0f))});
    script.pause(gap_ms);
    state &now = states[camera.index];
    tlm_frame data = {std::uint8_t(motion_bits(camera, directions) | extra),
                      motion_bits(camera, lens), now.outputs, preset};
    append(data, behind);
    script.send(data);
    script.pause(gap_ms);
    now.pulsed_last = (extra & pulse_bit) != 0;
    return TLM_SUCCESS;
}

int send_state(const tlm_camera &camera, tlm_script &script, std::uint8_t extra = 0) {
    return send(camera, script, extra, 0, speeds(camera));
}

// ---------------------------------------------------------------- motion

int motion(const tlm_request &request, tlm_script &script) {
    return send_state(request.camera, script);
}

template <std::uint32_t axis> int set_speed(const tlm_request &request, tlm_script &script) {
    const tlm_camera &camera = request.camera;
    if ((camera.motion & axis) == 0) return TLM_SUCCESS;
    if (!states[camera.index].pulsed_last) // this one ends the pulse
        script.paced(tlm_script::waiting::newest_motion, 0);
    return send_state(camera, script);
}

int stop_all(const tlm_request &request, tlm_script &script) {
    tlm_camera still = request.camera;
    still.motion = 0;
    return send_state(still, script);
}

// ---------------------------------------------------------------- presets, outputs and scans

enum command : std::uint8_t { cmd_goto_preset = 0x10, cmd_store_preset = 0x11 };

// The first nine have a byte of the state, too, for older cameras. A camera that goes to a preset
// isn't told to turn as well.
template <command code, std::uint8_t bit>
int preset(const tlm_request &request, tlm_script &script) {
    const int number = request.value;
    if (number < 1 || number > presets) return TLM_BAD_PARAMETER;
    tlm_camera camera = request.camera;
    if (code == cmd_goto_preset) camera.motion = 0;
    return send(camera, script, 0, std::uint8_t(number < 10 ? number | bit : 0),
                {code, std::uint8_t(number), 0, 0});
}

int aux_control(const tlm_request &request, tlm_script &script) {
    if (request.value < 1 || request.value > 6 || request.state < 0 || request.state > 1)
        return TLM_BAD_PARAMETER;
    std::uint8_t &on = states[request.camera.index].outputs;
    const int bit = 0x80 >> request.value;
    on = std::uint8_t(request.state != 0 ? on | bit : on & ~bit);
    return send_state(request.camera, script);
}

// The pulse turns the scan on and off. The camera sees its edge only.
int scan(const tlm_camera &camera, tlm_script &script, bool on) {
    state &now = states[camera.index];
    if (on == now.scans) return TLM_SUCCESS;
    if (now.pulsed_last) send_state(camera, script);
    const int result = send_state(camera, script, pulse_bit);
    if (result == TLM_SUCCESS) now.scans = on;
    return result;
}

int dome_scan(const tlm_request &request, tlm_script &script) {
    return scan(request.camera, script, request.value != 0);
}

int menu_select(const tlm_request &request, tlm_script &script) {
    bool &next = states[request.camera.index].next_scan;
    const int result = scan(request.camera, script, next);
    next = !next;
    return result;
}

int menu_on(const tlm_request &request, tlm_script &script) {
    return send(request.camera, script, 0, 0, {cmd_store_preset, 94, 0, 0});
}

int menu_exit(const tlm_request &request, tlm_script &script) {
    return send_state(request.camera, script, menu_exit_bit);
}

int init(const tlm_request &request, tlm_script &) {
    states[request.camera.index] = {};
    return TLM_SUCCESS;
}

} // namespace

const tlm_ops vicon_ops = {
    .init = init,
    .aux_control = aux_control,
    .goto_preset = preset<cmd_goto_preset, 0x20>,
    .store_preset = preset<cmd_store_preset, 0x40>,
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
    .tilt_speed = set_speed<TLM_TILT>,
    .pan_speed = set_speed<TLM_PAN>,
    .patrol_goto_preset = dome_scan,
    .menu_on = menu_on,
    .menu_exit = menu_exit,
    .menu_select = menu_select,
};
