// Ernitec: short messages with a sum. Tours, patterns and the menu are reached by preset numbers
// that the camera keeps for them.
#include "telemetry/drivers/drivers.h"
#include "telemetry/drivers/frames.h"

#include <array>
#include <numeric>
#include <utility>

namespace {

constexpr std::uint32_t repeat_ms = 1000;
constexpr std::uint32_t gap_ms = 100;
constexpr int cameras = 32;

enum command : std::uint8_t {
    cmd_motion = 0x01,
    cmd_goto_preset = 0x02,
    cmd_store_preset = 0x05,
    cmd_output = 0x0d,
    cmd_speeds = 0x0e,
    cmd_tour = 0x0f,
};
// What one of these does depends on the command: going to preset_record starts a recording and
// storing it ends one, storing preset_zoom_speed is slow and going there is fast, and storing
// preset_menu opens the menu.
enum kept_preset {
    preset_patrol = 100, // and its number
    preset_pattern = 111,
    preset_record = 115,
    preset_zoom_speed = 119,
    preset_menu = 128,
};

struct state {
    bool runs_tour = false;       // or a patrol: only a movement ends one
    bool records_pattern = false; // until the next selection
};
// By camera.index, not by address; init() clears one entry.
std::array<state, tlm_cameras> states;

// The sum takes in all bytes before it, the leading 02 too, and keeps its low eight bits: 02 00 0e
// f0 80 add up to 180 hex, so 80 follows.
tlm_frame frame(const tlm_camera &camera, command code, const tlm_frame &data) {
    tlm_frame message = {0x02, std::uint8_t(camera.address), code};
    append(message, data);
    message.push_back(std::accumulate(message.begin(), message.end(), 0));
    return message;
}

// The address has one byte in the message, so a larger one would reach another camera.
bool has_number(const tlm_camera &camera) {
    return camera.index < cameras && camera.address >= 0 && camera.address <= 0xff;
}

// Checks before it touches the script, so a refusal leaves nothing to send.
int send(const tlm_camera &camera, tlm_script &script, command code, const tlm_frame &data) {
    if (!has_number(camera)) return TLM_BAD_PARAMETER;
    script.send(frame(camera, code, data));
    script.pause(gap_ms);
    return TLM_SUCCESS;
}

// A cast alone would turn preset 261 into 5.
int send_preset(const tlm_camera &camera, tlm_script &script, command code, int preset) {
    if (preset < 0 || preset > 0xff) return TLM_BAD_PARAMETER;
    return send(camera, script, code, {std::uint8_t(preset)});
}

// ---------------------------------------------------------------- motion

tlm_frame motion_frame(const tlm_camera &camera, std::uint8_t lens) {
    static constexpr motion_bit directions[] = {
        {TLM_PAN_RIGHT, 0x01}, {TLM_PAN_LEFT, 0x02}, {TLM_TILT_UP, 0x04},    {TLM_TILT_DOWN, 0x08},
        {TLM_ZOOM_OUT, 0x10},  {TLM_ZOOM_IN, 0x20},  {TLM_FOCUS_NEAR, 0x40}, {TLM_FOCUS_FAR, 0x80}};
    return frame(camera, cmd_motion, {motion_bits(camera, directions), lens});
}

int send_motion(const tlm_camera &camera, tlm_script &script) {
    static constexpr motion_bit lens[] = {{TLM_IRIS_OPEN, 0x01}, {TLM_IRIS_CLOSE, 0x02}};
    if (!has_number(camera)) return TLM_BAD_PARAMETER;
    // The iris bits go out only while the menu is open; otherwise the second byte is 0.
    const tlm_frame message =
        motion_frame(camera, camera.menu_open ? motion_bits(camera, lens) : std::uint8_t(0));
    // Zoom alone is sent once, as is the frame of zeros that stops everything: 02 00 01 00 00 03.
    if ((camera.motion & (TLM_PAN | TLM_TILT | TLM_FOCUS | TLM_IRIS)) != 0)
        script.repeat(message, repeat_ms);
    else
        script.send(message);
    script.pause(gap_ms);
    return TLM_SUCCESS;
}

// Keys of the lens that are pressed once, whatever else goes on.
int press(const tlm_camera &camera, tlm_script &script, std::uint8_t lens) {
    if (!has_number(camera)) return TLM_BAD_PARAMETER;
    // The directions under way go along in the first byte, so the key doesn't stop them.
    script.send(motion_frame(camera, lens));
    script.pause(gap_ms);
    return TLM_SUCCESS;
}

// Serves starts and stops alike: camera.motion already tells what should be moving after the
// request.
int motion(const tlm_request &request, tlm_script &script) {
    return send_motion(request.camera, script);
}

// The iris is worked by the camera itself; its keys belong to the menu.
int iris(const tlm_request &request, tlm_script &script) {
    return request.camera.menu_open ? send_motion(request.camera, script) : TLM_UNSUPPORTED;
}

int set_speeds(const tlm_request &request, tlm_script &script) {
    script.paced(tlm_script::waiting::newest_motion, 0);
    // One message holds both speeds, so both are sent whichever has changed. They stand in the
    // upper four bits: 15 becomes f0 and 8 becomes 80.
    return send(request.camera, script, cmd_speeds,
                {std::uint8_t(speed_of(request.camera.pan_speed) * 16),
                 std::uint8_t(speed_of(request.camera.tilt_speed) * 16)});
}

// The camera knows two: slow, and fast.
int zoom_speed(const tlm_request &request, tlm_script &script) {
    return send_preset(request.camera, script,
                       request.value < 9 ? cmd_store_preset : cmd_goto_preset, preset_zoom_speed);
}

// ---------------------------------------------------------------- presets, tours and outputs

template <command code> int preset(const tlm_request &request, tlm_script &script) {
    return send_preset(request.camera, script, code, request.value);
}

// A slow turn up and to the left, and then rest.
void end_tour(const tlm_camera &camera, tlm_script &script) {
    if (!states[camera.index].runs_tour) return;
    states[camera.index].runs_tour = false;
    // The speeds message holds both axes, so the tilt's own speed is repeated while the pan's
    // changes.
    const std::uint8_t tilt = std::uint8_t(speed_of(camera.tilt_speed) * 16);
    // 06 is up and left together, 04 and 02.
    send(camera, script, cmd_motion, {0x06, 0});
    send(camera, script, cmd_speeds, {16, tilt});
    // Comes on top of the gap that send() has added, 1300 ms in all; the 500 below make 600 in the
    // same way.
    script.pause(1200);
    send(camera, script, cmd_speeds, {0, tilt});
    send(camera, script, cmd_motion, {0, 0});
    script.pause(500);
}

int run_patrol(const tlm_request &request, tlm_script &script) {
    const tlm_camera &camera = request.camera;
    // The checks come before end_tour(), whose messages would otherwise be in the script of a
    // refused request.
    if (request.value < 0 || request.value > 5 || !has_number(camera)) return TLM_BAD_PARAMETER;
    end_tour(camera, script);
    if (request.value == 0) return TLM_SUCCESS;
    states[camera.index].runs_tour = true;
    // Patrols 1 to 4 are presets 101 to 104 and 5 is the recorded pattern, 111; patrol 3 goes out
    // as 67 hex.
    return send_preset(camera, script, cmd_goto_preset,
                       request.value == 5 ? preset_pattern : preset_patrol + request.value);
}

int run_tour(const tlm_request &request, tlm_script &script) {
    const tlm_camera &camera = request.camera;
    if (!has_number(camera)) return TLM_BAD_PARAMETER;
    end_tour(camera, script);
    if (request.value == 0) return TLM_SUCCESS;
    states[camera.index].runs_tour = true;
    // Any value but 0 starts the same tour, as the number isn't sent.
    return send(camera, script, cmd_tour, {0x03, 0x00});
}

int record_pattern(const tlm_request &request, tlm_script &script) {
    // 5 is the number under which run_patrol() plays the pattern.
    if (request.value != 5) return TLM_BAD_PARAMETER;
    states[request.camera.index].records_pattern = true;
    return send_preset(request.camera, script, cmd_goto_preset, preset_record);
}

int aux_control(const tlm_request &request, tlm_script &script) {
    if (request.value < 0 || request.value > 9 || request.state < 0 || request.state > 1)
        return TLM_BAD_PARAMETER;
    // Outputs 0 to 9 are 1 to 10 in the message.
    return send(request.camera, script, cmd_output,
                {std::uint8_t(request.value + 1), std::uint8_t(request.state)});
}

// ---------------------------------------------------------------- functions

int auto_iris(const tlm_request &request, tlm_script &script) {
    // Both iris bits at once, 01 and 02.
    return press(request.camera, script, 0x03);
}

int menu_on(const tlm_request &request, tlm_script &script) {
    return send_preset(request.camera, script, cmd_store_preset, preset_menu);
}

// Outside the menu it ends the recording of a pattern.
int menu_select(const tlm_request &request, tlm_script &script) {
    const tlm_camera &camera = request.camera;
    // Clears the mark as it reads it, so the next selection belongs to the menu again, even if
    // sending fails.
    if (std::exchange(states[camera.index].records_pattern, false)) {
        const int result = send_preset(camera, script, cmd_store_preset, preset_record);
        return result == TLM_SUCCESS ? send_preset(camera, script, cmd_store_preset, preset_pattern)
                                     : result;
    }
    // 01 is the bit of iris open, which selects in the menu.
    return camera.menu_open ? press(camera, script, 0x01) : TLM_BAD_CONTEXT;
}

int init(const tlm_request &request, tlm_script &) {
    states[request.camera.index] = {};
    return TLM_SUCCESS;
}

} // namespace

// stop_patrol also starts patrols, since 0 is the value that just ends one. iris_stop goes to
// motion, so it isn't refused outside the menu.
const tlm_ops ernitec_ops = {
    .init = init,
    .aux_control = aux_control,
    .goto_preset = preset<cmd_goto_preset>,
    .store_preset = preset<cmd_store_preset>,
    .stop_patrol = run_patrol,
    .zoom_in = motion,
    .zoom_out = motion,
    .zoom_stop = motion,
    .focus_near = motion,
    .focus_far = motion,
    .focus_stop = motion,
    .iris_open = iris,
    .iris_close = iris,
    .iris_stop = motion,
    .pan_left = motion,
    .pan_right = motion,
    .pan_stop = motion,
    .tilt_up = motion,
    .tilt_down = motion,
    .tilt_stop = motion,
    .stop_all = motion,
    .tilt_speed = set_speeds,
    .pan_speed = set_speeds,
    .zoom_speed = zoom_speed,
    .patrol_goto_preset = run_tour,
    .auto_iris = auto_iris,
    .menu_on = menu_on,
    .menu_exit = tlm_nothing_to_do,
    .menu_select = menu_select,
    .patrol_select = record_pattern,
};
