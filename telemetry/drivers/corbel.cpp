// Corbel PD 485: frames of nine bytes, one kind for the whole motion, one for everything else.
#include "telemetry/drivers/drivers.h"
#include "telemetry/drivers/frames.h"

#include <numeric>

namespace {

using command = std::array<int, 4>;

int send(const tlm_camera &camera, tlm_script &script, const command &said) {
    if (camera.address < 0 || camera.address + 1 > 0xff) return TLM_BAD_PARAMETER;
    tlm_frame frame = {0xaa, 0x02, std::uint8_t(camera.address + 1)};
    append(frame, said);
    frame.push_back(std::accumulate(frame.begin() + 2, frame.end(), 0));
    frame.push_back(0x03);
    script.send(frame);
    return TLM_SUCCESS;
}

template <int... said> int say(const tlm_request &request, tlm_script &script) {
    return send(request.camera, script, {said...});
}

// ---------------------------------------------------------------- motion

int motion(const tlm_request &request, tlm_script &script) {
    static constexpr motion_bit directions[] = {
        {TLM_PAN_LEFT, 0x01}, {TLM_PAN_RIGHT, 0x02}, {TLM_TILT_UP, 0x04}, {TLM_TILT_DOWN, 0x08}};
    static constexpr motion_bit lens[] = {{TLM_IRIS_CLOSE, 0x01}, {TLM_IRIS_OPEN, 0x02},
                                          {TLM_ZOOM_OUT, 0x04},   {TLM_ZOOM_IN, 0x08},
                                          {TLM_FOCUS_NEAR, 0x10}, {TLM_FOCUS_FAR, 0x20}};
    const tlm_camera &camera = request.camera;
    return send(camera, script,
                {motion_bits(camera, directions), motion_bits(camera, lens),
                 speed_of(camera.pan_speed) * 17, speed_of(camera.tilt_speed) * 17});
}

// ---------------------------------------------------------------- presets, tours and functions

template <int code> int preset(const tlm_request &request, tlm_script &script) {
    if (request.value < 0 || request.value > 0xff) return TLM_BAD_PARAMETER;
    return send(request.camera, script, {code, request.value, 0, 0});
}

// The first four are the dome's patterns, the others its tours.
int tour(const tlm_camera &camera, tlm_script &script, int number, int records) {
    if (number < 1 || number - 4 > 0xff) return TLM_BAD_PARAMETER;
    if (number <= 4) return send(camera, script, {0x8f, number, records, 0});
    return send(camera, script, {0x90, number - 4, records, 0});
}

int run_tour(const tlm_request &request, tlm_script &script) {
    if (request.value != 0) return tour(request.camera, script, request.value, 0);
    // Any movement ends one.
    if (const int result = send(request.camera, script, {0x01, 0, 0x33, 0}); result != TLM_SUCCESS)
        return result;
    return say<0, 0, 0, 0>(request, script);
}

constexpr auto enter_key = say<0x87, 0x0d, 0, 0>;
constexpr auto escape_key = say<0x87, 0x1b, 0, 0>;

int record_tour(const tlm_request &request, tlm_script &script) {
    const int result = tour(request.camera, script, request.value, 1);
    return result == TLM_SUCCESS && request.value > 4 ? enter_key(request, script) : result;
}

int menu_select(const tlm_request &request, tlm_script &script) {
    switch (request.value) {
    case 0:
    case 2: return enter_key(request, script);
    case 1: return escape_key(request, script);
    default: return TLM_UNSUPPORTED;
    }
}

constexpr auto colour_mono = say<0x85, 0, 0, 0>;
constexpr auto auto_iris = say<0x86, 0, 0, 0>;
constexpr auto auto_focus = say<0x92, 0, 0, 0>;

// Nothing can be cleared but by these numbers, which stand for other functions.
int clear_preset(const tlm_request &request, tlm_script &script) {
    switch (request.value) {
    case 5:
    case 6:
    case 7: return record_tour(request, script);
    case 10: return say<0x83, 0, 0, 0>(request, script);
    case 11: return colour_mono(request, script);
    case 12: return auto_iris(request, script);
    case 13: return auto_focus(request, script);
    case 30: return say<0x82, 127, 0, 0>(request, script);
    case 31: return say<0x82, 128, 0, 0>(request, script);
    default: return TLM_BAD_PARAMETER;
    }
}

int dome_scan(const tlm_request &request, tlm_script &script) {
    return send(request.camera, script, {0x91, request.value != 0 ? 1 : 0, 0, 0});
}

} // namespace

const tlm_ops corbel_ops = {
    .goto_preset = preset<0x81>,
    .store_preset = preset<0x82>,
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
    .stop_all = say<0, 0, 0, 0>,
    .tilt_speed = motion,
    .pan_speed = motion,
    .patrol_goto_preset = dome_scan,
    .clear_preset = clear_preset,
    .alarm_state = tlm_nothing_to_do,
    .auto_focus = auto_focus,
    .auto_iris = auto_iris,
    .menu_on = say<0x87, 0x4d, 0, 0>,
    .menu_exit = escape_key,
    .menu_select = menu_select,
    .patrol_select = record_tour,
    .colour_mono = colour_mono,
};
