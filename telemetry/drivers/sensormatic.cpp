// Sensormatic domes: a code for nearly everything, with the speed of pan and tilt behind it.
#include "telemetry/drivers/drivers.h"
#include "telemetry/drivers/frames.h"

#include <array>
#include <numeric>
#include <utility>

namespace {

// Builds short frames of address, codes and checksum, and queues them with gaps between. Movements
// go through send_motion, which states the changed axis and adds the other axes that must be kept
// moving; the remaining operations mostly send plain codes through send. Two arrays, indexed by
// camera, remember the switched outputs and whether a pattern is being recorded. Recording changes
// how pan and tilt are sent and what the menu operations do, and init resets both arrays, so it
// has to run before a camera is used afresh.
constexpr std::uint32_t repeat_ms = 10'000; // a dome rests when it hears nothing for longer
constexpr std::uint32_t gap_ms = 25;
constexpr int presets = 7;
constexpr int patterns = 3;

enum code : std::uint8_t {
    code_pan_left = 0x81,
    code_pan_right = 0x82,
    code_pan_stop = 0x83,
    code_tilt_up = 0x84,
    code_tilt_down = 0x85,
    code_tilt_stop = 0x86,
    code_focus_near = 0x87,
    code_focus_far = 0x88,
    code_focus_stop = 0x89,
    code_zoom_in = 0x8a,
    code_zoom_out = 0x8b,
    code_zoom_stop = 0x8c,
    code_iris_open = 0x90,
    code_iris_close = 0x91,
    code_iris_stop = 0x92,
    code_stop_all = 0x93,
    code_begin_tour = 0x9a,
    code_end_tour = 0x9b,
    code_record_pattern = 0xa0, // to 0xa2
    code_end_pattern = 0xa3,
    code_store_preset = 0xa8,   // 1 to 4
    code_run_pattern = 0xb0,    // to 0xb2
    code_goto_preset = 0xb4,    // 1 to 4
    code_keep_pattern = 0xb8,   // behind the recording
    code_store_preset_5 = 0xb9, // to 7
    code_goto_preset_5 = 0xbc,  // to 7
    code_with_speed = 0xc0,
    code_scan = 0xc6,
    code_outputs = 0xe0, // and four bits
};

// The four outputs of a dome travel in one code, so the state of the others has to be remembered
// here to switch one of them.
std::array<std::uint8_t, tlm_cameras> outputs;
// Set by record_pattern; cleared by menu_exit, menu_select and init. camera.index must be below
// tlm_cameras.
std::array<bool, tlm_cameras> records_pattern;

// The last byte makes the sum of the frame 0 modulo 256. Address 0 with code_pan_stop gives 01 83
// 7c, as 0x01 + 0x83 + 0x7c = 0x100. The address goes in first because the sum covers it. Callers
// check has_number beforehand.
tlm_frame frame(const tlm_camera &camera, tlm_frame said) {
    said.insert(said.begin(), std::uint8_t(camera.address + 1));
    said.push_back(-std::accumulate(said.begin(), said.end(), 0));
    return said;
}

// Addresses go out plus one in a single byte, which leaves 0 to 254.
bool has_number(const tlm_camera &camera) {
    return camera.address >= 0 && camera.address + 1 <= 0xff;
}

// Gives each code a frame of its own and a gap behind it; the dome gets a sequence of frames, not
// one long one.
int send(const tlm_camera &camera, tlm_script &script, std::initializer_list<int> codes) {
    if (!has_number(camera)) return TLM_BAD_PARAMETER;
    for (const int each : codes) {
        script.send(frame(camera, {std::uint8_t(each)}));
        script.pause(gap_ms);
    }
    return TLM_SUCCESS;
}

template <int... codes> int say(const tlm_request &request, tlm_script &script) {
    return send(request.camera, script, {codes...});
}

// ---------------------------------------------------------------- motion

enum axis { pan, tilt, zoom, focus, iris };
// One axis with its two directions. If the motion bits of both are set, frame_of takes the first.
struct axis_codes {
    std::uint32_t one, other; // motion bits
    code one_way, other_way, stop;
    // Whether a movement without a speed has to be sent again to last; zoom and iris are told
    // once.
    bool is_repeated;
};
// Indexed by axis, so the rows must stay in the order of that enum.
constexpr axis_codes axes[] = {
    {TLM_PAN_LEFT, TLM_PAN_RIGHT, code_pan_left, code_pan_right, code_pan_stop, true},
    {TLM_TILT_UP, TLM_TILT_DOWN, code_tilt_up, code_tilt_down, code_tilt_stop, true},
    {TLM_ZOOM_IN, TLM_ZOOM_OUT, code_zoom_in, code_zoom_out, code_zoom_stop, false},
    {TLM_FOCUS_NEAR, TLM_FOCUS_FAR, code_focus_near, code_focus_far, code_focus_stop, true},
    {TLM_IRIS_OPEN, TLM_IRIS_CLOSE, code_iris_open, code_iris_close, code_iris_stop, false},
};

// Derives the frame from the camera's motion bits alone: neither direction set means the stop
// code, which isn't repeated. That is why the start and stop operations can share one function,
// and why the bits must be current before the call.
axis_frame frame_of(const tlm_camera &camera, axis which) {
    // Indexed by what speed_of returns, which has to lie within 0 to 15.
    static constexpr std::uint8_t speeds[] = {0,  1,  2,  5,  9,  13, 19, 26,
                                              33, 40, 51, 61, 70, 80, 90, 100};
    const axis_codes &codes = axes[which];
    if ((camera.motion & (codes.one | codes.other)) == 0)
        return {frame(camera, {codes.stop}), false};
    const code direction = (camera.motion & codes.one) != 0 ? codes.one_way : codes.other_way;
    // While a pattern is recorded, the dome takes no speeds.
    if ((which != pan && which != tilt) || records_pattern[camera.index])
        return {frame(camera, {direction}), codes.is_repeated};
    const int speed = speed_of(which == pan ? camera.pan_speed : camera.tilt_speed);
    // The speed follows the direction: address 0 turning left at speed 8 gives 01 c0 81 21 9d,
    // where 0x21 is 33 from the table.
    return {frame(camera, {code_with_speed, direction, speeds[speed]}), true};
}

// Sends the changed axis first, even when it has stopped, then the other axes that still move and
// need repeating. If tilt stops while pan goes on, the list holds the tilt stop and the pan frame.
// Zoom and iris aren't looked at unless they changed, as their frames aren't repeated.
int send_motion(const tlm_camera &camera, tlm_script &script, axis changed) {
    if (!has_number(camera)) return TLM_BAD_PARAMETER;
    std::vector<axis_frame> frames{frame_of(camera, changed)};
    for (const axis each : {pan, tilt, focus})
        if (axis_frame kept = frame_of(camera, each); each != changed && kept.moves)
            frames.push_back(std::move(kept));
    send_and_keep(script, repeat_ms, gap_ms, frames);
    return TLM_SUCCESS;
}

template <axis changed> int motion(const tlm_request &request, tlm_script &script) {
    return send_motion(request.camera, script, changed);
}

// The speed that goes out is the one in the camera; request.value merely decides between a stop,
// nothing and a new frame. A resting axis has no frame to renew, and during a recording the frames
// carry no speed, so both cases succeed without sending.
template <axis changed> int set_speed(const tlm_request &request, tlm_script &script) {
    // A copy, because a stop clears the motion bits of this axis for frame_of while the request
    // stays as it is.
    tlm_camera camera = request.camera;
    const std::uint32_t bits = axes[changed].one | axes[changed].other;
    if (request.value == 0)
        camera.motion &= ~bits;
    else if ((camera.motion & bits) == 0 || records_pattern[camera.index])
        return TLM_SUCCESS;
    else
        script.paced(tlm_script::waiting::newest_motion, 0); // 0 is a stop, of this axis only
    return send_motion(camera, script, changed);
}

// ---------------------------------------------------------------- presets, patterns and outputs

template <code first, code fifth> int preset(const tlm_request &request, tlm_script &script) {
    if (request.value < 1 || request.value > presets) return TLM_BAD_PARAMETER;
    return send(request.camera, script,
                {request.value < 5 ? first + request.value - 1 : fifth + request.value - 5});
}

// A pattern is run as a tour of one: pattern 2 sends 9a, b1, 9b. 0 stops everything instead.
int run_pattern(const tlm_request &request, tlm_script &script) {
    if (request.value < 0 || request.value > patterns) return TLM_BAD_PARAMETER;
    if (request.value == 0) return send(request.camera, script, {code_stop_all});
    return send(request.camera, script,
                {code_begin_tour, code_run_pattern + request.value - 1, code_end_tour});
}

// The codes behind the last pattern are other functions.
int record_pattern(const tlm_request &request, tlm_script &script) {
    if (request.value < 1 || request.value > patterns) return TLM_BAD_PARAMETER;
    // From here on frame_of leaves the speeds out, until the recording is ended or the camera
    // initialized.
    records_pattern[request.camera.index] = true;
    return send(request.camera, script, {code_record_pattern + request.value - 1});
}

int dome_scan(const tlm_request &request, tlm_script &script) {
    return send(request.camera, script, {request.value != 0 ? code_scan : code_stop_all});
}

// Changes one bit of the remembered four and sends them all. With nothing on, switching on outputs
// 0 and 2 sends e1, then e5; switching off 0 then sends e4.
int aux_control(const tlm_request &request, tlm_script &script) {
    if (request.value < 0 || request.value > 3 || request.state < 0 || request.state > 1)
        return TLM_BAD_PARAMETER;
    std::uint8_t &on = outputs[request.camera.index];
    const int bit = 1 << request.value;
    on = std::uint8_t(request.state != 0 ? on | bit : on & ~bit);
    return send(request.camera, script, {code_outputs + on});
}

// ---------------------------------------------------------------- the menu

int menu_exit(const tlm_request &request, tlm_script &script) {
    const tlm_camera &camera = request.camera;
    // Reads and clears the flag in one step, so a second call with the menu closed finds nothing
    // to end and returns TLM_BAD_CONTEXT.
    const bool recorded = std::exchange(records_pattern[camera.index], false);
    if (!recorded && !camera.menu_open) return TLM_BAD_CONTEXT;
    int result = TLM_SUCCESS;
    if (recorded) result = send(camera, script, {code_keep_pattern});
    // Recording and menu may both be active; then the recording is closed first, and the menu's
    // codes follow if that was queued.
    if (result == TLM_SUCCESS && camera.menu_open)
        result = send(camera, script,
                      {code_iris_close, code_focus_far, code_iris_stop, code_focus_stop});
    return result;
}

// Outside the menu it ends the recording of a pattern.
int menu_select(const tlm_request &request, tlm_script &script) {
    const tlm_camera &camera = request.camera;
    if (!camera.menu_open) {
        if (!std::exchange(records_pattern[camera.index], false)) return TLM_BAD_CONTEXT;
        return send(camera, script, {code_keep_pattern, code_end_pattern});
    }
    // Inside the menu the lens codes serve as keys. The two zoom keys are tapped, with the stop
    // right behind; values other than 0 to 2 send nothing and still succeed.
    switch (request.value) {
    case 0: return send(camera, script, {code_focus_far});
    case 1: return send(camera, script, {code_zoom_in, code_zoom_stop});
    case 2: return send(camera, script, {code_zoom_out, code_zoom_stop});
    default: return TLM_SUCCESS;
    }
}

// Resets just what is remembered here; nothing is sent to the dome.
int init(const tlm_request &request, tlm_script &) {
    outputs[request.camera.index] = 0;
    records_pattern[request.camera.index] = false;
    return TLM_SUCCESS;
}

} // namespace

// Start and stop of an axis name the same function, since the motion bits tell them apart.
const tlm_ops sensormatic_ops = {
    .init = init,
    .aux_control = aux_control,
    .goto_preset = preset<code_goto_preset, code_goto_preset_5>,
    .store_preset = preset<code_store_preset, code_store_preset_5>,
    .stop_patrol = run_pattern,
    .zoom_in = motion<zoom>,
    .zoom_out = motion<zoom>,
    .zoom_stop = motion<zoom>,
    .focus_near = motion<focus>,
    .focus_far = motion<focus>,
    .focus_stop = motion<focus>,
    .iris_open = motion<iris>,
    .iris_close = motion<iris>,
    .iris_stop = motion<iris>,
    .pan_left = motion<pan>,
    .pan_right = motion<pan>,
    .pan_stop = motion<pan>,
    .tilt_up = motion<tilt>,
    .tilt_down = motion<tilt>,
    .tilt_stop = motion<tilt>,
    .stop_all = say<code_stop_all>,
    .tilt_speed = set_speed<tilt>,
    .pan_speed = set_speed<pan>,
    .patrol_goto_preset = dome_scan,
    .auto_focus = say<code_iris_open, code_iris_close, code_iris_stop>,
    .menu_on = say<code_focus_stop, code_focus_far, code_zoom_out>,
    .menu_exit = menu_exit,
    .menu_select = menu_select,
    .patrol_select = record_pattern,
};
