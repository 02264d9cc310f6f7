// Panasonic WV-CS600 and WV-CS850: commands as text. Both take the plain functions; movements,
// presets and tours each model has in its own words.
#include "runtime/text/text.h"
#include "telemetry/drivers/drivers.h"
#include "telemetry/drivers/frames.h"

#include <array>
#include <string>
#include <utility>

namespace {

constexpr std::uint32_t repeat_ms = 1000;
constexpr std::uint32_t gap_ms = 20;
constexpr int cameras = 32;
constexpr int presets = 64;

// Whose tour is being recorded, which the next selection in the menu ends.
std::array<bool, tlm_cameras> records_tour;

bool is_cs850(const tlm_camera &camera) {
    return camera.protocol == TLM_PANASONIC_CS850;
}

// ---------------------------------------------------------------- frames

tlm_frame frame(const tlm_camera &camera, const std::string &command) {
    const std::string text = str_printf("\x02"
                                        "AD%02d;%s\x03",
                                        camera.address + 1, command.c_str());
    return {text.begin(), text.end()};
}

// Cameras have two digits.
bool has_number(const tlm_camera &camera) {
    return camera.index < cameras && camera.address >= 0 && camera.address + 1 <= 99;
}

int send(const tlm_camera &camera, tlm_script &script, const std::string &command) {
    if (!has_number(camera)) return TLM_BAD_PARAMETER;
    script.send(frame(camera, command));
    script.pause(gap_ms);
    return TLM_SUCCESS;
}

// ---------------------------------------------------------------- motion

char hex_digit(int value) {
    return "0123456789ABCDEF"[value & 0xf];
}

// Where it pans and tilts, and what its lens does, as four bits each.
int direction(const tlm_camera &camera) {
    return int(camera.motion >> 8 & 0xf);
}
int lens(const tlm_camera &camera) {
    return int(camera.motion >> 12 & 0xf);
}

std::string cs600_lens(const tlm_camera &camera) {
    return std::string("GC7:202122") + "4EA48F94CDB44444"[lens(camera)];
}

std::string cs600_direction(const tlm_camera &camera) {
    static constexpr char speeds[] = "0111223344556677";
    return str_printf("GCF:202136%c:2022%c%c0", "48C4A9B4EFD44444"[direction(camera)],
                      speeds[speed_of(camera.pan_speed)], speeds[speed_of(camera.tilt_speed)]);
}

std::string cs850_movement(const tlm_camera &camera) {
    const int zoom_speed = speed_of(camera.zoom_speed) / 4;
    const int zoom = (camera.motion & TLM_ZOOM_OUT) != 0  ? 4 + zoom_speed
                     : (camera.motion & TLM_ZOOM_IN) != 0 ? zoom_speed
                                                          : 8;
    return str_printf("GC7:902%c%c%c%c", hex_digit(zoom), "18C1A9B1EFD11111"[direction(camera)],
                      hex_digit(speed_of(camera.pan_speed)),
                      hex_digit(speed_of(camera.tilt_speed)));
}

std::string cs850_focus(const tlm_camera &camera) {
    const int way = (camera.motion & TLM_FOCUS_FAR) != 0    ? 4
                    : (camera.motion & TLM_FOCUS_NEAR) != 0 ? 0
                                                            : 8;
    return std::string("GC7:903400") + hex_digit(way + speed_of(camera.focus_speed) / 4);
}

std::string iris(const tlm_camera &camera) {
    return std::string("GC7:002100") + ((camera.motion & TLM_IRIS_OPEN) != 0    ? '2'
                                        : (camera.motion & TLM_IRIS_CLOSE) != 0 ? '3'
                                                                                : '4');
}

// The axes share frames in another way on each model.
enum changed { change_direction, change_zoom, change_focus, change_iris, change_all };

int send_motion(const tlm_camera &camera, tlm_script &script, changed what) {
    if (!has_number(camera)) return TLM_BAD_PARAMETER;
    const auto moves = [&](std::uint32_t bits) { return (camera.motion & bits) != 0; };

    const axis_frame iris_part = {frame(camera, iris(camera)), moves(TLM_IRIS)};
    const auto [first, second] =
        is_cs850(camera) ? std::pair<axis_frame, axis_frame>{{frame(camera, cs850_movement(camera)),
                                                              moves(TLM_PAN | TLM_TILT | TLM_ZOOM)},
                                                             {frame(camera, cs850_focus(camera)),
                                                              moves(TLM_FOCUS)}}
                         : std::pair<axis_frame, axis_frame>{
                               {frame(camera, cs600_direction(camera)), moves(TLM_PAN | TLM_TILT)},
                               {frame(camera, cs600_lens(camera)), moves(TLM_ZOOM | TLM_FOCUS)}};
    switch (what) {
    case change_all:
        for (const axis_frame &each : {first, second, iris_part}) {
            script.send(each.frame);
            script.pause(gap_ms);
        }
        return TLM_SUCCESS;
    case change_iris: send_and_keep(script, repeat_ms, gap_ms, {iris_part, first, second}); break;
    case change_focus: send_and_keep(script, repeat_ms, gap_ms, {second, first, iris_part}); break;
    case change_zoom:
        if (!is_cs850(camera)) {
            send_and_keep(script, repeat_ms, gap_ms, {second, first, iris_part});
            break;
        }
        [[fallthrough]];
    case change_direction:
        send_and_keep(script, repeat_ms, gap_ms, {first, second, iris_part});
        break;
    }
    return TLM_SUCCESS;
}

template <changed what> int motion(const tlm_request &request, tlm_script &script) {
    return send_motion(request.camera, script, what);
}

int turn_faster(const tlm_request &request, tlm_script &script) {
    script.paced(tlm_script::waiting::newest_motion, 0);
    return send_motion(request.camera, script, change_direction);
}

// ---------------------------------------------------------------- functions of both models

template <const char *command> int plain(const tlm_request &request, tlm_script &script) {
    return send(request.camera, script, command);
}
constexpr char start_scan_cs600[] = "GC7:2021300", end_scan_cs600[] = "GC7:2021301";
constexpr char start_scan_cs850[] = "GC7:9030040", end_scan_cs850[] = "GC7:9030041";
constexpr char auto_focus[] = "GC7:0021A06", auto_iris[] = "GC7:0021005";
constexpr char menu_on[] = "GC7:0021940", menu_exit[] = "GC7:0021941";
constexpr char cursor_up[] = "GC7:0021942", cursor_right[] = "GC7:0021943",
               cursor_down[] = "GC7:0021944", cursor_left[] = "GC7:0021945";

// In an open menu the stick moves the cursor.
template <const char *cursor> int move(const tlm_request &request, tlm_script &script) {
    return request.camera.menu_open ? send(request.camera, script, cursor)
                                    : send_motion(request.camera, script, change_direction);
}

int init(const tlm_request &request, tlm_script &script) {
    records_tour[request.camera.index] = false;
    static constexpr std::string_view everybody = "\x02"
                                                  "ADZZ:RON:7\x03";
    script.send(tlm_frame(everybody.begin(), everybody.end()));
    script.pause(gap_ms);
    return TLM_SUCCESS;
}

int aux_control(const tlm_request &request, tlm_script &script) {
    if (request.value < 1 || request.value > 2 || request.state < 0 || request.state > 1)
        return TLM_BAD_PARAMETER;
    return send(request.camera, script,
                std::string("GC7:202116") + hex_digit(2 * request.value - 1 - request.state));
}

// ---------------------------------------------------------------- presets and tours

// A CS850 counts its presets from 0, the codes behind the last one are other functions.
int goto_preset(const tlm_request &request, tlm_script &script) {
    const bool cs850 = is_cs850(request.camera);
    if (request.value < 1 || request.value > (cs850 ? presets : 256)) return TLM_BAD_PARAMETER;
    return send(request.camera, script,
                str_printf(cs850 ? "GC7:90300%02X" : "GCF:2021400:2022%02X", request.value - 1));
}

int store_preset(const tlm_request &request, tlm_script &script) {
    if (request.value < 1 || request.value > presets) return TLM_BAD_PARAMETER;
    return send(request.camera, script,
                is_cs850(request.camera)
                    ? str_printf("GC7:90300%02X", request.value + 99)
                    : str_printf("GCV:2021540:2022%02X0:2021542:2021543", request.value - 1));
}

int run_tour(const tlm_request &request, tlm_script &script) {
    const bool cs850 = is_cs850(request.camera);
    const auto is_sequence = [](int tour) { return tour == 2 || tour == 3; };
    const bool scans = is_sequence(request.camera.patrol) || is_sequence(request.camera.autopan);
    switch (request.value) {
    case 0:
        if (scans) return send(request.camera, script, cs850 ? "GC7:9030046" : "GC7:2021431");
        return send(request.camera, script, cs850 ? "GC7:90300A5" : "GC7:2021491");
    case 1: return send(request.camera, script, cs850 ? "GC7:90300A4" : "GC7:2021490");
    case 2: return send(request.camera, script, cs850 ? "GC7:9030047" : "GC7:2021437");
    case 3: return send(request.camera, script, cs850 ? "GC7:9030048" : "GC7:2021438");
    default: return TLM_BAD_PARAMETER;
    }
}

int dome_scan(const tlm_request &request, tlm_script &script) {
    if (is_cs850(request.camera))
        return send(request.camera, script, request.value != 0 ? start_scan_cs850 : end_scan_cs850);
    return send(request.camera, script, request.value != 0 ? start_scan_cs600 : end_scan_cs600);
}

int record_tour(const tlm_request &request, tlm_script &script) {
    if (request.value != 1) return TLM_BAD_PARAMETER;
    if (!is_cs850(request.camera)) return send(request.camera, script, "GC7:2021494");
    records_tour[request.camera.index] = true;
    return send(request.camera, script, "GC7:90300A6");
}

int menu_select(const tlm_request &request, tlm_script &script) {
    if (request.value < 0 || request.value > 3) return TLM_BAD_PARAMETER;
    if (request.value == 0 && std::exchange(records_tour[request.camera.index], false))
        return run_tour(request, script);
    return send(request.camera, script, std::string("GC7:002194") + hex_digit(0xa + request.value));
}

} // namespace

const tlm_ops panasonic_ops = {
    .init = init,
    .aux_control = aux_control,
    .goto_preset = goto_preset,
    .store_preset = store_preset,
    .stop_patrol = run_tour,
    .zoom_in = motion<change_zoom>,
    .zoom_out = motion<change_zoom>,
    .zoom_stop = motion<change_zoom>,
    .focus_near = motion<change_focus>,
    .focus_far = motion<change_focus>,
    .focus_stop = motion<change_focus>,
    .iris_open = motion<change_iris>,
    .iris_close = motion<change_iris>,
    .iris_stop = motion<change_iris>,
    .pan_left = move<cursor_left>,
    .pan_right = move<cursor_right>,
    .pan_stop = motion<change_direction>,
    .tilt_up = move<cursor_up>,
    .tilt_down = move<cursor_down>,
    .tilt_stop = motion<change_direction>,
    .stop_all = motion<change_all>,
    .tilt_speed = turn_faster,
    .pan_speed = turn_faster,
    .zoom_speed = motion<change_zoom>,
    .focus_speed = motion<change_focus>,
    .patrol_goto_preset = dome_scan,
    .auto_focus = plain<auto_focus>,
    .auto_iris = plain<auto_iris>,
    .menu_on = plain<menu_on>,
    .menu_exit = plain<menu_exit>,
    .menu_cursor_up = plain<cursor_up>,
    .menu_cursor_down = plain<cursor_down>,
    .menu_cursor_left = plain<cursor_left>,
    .menu_cursor_right = plain<cursor_right>,
    .menu_select = menu_select,
    .patrol_select = record_tour,
};
