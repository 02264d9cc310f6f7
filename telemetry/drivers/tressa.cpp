// Tressa and QV domes over RS-485: frames between two marks, with a sequence number. Most commands
// want no answer; a dome's variables and its firmware do.
#include "telemetry/download/download.h"
#include "telemetry/drivers/drivers.h"
#include "telemetry/drivers/frames.h"
#include "telemetry/lines/lines.h"

#include "sysvars/registry/sysvars.h"
#include "sysvars/serialset/serialset.h"

#include <array>
#include <atomic>
#include <functional>
#include <numeric>
#include <optional>
#include <string>
#include <utility>

namespace {

// Speaks a framed protocol in two ways. Commands go through send, which marks them as needing no
// reply and paces them in the script; reading variables and downloading firmware go through ask,
// which bypasses the script, tries the serial ports itself and waits for an answer. Both ways draw
// sequence numbers from one counter per camera. The answering port and a zone begun but not
// finished are remembered per camera as well, and init clears all three.
constexpr int cameras = 32;
constexpr int presets = 250;
constexpr int tours = 120;

// A rate in spite of the variable's name: 50 makes send pause for 20 ms behind a packet.
sv_int packets_a_second{50}; // "telm_tressa_delay"

// An answer carries the type of its request with 0x80 added, so the types themselves stay below
// 0x80.
enum packet_type : std::uint8_t {
    type_goto_preset = 0x01,
    type_turn = 0x04,
    type_lens = 0x05,
    type_store_preset = 0x09,
    type_tour = 0x14,
    type_scan = 0x15,
    type_preset_0 = 0x29,
    type_output = 0x33,
    type_reset = 0x3b,
    type_clear_preset = 0x60,
    type_zone = 0x61,
    type_transfer = 0x62,
    type_block = 0x63,
    type_abort = 0x64,
    type_upgrade = 0x65,
    type_write_variable = 0x66,
    type_read_variable = 0x67,
    type_relative_turn = 0x68,
    type_relative_zoom = 0x69,
    type_absolute_turn = 0x6a,
    type_set_origin = 0x6b,
    type_full_reset = 0x6c,
    type_menu_on = 0x70,
    type_menu_exit = 0x71,
    type_menu_select = 0x72,
    type_cursor_up = 0x73,
    type_cursor_down = 0x74,
    type_cursor_left = 0x75,
    type_cursor_right = 0x76,
    type_menu_key = 0x77,
};

// ---------------------------------------------------------------- frames

constexpr std::uint8_t begin = 0x02, end = 0x03, escape = 0x1b;
// Parts of the control byte that follows the begin mark. The low three bits hold the sequence
// number.
constexpr std::uint8_t sequence_bits = 0x07, no_reply = 0x08, far_address = 0x10, is_request = 0x40;

// The last one of each camera, 1 to 7. The download counts, too.
std::array<std::atomic<unsigned>, tlm_cameras> packets;
// Counts 0 to 6 give 1 to 7, and 7 gives 1 again; 0 isn't used. The increment is atomic, so two
// threads that ask at once draw different counts.
std::uint8_t next_sequence(const tlm_camera &camera) {
    return std::uint8_t(packets[camera.index]++ % 7 + 1);
}

// Addresses go out plus one, in one byte or two, up to 0x7fff.
bool has_number(const tlm_camera &camera) {
    return camera.address >= 0 && camera.address + 1 <= 0x7fff;
}

// Puts address, type and data together, closes them with a checksum, then escapes the result. A
// turn with both rates 0 to address 0 under control byte 0x49 becomes 02 49 01 04 00 00 4c 03,
// where 0x4c is 0x49 ^ 0x01 ^ 0x04.
tlm_frame frame(const tlm_camera &camera, std::uint8_t control, packet_type type,
                const tlm_frame &data) {
    const int address = camera.address + 1;
    tlm_frame inner;
    if (address > 0xff) inner.push_back(std::uint8_t(address >> 8));
    append(inner, std::array<int, 2>{address, type});
    append(inner, data);
    // The checksum starts from the control byte, though that isn't part of `inner`. It is formed
    // before escaping and may need an escape itself, so this order must stay.
    inner.push_back(std::accumulate(inner.begin(), inner.end(), control, std::bit_xor<>()));

    // The control byte needs no escape: control_byte sets 0x40 in it, which keeps it clear of the
    // marks.
    tlm_frame wire = {begin, control};
    for (const std::uint8_t byte : inner) {
        // After this the two marks can't occur inside a frame: 0x02 goes out as 1b 82, 0x03 as 1b
        // 83. The escape byte is merely doubled.
        if (byte == begin || byte == end || byte == escape) wire.push_back(escape);
        wire.push_back(byte == begin || byte == end ? byte | 0x80 : byte);
    }
    wire.push_back(end);
    return wire;
}

// The test for a far address must agree with the one in frame: an address above 0xfe is above 0xff
// once 1 is added, and then has two bytes.
std::uint8_t control_byte(const tlm_camera &camera, std::uint8_t sequence) {
    return std::uint8_t(is_request | sequence | (camera.address > 0xfe ? far_address : 0));
}

// The way of the commands that want no answer. A result of TLM_SUCCESS says that the packet was
// queued, not that a dome heard it.
int send(const tlm_camera &camera, tlm_script &script, packet_type type,
         const tlm_frame &data = {}) {
    if (!has_number(camera)) return TLM_BAD_PARAMETER;
    // Commands share the line with a firmware download; read_variable makes the same call before
    // it asks.
    dome_download_make_way();
    const auto control = std::uint8_t(control_byte(camera, next_sequence(camera)) | no_reply);
    script.send(frame(camera, control, type, data));
    // The rate is read once, so that a change to 0 in between can't lead to a division by zero.
    // Rates above 1000 give a pause of 0.
    if (const int rate = packets_a_second; rate > 0) script.pause(1000U / unsigned(rate));
    return TLM_SUCCESS;
}

// ---------------------------------------------------------------- answers

// The next whole frame behind `at`, without its marks; `at` goes behind it.
std::optional<tlm_frame> next_frame(const tlm_frame &heard, std::size_t &at) {
    // Empty until a begin mark has been seen; bytes before that are skipped.
    std::optional<tlm_frame> inner;
    bool escaped = false;
    for (std::size_t n = at; n < heard.size(); ++n) {
        const std::uint8_t byte = heard[n];
        // A begin mark inside a frame drops what was collected, as the earlier frame has lost its
        // end.
        if (byte == begin) {
            inner.emplace();
            escaped = false;
        } else if (!inner) {
            continue;
        } else if (byte == end) {
            at = n + 1;
            return inner;
        } else if (byte == escape && !escaped) {
            escaped = true;
        } else {
            // Undoes the escapes of frame: 1b 82 becomes 02 and 1b 1b becomes 1b. Without an
            // escape before it, 0x82 is ordinary data and stays.
            inner->push_back(escaped && (byte == 0x82 || byte == 0x83) ? byte & 0x7f : byte);
            escaped = false;
        }
    }
    // `at` hasn't moved, so an incomplete frame is read again from its start when more has
    // arrived.
    return std::nullopt;
}

// What a frame is as an answer. Late answers to earlier packets are passed over, and what the line
// echoes.
constexpr int not_for_this_packet = 1;
int check(const tlm_frame &inner, std::uint8_t sequence, packet_type type) {
    constexpr std::uint8_t kind_bits = 0xe0, is_answer = 0x20;
    // Control byte, type and checksum are the least an answer holds; it has no address.
    if (inner.size() < 3) return TLM_BAD_RESPONSE;
    // The checksum is part of the frame, so the exclusive or over everything comes to 0.
    if (std::accumulate(inner.begin(), inner.end(), 0, std::bit_xor<>()) != 0)
        return TLM_BAD_RESPONSE_LRC;
    // The echo of a request has 0x40 set where an answer has 0x20, which is how the two are told
    // apart.
    if ((inner[0] & kind_bits) != is_answer || (inner[0] & sequence_bits) != sequence)
        return not_for_this_packet;
    // A read of a variable, 0x67, is answered with 0xe7.
    return inner[1] == (type | 0x80) ? TLM_SUCCESS : +TLM_UNEXPECTED_RESPONSE;
}

// Sends one question to one port and collects bytes until a frame with the right sequence number
// has come, good or bad. The payload is filled on success alone. TLM_TIMEOUT is the result from
// the start and stands if no such frame turns up.
int ask_port(int port, const tlm_frame &question, std::uint8_t sequence, packet_type type,
             tlm_frame &payload) {
    // Nobody steers while a variable is read; firmware has time.
    const std::uint32_t patience_ms = type == type_read_variable ? 1000 : 2000;
    constexpr std::size_t longest = 4096;
    // Kept outside the lambda, so each call goes on behind the frames already judged.
    std::size_t at = 0;
    int result = TLM_TIMEOUT;
    tlm_frame heard;
    const auto is_whole = [&](const tlm_frame &bytes) {
        while (const auto inner = next_frame(bytes, at)) {
            const int found = check(*inner, sequence, type);
            if (found == not_for_this_packet) continue;
            result = found;
            // Leaves out the control byte and the type in front and the checksum behind.
            if (found == TLM_SUCCESS) payload.assign(inner->begin() + 2, inner->end() - 1);
            return true;
        }
        // Ends the wait on a line that keeps sending without an answer in it.
        if (bytes.size() >= longest) result = TLM_IN_QUEUE_FULL;
        return bytes.size() >= longest;
    };
    const int sent = tlm_exchange(port, question, patience_ms, is_whole, heard);
    return sent != TLM_SUCCESS ? sent : result;
}

std::array<std::atomic<int>, tlm_cameras> answering_ports; // from 1; 0 isn't known

// On the port where the dome answered last, then on all others.
int ask(const tlm_camera &camera, packet_type type, const tlm_frame &data, int retries,
        tlm_frame &payload) {
    const mask64 ports = tlm_ports_of(camera.protocol);
    if (ports == 0) return TLM_NO_PORT;
    if (!has_number(camera)) return TLM_BAD_PARAMETER;
    // Drawn once for all attempts, so a late answer to an earlier attempt is still accepted.
    const std::uint8_t sequence = next_sequence(camera);
    const tlm_frame question = frame(camera, control_byte(camera, sequence), type, data);
    std::atomic<int> &answering = answering_ports[camera.index];
    int result = TLM_TIMEOUT;
    // One attempt more than `retries`: with 2 retries and three ports, a silent dome costs up to
    // nine exchanges. The result returned is that of the last port tried.
    for (int attempt = 0; attempt <= retries; ++attempt) {
        const int known = answering - 1;
        // Round -1 stands for the known port, which is then passed over when its own number comes
        // up. With none known, `known` is -1 and that round is skipped.
        for (int n = -1; n < serial_port_count; ++n) {
            const int port = n < 0 ? known : n;
            if (port < 0 || n == known || !mask64_test_bit(ports, port)) continue;
            result = ask_port(port, question, sequence, type, payload);
            // A failure forgets the port, so the next attempt treats all of them alike.
            answering = result == TLM_SUCCESS ? port + 1 : 0;
            if (result == TLM_SUCCESS) return result;
        }
    }
    return result;
}

// ---------------------------------------------------------------- motion

std::uint8_t rate(const tlm_camera &camera, tlm_motion plus, tlm_motion minus, int speed) {
    const int size = speed_of(speed) * 8;
    return std::uint8_t((camera.motion & plus) != 0    ? size
                        : (camera.motion & minus) != 0 ? -size
                                                       : 0);
}

// Each packet states both axes, so when one stops, the other is told its rate again and goes on.
// Left and up are the positive directions.
int turn(const tlm_request &request, tlm_script &script) {
    const tlm_camera &camera = request.camera;
    return send(camera, script, type_turn,
                {rate(camera, TLM_PAN_LEFT, TLM_PAN_RIGHT, camera.pan_speed),
                 rate(camera, TLM_TILT_UP, TLM_TILT_DOWN, camera.tilt_speed)});
}

// Like turn, for focus and zoom together; far and out are positive.
int lens(const tlm_request &request, tlm_script &script) {
    const tlm_camera &camera = request.camera;
    return send(camera, script, type_lens,
                {rate(camera, TLM_FOCUS_FAR, TLM_FOCUS_NEAR, camera.focus_speed),
                 rate(camera, TLM_ZOOM_OUT, TLM_ZOOM_IN, camera.zoom_speed)});
}

// A speed tells a resting axis nothing, but for 0.
template <std::uint32_t axis, tlm_operation tell>
int set_speed(const tlm_request &request, tlm_script &script) {
    if (request.value != 0 && (request.camera.motion & axis) == 0) return TLM_SUCCESS;
    if ((axis & (TLM_PAN | TLM_TILT)) != 0) // the lens has packets of its own
        script.paced(tlm_script::waiting::newest_motion, 0);
    // `tell` takes the rates from the camera; request.value has merely decided whether to send.
    return tell(request, script);
}

// Turning and lens have separate packets, so a full stop takes two. The second is left out if the
// first was refused.
int stop_all(const tlm_request &request, tlm_script &script) {
    const int result = send(request.camera, script, type_turn, {0, 0});
    return result == TLM_SUCCESS ? send(request.camera, script, type_lens, {0, 0}) : result;
}

int absolute_turn(const tlm_request &request, tlm_script &script) {
    const int pan = request.value, tilt = request.state;
    if (request.camera.index >= cameras || pan < 0 || pan > 999 || tilt < 0 || tilt > 999)
        return TLM_BAD_PARAMETER;
    // Low byte first: a pan of 300 goes out as 2c 01.
    return send(
        request.camera, script, type_absolute_turn,
        {std::uint8_t(pan), std::uint8_t(pan >> 8), std::uint8_t(tilt), std::uint8_t(tilt >> 8)});
}

int relative_turn(const tlm_request &request, tlm_script &script) {
    const int pan = request.value, tilt = request.state;
    if (request.camera.index >= cameras || pan < 0 || pan > 100 || tilt < 0 || tilt > 100)
        return TLM_BAD_PARAMETER;
    return send(request.camera, script, type_relative_turn,
                {std::uint8_t(pan), std::uint8_t(tilt)});
}

int relative_zoom(const tlm_request &request, tlm_script &script) {
    if (request.camera.index >= cameras || request.value < -99 || request.value > 99)
        return TLM_BAD_PARAMETER;
    // A negative value goes out in two's complement, -5 as 0xfb.
    return send(request.camera, script, type_relative_zoom, {std::uint8_t(request.value)});
}

int set_origin(const tlm_request &request, tlm_script &script) {
    if (request.camera.index >= cameras) return TLM_BAD_PARAMETER;
    return send(request.camera, script, type_set_origin);
}

// ---------------------------------------------------------------- presets, tours and outputs

// Numbers from 1, which domes count from 0.
int send_number(const tlm_request &request, tlm_script &script, packet_type type, int last) {
    if (request.camera.index >= cameras || request.value < 1 || request.value > last)
        return TLM_BAD_PARAMETER;
    // The range check keeps this in one byte: 1 becomes 0, and 250, the last preset, becomes 249.
    return send(request.camera, script, type, {std::uint8_t(request.value - 1)});
}

template <packet_type type> int preset(const tlm_request &request, tlm_script &script) {
    return send_number(request, script, type, presets);
}

int goto_preset(const tlm_request &request, tlm_script &script) {
    const tlm_camera &camera = request.camera;
    if (camera.index >= cameras || request.value < 0 || request.value > presets)
        return TLM_BAD_PARAMETER;
    if (request.value == 0) {
        int result = TLM_SUCCESS;
        // Preset 0 is made of four packets. Keeping just the last result loses nothing, since send
        // refuses a camera by its address, which is the same for all four.
        for (const std::uint8_t part : {0, 1, 2, 3})
            result = send(camera, script, type_preset_0, {part});
        return result;
    }
    // Whatever moves is stopped first; the preset follows only if that was queued.
    const int result = stop_all(request, script);
    return result == TLM_SUCCESS ? preset<type_goto_preset>(request, script) : result;
}

template <packet_type type> int tour(const tlm_request &request, tlm_script &script) {
    // 0 ends a tour by stopping everything. With an index out of range it falls through to
    // send_number, which refuses it.
    if (request.value == 0 && request.camera.index < cameras) return stop_all(request, script);
    return send_number(request, script, type, tours);
}

int aux_control(const tlm_request &request, tlm_script &script) {
    // The codes for switching on, by output; off is one higher. Output 3 sends 9 for on and 10 for
    // off.
    static constexpr std::uint8_t codes[] = {5, 3, 9, 1, 7};
    if (request.value < 1 || request.value > 5) return TLM_BAD_PARAMETER;
    return send(request.camera, script, type_output,
                {std::uint8_t(codes[request.value - 1] + (request.state != 0 ? 0 : 1))});
}

std::array<int, tlm_cameras> begun_zones; // 0 for none

int define_zone(const tlm_request &request, tlm_script &script) {
    int &begun = begun_zones[request.camera.index];
    if (request.camera.index >= cameras || request.value < 1 || request.value > 256 ||
        request.state < 0 || request.state > 1)
        return TLM_BAD_PARAMETER;
    // State 0 begins a zone and state 1 ends it, and just the zone begun last can be ended.
    // Beginning another one replaces it. As zones count from 1, the 0 for none matches no request.
    if (request.state == 1 && begun != request.value) return TLM_BAD_CONTEXT;
    begun = request.state == 0 ? request.value : 0;
    return send(request.camera, script, type_zone,
                {std::uint8_t(request.value - 1), std::uint8_t(request.state)});
}

int reset_dome(const tlm_request &request, tlm_script &script) {
    if (request.camera.index >= cameras) return TLM_BAD_PARAMETER;
    // A state of 1 asks for the full reset; other values give the plain one.
    return send(request.camera, script, request.state == 1 ? type_full_reset : type_reset);
}

// Tressa domes don't know everything that QV domes understand.
bool is_qv(const tlm_camera &camera) {
    return camera.protocol != TLM_TRESSA;
}
// Wraps an operation for the table, so Tressa domes get TLM_UNSUPPORTED before the operation
// checks its own parameters.
template <tlm_operation operation> int for_qv(const tlm_request &request, tlm_script &script) {
    return is_qv(request.camera) ? operation(request, script) : TLM_UNSUPPORTED;
}

// ---------------------------------------------------------------- the menu

// Tressa domes reach theirs by presets, and have no keys for it.
int menu_on(const tlm_request &request, tlm_script &script) {
    if (is_qv(request.camera)) return send(request.camera, script, type_menu_on);
    // Sent past send_number, so 93 is the number as the dome counts it: the same packet that
    // goto_preset ends with for preset 94.
    return send(request.camera, script, type_goto_preset, {93});
}

int menu_select(const tlm_request &request, tlm_script &script) {
    // The dome's preset 0, which is preset 1 for callers. request.value plays no part here.
    if (!is_qv(request.camera)) return send(request.camera, script, type_goto_preset, {0});
    return send(request.camera, script, type_menu_select, {std::uint8_t(request.value)});
}

template <packet_type type> int menu_key(const tlm_request &request, tlm_script &script) {
    if (!is_qv(request.camera)) return TLM_UNSUPPORTED;
    return send(request.camera, script, type);
}

int menu_digit(const tlm_request &request, tlm_script &script) {
    if (!is_qv(request.camera)) return TLM_UNSUPPORTED;
    return send(request.camera, script, type_menu_key, {std::uint8_t(request.value)});
}

// ---------------------------------------------------------------- variables and firmware

int write_variable(const tlm_request &request, tlm_script &script) {
    if (request.text.size() > 255) return TLM_BAD_PARAMETER;
    return send(request.camera, script, type_write_variable,
                tlm_frame(request.text.begin(), request.text.end()));
}

// Waits for the dome in the calling thread instead of filling a script. On failure `value` comes
// back empty, because the payload is filled by a good answer alone.
int read_variable(const tlm_request &request, std::string &value) {
    constexpr int retries = 2;
    if (!is_qv(request.camera)) return TLM_UNSUPPORTED;
    if (request.camera.index >= cameras || request.text.size() > 255) return TLM_BAD_PARAMETER;
    dome_download_make_way();
    tlm_frame payload;
    const int result = ask(request.camera, type_read_variable,
                           tlm_frame(request.text.begin(), request.text.end()), retries, payload);
    value.assign(payload.begin(), payload.end());
    return result;
}

int download(const tlm_camera &dome, tlm_download_step step, std::span<const std::uint8_t> data) {
    // Indexed by tlm_download_step, whose values must follow this order.
    static constexpr packet_type types[] = {type_transfer, type_block, type_abort, type_upgrade};
    constexpr int retries = 3;
    tlm_frame payload;
    const int result =
        ask(dome, types[step], tlm_frame(data.begin(), data.end()), retries, payload);
    if (result != TLM_SUCCESS) return result;
    // Once the dome has answered, its first payload byte is the result, so the caller gets either
    // a TLM code from here or the dome's own.
    return payload.empty() ? +TLM_BAD_RESPONSE : payload[0];
}

// Forgets what was known of an earlier dome at this index: sequence numbers start at 1 again, the
// port is searched anew and no zone is open.
int init(const tlm_request &request, tlm_script &) {
    const int index = request.camera.index;
    packets[index] = 0;
    answering_ports[index] = 0;
    begun_zones[index] = 0;
    return TLM_SUCCESS;
}

// send reads the variable for each packet, so a new value counts from the next one on.
void register_variables() {
    static const sv_definition table[] = {
        {"telm_tressa_delay", SV_SIGNED, &packets_a_second, 4, 1, nullptr,
         "How many packets a second Tressa and QV domes get at most; 0 for no limit"},
    };
    sv_register(SV_TELEM, table);
}

} // namespace

// Operations that fill a script and are meant for QV domes alone are mostly wrapped in for_qv; the
// menu keys and read_variable test the protocol themselves.
const tlm_ops tressa_ops = {
    .init = init,
    .aux_control = aux_control,
    .goto_preset = goto_preset,
    .store_preset = preset<type_store_preset>,
    .stop_patrol = tour<type_tour>,
    .zoom_in = lens,
    .zoom_out = lens,
    .zoom_stop = lens,
    .focus_near = lens,
    .focus_far = lens,
    .focus_stop = lens,
    .iris_stop = tlm_nothing_to_do,
    .pan_left = turn,
    .pan_right = turn,
    .pan_stop = turn,
    .tilt_up = turn,
    .tilt_down = turn,
    .tilt_stop = turn,
    .stop_all = stop_all,
    .tilt_speed = set_speed<TLM_TILT, turn>,
    .pan_speed = set_speed<TLM_PAN, turn>,
    .zoom_speed = set_speed<TLM_ZOOM, lens>,
    .focus_speed = set_speed<TLM_FOCUS, lens>,
    .patrol_goto_preset = tour<type_scan>,
    .clear_preset = preset<type_clear_preset>,
    .menu_on = menu_on,
    .menu_exit = menu_key<type_menu_exit>,
    .menu_cursor_up = menu_key<type_cursor_up>,
    .menu_cursor_down = menu_key<type_cursor_down>,
    .menu_cursor_left = menu_key<type_cursor_left>,
    .menu_cursor_right = menu_key<type_cursor_right>,
    .menu_select = menu_select,
    .menu_numeric_key = menu_digit,
    .define_zone = define_zone,
    .reset_dome = reset_dome,
    .absolute_pan_tilt = for_qv<absolute_turn>,
    .relative_pan_tilt = for_qv<relative_turn>,
    .relative_zoom = for_qv<relative_zoom>,
    .set_origin = for_qv<set_origin>,
    .write_variable = for_qv<write_variable>,
    .read_variable = read_variable,
    .download = download,
    .register_variables = register_variables,
};
