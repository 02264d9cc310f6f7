// VCL-Matrix: the unit is a keyboard of a video matrix. What is said becomes keys, which wait until
// the matrix asks for them, one at a time.
#include "telemetry/drivers/drivers.h"
#include "telemetry/drivers/frames.h"

#include "platform/kernel/kernel.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "sysvars/serialset/serialset.h"
#include "telemetry/lines/lines.h"

#include <array>
#include <atomic>
#include <deque>
#include <string>

namespace {

constexpr int cameras = 32;

// ---------------------------------------------------------------- the keyboard

struct keyboard {
    std::deque<std::string> waiting; // commands
    bool has_begun = false;          // the matrix has some keys of the first one
    std::int64_t asked_ms = 0;
    std::string selected; // the keys that chose the matrix's camera
};
os_guarded<keyboard> keys("VCL_KEYS");

// `name` chooses the camera that `text` is for. A matrix that hasn't asked for long gets only what
// comes now, but never a part of a command: "2Bb" of "12Bb" is another preset.
void press(const std::string &name, const std::string &text) {
    constexpr std::int64_t long_ms = 10'000;
    constexpr std::size_t most_waiting = 300; // of all cameras when the unit starts
    const auto own = keys.lock();
    const std::int64_t now = kernel::now_ms();
    if (own->waiting.empty()) own->asked_ms = now;
    if (now - own->asked_ms > long_ms || own->waiting.size() >= most_waiting) {
        own->waiting.resize(own->has_begun ? 1 : 0);
        own->selected.clear();
    }
    const bool is_selected = name.empty() || name == own->selected;
    if (!is_selected) own->selected = name;
    if (!is_selected || !text.empty()) own->waiting.push_back((is_selected ? "" : name) + text);
}

// What the matrix wants to hear. It may mean any of its keyboards.
tlm_frame answer_to(std::uint8_t question) {
    constexpr std::uint8_t without_keyboard = 0x8f, any_key = 0x80, who_are_you = 0x85;
    if ((question & without_keyboard) == who_are_you) return {'K', 'T', '1', '.', '0'};
    if ((question & without_keyboard) != any_key) return {};
    const auto own = keys.lock();
    own->asked_ms = kernel::now_ms();
    if (own->waiting.empty()) return {0};
    std::string &command = own->waiting.front();
    const auto key = std::uint8_t(command.front());
    command.erase(0, 1);
    own->has_begun = !command.empty();
    if (!own->has_begun) own->waiting.pop_front();
    return {key};
}

// Each port has a task of its own, which stays.
void be_keyboard(std::intptr_t port, void *) {
    constexpr std::uint32_t second_ms = 1000;
    tlm_frame answer;
    for (;;) {
        tlm_frame heard;
        const int result =
            tlm_port_protocol(int(port)) != TLM_VCL_MATRIX
                ? TLM_NO_PORT
                : tlm_exchange(
                      int(port), answer, second_ms, [](const auto &) { return true; }, heard);
        answer = result == TLM_SUCCESS ? answer_to(heard.back()) : tlm_frame{};
        if (result != TLM_SUCCESS && result != TLM_TIMEOUT) kernel::thread_sleep(second_ms);
    }
}

int start_keyboards() {
    constexpr std::size_t stack_size = 4096;
    constexpr int priority = 10;
    static std::array<std::atomic<bool>, serial_port_count> started;
    const mask64 ports = tlm_ports_of(TLM_VCL_MATRIX);
    if (ports == 0) return TLM_NO_PORT;
    for (int port = 0; port < serial_port_count; ++port) {
        if (!mask64_test_bit(ports, port) || started[port].exchange(true)) continue;
        if (create_task("TLM_VCLM", be_keyboard, port, nullptr, stack_size, priority) == nullptr) {
            started[port] = false;
            return TLM_INIT_FAIL;
        }
    }
    return TLM_SUCCESS;
}

// ---------------------------------------------------------------- cameras

// Which way each axis moves: 1, 2, or 0 at rest.
struct state {
    int pan = 0, tilt = 0, zoom = 0, focus = 0, iris = 0;
};
std::array<state, tlm_cameras> states;

int send(const tlm_camera &camera, const std::string &text) {
    if (camera.index >= cameras) return TLM_BAD_PARAMETER;
    if (tlm_ports_of(TLM_VCL_MATRIX) == 0) return TLM_NO_PORT;
    press(str_printf("%dC", camera.address + 1), text);
    return TLM_SUCCESS;
}

// Lets go of what was held when the unit went down.
int init(const tlm_request &request, tlm_script &) {
    states[request.camera.index] = {};
    const int result = start_keyboards();
    return result == TLM_SUCCESS ? send(request.camera, "lrun,-/.") : result;
}

int select_camera(const tlm_request &request, tlm_script &) {
    keys.lock()->selected.clear();
    return send(request.camera, "");
}

int select_monitor(const tlm_request &request, tlm_script &) {
    if (request.value < 0 || request.value > 999) return TLM_BAD_PARAMETER;
    if (tlm_ports_of(TLM_VCL_MATRIX) == 0) return TLM_NO_PORT;
    press("", str_printf("%dMa", request.value));
    return TLM_SUCCESS;
}

// ---------------------------------------------------------------- pan and tilt

// The keys that start both directions, and those that are let go.
struct turning {
    int state::*way;
    int tlm_camera::*speed;
    char press[3], release[3];
};
constexpr turning pan = {&state::pan, &tlm_camera::pan_speed, {0, 'L', 'R'}, {0, 'l', 'r'}};
constexpr turning tilt = {&state::tilt, &tlm_camera::tilt_speed, {0, 'U', 'N'}, {0, 'u', 'n'}};

std::string turn(const tlm_camera &camera, const turning &axis, int wanted) {
    int &way = states[camera.index].*axis.way;
    const int speed = std::min(speed_of(camera.*axis.speed) * 8, 127);
    std::string text;
    if (way != 0 && (way != wanted || speed == 0)) text += axis.release[way];
    way = wanted;
    if (wanted != 0 && speed != 0) text += {axis.press[wanted], char(speed)};
    return text;
}

template <const turning &axis, int way> int move(const tlm_request &request, tlm_script &) {
    return send(request.camera, turn(request.camera, axis, way));
}

template <const turning &axis> int set_speed(const tlm_request &request, tlm_script &) {
    const int way = states[request.camera.index].*axis.way;
    if (way == 0) return TLM_SUCCESS;
    return send(request.camera, turn(request.camera, axis, way));
}

// ---------------------------------------------------------------- the lens

template <int state::*axis, int way> int lens(const tlm_request &request, tlm_script &) {
    int &now = states[request.camera.index].*axis;
    std::string text;
    if constexpr (axis == &state::zoom) {
        if (way == 1) text = now == 2 ? "Pp+:" : "Pp:";
        if (way == 2) text = "Pp*;";
        if (way == 0) text = "+*Pp";
    } else {
        constexpr bool is_focus = axis == &state::focus;
        constexpr char press[] = {0, is_focus ? '=' : '>', is_focus ? '<' : '?'};
        constexpr char release[] = {0, is_focus ? '-' : '.', is_focus ? ',' : '/'};
        if (now != 0 && now != way) text += release[now];
        if (way != 0) text += press[way];
    }
    now = way;
    return send(request.camera, text);
}
constexpr tlm_operation zoom_stop = lens<&state::zoom, 0>;
constexpr tlm_operation focus_stop = lens<&state::focus, 0>;
constexpr tlm_operation iris_stop = lens<&state::iris, 0>;

int stop_all(const tlm_request &request, tlm_script &script) {
    int result = TLM_SUCCESS;
    for (const tlm_operation stop : {move<tilt, 0>, move<pan, 0>, focus_stop, zoom_stop, iris_stop})
        result = stop(request, script);
    return result;
}

// ---------------------------------------------------------------- presets, tours and outputs

int goto_preset(const tlm_request &request, tlm_script &) {
    if (request.value < 0 || request.value > 999) return TLM_BAD_PARAMETER;
    return send(request.camera, str_printf("%dBb", request.value));
}

int store_preset(const tlm_request &request, tlm_script &) {
    if (request.value < 0 || request.value > 999) return TLM_BAD_PARAMETER;
    return send(request.camera, str_printf("B%db", request.value));
}

int sequence_control(const tlm_request &request, tlm_script &script) {
    return request.state != 0 ? send(request.camera, "Aa") : select_camera(request, script);
}

int run_tour(const tlm_request &request, tlm_script &) {
    if (request.value < 0 || request.value > 4) return TLM_BAD_PARAMETER;
    return send(request.camera, request.value == 0 ? "^~" : str_printf("%d^~", request.value));
}

int dome_scan(const tlm_request &request, tlm_script &) {
    std::string text = request.value == 0 ? "~" : "";
    if (states[request.camera.index].iris == 1) text += '^';
    return send(request.camera, text);
}

int aux_control(const tlm_request &request, tlm_script &) {
    if (request.value < 1 || request.value > 4 || request.state < 0 || request.state > 1)
        return TLM_BAD_PARAMETER;
    return send(request.camera,
                std::string(1, (request.state != 0 ? "[\\]@" : "{|}'")[request.value - 1]));
}

} // namespace

const tlm_ops vcl_matrix_ops = {
    .init = init,
    .select_monitor = select_monitor,
    .select_camera = select_camera,
    .aux_control = aux_control,
    .goto_preset = goto_preset,
    .store_preset = store_preset,
    .sequence_control = sequence_control,
    .stop_patrol = run_tour,
    .zoom_in = lens<&state::zoom, 1>,
    .zoom_out = lens<&state::zoom, 2>,
    .zoom_stop = zoom_stop,
    .focus_near = lens<&state::focus, 2>,
    .focus_far = lens<&state::focus, 1>,
    .focus_stop = focus_stop,
    .iris_open = lens<&state::iris, 1>,
    .iris_close = lens<&state::iris, 2>,
    .iris_stop = iris_stop,
    .pan_left = move<pan, 1>,
    .pan_right = move<pan, 2>,
    .pan_stop = move<pan, 0>,
    .tilt_up = move<tilt, 1>,
    .tilt_down = move<tilt, 2>,
    .tilt_stop = move<tilt, 0>,
    .stop_all = stop_all,
    .tilt_speed = set_speed<tilt>,
    .pan_speed = set_speed<pan>,
    .patrol_goto_preset = dome_scan,
};
