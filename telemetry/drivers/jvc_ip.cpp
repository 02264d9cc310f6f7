// JVC cameras of the network: movements go as datagrams of 16-bit words, the rest as pages.
#include "telemetry/drivers/drivers.h"
#include "telemetry/drivers/errands.h"
#include "telemetry/drivers/frames.h"
#include "telemetry/drivers/pages.h"

#include "platform/kernel/kernel.h"

#include <atomic>

namespace {

constexpr int cameras = 16;
constexpr int port = 4000;
constexpr std::int64_t datagram_gap_ms = 100, page_gap_ms = 50;

enum code : std::uint16_t {
    code_preset = 0x24,
    code_motion = 0x29,
    code_scan = 0x410,
    code_patrol = 0x420,
    code_patrol_4 = 0x430,
};

std::atomic<std::uint16_t> sequence = 0;
int iris_mode = 0;

void add(tlm_frame &packet, int word) {
    packet.push_back(std::uint8_t(word));
    packet.push_back(std::uint8_t(word >> 8));
}

// One after the other, with the pause that the camera wants behind each.
int send_in_turn(const tlm_camera &camera, const std::string &state, std::int64_t gap_ms,
                 const std::function<void()> &work) {
    telemetry_ip_camera found;
    if (camera.index >= cameras) return TLM_BAD_PARAMETER;
    if (!telemetry_calls.ip_camera(camera.index + 1, &found)) return TLM_COMMS_FAILURE;
    return tlm_run_errand(camera, {[work, gap_ms] {
                                       work();
                                       kernel::thread_sleep(gap_ms);
                                   },
                                   state});
}

// The password holds the place of 8 characters. A motion tells of all axes.
int send(const tlm_camera &camera, code command, std::initializer_list<int> parameters) {
    tlm_frame words;
    for (const int word : parameters) add(words, word);
    return send_in_turn(camera, command == code_motion ? "motion" : "", datagram_gap_ms,
                        [number = camera.index + 1, command, words] {
                            telemetry_ip_camera found;
                            if (!telemetry_calls.ip_camera(number, &found)) return;
                            found.password.resize(8, '\0');
                            tlm_frame packet;
                            add(packet, sequence++);
                            add(packet, command);
                            append(packet, found.password);
                            append(packet, words);
                            telemetry_calls.ip_datagram(number, port, packet);
                        });
}

template <typename... values>
int fetch(const tlm_camera &camera, const char *format, values... given) {
    return send_in_turn(camera, "", page_gap_ms,
                        [=, asked = camera] { fetch_page(asked, format, given...); });
}

// ---------------------------------------------------------------- motion

int motion(const tlm_request &request, tlm_script &) {
    const tlm_camera &camera = request.camera;
    const auto way = [&camera](tlm_motion one, tlm_motion two) {
        return (camera.motion & one) != 0 ? 1 : (camera.motion & two) != 0 ? 2 : 0;
    };
    const int speed = std::max(speed_of(camera.pan_speed) / 2, speed_of(camera.tilt_speed) / 2);
    return send(camera, code_motion,
                {1, way(TLM_PAN_LEFT, TLM_PAN_RIGHT), 1, way(TLM_TILT_DOWN, TLM_TILT_UP), 1,
                 way(TLM_ZOOM_OUT, TLM_ZOOM_IN), 1, way(TLM_FOCUS_NEAR, TLM_FOCUS_FAR), 1,
                 way(TLM_IRIS_OPEN, TLM_IRIS_CLOSE), 0, speed});
}

// A resting camera learns it with its next movement, which needn't wait for this one.
int set_speed(const tlm_request &request, tlm_script &script) {
    return (request.camera.motion & (TLM_PAN | TLM_TILT)) != 0 ? motion(request, script)
                                                               : TLM_SUCCESS;
}

int auto_focus(const tlm_request &request, tlm_script &) {
    return fetch(request.camera, "OnePushAF.cgi");
}

int zoom_stop(const tlm_request &request, tlm_script &script) {
    const int result = motion(request, script);
    auto_focus(request, script);
    return result;
}

int auto_iris(const tlm_request &request, tlm_script &) {
    iris_mode = (iris_mode + 1) % 4;
    return fetch(request.camera, "SetLensInfo.cgi?IrisMode=%d", iris_mode);
}

// ---------------------------------------------------------------- presets and patrols

int goto_preset(const tlm_request &request, tlm_script &) {
    if (request.value < 0 || request.value > 99) return TLM_BAD_PARAMETER;
    return send(request.camera, code_preset, {request.value, 3});
}

template <const char *format> int preset(const tlm_request &request, tlm_script &) {
    if (request.value < 0 || request.value > 99) return TLM_BAD_PARAMETER;
    return fetch(request.camera, format, request.value);
}
constexpr char store_page[] = "SetTblPos.cgi?TableNum=%d";
constexpr char clear_page[] = "ClearTblPos.cgi?TableNum=%d";

int run_patrol(const tlm_request &request, tlm_script &) {
    const int number = request.value;
    if (number < 0 || number > 4) return TLM_BAD_PARAMETER;
    if (number > 0)
        return send(request.camera, number == 4 ? code_patrol_4 : code_patrol, {1, number});
    const int result = send(request.camera, code_patrol, {0, 0});
    return result == TLM_SUCCESS ? send(request.camera, code_patrol_4, {0, 0}) : result;
}

int dome_scan(const tlm_request &request, tlm_script &) {
    if (request.value < 0 || request.value > 4) return TLM_BAD_PARAMETER;
    return send(request.camera, code_scan, {request.value != 0 ? 1 : 0, request.value});
}

} // namespace

const tlm_ops jvc_ip_ops = {
    .goto_preset = goto_preset,
    .store_preset = preset<store_page>,
    .stop_patrol = run_patrol,
    .zoom_in = motion,
    .zoom_out = motion,
    .zoom_stop = zoom_stop,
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
    .stop_all = motion,
    .tilt_speed = set_speed,
    .pan_speed = set_speed,
    .patrol_goto_preset = dome_scan,
    .clear_preset = preset<clear_page>,
    .auto_focus = auto_focus,
    .auto_iris = auto_iris,
};
