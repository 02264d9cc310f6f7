// QV domes over RS-232, and other units that steer theirs for us over the network: the keys that an
// operator would press. A dome's variables and its firmware travel in packets of 20 bytes.
#include "telemetry/download/download.h"
#include "telemetry/drivers/drivers.h"
#include "telemetry/drivers/errands.h"
#include "telemetry/drivers/frames.h"
#include "telemetry/lines/lines.h"
#include "telemetry/services/services.h"

#include "fs/posix/posix.h"
#include "net/udp/udp.h"
#include "platform/kernel/kernel.h"
#include "runtime/sync/sync.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "sysvars/registry/sysvars.h"
#include "sysvars/serialset/serialset.h"

#include <array>
#include <cstdlib>
#include <string>
#include <utility>

namespace {

constexpr int cameras = 32;
constexpr int port_of_keys = 1025;

std::span<const std::uint8_t> bytes_of(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t *>(text.data()), text.size()};
}

// Domes know 17 as 0, where units know no camera.
std::string selection(int number) {
    return str_printf("*2%02d", number == 17 ? 0 : number);
}

// ---------------------------------------------------------------- over the network

// The unit there knows operators by address and port, and refuses a second one for a while, even
// his stop. So each camera keeps its socket while it is steered, also over a line that fails.
struct route {
    os_mutex lock{"TLM_QV"};
    std::string target;
    std::string selection;
    int socket = -1;
    std::int64_t used_ms = 0;
    bool moves = false;
    std::string stops;          // the keys since the last one that moves it
    std::int64_t let_go_ms = 0; // when it was to stand still; 0 once something else was asked
    std::int64_t reminder_ms = 0;
};
std::array<route, cameras> routes;

int send_to(route &used, const std::string &target, const std::string &keys) {
    constexpr std::int64_t idle_ms = 60'000; // its name may mean another address by now
    const std::int64_t now = kernel::now_ms();
    const bool is_old = !used.moves && now - used.used_ms > idle_ms;
    if (used.socket >= 0 && (used.target != target || is_old))
        udp_close(std::exchange(used.socket, -1));
    if (used.socket < 0) used.socket = udp_open(target.c_str(), posix::WRONLY);
    used.target = target;
    if (used.socket < 0 ||
        udp_write(used.socket, keys.data(), keys.size()) != static_cast<int>(keys.size()))
        return TLM_COMMS_FAILURE;
    used.used_ms = now;
    return TLM_SUCCESS;
}

// The one that turns when the camera's place is changed hears nothing more from then on.
void stop_former(route &used, const std::string &target, const std::string &selection) {
    if (used.socket < 0 || (used.target == target && used.selection == selection)) return;
    const std::string keys = used.selection + "#";
    udp_write(used.socket, keys.data(), keys.size());
    udp_close(std::exchange(used.socket, -1));
}

bool is_stop(std::string_view keys) {
    return keys.size() == 1 && keys.find_first_of("ABCD#") == 0;
}

// On a bad line a key may be lost, and the camera would turn on for ever.
void repeat_stops(route &used) {
    constexpr std::int64_t pauses_ms[] = {50, 100, 200};
    for (const std::int64_t pause : pauses_ms) {
        kernel::thread_sleep(pause);
        const os_mutex_guard hold(used.lock);
        if (used.socket < 0) return;
        for (const char key : used.stops) {
            const std::string keys = used.selection + key;
            udp_write(used.socket, keys.data(), keys.size());
        }
    }
}

// A line may fail for longer. By then a stop would halt whoever steers the camera there; but a unit
// stops what an operator still moves when he turns to another camera, and nothing else.
void remind_units(std::intptr_t, void *) {
    constexpr std::int64_t longest_pause_ms = 10'000;
    constexpr std::int64_t patience_ms = 120'000;
    for (;;) {
        kernel::thread_sleep(1000);
        for (route &each : routes) {
            const os_mutex_guard hold(each.lock);
            const std::int64_t now = kernel::now_ms();
            if (each.socket < 0 || each.let_go_ms == 0 || now < each.reminder_ms) continue;
            const std::string keys = (each.selection == "*201" ? "*202" : "*201") + each.selection;
            udp_write(each.socket, keys.data(), keys.size());
            const std::int64_t since = now - each.let_go_ms;
            each.reminder_ms = now + std::min(since, longest_pause_ms);
            if (since > patience_ms) each.let_go_ms = 0;
        }
    }
}

void remind_later(route &used) {
    constexpr std::size_t stack_size = 65536;
    constexpr int priority = 10;
    static const bool is_running =
        create_task("TLM_QV", remind_units, 0, nullptr, stack_size, priority) != nullptr;
    if (!is_running) return;
    used.let_go_ms = kernel::now_ms();
    used.reminder_ms = used.let_go_ms + 1000;
}

// The camera's own unit, or the one that the setting names with or without a port.
int send_over_network(const tlm_camera &camera, const std::string &text) {
    telemetry_ip_camera found;
    const bool is_own = telemetry_calls.ip_camera(camera.index + 1, &found);
    const int number = is_own ? found.channel : camera.address + 1;
    if (!is_own) {
        std::array<char, 257> address{};
        sv_sysvar_value("tlm_ip", address.data(), address.size());
        found.host = address.data();
    }
    int port = port_of_keys;
    if (const auto colon = found.host.rfind(':'); colon != std::string::npos) {
        if (!is_own) port = std::atoi(found.host.c_str() + colon + 1);
        found.host.resize(colon);
    }
    const std::string target = str_printf("udp/%d/%s", port, found.host.c_str());
    const std::string selection = str_printf("*2%02d", number);
    route &used = routes[camera.index];
    const os_mutex_guard hold(used.lock);
    stop_former(used, target, selection);
    if (number < 0 || number > 99) return TLM_BAD_PARAMETER;
    if (found.host.empty() || port < 1 || port > 0xffff) return TLM_COMMS_FAILURE;
    used.selection = selection;
    const int result = send_to(used, target, selection + text);
    if (!is_stop(text)) {
        if (result != TLM_SUCCESS) return result; // the last stop still holds
        used.moves = camera.motion != 0;
        used.let_go_ms = 0;
        used.stops.clear();
        return result;
    }
    const bool has_moved = used.moves || used.let_go_ms != 0;
    used.moves = camera.motion != 0;
    if (used.stops.find(text) == used.stops.npos) used.stops += text;
    tlm_run_errand(camera, {[&used] { repeat_stops(used); }, "stop"});
    if (has_moved && !used.moves) remind_later(used);
    return result;
}

// ---------------------------------------------------------------- keys

int send(const tlm_camera &camera, tlm_script &script, const std::string &text) {
    if (camera.index >= cameras || camera.address < 0 || camera.address + 1 > 99)
        return TLM_BAD_PARAMETER;
    if (camera.protocol == TLM_QV_IP) return send_over_network(camera, text);
    dome_download_make_way();
    script.name_camera(bytes_of(selection(camera.address + 1)));
    script.send(bytes_of(text));
    return TLM_SUCCESS;
}

template <const char *keys> int say(const tlm_request &request, tlm_script &script) {
    return send(request.camera, script, keys);
}
template <char key> int press(const tlm_request &request, tlm_script &script) {
    return send(request.camera, script, std::string(1, key));
}

int select_camera(const tlm_request &request, tlm_script &script) {
    return send(request.camera, script, "");
}

int select_monitor(const tlm_request &request, tlm_script &script) {
    if (request.value < 0 || request.value > 99) return TLM_BAD_PARAMETER;
    return send(request.camera, script, str_printf("*1%02d", request.value));
}

// ---------------------------------------------------------------- motion

template <char slowest> int set_speed(const tlm_request &request, tlm_script &script) {
    return send(request.camera, script, std::string(1, char(slowest + speed_of(request.value))));
}

int absolute_turn(const tlm_request &request, tlm_script &script) {
    const int pan = request.value, tilt = request.state;
    if (pan < 0 || pan > 999 || tilt < 0 || tilt > 999) return TLM_BAD_PARAMETER;
    return send(request.camera, script, str_printf("*802%03d%03d", pan, tilt));
}

// The keys have two digits for each.
int relative_turn(const tlm_request &request, tlm_script &script) {
    const int pan = request.value, tilt = request.state;
    if (pan < 0 || pan > 100 || tilt < 0 || tilt > 100) return TLM_BAD_PARAMETER;
    return send(request.camera, script,
                str_printf("*82%02d%02d", std::min(pan, 99), std::min(tilt, 99)));
}

int relative_zoom(const tlm_request &request, tlm_script &script) {
    const int percent = request.value;
    if (percent == 0 || percent < -99 || percent > 99) return TLM_BAD_PARAMETER;
    return send(request.camera, script,
                str_printf(percent > 0 ? "*8300%02d" : "*8310%02d", std::abs(percent)));
}

// ---------------------------------------------------------------- presets, tours and outputs

template <const char *short_keys, const char *long_keys>
int preset(const tlm_request &request, tlm_script &script) {
    if (request.value < 0 || request.value > 999) return TLM_BAD_PARAMETER;
    return send(request.camera, script,
                str_printf(request.value < 100 ? short_keys : long_keys, request.value));
}
constexpr char goto_short[] = "*9%02d", goto_long[] = "*882%03d";
constexpr char store_short[] = "*7%02d", store_long[] = "*884%03d";
constexpr char clear_keys[] = "*883%03d";

int run_tour(const tlm_request &request, tlm_script &script) {
    if (request.value < 0 || request.value > 99) return TLM_BAD_PARAMETER;
    return send(request.camera, script, str_printf("*8540%02d", request.value));
}

int dome_scan(const tlm_request &request, tlm_script &script) {
    return send(request.camera, script, request.value != 0 ? "*858001" : "*858000");
}

int sequence_control(const tlm_request &request, tlm_script &script) {
    return send(request.camera, script, request.state != 0 ? "*605" : "*600");
}

int aux_control(const tlm_request &request, tlm_script &script) {
    if (request.value < 0 || request.value > 9 || request.state < 0 || request.state > 1)
        return TLM_BAD_PARAMETER;
    return send(request.camera, script, str_printf("*4%d%d", request.value, request.state * 5));
}

// ---------------------------------------------------------------- the dome itself

std::array<int, tlm_cameras> begun_zones; // 0 for none

int define_zone(const tlm_request &request, tlm_script &script) {
    int &begun = begun_zones[request.camera.index];
    if (request.value < 1 || request.value > 99 || request.state < 0 || request.state > 1)
        return TLM_BAD_PARAMETER;
    if (request.state == 1 && begun != request.value) return TLM_BAD_CONTEXT;
    begun = request.state == 0 ? request.value : 0;
    return send(request.camera, script, str_printf("*814%d%02d", request.state, request.value));
}

int reset_dome(const tlm_request &request, tlm_script &script) {
    if (request.state != 0 && request.state != 1) return TLM_BAD_PARAMETER;
    for (const char *keys : {"*859161", request.state == 1 ? "*881912" : "*881911", "*859000"})
        if (const int result = send(request.camera, script, keys); result != TLM_SUCCESS)
            return result;
    return TLM_SUCCESS;
}

int preset_function(const tlm_request &request, tlm_script &script) {
    if (request.value < 0 || request.value > 99 || request.state < 0 || request.state > 9)
        return TLM_BAD_PARAMETER;
    return send(request.camera, script, str_printf("*879%02d%d", request.value, request.state));
}

// Whatever operators of this protocol type by hand.
int raw_command(const tlm_request &request, tlm_script &script) {
    if (request.text.empty() || request.text.size() > 255) return TLM_BAD_PARAMETER;
    return send(request.camera, script, std::string(request.text));
}

constexpr char auto_focus[] = "*873000", auto_iris[] = "*874000", colour_mono[] = "*875000";
constexpr char set_origin[] = "*881000";

// ---------------------------------------------------------------- packets

enum command : std::uint8_t {
    cmd_write_variable = 1,
    cmd_read_variable,
    cmd_transfer,
    cmd_block,
    cmd_abort,
    cmd_upgrade,
};
constexpr std::uint8_t is_first = 0x10, is_last = 0x20, wants_reply = 0x80;
constexpr std::size_t packet_data = 20;
constexpr std::size_t length_at = 2;

tlm_frame packet(std::uint8_t control, std::uint8_t sequence, std::span<const std::uint8_t> data) {
    tlm_frame made = {'*', 'A', 0, 0, 1, control, sequence, std::uint8_t(data.size())};
    for (const std::uint8_t byte : data) {
        if (byte == '*' || byte == 0x7d) {
            made.push_back(0x7d);
            made.push_back(byte == '*' ? 0x7b : 0x7c);
        } else {
            made.push_back(byte);
        }
    }
    made[length_at] = std::uint8_t(made.size() - 1);
    return made;
}

// An acknowledgement is two bytes longer than its packet, with the sequence number behind as many
// bytes as that has. The last one may have the reply behind it: two bytes, its length, and itself.
// Without a reply the dome may have done what it was asked: the packet isn't for a second try.
int exchange_packet(int port, const std::string &name, const tlm_frame &sent, std::uint8_t sequence,
                    tlm_frame *reply, bool &is_acknowledged) {
    constexpr std::uint32_t patience_ms = 2000;
    constexpr std::size_t reply_header = 3;
    const std::size_t whole = sent.size() + 2;
    const auto is_whole = [&](const tlm_frame &heard) {
        if (heard.size() < whole) return false;
        if (reply == nullptr || heard[sent.size()] != sequence) return true;
        return heard.size() >= whole + reply_header &&
               heard.size() >= whole + reply_header + heard[whole + 2];
    };
    tlm_frame heard;
    const int result = tlm_exchange(port, sent, reply != nullptr ? 2 * patience_ms : patience_ms,
                                    is_whole, heard, bytes_of(name));
    is_acknowledged = heard.size() >= whole && heard[sent.size()] == sequence;
    if (result != TLM_SUCCESS) return result;
    if (!is_acknowledged) return TLM_TIMEOUT;
    if (reply != nullptr) {
        const auto begin = heard.begin() + long(whole + reply_header);
        reply->assign(begin, begin + heard[whole + 2]);
    }
    return TLM_SUCCESS;
}

int send_packets(int port, const tlm_camera &camera, command what,
                 std::span<const std::uint8_t> data, tlm_frame *reply, int tries) {
    constexpr std::uint8_t last_sequence = 41;
    const std::string name = selection(camera.address + 1);
    std::uint8_t control = what | is_first | (reply != nullptr ? wants_reply : 0);
    std::uint8_t sequence = 0;
    for (bool is_over = false; !is_over;) {
        const auto part = data.first(std::min(data.size(), packet_data));
        data = data.subspan(part.size());
        is_over = data.empty();
        if (is_over) control |= is_last;
        const tlm_frame sent = packet(control, sequence, part);
        int result = TLM_TIMEOUT;
        bool is_acknowledged = false;
        for (int n = 0; n < tries && !is_acknowledged; ++n)
            result = exchange_packet(port, name, sent, sequence, is_over ? reply : nullptr,
                                     is_acknowledged);
        if (result != TLM_SUCCESS) return result;
        control &= std::uint8_t(~is_first);
        sequence = sequence == last_sequence ? 0 : sequence + 1;
    }
    return TLM_SUCCESS;
}

int send_message(const tlm_camera &camera, command what, std::span<const std::uint8_t> data,
                 tlm_frame *reply, int tries) {
    if (camera.index >= cameras || camera.address < 0 || camera.address + 1 > 99)
        return TLM_BAD_PARAMETER;
    const mask64 ports = tlm_ports_of(camera.protocol);
    int result = TLM_NO_PORT;
    for (int port = 0; port < serial_port_count; ++port) {
        if (!mask64_test_bit(ports, port)) continue;
        result = send_packets(port, camera, what, data, reply, tries);
        if (result == TLM_SUCCESS) break;
    }
    return result;
}

int write_variable(const tlm_request &request, tlm_script &) {
    dome_download_make_way();
    return send_message(request.camera, cmd_write_variable, bytes_of(request.text), nullptr, 2);
}

int read_variable(const tlm_request &request, std::string &value) {
    dome_download_make_way();
    tlm_frame reply;
    const int result =
        send_message(request.camera, cmd_read_variable, bytes_of(request.text), &reply, 2);
    value.assign(reply.begin(), reply.end());
    return result;
}

int download(const tlm_camera &dome, tlm_download_step step, std::span<const std::uint8_t> data) {
    static constexpr command commands[] = {cmd_transfer, cmd_block, cmd_abort, cmd_upgrade};
    constexpr std::size_t status_at = 2;
    tlm_frame reply;
    const int result = send_message(dome, commands[step], data, &reply, 3);
    if (result != TLM_SUCCESS) return result;
    return reply.size() > status_at ? reply[status_at] : +TLM_BAD_RESPONSE;
}

} // namespace

const tlm_ops qv_ops = {
    .select_monitor = select_monitor,
    .select_camera = select_camera,
    .aux_control = aux_control,
    .goto_preset = preset<goto_short, goto_long>,
    .store_preset = preset<store_short, store_long>,
    .sequence_control = sequence_control,
    .stop_patrol = run_tour,
    .zoom_in = press<'1'>,
    .zoom_out = press<'3'>,
    .zoom_stop = press<'C'>,
    .focus_near = press<'7'>,
    .focus_far = press<'9'>,
    .focus_stop = press<'D'>,
    .iris_open = press<'0'>,
    .iris_close = press<'5'>,
    .iris_stop = press<'D'>,
    .pan_left = press<'4'>,
    .pan_right = press<'6'>,
    .pan_stop = press<'B'>,
    .tilt_up = press<'2'>,
    .tilt_down = press<'8'>,
    .tilt_stop = press<'A'>,
    .stop_all = press<'#'>,
    .raw_command = raw_command,
    .tilt_speed = set_speed<75>,
    .pan_speed = set_speed<107>,
    .patrol_goto_preset = dome_scan,
    .clear_preset = preset<clear_keys, clear_keys>,
    .auto_focus = say<auto_focus>,
    .auto_iris = say<auto_iris>,
    .status_poll = tlm_nothing_to_do,
    .define_zone = define_zone,
    .reset_dome = reset_dome,
    .colour_mono = say<colour_mono>,
    .preset_function = preset_function,
    .absolute_pan_tilt = absolute_turn,
    .relative_pan_tilt = relative_turn,
    .relative_zoom = relative_zoom,
    .set_origin = say<set_origin>,
    .write_variable = write_variable,
    .read_variable = read_variable,
    .download = download,
    .register_variables = dome_download_register,
};
