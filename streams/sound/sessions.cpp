// Those whom this unit sends sound, and what they say about it.
#include "streams/sound/sessions.h"

#include "fs/posix/posix.h"
#include "net/ipv4/ipv4.h"
#include "net/udp/udp.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "streams/audio/audio.h"
#include "streams/sound/internal.h"
#include "streams/sound/output.h"
#include "streams/sound/packets.h"

#include <algorithm>
#include <array>
#include <deque>
#include <memory>
#include <utility>

namespace sound {

namespace {

// A session's number is its place in the list, so numbers go from 0 to 35.
constexpr std::size_t most_sessions = 36;

// A socket that sends to one port of a machine.
class line {
  public:
    line(int port, const ip_address &peer)
        : socket_(udp_open(str_printf("udp/%d/%s", port, ip_text(peer).c_str()).c_str(),
                           posix::WRONLY)) {}
    ~line() {
        if (socket_ >= 0) udp_close(socket_);
    }
    line(const line &) = delete;
    line &operator=(const line &) = delete;

    bool send(const std::vector<std::uint8_t> &packet) const {
        return socket_ >= 0 && udp_write(socket_, packet.data(), packet.size()) >= 0;
    }

  private:
    const int socket_;
};

// ---------------------------------------------------------------- a session

class session {
  public:
    explicit session(const sound_session &given) : wanted(given) {
        OS_SEM_CREATE(&fed_, "aud_rem", 0);
    }

    void run();
    // Copies the record, so the caller may reuse its bytes. When 64 are waiting the oldest goes,
    // so the feeder doesn't wait for a slow peer.
    void feed(std::span<const std::uint8_t> record) {
        constexpr std::size_t most_waiting = 64;
        {
            const auto waiting = waiting_.lock();
            if (waiting->size() >= most_waiting) waiting->pop_front();
            waiting->emplace_back(record.begin(), record.end());
        }
        os_sem_post(&fed_);
    }

    const sound_session wanted;
    // Set by sound_session_close from another task; the session's own loops then end by
    // themselves.
    std::atomic<bool> is_over{false};     // nobody wants it any more
    std::atomic<bool> is_connected{true}; // as long as the peer hasn't said goodbye

  private:
    void send_channel();
    void send_what_is_fed();
    void send(std::span<const std::uint8_t> record);
    void send_piece(int type, std::span<const std::uint8_t> block, std::size_t samples);
    void keep_pace(std::int64_t begin);
    bool may_listen() const {
        return !wanted.listener ||
               sound_allowed(mask64{1} << wanted.channel, *wanted.listener, camera_kind::live) != 0;
    }

    const std::uint32_t source_ = random32();
    const line data_{sound_port, wanted.peer};
    const line control_{sound_port + 1, wanted.peer};
    // RTP has the sequence and the timestamp begin at random; both simply wrap round.
    std::uint16_t sequence_ = static_cast<std::uint16_t>(random32());
    std::uint32_t timestamp_ = random32();
    // Goes on from block to block, so that each coded piece begins with the state in which the
    // last one ended.
    adpcm_state state_;
    os_guarded<std::deque<std::vector<std::uint8_t>>> waiting_{"aud_rem"};
    os_sem fed_;
    bool has_pace_ = false;
    std::int64_t ahead_ = 0; // of the records' times, the clock is
};

void session::run() {
    // A peer that runs this code takes a report of just this size to mean that the port is open,
    // see take_report; a goodbye has another length.
    if (!control_.send(make_report(source_)))
        log_printf(LOG_DEBUG, "AUDIO: couldn't send receiver report\n");
    log_printf(LOG_DEBUG, "AUDIO: task: main tx loop..\n");
    if (wanted.is_fed)
        send_what_is_fed();
    else
        send_channel();
    log_printf(LOG_DEBUG, "AUDIO: end main tx loop..\n");
    // A goodbye ends all that the peer sends here: also a talk, while only its viewer has left.
    const bool is_viewers = wanted.listener || wanted.is_fed;
    // Both loops end only through is_over, which is set as the session leaves the list, so this
    // finds only other sessions to the same peer.
    if (is_viewers && is_session_peer(wanted.peer)) return;
    if (is_connected && !control_.send(make_bye(source_)))
        log_printf(LOG_DEBUG, "AUDIO: couldn't send bye\n");
}

// A peer who has said goodbye may come back.
void session::send_channel() {
    // When the peer has left or the listener may not hear, the mask is empty: the session stays
    // but sends nothing until that changes.
    const auto channels = [this] {
        return is_connected && may_listen() ? mask64{1} << wanted.channel : 0;
    };
    sound_listener listener(channels());
    std::uint32_t last_look = timer_get_ticks();
    while (!is_over) {
        // Waits a quarter of a second at most, so is_over is seen even when no sound comes.
        if (const img_ref record = listener.read(os_ticks_per_second() / 4)) send(record->generic);
        if (timer_ticks_since(last_look) < 1000) continue;
        last_look = timer_get_ticks();
        listener.set_channels(channels());
    }
}

void session::send_what_is_fed() {
    while (!is_over) {
        if (os_sem_timedwait(&fed_, os_ticks_per_second() / 4) != 0) continue;
        std::vector<std::uint8_t> record;
        {
            const auto waiting = waiting_.lock();
            // feed posts for each record but may drop old ones, so there can be more posts than
            // records.
            if (waiting->empty()) continue;
            record = std::move(waiting->front());
            waiting->pop_front();
        }
        // While the peer is away records are taken out and dropped, so he doesn't get old sound
        // when he comes back.
        if (is_connected) send(record);
    }
}

// Peers have small buffers: they get pieces of a twentieth of a second, each in its time.
void session::send(std::span<const std::uint8_t> bytes) {
    const auto record = read_record(bytes);
    if (!record) {
        log_printf(LOG_DEBUG, "AUDIO: Corrupt audio block\n");
        return;
    }
    const auto samples = decode(record->header.type, record->coded);
    if (!samples || samples->empty()) return;
    const int type = adpcm_type_of(record->header.type);
    const int rate = audio_rate_of(type);
    const auto most = static_cast<std::size_t>(rate / blocks_a_second);
    const std::int64_t begin = wall_ms({record->header.seconds, record->header.milliseconds});
    // Already coded and short enough: it goes out as it came, without the loss of coding it again.
    if (samples->size() <= most && !is_plain(record->header.type))
        return send_piece(type, record->coded, samples->size());
    std::vector<std::uint8_t> block(adpcm_block_size(most));
    // Half a second at 8000 hertz goes out as ten pieces of 400 samples; is_over can end it
    // between two of them.
    for (std::size_t at = 0; at < samples->size() && !is_over; at += most) {
        const auto piece = std::span(*samples).subspan(at, std::min(most, samples->size() - at));
        // Fed records may come faster than they sound, so each piece waits for its time: at 8000
        // hertz the one at sample 800 is due 100 ms after the record's beginning.
        if (wanted.is_fed) keep_pace(begin + static_cast<std::int64_t>(at) * 1000 / rate);
        const std::size_t length = adpcm_encode_block(piece, block.data(), state_);
        send_piece(type, std::span(block).first(length), piece.size());
    }
}

// The first piece fixes how far the clock is ahead of the records. With a record time of 10000 at
// clock 50000, ahead_ is 40000; a piece for 10050 at clock 50010 is then 40 ms early and sleeps.
// Late pieces go out at once, and a jump of more than 1500 ms either way fixes ahead_ anew.
void session::keep_pace(std::int64_t begin) {
    constexpr std::int64_t longest_wait = 1500; // beyond that the recording goes on elsewhere
    const std::int64_t now = kernel::now_ms();
    const std::int64_t early = begin + ahead_ - now;
    if (!has_pace_ || early > longest_wait || early < -longest_wait) {
        has_pace_ = true;
        ahead_ = now - begin;
    } else if (early >= kernel::ms_per_tick) {
        OS_SLEEP(static_cast<int>(early / kernel::ms_per_tick));
    }
}

void session::send_piece(int type, std::span<const std::uint8_t> block, std::size_t samples) {
    const bool is_sent = data_.send(make_packet({.type = type,
                                                 .sequence = sequence_++,
                                                 .timestamp = timestamp_,
                                                 .source = source_,
                                                 .payload = block}));
    if (!is_sent) OS_SLEEP(os_ticks_per_second()); // no way leads there now
    // Counts samples, not bytes, and also those that couldn't be sent, so the peer sees the gap at
    // its true length.
    timestamp_ += static_cast<std::uint32_t>(samples);
}

// ---------------------------------------------------------------- all of them

using session_ref = std::shared_ptr<session>;

// An empty place is null and free. The list shares each session with its task, so taking it out
// doesn't destroy it while the task runs.
os_guarded<std::array<session_ref, most_sessions>> &sessions() {
    static os_guarded<std::array<session_ref, most_sessions>> all("aud_list");
    return all;
}

void run_session(std::intptr_t, void *given) {
    const std::unique_ptr<session_ref> own(static_cast<session_ref *>(given));
    (*own)->run();
}

// ---------------------------------------------------------------- what peers say

void take_report(const ip_address &from, std::size_t length) {
    const std::string name = ip_text(from);
    for (const auto all = sessions().lock(); const session_ref &each : *all) {
        // Matches by address alone, so one report speaks for all sessions with that machine; those
        // that are over are left out.
        if (each == nullptr || each->wanted.peer != from || each->is_over) continue;
        if (length == report_size) {
            log_printf(LOG_DEBUG, "AUDIO: signalling %s port open\n", name.c_str());
            each->is_connected = true;
        } else {
            log_printf(LOG_DEBUG, "AUDIO: signalling %s terminate\n", name.c_str());
            each->is_connected = false;
        }
    }
}

void take_control(const ip_address &from, std::span<const std::uint8_t> packet) {
    constexpr int receiver_report = 201;
    constexpr std::array names = {"sender report", "receiver report", "source description", "bye",
                                  "application specific"};
    if (packet.size() < 2) return;
    if (packet[1] == receiver_report) return take_report(from, packet.size());
    // Reports have returned before this, so only the log is held to once a second.
    static once_a_second told; // of "audctl" alone
    if (!told.is_due()) return;
    const auto kind = static_cast<std::size_t>(packet[1] - 200);
    if (packet[1] >= 200 && kind < names.size())
        log_printf(LOG_DEBUG, "AUDIO: %s\n", names.at(kind));
    else
        log_printf(LOG_DEBUG, "AUDIO: unknown type %d\n", packet[1]);
}

void listen_to_control(std::intptr_t, void *) {
    receive_datagrams(sound_port + 1, 128, take_control);
}

} // namespace

bool is_session_peer(const ip_address &address) {
    const auto all = sessions().lock();
    return std::ranges::any_of(*all, [&address](const session_ref &each) {
        return each != nullptr && !each->is_over && each->wanted.peer == address;
    });
}

} // namespace sound

void sound_sessions_start() {
    create_task("audctl", sound::listen_to_control, 0, nullptr, 16384, 10);
    sound::start_receiver();
}

int sound_session_open(const sound_session &wanted) {
    using namespace sound;
    if (audio_required() == 0) return -1;
    const auto made = std::make_shared<session>(wanted);
    int number = -1;
    {
        const auto all = sessions().lock();
        const auto place = std::ranges::find(*all, nullptr);
        if (place != all->end()) {
            *place = made;
            number = static_cast<int>(place - all->begin());
        }
    }
    if (number < 0) {
        log_printf(LOG_DEBUG, "AUDIO: couldn't add to aud_list\n");
        return -1;
    }
    // The task gets a reference of its own on the heap. given keeps it until the task exists, so a
    // failed start frees it and empties the place again.
    auto given = std::make_unique<session_ref>(made);
    if (create_task("aud_rem", run_session, 0, given.get(), 16384, 8) == nullptr) {
        sound_session_close(number);
        return -1;
    }
    given.release(); // the task's
    return number;
}

void sound_session_feed(int number, std::span<const std::uint8_t> record) {
    sound::session_ref found;
    // Copies the reference under the lock and feeds without it, so a session closed meanwhile
    // stays valid until feed returns.
    if (number >= 0) found = sound::sessions().lock()->at(static_cast<std::size_t>(number));
    if (found != nullptr) found->feed(record);
}

// Doesn't wait for the task, which ends later by itself. The number is free again at once and may
// go to somebody else, so callers must not use it after this.
void sound_session_close(int number) {
    if (number < 0) return;
    const auto all = sound::sessions().lock();
    sound::session_ref &place = all->at(static_cast<std::size_t>(number));
    if (place != nullptr) place->is_over = true;
    place.reset();
}
