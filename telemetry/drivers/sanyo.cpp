// Sanyo: commands byte by byte, with pauses between. While cameras turn, one byte that names none
// of them goes out again and again.
#include "telemetry/drivers/drivers.h"
#include "telemetry/drivers/frames.h"

namespace {

// Turns requests into serial commands. Most go through send, which puts a lead-in and the address
// before the data and spaces the bytes; focus and iris movements queue a bare packet that repeats
// instead. Pan, tilt and zoom share one command that states the camera's whole movement, so
// starting, stopping and changing speed run the same code. Nothing is remembered between calls:
// the camera's motion and speeds must be up to date when an operation is called.
constexpr int cameras = 32;
constexpr std::uint32_t before_ms = 200;
constexpr std::uint32_t short_ms = 20, long_ms = 110; // between bytes
constexpr std::uint32_t move_on_ms = 50;
constexpr std::uint8_t move_on = 0x1f;
constexpr std::uint32_t lens_repeat_ms = 500;

// The wire counts addresses from 1 in one byte, so 0 to 254 fit; 255 would become 256 and wrap to
// 0.
bool has_number(const tlm_camera &camera) {
    return camera.index < cameras && camera.address >= 0 && camera.address + 1 <= 0xff;
}

enum class pace { fast, slow };

// The check comes before the first pause, so a refused camera leaves the script untouched. Three
// data bytes at the fast pace cost 200 + 3 * 20 + 2 * 110 + 20 + 20 + 110 = 630 ms of pauses.
int send(const tlm_camera &camera, tlm_script &script, pace pace, const tlm_frame &data) {
    if (!has_number(camera)) return TLM_BAD_PARAMETER;
    script.pause(before_ms);
    const auto say = [&](std::uint8_t byte, std::uint32_t pause_ms) {
        script.send({byte});
        script.pause(pause_ms);
    };
    for (const std::uint8_t byte : {0xf1, 0x01, 0xf4}) say(byte, short_ms);
    say(std::uint8_t(camera.address + 1), long_ms);
    say(0xfd, long_ms);
    // The last byte gets the long pause at either pace.
    for (std::size_t i = 0; i < data.size(); ++i)
        say(data[i], pace == pace::slow || i + 1 == data.size() ? long_ms : short_ms);
    return TLM_SUCCESS;
}

template <int... data> int say(const tlm_request &request, tlm_script &script) {
    return send(request.camera, script, pace::slow, {data...});
}

// The number goes out as it is, counted from 1; 0 and what doesn't fit a byte are refused before
// anything is queued.
int send_number(const tlm_camera &camera, tlm_script &script, std::uint8_t code, int number) {
    if (number < 1 || number > 0xff) return TLM_BAD_PARAMETER;
    return send(camera, script, pace::slow, {code, std::uint8_t(number)});
}

// ---------------------------------------------------------------- motion

int send_motion(const tlm_camera &camera, tlm_script &script, int speeds) {
    static constexpr motion_bit directions[] = {
        {TLM_PAN_RIGHT, 0x01}, {TLM_PAN_LEFT, 0x02}, {TLM_TILT_UP, 0x04}, {TLM_TILT_DOWN, 0x08}};
    // Zoom takes the top two bits of a byte whose lower six hold the speeds, so both can be or-ed
    // together.
    static constexpr motion_bit zoom[] = {{TLM_ZOOM_OUT, 0x40}, {TLM_ZOOM_IN, 0x80}};
    const std::uint8_t turning = motion_bits(camera, directions);
    const std::uint8_t zooming = motion_bits(camera, zoom);
    const int result =
        send(camera, script, pace::fast, {0x25, turning, std::uint8_t(zooming | speeds)});
    if (result != TLM_SUCCESS) return result;
    // A word without any of these bits is a stop, with no movement to keep up behind it.
    if ((turning | zooming) != 0) script.repeat_for_line(move_on, move_on_ms);
    // A word takes half a second: those that have been overtaken needn't go out.
    script.paced(tlm_script::waiting::newest_motion, 0);
    return TLM_SUCCESS;
}

// Three bits for each speed.
int motion(const tlm_request &request, tlm_script &script) {
    const tlm_camera &camera = request.camera;
    // Pan fills the low three bits, tilt the next three: speeds 15 and 8 become 7 and 8 * 7 / 15 =
    // 3, together 7 | 3 << 3 = 0x1f.
    return send_motion(camera, script,
                       speed_of(camera.pan_speed) * 7 / 15 | speed_of(camera.tilt_speed) * 7 / 15
                                                                 << 3);
}

// Clears the motion in a copy, so the word goes out without directions, zoom or speeds, whatever
// the request's camera still says.
int stop_all(const tlm_request &request, tlm_script &script) {
    tlm_camera still = request.camera;
    still.motion = 0;
    return send_motion(still, script, 0);
}

// One packet without pauses, repeated until the lens shall stop.
template <std::uint8_t code> int lens(const tlm_request &request, tlm_script &script) {
    // The packet doesn't pass through send, so the number is checked here.
    if (!has_number(request.camera)) return TLM_BAD_PARAMETER;
    script.repeat(tlm_frame{0xf1, 0x01, 0xf4, std::uint8_t(request.camera.address + 1), code},
                  lens_repeat_ms);
    return TLM_SUCCESS;
}

// ---------------------------------------------------------------- presets, tours and outputs

template <std::uint8_t code> int preset(const tlm_request &request, tlm_script &script) {
    return send_number(request.camera, script, code, request.value);
}

template <std::uint8_t code> int tour(const tlm_request &request, tlm_script &script) {
    // 0 has a code of its own, the same for both instances; send_number would refuse it.
    if (request.value == 0) return send(request.camera, script, pace::slow, {0x29});
    return send_number(request.camera, script, code, request.value);
}

int aux_control(const tlm_request &request, tlm_script &script) {
    if (request.value < 1 || request.value > 16 || request.state < 0 || request.state > 1)
        return TLM_BAD_PARAMETER;
    // Outputs count from 0 on the wire, unlike presets: output 16 goes out as ec 0f for on and ed
    // 0f for off.
    return send(request.camera, script, pace::slow,
                {std::uint8_t(request.state != 0 ? 0xec : 0xed), std::uint8_t(request.value - 1)});
}

} // namespace

const tlm_ops sanyo_ops = {
    .aux_control = aux_control,
    .goto_preset = preset<0xb8>,
    .store_preset = preset<0x26>,
    .stop_patrol = tour<0x27>,
    .zoom_in = motion,
    .zoom_out = motion,
    .zoom_stop = motion,
    .focus_near = lens<0x23>,
    .focus_far = lens<0x24>,
    .focus_stop = say<0x1e>,
    .iris_open = lens<0x14>,
    .iris_close = lens<0x15>,
    .iris_stop = say<0x1e>,
    .pan_left = motion,
    .pan_right = motion,
    .pan_stop = motion,
    .tilt_up = motion,
    .tilt_down = motion,
    .tilt_stop = motion,
    .stop_all = stop_all,
    .tilt_speed = motion,
    .pan_speed = motion,
    .patrol_goto_preset = tour<0x28>,
};
