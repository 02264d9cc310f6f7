// Pelco-P and Pelco-D: the same commands in two frames. Motion frames tell the whole motion, and
// are repeated every half second, since a dome stops when it hears nothing for some seconds.
#include "runtime/logger/logger.h"
#include "sysvars/registry/sysvars.h"
#include "telemetry/drivers/drivers.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <utility>

namespace {

sv_int gap_ms{40}; // "telm_pelco_delay"

constexpr std::uint32_t repeat_ms = 500;
constexpr std::uint32_t pause_before_stop_ms = 100; // Pelco-D
constexpr std::uint32_t pulse_ms = 200;

constexpr int no_zone = 0;
constexpr int zones = 8;
constexpr int patterns = 120;
std::array<int, tlm_cameras> begun_zones;
std::array<int, tlm_cameras> recorded_patterns; // 0 for none

enum opcode : std::uint8_t {
    op_store_preset = 0x03,
    op_clear_preset = 0x05,
    op_goto_preset = 0x07,
    op_aux_on = 0x09,
    op_aux_off = 0x0b,
    op_begin_zone = 0x11,
    op_end_zone = 0x13,
    op_begin_pattern = 0x1f,
    op_end_pattern = 0x21,
    op_run_pattern = 0x23,
    op_zoom_speed = 0x25,
    op_focus_speed = 0x27,
};

// Two command bytes and their data.
using command = std::array<std::uint8_t, 4>;

bool speaks_d(const tlm_camera &camera) {
    return camera.protocol == TLM_PELCO_D;
}

// ---------------------------------------------------------------- frames

// Pelco-D counts cameras from 1. Empty for an address that the frame has no room for.
std::vector<std::uint8_t> frame(const tlm_camera &camera, const command &said) {
    const int address = speaks_d(camera) ? camera.address + 1 : camera.address;
    if (address < 0 || address > 0xff) return {};

    std::vector<std::uint8_t> bytes{std::uint8_t(speaks_d(camera) ? 0xff : 0xa0),
                                    std::uint8_t(address)};
    bytes.insert(bytes.end(), said.begin(), said.end());
    if (speaks_d(camera)) {
        bytes.push_back(std::accumulate(bytes.begin() + 1, bytes.end(), std::uint8_t{0}));
    } else {
        bytes.push_back(0xaf);
        bytes.push_back(
            std::accumulate(bytes.begin(), bytes.end(), std::uint8_t{0}, std::bit_xor<>()));
    }
    return bytes;
}

std::uint8_t speed_byte(int speed) {
    static constexpr std::array<std::uint8_t, 16> bytes = {0x00, 0x05, 0x09, 0x11, 0x19, 0x21,
                                                           0x29, 0x2d, 0x31, 0x33, 0x35, 0x37,
                                                           0x39, 0x3b, 0x3d, 0x3f};
    return bytes[std::clamp(speed, 0, 15)];
}

command motion_command(const tlm_camera &camera) {
    struct meaning {
        std::uint32_t motion;
        std::uint8_t p[2], d[2];
    };
    static constexpr meaning meanings[] = {
        {TLM_FOCUS_FAR, {0x01, 0}, {0, 0x80}}, {TLM_FOCUS_NEAR, {0x02, 0}, {0x01, 0}},
        {TLM_IRIS_OPEN, {0x04, 0}, {0x02, 0}}, {TLM_IRIS_CLOSE, {0x08, 0}, {0x04, 0}},
        {TLM_PAN_LEFT, {0, 0x04}, {0, 0x04}},  {TLM_PAN_RIGHT, {0, 0x02}, {0, 0x02}},
        {TLM_TILT_UP, {0, 0x08}, {0, 0x08}},   {TLM_TILT_DOWN, {0, 0x10}, {0, 0x10}},
        {TLM_ZOOM_IN, {0, 0x20}, {0, 0x20}},   {TLM_ZOOM_OUT, {0, 0x40}, {0, 0x40}},
    };
    command said{};
    for (const meaning &each : meanings) {
        if ((camera.motion & each.motion) == 0) continue;
        const std::uint8_t(&bits)[2] = speaks_d(camera) ? each.d : each.p;
        said[0] |= bits[0];
        said[1] |= bits[1];
    }
    if ((camera.motion & TLM_PAN) != 0) said[2] = speed_byte(camera.pan_speed);
    if ((camera.motion & TLM_TILT) != 0) said[3] = speed_byte(camera.tilt_speed);
    return said;
}

int send_motion(const tlm_request &request, tlm_script &script) {
    const tlm_camera &camera = request.camera;
    const auto bytes = frame(camera, motion_command(camera));
    if (bytes.empty()) return TLM_BAD_PARAMETER;

    if (speaks_d(camera) && (camera.motion & (TLM_PAN | TLM_TILT | TLM_ZOOM)) == 0)
        script.pause(pause_before_stop_ms);
    if ((camera.motion & (TLM_PAN | TLM_TILT | TLM_ZOOM | TLM_FOCUS)) != 0)
        script.repeat(bytes, repeat_ms);
    else
        script.send(bytes);
    script.paced(tlm_script::waiting::newest_motion, gap_ms);
    return TLM_SUCCESS;
}

int send_command(const tlm_camera &camera, opcode code, int value, tlm_script &script) {
    const auto bytes = frame(camera, {0, code, 0, std::uint8_t(value)});
    if (bytes.empty()) return TLM_BAD_PARAMETER;
    script.send(bytes);
    script.paced(tlm_script::waiting::in_turn, gap_ms);
    return TLM_SUCCESS;
}

// ---------------------------------------------------------------- motion

// A speed tells a resting camera nothing.
template <std::uint32_t axis> int set_speed(const tlm_request &request, tlm_script &script) {
    if ((request.camera.motion & axis) == 0) return TLM_SUCCESS;
    return send_motion(request, script);
}

int zoom_speed(const tlm_request &request, tlm_script &script) {
    const int fixed = request.camera.fixed_zoom_speed;
    if (fixed < 0) {
        log_printf(LOG_DEBUG, "TLM_PEL: cam %d - fixed zoom speed function disabled\n",
                   request.camera.index + 1);
        return TLM_SUCCESS;
    }
    const int speed = fixed != 0 ? fixed : request.value / 4;
    if (speed < 0 || speed > 0xff) return TLM_BAD_PARAMETER;
    return send_command(request.camera, op_zoom_speed, speed, script);
}

int focus_speed(const tlm_request &request, tlm_script &script) {
    if (request.value < 0 || request.value > 15) return TLM_BAD_PARAMETER;
    return send_command(request.camera, op_focus_speed, request.value / 4, script);
}

// ---------------------------------------------------------------- presets and outputs

template <opcode code> int preset(const tlm_request &request, tlm_script &script) {
    if (request.value < 1 || request.value > 255) return TLM_BAD_PARAMETER;
    const int result = send_command(request.camera, code, request.value, script);
    if (code == op_goto_preset) script.paced(tlm_script::waiting::newest_position, gap_ms);
    return result;
}

int aux_control(const tlm_request &request, tlm_script &script) {
    if (request.value < 1 || request.value > 8) return TLM_BAD_PARAMETER;
    static constexpr std::uint8_t outputs_p[] = {0, 2, 1, 3, 4, 5, 6, 7, 8};
    static constexpr std::uint8_t outputs_d[] = {0, 1, 3, 2, 4, 5, 6, 7, 8};
    return send_command(request.camera, request.state != 0 ? op_aux_on : op_aux_off,
                        (speaks_d(request.camera) ? outputs_d : outputs_p)[request.value], script);
}

// Domes begin and end their own scan at these presets, which no newer position stands for, and open
// their menu when 95 is stored.
int dome_scan(const tlm_request &request, tlm_script &script) {
    return send_command(request.camera, op_goto_preset, request.value != 0 ? 99 : 96, script);
}
int menu_on(const tlm_request &request, tlm_script &script) {
    return send_command(request.camera, op_store_preset, 95, script);
}

// ---------------------------------------------------------------- patterns and zones

int run_pattern(const tlm_request &request, tlm_script &script) {
    if (request.value < 0 || request.value > patterns) return TLM_BAD_PARAMETER;
    return send_command(request.camera, request.value == 0 ? op_end_pattern : op_run_pattern,
                        request.value, script);
}

int record_pattern(const tlm_request &request, tlm_script &script) {
    if (request.value < 0 || request.value > 255) return TLM_BAD_PARAMETER;
    recorded_patterns[request.camera.index] = request.value;
    return send_command(request.camera, op_begin_pattern, request.value, script);
}

// While a pattern is recorded the key ends that. Otherwise 0 and 1 press the iris keys for a
// moment, by which a dome's menu is worked.
int menu_select(const tlm_request &request, tlm_script &script) {
    const tlm_camera &camera = request.camera;
    if (int &recorded = recorded_patterns[camera.index]; recorded != 0)
        return send_command(camera, op_end_pattern, std::exchange(recorded, 0), script);
    if (request.value != 0 && request.value != 1) return TLM_SUCCESS;

    tlm_camera pressed = camera;
    pressed.motion = request.value == 0 ? TLM_IRIS_OPEN : TLM_IRIS_CLOSE;
    const auto bytes = frame(camera, motion_command(pressed));
    if (bytes.empty()) return TLM_BAD_PARAMETER;
    script.send(bytes);
    script.pause(pulse_ms);
    script.send(frame(camera, {}));
    return TLM_SUCCESS;
}

int define_zone(const tlm_request &request, tlm_script &script) {
    if (request.value < 1 || request.value > zones) return TLM_BAD_PARAMETER;
    int &begun = begun_zones[request.camera.index];
    switch (request.state) {
    case 0:
        begun = request.value;
        return send_command(request.camera, op_begin_zone, begun, script);
    case 1:
        if (begun != request.value) return TLM_BAD_CONTEXT;
        return send_command(request.camera, op_end_zone, std::exchange(begun, no_zone), script);
    default: return TLM_BAD_PARAMETER;
    }
}

// ---------------------------------------------------------------- settings

void register_variables() {
    static const sv_definition table[] = {
        {"telm_pelco_delay", SV_SIGNED, &gap_ms, 4, 1, nullptr,
         "Milliseconds between two commands to the same Pelco camera"},
    };
    sv_register(SV_TELEM, table);
}

} // namespace

const tlm_ops pelco_ops = {
    .select_monitor = tlm_nothing_to_do,
    .aux_control = aux_control,
    .goto_preset = preset<op_goto_preset>,
    .store_preset = preset<op_store_preset>,
    .stop_patrol = run_pattern,
    .zoom_in = send_motion,
    .zoom_out = send_motion,
    .zoom_stop = send_motion,
    .focus_near = send_motion,
    .focus_far = send_motion,
    .focus_stop = send_motion,
    .iris_open = send_motion,
    .iris_close = send_motion,
    .iris_stop = send_motion,
    .pan_left = send_motion,
    .pan_right = send_motion,
    .pan_stop = send_motion,
    .tilt_up = send_motion,
    .tilt_down = send_motion,
    .tilt_stop = send_motion,
    .stop_all = send_motion,
    .tilt_speed = set_speed<TLM_TILT>,
    .pan_speed = set_speed<TLM_PAN>,
    .zoom_speed = zoom_speed,
    .focus_speed = focus_speed,
    .patrol_goto_preset = dome_scan,
    .clear_preset = preset<op_clear_preset>,
    .menu_on = menu_on,
    .menu_exit = tlm_nothing_to_do,
    .menu_select = menu_select,
    .patrol_select = record_pattern,
    .define_zone = define_zone,
    .register_variables = register_variables,
};
