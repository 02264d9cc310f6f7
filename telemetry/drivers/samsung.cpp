// Samsung domes: frames of nine bytes with a complement at the end.
#include "telemetry/drivers/drivers.h"
#include "telemetry/drivers/frames.h"

#include <array>
#include <numeric>

namespace {

constexpr std::uint32_t gap_ms = 20;
constexpr int cameras = 32;
constexpr std::uint8_t usual_speed = 13; // for those that have been given none
constexpr std::uint8_t lens_auto_focus = 0x04;

struct speeds {
    std::uint8_t pan = 0, tilt = 0;
};
std::array<speeds, tlm_cameras> told_speeds;

using command = std::array<int, 5>;

int send(const tlm_camera &camera, tlm_script &script, const command &said) {
    if (camera.index >= cameras || camera.address < 0 || camera.address + 1 > 0xff)
        return TLM_BAD_PARAMETER;
    tlm_frame frame = {0xa0, 0xfe, std::uint8_t(camera.address + 1)};
    append(frame, said);
    frame.push_back(~std::accumulate(frame.begin() + 1, frame.end(), 0));
    script.send(frame);
    script.pause(gap_ms);
    return TLM_SUCCESS;
}

int send_function(const tlm_camera &camera, tlm_script &script, int code, int one = 0xff,
                  int two = 0xff) {
    return send(camera, script, {0x03, code, one, two, 0xff});
}

// ---------------------------------------------------------------- motion

int send_motion(const tlm_camera &camera, tlm_script &script, int extra_lens = 0) {
    static constexpr motion_bit lens[] = {{TLM_FOCUS_FAR, 0x01}, {TLM_FOCUS_NEAR, 0x02},
                                          {TLM_IRIS_OPEN, 0x08}, {TLM_IRIS_CLOSE, 0x10},
                                          {TLM_ZOOM_IN, 0x20},   {TLM_ZOOM_OUT, 0x40}};
    static constexpr motion_bit directions[] = {
        {TLM_PAN_LEFT, 0x01}, {TLM_PAN_RIGHT, 0x02}, {TLM_TILT_UP, 0x04}, {TLM_TILT_DOWN, 0x08}};
    const speeds &told = told_speeds[camera.index];
    return send(camera, script,
                {0x01, motion_bits(camera, lens) | extra_lens, motion_bits(camera, directions),
                 told.pan, told.tilt});
}

int motion(const tlm_request &request, tlm_script &script) {
    return send_motion(request.camera, script);
}

std::uint8_t speed_byte(int speed) {
    static constexpr std::uint8_t bytes[] = {0,  1,  2,  4,  6,  8,  10, 13,
                                             17, 22, 26, 31, 38, 47, 55, 64};
    return bytes[speed_of(speed)];
}

template <int tlm_camera::*speed, std::uint8_t speeds::*told>
int start(const tlm_request &request, tlm_script &script) {
    const int wanted = request.camera.*speed;
    told_speeds[request.camera.index].*told = wanted != 0 ? speed_byte(wanted) : usual_speed;
    return send_motion(request.camera, script);
}

template <std::uint8_t speeds::*told>
int set_speed(const tlm_request &request, tlm_script &script) {
    told_speeds[request.camera.index].*told = speed_byte(request.value);
    script.paced(tlm_script::waiting::newest_motion, 0);
    return send_motion(request.camera, script);
}

int stop_all(const tlm_request &request, tlm_script &script) {
    told_speeds[request.camera.index] = {};
    return send(request.camera, script, {0x01, 0, 0, 0, 0});
}

int auto_focus(const tlm_request &request, tlm_script &script) {
    tlm_camera camera = request.camera;
    camera.motion &= ~TLM_FOCUS;
    const int result = send_motion(camera, script, lens_auto_focus);
    return result == TLM_SUCCESS ? send_motion(camera, script) : result;
}

// ---------------------------------------------------------------- presets, tours and the menu

template <int code> int preset(const tlm_request &request, tlm_script &script) {
    if (request.value < 0 || request.value > 127) return TLM_BAD_PARAMETER;
    return send_function(request.camera, script, code, request.value);
}

template <int... said> int function(const tlm_request &request, tlm_script &script) {
    return send_function(request.camera, script, said...);
}

int dome_scan(const tlm_request &request, tlm_script &script) {
    return send_function(request.camera, script, 0x1a, request.value != 0 ? 1 : 0);
}

// 1 to 3 are patterns, 4 is the tour of presets.
int run_tour(const tlm_request &request, tlm_script &script) {
    if (request.value < 0 || request.value > 4) return TLM_BAD_PARAMETER;
    const int runs = request.value != 0 ? 1 : 0;
    const int number = runs != 0 ? request.value : request.camera.patrol;
    if (number == 4) return send_function(request.camera, script, 0x13, runs);
    return send_function(request.camera, script, 0x1b, number, runs);
}

int menu_digit(const tlm_request &request, tlm_script &script) {
    if (request.value < 0 || request.value > 9) return TLM_BAD_PARAMETER;
    return send_function(request.camera, script,
                         request.value < 3 ? request.value : request.value + 1);
}

int init(const tlm_request &request, tlm_script &) {
    told_speeds[request.camera.index] = {};
    return TLM_SUCCESS;
}

constexpr tlm_operation start_pan = start<&tlm_camera::pan_speed, &speeds::pan>;
constexpr tlm_operation start_tilt = start<&tlm_camera::tilt_speed, &speeds::tilt>;

} // namespace

const tlm_ops samsung_ops = {
    .init = init,
    .goto_preset = preset<0x19>,
    .store_preset = preset<0x50>,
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
    .pan_left = start_pan,
    .pan_right = start_pan,
    .pan_stop = motion,
    .tilt_up = start_tilt,
    .tilt_down = start_tilt,
    .tilt_stop = motion,
    .stop_all = stop_all,
    .tilt_speed = set_speed<&speeds::tilt>,
    .pan_speed = set_speed<&speeds::pan>,
    .patrol_goto_preset = dome_scan,
    .clear_preset = preset<0x51>,
    .auto_focus = auto_focus,
    .menu_on = function<0x17, 1>,
    .menu_exit = function<0x17, 0>,
    .menu_select = function<0x18>,
    .menu_numeric_key = menu_digit,
};
