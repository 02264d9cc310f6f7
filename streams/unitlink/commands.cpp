// What other units ask of this one: one command a connection.
#include "streams/unitlink/internal.h"

#include "alarms/feeders/feeders.h"
#include "alarms/relays/relays.h"
#include "analytics/vmdserv/vmdserv.h"
#include "board/systemstate/systemstate.h"
#include "cameras/capabilities/capabilities.h"
#include "cameras/vidfncs/vidfncs.h"
#include "net/ipv4/ipv4.h"
#include "net/sntp/sntp.h"
#include "net/sockets/sockets.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "streams/packets/packets.h"
#include "streams/sound/sound.h"
#include "streams/unitlink/client.h"
#include "streams/unitlink/peer.h"
#include "streams/unitlink/wire.h"
#include "sysvars/clock/clock.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <map>
#include <optional>
#include <tuple>

namespace unitlink {

namespace {

constexpr int patience_ms = 4000;
constexpr int most_peer_cameras = 32;

sv_word settings_are_locked{0};
std::array<sv_word, 2> motion_wanted; // the second one is for cameras that detect nothing

bool is_camera(std::uint32_t camera) {
    // Callers cast signed numbers to unsigned, so -1 becomes a huge number and is refused here,
    // too.
    return camera >= 1 && camera <= static_cast<std::uint32_t>(sys_camera_count());
}

// ---------------------------------------------------------------- what the peer has asked for

// The way, this unit's camera, and the stream as the peer counts it.
using request_key = std::tuple<stream_kind, int, int>;
os_guarded<std::map<request_key, stream_request>> &requests() {
    // Cancelled requests stay here until their way is withdrawn: their sequence number still sorts
    // out latecomers. Whoever looks for running streams has to skip them.
    static os_guarded<std::map<request_key, stream_request>> all("ip_stream_requests");
    return all;
}

stream_request in_own_numbers(stream_request request) {
    // The map keeps the peer's count of streams. What goes to img_stream_request or tell_of_stream
    // passes through here first.
    request.stream = compress_res_code_swap(request.stream);
    return request;
}

std::vector<stream_request> running_requests(stream_kind way) {
    // Copies, so that callers can act on them without holding the lock.
    std::vector<stream_request> found;
    const auto all = requests().lock();
    for (const auto &[key, request] : *all)
        if (std::get<0>(key) == way && request.state != STREAM_CANCEL) found.push_back(request);
    return found;
}

// Requests may overtake each other on their way. False for one that is older than what is known.
bool remember(const request_key &key, const stream_request &request) {
    // The numbers start again after a while, so a very large step back counts as new. With 5
    // known, 3 is 2 behind and is ignored; with 65535 known, 1 is 65534 behind and is taken. Equal
    // numbers pass, and 0 is never compared.
    constexpr int most_behind = 0x7FFF;
    const auto all = requests().lock();
    stream_request &known = (*all)[key];
    // When the stream now stands for another of the peer's cameras, the old sequence says nothing
    // about it. The first request for a key finds an empty record, made by the line above.
    if (known.camera != request.camera) known = {};
    const int behind = known.sequence - request.sequence;
    if (request.sequence != 0 && behind > 0 && behind < most_behind) {
        log_printf(LOG_DEBUG,
                   "IP_STREAMS: stream_command_reader(%s) out of order stream request received %d "
                   "< %d, ignoring\n",
                   std::get<0>(key) == STREAM_UDP ? "udp" : "tcp", request.sequence,
                   known.sequence);
        return false;
    }
    known = request;
    return true;
}

// So that he knows which of his cameras comes by this stream from now on.
void tell_of_stream(const stream_request &request, stream_kind way) {
    constexpr stream_packet_type type{10};
    std::array<std::uint8_t, 4 + stream_request_size> notice{}; // keys for it go nowhere else
    // The first four bytes stay zero; the record fills the rest.
    stream_request_store(request, std::span(notice).last<stream_request_size>());
    send_to_peer(way,
                 stream_packet_make({.type = type, .camera = request.camera, .payload = notice}));
}

// He has named all that he wants: whatever else still goes to him ends.
void end_all_others(stream_kind way) {
    log_printf(LOG_DEBUG, "IP_STREAMS: STREAM_REQ_REFRESH_ALL_STREAMS received\n");
    for (int camera = 1; camera <= sys_camera_count(); ++camera)
        for (int stream = 0; stream < most_streams; ++stream) {
            // The key holds the peer's count of the stream, and so does this loop's number. The
            // lock is gone again before img_stream_request is called below.
            if (!is_for_others(stream) || requests().lock()->contains({way, camera, stream}))
                continue;
            stream_request unwanted{.stream = stream, .camera = camera, .source_camera = camera};
            // Sent for every such stream, whether it runs or not.
            unwanted.state = STREAM_CANCEL;
            unwanted.flags = way == STREAM_UDP ? std::uint32_t{STREAM_REQ_UDP} : 0;
            img_stream_request(in_own_numbers(unwanted));
        }
}

// ---------------------------------------------------------------- the peer's clock

std::atomic<bool> asks_time{false};

void ask_time(std::intptr_t, void *) {
    // A clock that already has a source is left alone, and without an answer nothing changes
    // either.
    if (const auto peer = peer_address(); peer && !clock_has_source())
        if (const std::optional<double> ahead = sntp_time(ip_text(*peer).c_str()))
            clock_follow_unit(*ahead);
    // Reached on each path, so that follow_peer_clock can start the next attempt.
    asks_time = false;
}

// ---------------------------------------------------------------- the commands

struct asked {
    int socket;
    ip_address from;
    std::span<const std::uint8_t> body;
    // Doesn't check the offset: run has compared the body with the size in the table of commands,
    // which has to cover whatever a command reads. The last value of SETUP_VMD lies at 12 + 4 *
    // 127 = 520 and ends at 524, within its 532.
    std::uint32_t word(std::size_t offset) const { return bytes::load_le32(&body[offset]); }
};

void answer(const asked &by, std::string_view text = {}) {
    // The peer gets the same number of bytes whatever the text is; an empty text, which stands for
    // a refusal, is all zeros.
    std::array<char, capability_size> reply{};
    // One byte less than there is room for, so that a zero always ends the text.
    text.substr(0, reply.size() - 1).copy(reply.data(), reply.size());
    const sock_block block(reply.data(), reply.size());
    if (sock_write(by.socket, {&block, 1}, patience_ms) != 0)
        log_printf(LOG_DEBUG, "IP_STREAMS: failed send (line %d) %zu\n", __LINE__, reply.size());
}

// Where a camera comes from a third unit, that one has told of its own inputs, by its own numbers.
std::string description_of(int camera) {
    constexpr std::string_view key = "&audio_in=";
    std::string text = capability_str_get(camera);
    const std::size_t found = text.find(key);
    if (vidfncs_camera_mode(camera) != CAMERA_REMOTE || found == text.npos) return text;
    const std::size_t value = found + key.size();
    // One bit for each camera, from bit 0 for camera 1: sound with camera 3 gives 0x4.
    const std::uint64_t input = sound_comes_with(camera) ? std::uint64_t{1} << (camera - 1) : 0;
    // The value reaches to the next "&". Where there is none, the count becomes larger than what
    // is left, and replace stops at the end of the text.
    return text.replace(value, text.find('&', value) - value,
                        str_printf("0x%llx", static_cast<unsigned long long>(input)));
}

void answer_capability(const asked &by, int camera) {
    const std::string text = description_of(camera);
    // Only logged; the peer still gets its reply, an empty one.
    if (text.empty())
        log_printf(LOG_DEBUG, "IP_STREAMS: no capability string for camera %d\n", camera);
    answer(by, text);
}

// Null when nothing speaks against the request.
const char *reason_to_refuse(const stream_request &request) {
    if (!is_camera(static_cast<std::uint32_t>(request.source_camera)))
        return "invalid source camera";
    if (request.camera < 1 || request.camera > most_peer_cameras) return "invalid server camera";
    if (!is_for_others(request.stream)) return "invalid stream";
    const bool is_by_udp = (request.flags & STREAM_REQ_UDP) != 0;
    // A cancel passes even with the port closed, so that a stream can still be ended.
    if (is_by_udp && request.state != STREAM_CANCEL && !can_send_by_udp())
        return "UDP port is closed";
    return nullptr;
}

void take_stream_request(const asked &by) {
    constexpr int own_bit = 0x8000; // of the peer's state
    // The table's size for this command has to be at least stream_request_size, as first() needs
    // that many bytes.
    stream_request request = stream_request_load(by.body.first<stream_request_size>());
    if (const char *const why = reason_to_refuse(request)) {
        log_printf(LOG_DEBUG, "IP_STREAMS: IP_STREAMS_STREAM_REQ %s (%d, %d, %d)\n", why,
                   request.source_camera, request.camera, request.stream);
        return answer(by);
    }
    // Cleared before the state is compared and stored below, where a cancel with this bit would
    // pass for a running stream.
    request.state &= ~own_bit;
    const stream_kind way = (request.flags & STREAM_REQ_UDP) != 0 ? STREAM_UDP : STREAM_TCP;
    // Who gets no answer asks again soon.
    if (way == STREAM_UDP && request.state != STREAM_CANCEL && !start_udp_sender()) return;
    follow_peer_clock();
    // Comes before remember, so that the sender of an outdated request gets his reply, too, though
    // it changes nothing.
    answer_capability(by, request.source_camera);
    if (!remember({way, request.source_camera, request.stream}, request)) return;
    const stream_request own = in_own_numbers(request);
    if (img_stream_request(own) != 0)
        log_printf(LOG_DEBUG, "IP_STREAMS: stream_command_reader(%s) stream request failed\n",
                   ip_text(by.from).c_str());
    if (request.state != STREAM_CANCEL) tell_of_stream(own, way);
    // Last, because the request itself has to be in the map by now, or end_all_others would end it
    // with the rest.
    if ((request.flags & STREAM_REQ_REFRESH_ALL_STREAMS) != 0) end_all_others(way);
}

void take_capability_request(const asked &by) {
    if (!is_camera(by.word(0))) return answer(by);
    answer_capability(by, static_cast<int>(by.word(0)));
}

void take_text(const asked &by) {
    constexpr std::size_t head = 16, around = head + 1 + identity_size;
    const int camera = bytes::load_le16(&by.body[10]);
    const std::size_t length = bytes::load_le16(&by.body[12]);
    // The text and what stands around it must make up the body to the byte, which keeps subspan
    // inside it. Cameras count from 0 in this command, so the number of cameras is itself already
    // too high.
    if (by.body.size() != length + around || camera >= sys_camera_count()) return;
    stream_addtext_add(camera, bytes::as_text(by.body.subspan(head, length)));
}

// The numbers behind the camera's own, as settings are written.
template <typename Value>
void set_list(const char *name, int camera, std::size_t count, Value value) {
    // For camera 3 with the values 7 and 0, "act_mask3" is set to "3,7,0".
    std::string text = std::to_string(camera);
    for (std::size_t i = 0; i < count; ++i) text += "," + std::to_string(value(i));
    if (set_sysvar_changed(str_printf("%s%d", name, camera).c_str(), text.c_str()) != 0)
        log_printf(LOG_DEBUG, "IP_STREAMS: stream_command_reader() %s%d svar not set\n", name,
                   camera);
}

void set_up_activity(const asked &by) {
    constexpr std::size_t rows = 16;
    if (!is_camera(by.word(0))) return;
    const int camera = static_cast<int>(by.word(0));
    log_printf(LOG_DEBUG,
               "IP_STREAMS: stream_command_reader() activity setup for camera %d enable=%u\n",
               camera, by.word(4));
    // A zero switches nothing off here: the settings stay as they are.
    if (by.word(4) == 0) return;
    set_list("act_mask", camera, rows,
             [&by](std::size_t row) { return bytes::load_le16(&by.body[12 + 2 * row]); });
    // This one is indexed from 0, unlike the mask above: camera 3 has "act_sensitivity[2]".
    if (set_sysvar_changed(str_printf("act_sensitivity[%d]", camera - 1).c_str(),
                           std::to_string(by.word(8)).c_str()) != 0)
        log_printf(LOG_DEBUG, "IP_STREAMS: stream_command_reader() act_sensitivity svar not set\n");
}

void watch_motion(std::uint32_t cameras) {
    // exchange gives the mask as it was, so an order that repeats what is known disturbs nobody.
    if (motion_wanted[0].exchange(cameras) == cameras) return;
    vmd_serv_watch_for_others(cameras);
    sv_mark_changed("ip_stream_vmd_enable");
}

void set_up_motion(const asked &by) {
    constexpr std::size_t values = 128;
    // Rules out 0 as well, on which the shift below relies.
    if (!is_camera(by.word(0)) || by.word(0) > vmd_most_cameras) return;
    const int camera = static_cast<int>(by.word(0));
    const std::uint32_t bit = 1U << (camera - 1);
    // Takes only this camera's bit away, 0x4 for camera 3; its zones stay as they were set.
    if (by.word(4) == 0) return watch_motion(motion_wanted[0] & ~bit);
    set_list("vmd_chan", camera, values,
             [&by](std::size_t i) { return static_cast<std::int32_t>(by.word(12 + 4 * i)); });
    // After the zones, so that watching begins with the new ones.
    watch_motion(motion_wanted[0] | bit);
}

void keep_alive(const asked &by) {
    const sock_block zero("\0", 1);
    static_cast<void>(sock_write(by.socket, {&zero, 1}, patience_ms)); // whoever asks has to know
}

void drive_relay(const asked &by) {
    const std::uint32_t relay = by.word(0), state = by.word(4);
    log_printf(LOG_DEBUG, "IP_STREAMS: stream_command_reader() relay_drive(relay=%u, state = %u)\n",
               relay, state);
    // Keeps the number within the 65 entries of `said`, whose entry 0 is unused.
    if (relay < 1 || relay > 64) return;
    const relay_id id{"", static_cast<int>(relay)};
    const auto [is_work, is_reminder] = remarks_of(by.body);
    const relay_use use = is_work ? relay_use::works : relay_use::is_on;
    // Older units, and whoever gives orders by hand, say no more than on and off. What they
    // switched on they give back, also after they were away; any other "off" is an order. An "on"
    // ends that order where it still lasts and ended something: this unit may need the relay, too.
    // Where it rests closed each "off" counts: an "on" that was taken for a need of theirs would
    // lock the door in a fire.
    enum class word : char { none, on, off };
    static std::array<std::atomic<word>, 65> said{};
    const bool is_on = state != 0;
    const bool is_lock = relay_rests_closed(id.number);
    // Each order takes the old word away, and the branches below put a new one where it is needed.
    // Take a relay that rests open and gets plain words. "On" holds it, and the next "off" gives
    // that back. A second "off" finds no word and is an order; it is remembered if the relay was
    // on or held. The "on" after that, with the relay off, only ends the order, and one more "on"
    // holds it again.
    const word before = said.at(relay).exchange(word::none);
    // Gives back only what is held in the peer's name; whoever else holds the relay keeps it.
    if (!is_on && (is_work || before == word::on)) {
        relay_release(id, &relays_of_peer, use);
    } else if (!is_on) {
        // Looked at before the relay is set, as afterwards it couldn't be seen whether the order
        // ended something.
        if (is_lock || relay_is_on(id) || relay_is_held(id)) said.at(relay) = word::off;
        (void)relay_set(id.number, false);
    } else if (!is_work && before == word::off && (is_lock || !relay_is_on(id))) {
        (void)relay_set(id.number, false, 1);
    } else {
        // Makes the next plain "off" a giving back and not an order.
        if (!is_work) said.at(relay) = word::on;
        // A reminder repeats a need that should be known already. It takes hold only where that
        // was lost, for example after this unit started again.
        if (!is_reminder || !relay_is_held(id, &relays_of_peer))
            relay_hold(id, &relays_of_peer, use);
    }
}

struct known_command {
    command type;
    const char *name;
    std::size_t size; // of its body, at least
    void (*run)(const asked &by);
    // Such commands are dropped while ip_stream_lock_settings is set.
    bool changes_settings = false;
    bool is_answered = false; // also where it is refused
};
constexpr known_command commands[] = {
    {CMD_STREAM_REQUEST, "STREAM_REQ", 84, take_stream_request, false, true},
    {CMD_TEXT_IN_IMAGE, "TEXT_IN_IMAGE", 25, take_text, true},
    {CMD_CAPABILITY, "CAPABILITY_REQ", 12, take_capability_request, false, true},
    {CMD_SETUP_ACTIVITY, "SETUP_ACTIVITY", 52, set_up_activity, true},
    {CMD_SETUP_VMD, "SETUP_VMD", 532, set_up_motion, true},
    {CMD_KEEP_ALIVE, "KEEP_ALIVE", 8, keep_alive},
    {CMD_RELAY_DRIVE, "RELAY_DRIVE", 16, drive_relay, true},
};

void run(const asked &by, std::uint32_t type) {
    log_printf(LOG_DEBUG, "IP_STREAMS: stream_command_reader() received request type %u\n", type);
    const auto known = std::ranges::find(commands, type, &known_command::type);
    // An unknown type gets no reply; the connection just ends.
    if (known == std::end(commands)) return;
    const bool has_size = by.body.size() >= known->size;
    if (!has_size)
        log_printf(LOG_DEBUG, "IP_STREAMS: invalid message size, type %u, header.size %zu != %zu\n",
                   type, by.body.size(), known->size);
    // A text is as long as it is; everything else has its sender at a fixed place.
    const auto body = type == CMD_TEXT_IN_IMAGE || !has_size ? by.body : by.body.first(known->size);
    // The size is tested first, since the sender's identity is looked for only in a body that is
    // long enough.
    if (!has_size || !peer_may(identity_of(body), by.from, known->name)) {
        if (known->is_answered) answer(by);
        return;
    }
    // Dropped without a reply, which leaves nobody waiting: no command that changes settings is
    // marked as answered.
    if (!known->changes_settings || settings_are_locked == 0)
        known->run({by.socket, by.from, body});
}

} // namespace

void create_command_settings() {
    const sv_definition table[] = {
        {"ip_stream_lock_settings", SV_UNSIGNED, &settings_are_locked, 4, 1, nullptr,
         "1: the unit that shows this one's cameras can't set up detection, drive relays or add "
         "texts"},
        {"ip_stream_vmd_enable", SV_UNSIGNED | SV_INDEXED | SV_NO_STORE, motion_wanted.data(), 4, 2,
         nullptr, "Cameras whose motion zones it wants to hear of; bit 0 is camera 1"},
    };
    sv_register(SV_NETWORK, table);
}

void serve_command(int socket, const daemon_entry &) {
    asked by{socket, {}, {}};
    // Until the system is up, a connection ends without a word.
    if (system_up_state() != SYSTEM_UP || sock_getpeername(socket, &by.from) != 0) return;
    std::array<std::uint8_t, command_header_size> head;
    if (const std::size_t count = read_all(socket, head, patience_ms); count != head.size()) {
        log_printf(LOG_DEBUG, "IP_STREAMS: Received unexpected request size %zu\n", count);
        return;
    }
    const command_header header = load_header(head);
    if (!header.is_valid) {
        log_printf(LOG_DEBUG, "IP_STREAMS: stream_command_reader() bad magic number\n");
        return;
    }
    // Has to come before the body is read, because this is the size of the buffer below.
    if (header.size > most_command_body) {
        log_printf(LOG_DEBUG, "IP_STREAMS: stream_command_reader() bad header size (%u)\n",
                   header.size);
        return;
    }
    // by.body is only a view of this array, so whatever a command needs after its return has to be
    // copied.
    std::array<std::uint8_t, most_command_body> body;
    by.body = std::span(body).first(header.size);
    if (const std::size_t count = read_all(socket, std::span(body).first(header.size), patience_ms);
        count != header.size) {
        log_printf(LOG_DEBUG,
                   "IP_STREAMS: Received unexpected request size, received %zu expected %u\n",
                   count, header.size);
        return;
    }
    // Reached only with a whole header and a whole body.
    run(by, header.type);
}

void follow_peer_clock() {
    // Whoever finds the flag set leaves, so there is one such task at a time.
    if (asks_time.exchange(true)) return;
    // Without a task nobody would clear the flag, and the clock would never be asked for again.
    if (create_task("update sntp time", ask_time, 0, nullptr, 16384, 10) == nullptr)
        asks_time = false;
}

void withdraw_requests(stream_kind way) {
    // Goes through copies, so the lock isn't held while the streams are cancelled.
    for (stream_request each : running_requests(way)) {
        each.state = STREAM_CANCEL;
        img_stream_request(in_own_numbers(each));
    }
    const auto all = requests().lock();
    // Removes the cancelled ones as well, and with them their sequence numbers: the peer may begin
    // anew with any number.
    std::erase_if(*all, [way](const auto &each) { return std::get<0>(each.first) == way; });
    // Motion is watched for the peer, not for one way, so it goes on while the map still has
    // entries of another way.
    if (all->empty()) watch_motion(0);
}

void tell_of_streams(stream_kind way) {
    // The map has the peer's count, while tell_of_stream expects this unit's, as in
    // take_stream_request.
    for (const stream_request &each : running_requests(way))
        tell_of_stream(in_own_numbers(each), way);
}

int peer_camera(stream_kind way, int camera) {
    const auto all = requests().lock();
    // The map is sorted by way, camera and stream, so with several running streams the one with
    // the lowest number decides.
    for (const auto &[key, request] : *all)
        if (std::get<0>(key) == way && std::get<1>(key) == camera && request.state != STREAM_CANCEL)
            return request.camera;
    // Can't be mistaken for a camera, as reason_to_refuse lets no number below 1 into the map.
    return 0;
}

} // namespace unitlink
