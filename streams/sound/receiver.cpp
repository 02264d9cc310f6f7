// What other machines say: heard on the network's output, and by whoever listens to its channel.
#include "fs/posix/posix.h"
#include "net/ipv4/ipv4.h"
#include "net/udp/udp.h"
#include "runtime/bytes/bytes.h"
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
#include <list>
#include <optional>
#include <set>

namespace sound {

namespace {

constexpr int retry_seconds = 60;
constexpr std::uint32_t longest_pause = 1000; // of somebody who talks, in milliseconds

os_guarded<std::multiset<ip_address>> &invited() {
    static os_guarded<std::multiset<ip_address>> all("aud_rem_rx");
    return all;
}

// Whom the settings name.
bool is_invited(const ip_address &address) {
    return invited().lock()->contains(address);
}

// Where people have to log in to watch, not everybody may talk to them either, but those who are
// sent this unit's sound, and whom the settings name.
bool may_talk(const ip_address &address) {
    return realm_admits_unit(address, "/display_pic.cgi") || is_session_peer(address) ||
           is_invited(address);
}

class receiver {
  public:
    void take(const ip_address &from, std::span<const std::uint8_t> datagram) {
        const auto packet = read_packet(datagram);
        const auto type = packet ? static_cast<std::uint32_t>(packet->type) : 0;
        const auto samples =
            audio_is_adpcm(static_cast<int>(type)) ? decode(type, packet->payload) : std::nullopt;
        if (!samples) {
            if (refused_.is_due()) log_printf(LOG_DEBUG, "AUDIO: Failed to decode RTP packet\n");
            return;
        }
        speaker *const own = find_turn(from, packet->source);
        if (own == nullptr) return;
        if (packet->sequence != static_cast<std::uint16_t>(own->last_sequence + 1) &&
            lost_.is_due())
            log_printf(LOG_DEBUG, "AUDIO: this seq= %d, last seq= %d\n", packet->sequence,
                       own->last_sequence);
        own->last_sequence = packet->sequence;
        const int own_type = adpcm_type_of(type);
        if (own == &speakers_.front()) store(audio_rate_of(own_type), *samples);
        if (!own->heard.is_open()) own->heard.open(audio_channel_map(0, 0, 0));
        own->heard.play(audio_rate_of(own_type), *samples);
    }

    // Nobody has said anything for a while.
    void rest() {
        speakers_.clear();
        if (ring_ >= 0) posix::close(ring_);
        ring_ = -1;
    }

  private:
    struct speaker {
        ip_address address{};
        std::uint32_t source = 0;
        std::uint32_t last = 0, checked = 0;
        std::uint16_t last_sequence = 0;
        output heard{};
    };

    // One is heard at a time, since of a machine's sounds two would take turns packet by packet.
    // Those with whom the unit talks are heard beside each other, and beside whoever listens and
    // answers: their microphones never rest.
    bool may_join(const ip_address &from) const {
        if (speakers_.empty()) return true;
        if (std::ranges::count(speakers_, from, &speaker::address) != 0) return false;
        return is_invited(from) || (is_session_peer(from) &&
                                    std::ranges::all_of(speakers_, is_invited, &speaker::address));
    }

    // Null while it isn't his.
    speaker *find_turn(const ip_address &from, std::uint32_t source) {
        const std::uint32_t now = timer_get_ticks();
        const auto is_he = [&](const speaker &each) {
            return each.address == from && each.source == source;
        };
        std::erase_if(speakers_, [&](const speaker &each) {
            return !is_he(each) && now - each.last >= longest_pause;
        });
        auto he = std::ranges::find_if(speakers_, is_he);
        const bool is_new = he == speakers_.end();
        if (is_new && !may_join(from)) return nullptr;
        if (is_new || now - he->checked >= longest_pause) {
            if (!may_talk(from)) {
                if (!is_new) speakers_.erase(he);
                return nullptr;
            }
            if (is_new) {
                log_printf(LOG_DEBUG, "AUDIO: %s talks\n", ip_text(from).c_str());
                he = speakers_.emplace(he);
                he->address = from;
                he->source = source;
            }
            he->checked = now;
        }
        he->last = now;
        return &*he;
    }

    void store(int rate, std::span<const std::int16_t> samples) {
        if (ring_ < 0) ring_ = posix::open("/tool/rem_aud/in0", posix::WRONLY);
        if (ring_ < 0) return;
        posix::ioctl(ring_, AUDIO_SET_RATE, &rate);
        posix::write(ring_, samples.data(), samples.size_bytes());
    }

    std::list<speaker> speakers_;
    int ring_ = -1; // for viewers, who hear the first one
    once_a_second refused_, lost_;
};

void listen_to_sound(std::intptr_t, void *) {
    constexpr std::size_t largest = 8300;
    static receiver all;
    receive_datagrams(
        sound_port, largest,
        [](const ip_address &from, std::span<const std::uint8_t> datagram) {
            all.take(from, datagram);
        },
        [] { all.rest(); });
}

} // namespace

void receive_datagrams(int port, std::size_t largest,
                       void (*take)(const ip_address &, std::span<const std::uint8_t>),
                       void (*rest)()) {
    constexpr int silence_seconds = 10;
    std::vector<std::uint8_t> buffer(largest);
    const std::string name = str_printf("udp/%d", port);
    for (;;) {
        const int socket = udp_open(name.c_str(), posix::RDONLY);
        if (socket < 0) {
            log_printf(LOG_DEBUG, "AUDIO: rx_task failed to open %s\n", name.c_str());
            OS_SLEEP(retry_seconds * os_ticks_per_second());
            continue;
        }
        for (bool is_silent = true;;) {
            int has_some = is_silent ? 24 * 3600 : silence_seconds;
            if (udp_ioctl(socket, UDP_WAIT_READABLE, &has_some) != 0) break;
            if (has_some == 0) {
                if (!is_silent) rest();
                is_silent = true;
                continue;
            }
            const int count = udp_read(socket, buffer.data(), buffer.size());
            if (count < 0) {
                log_printf(LOG_DEBUG, "AUDIO: rx task socket read returned %d\n", count);
                break;
            }
            is_silent = false;
            std::uint32_t address = 0;
            udp_ioctl(socket, UDP_GET_ADDRESS, &address);
            ip_address from{};
            bytes::store_be32(from.data(), address);
            take(from, std::span(buffer).first(static_cast<std::size_t>(count)));
        }
        udp_close(socket);
        OS_SLEEP(os_ticks_per_second());
    }
}

void start_receiver() {
    create_task("aud_rem_rx", listen_to_sound, 0, nullptr, 16384, 10);
}

void invite(const ip_address &address, bool is_welcome) {
    const auto all = invited().lock();
    if (is_welcome)
        all->insert(address);
    else if (const auto one = all->find(address); one != all->end())
        all->erase(one);
}

} // namespace sound
