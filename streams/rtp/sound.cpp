// The cameras' sound for players: one task sends it to all of them, and to the groups.
#include "streams/sound/sound.h"
#include "runtime/adpcm/adpcm.h"
#include "runtime/bytes/bytes.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/resampler/resampler.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "streams/rtp/groups.h"
#include "streams/rtp/packets.h"
#include "streams/sound/samples.h"

#include <algorithm>
#include <array>
#include <map>
#include <utility>
#include <vector>

#include <netinet/in.h>
#include <sys/socket.h>

namespace {

constexpr int telephone_rate = 8000;

// ---------------------------------------------------------------- coding

std::uint8_t mu_law(std::int16_t sample) {
    constexpr int bias = 0x84, loudest = 32635;
    const int sign = sample < 0 ? 0x80 : 0;
    const int size = std::min(std::abs(int{sample}), loudest) + bias;
    const int exponent = std::bit_width(static_cast<unsigned>(size)) - 8;
    return static_cast<std::uint8_t>(~(sign | exponent << 4 | (size >> (exponent + 3) & 0x0F)));
}

struct coding {
    const char *name;
    int type; // of the payload
    int rate;
    bool operator==(const coding &) const = default;
};

// DVI4's numbers are those of the unit's own sound.
coding coding_now() {
    if (rtp_groups::sound_coding() == 0) return {"PCMU", 0, telephone_rate};
    const sound_coding own = sound_coding_now();
    return {"DVI4", own.adpcm_type, own.rate};
}

// ---------------------------------------------------------------- a camera

class camera_sound {
  public:
    explicit camera_sound(const coding &how) : how_(how) {}

    // One packet for all; false for none yet.
    bool code(const sound_samples &heard) {
        const auto samples = resampler_.convert(heard.samples, heard.rate, how_.rate);
        if (samples.empty()) return false;
        count_silence(samples.size());
        std::vector<std::uint8_t> payload(adpcm_block_size(samples.size()));
        if (how_.type == 0) {
            payload.resize(samples.size());
            std::ranges::transform(samples, payload.begin(), mu_law);
        } else {
            adpcm_encode_block(samples, payload.data(), state_);
        }
        packet_.resize(head_size + payload.size());
        packet_[0] = 0x80;
        packet_[1] = static_cast<std::uint8_t>((has_begun_ ? 0 : 0x80) | how_.type);
        bytes::store_be16(&packet_[2], sequence_++);
        bytes::store_be32(&packet_[4], timestamp_);
        bytes::store_be32(&packet_[8], counts_.source);
        std::ranges::copy(payload, packet_.begin() + head_size);
        report_ = rtp_sender_report(counts_, timestamp_, heard.wall_ms);
        timestamp_ += static_cast<std::uint32_t>(samples.size());
        ++counts_.packets;
        counts_.bytes += static_cast<std::uint32_t>(payload.size());
        has_begun_ = true;
        return true;
    }

    const coding &how() const { return how_; }
    std::span<const std::uint8_t> packet() const { return packet_; }
    std::span<const std::uint8_t> report() const { return report_; }
    std::uint32_t source() const { return counts_.source; }

  private:
    static constexpr std::size_t head_size = 12;

    // A camera that was off for a while: that takes its time for players, too, or what follows
    // would be late for them.
    void count_silence(std::size_t samples) {
        constexpr std::uint32_t longest_pause = 1000; // of sound that goes on, in milliseconds
        const std::uint32_t passed = timer_ticks_since(std::exchange(last_, timer_get_ticks()));
        if (!has_begun_ || passed <= longest_pause) return;
        timestamp_ += static_cast<std::uint32_t>(
            std::uint64_t{passed} * static_cast<std::uint32_t>(how_.rate) / 1000 - samples);
        has_begun_ = false;
    }

    const coding how_;
    sound_resampler resampler_;
    adpcm_state state_;
    rtp_sent counts_{.source = random32()};
    std::uint16_t sequence_ = static_cast<std::uint16_t>(random15());
    std::uint32_t timestamp_ = random32();
    bool has_begun_ = false;
    std::uint32_t last_ = 0;
    std::vector<std::uint8_t> packet_;
    std::array<std::uint8_t, 48> report_{};
};

// ---------------------------------------------------------------- who gets it

struct listener {
    rtp_viewer_ref viewer;
    rtp_ears_ref ears;
    std::uint32_t last_report = 0;
    bool has_report = false;
    std::uint32_t source = 0; // of the last packet that he got
};
struct listeners {
    std::vector<listener> all;
    mask64 groups = 0;
    bool has_task = false;
};
os_guarded<listeners> &everybody() {
    static os_guarded<listeners> all("RTPSOUND");
    return all;
}

void send_to(int socket, const ip_address &address, int port, std::span<const std::uint8_t> data) {
    const sockaddr_in place = sock_place(address, port);
    sendto(socket, data.data(), data.size(), MSG_NOSIGNAL | MSG_DONTWAIT,
           reinterpret_cast<const sockaddr *>(&place), sizeof place);
}

mask64 cameras_of(const listeners &all) {
    mask64 cameras = all.groups;
    for (const listener &each : all.all) cameras |= mask64{1} << (each.viewer->camera - 1);
    return cameras;
}

// Those who have left, as their pictures' task finds out, too.
void look_after_listeners() {
    std::vector<listener> all = everybody().lock()->all;
    for (const listener &each : all) {
        if (each.ears->ports.has_report(each.viewer->address)) each.viewer->is_alive();
        if (!each.viewer->goes_on() && rtp_sound_stop(each.viewer) && each.has_report &&
            !each.viewer->is_silent())
            send_to(each.ears->ports.control, each.viewer->address, each.ears->port + 1,
                    rtp_goodbye(each.source));
    }
}

void send_sound(int camera, const camera_sound &sound) {
    constexpr std::uint32_t report_ms = 5000;
    const auto all = everybody().lock();
    for (listener &each : all->all) {
        if (each.viewer->camera != camera) continue;
        const rtp_ears &ears = *each.ears;
        send_to(ears.ports.data, each.viewer->address, ears.port, sound.packet());
        each.source = sound.source();
        if (each.has_report && timer_ticks_since(each.last_report) < report_ms) continue;
        each.has_report = true;
        each.last_report = timer_get_ticks();
        send_to(ears.ports.control, each.viewer->address, ears.port + 1, sound.report());
    }
    if (!mask64_test_bit(all->groups, static_cast<unsigned>(camera - 1))) return;
    const rtp_group group = rtp_group_of(camera);
    rtp_groups::group_socket(group.ttl).send(group.address, group.port + 2, {}, sound.packet());
}

void send_all(std::intptr_t, void *) {
    std::map<int, camera_sound> sounds;
    sound_listener ears(0);
    std::uint32_t last_look = timer_get_ticks();
    for (;;) {
        {
            const auto all = everybody().lock();
            const mask64 cameras = cameras_of(*all);
            all->has_task = cameras != 0;
            if (cameras == 0) return;
            ears.set_channels(cameras);
        }
        if (const img_ref record = ears.read(os_ticks_per_second() / 4)) {
            const coding how = coding_now();
            const auto heard = sound_samples_of(*record);
            if (heard && heard->channel < first_other_channel) {
                const int camera = heard->channel + 1;
                auto own = sounds.try_emplace(camera, how).first;
                if (own->second.how() != how) {
                    sounds.erase(own);
                    own = sounds.try_emplace(camera, how).first;
                }
                if (own->second.code(*heard)) send_sound(camera, own->second);
            }
        }
        if (timer_ticks_since(last_look) < 1000) continue;
        last_look = timer_get_ticks();
        look_after_listeners();
    }
}

// With everybody locked.
bool have_task(listeners &all) {
    if (!all.has_task)
        all.has_task = create_task("RTPSOUND", send_all, 0, nullptr, 16384, 10) != nullptr;
    return all.has_task;
}

} // namespace

std::string rtp_describe_sound(int camera, int port, bool is_for_one) {
    if (!sound_comes_with(camera)) return {};
    const coding how = coding_now();
    return str_printf("m=audio %d RTP/AVP %d\r\n%sa=rtpmap:%d %s/%d\r\n%s", port, how.type,
                      is_for_one ? "c=IN IP4 0.0.0.0\r\nb=AS:64\r\n" : "", how.type, how.name,
                      how.rate, is_for_one ? "a=control:trackID=2\r\n" : "");
}

bool rtp_sound_start(const rtp_viewer_ref &viewer, const rtp_ears_ref &ears) {
    const auto all = everybody().lock();
    std::erase_if(all->all, [&](const listener &each) { return each.viewer == viewer; });
    all->all.push_back({viewer, ears});
    return have_task(*all);
}

bool rtp_sound_stop(const rtp_viewer_ref &viewer) {
    const auto all = everybody().lock();
    return std::erase_if(all->all, [&](const listener &each) { return each.viewer == viewer; }) !=
           0;
}

void rtp_groups::send_sound(mask64 cameras) {
    const auto all = everybody().lock();
    all->groups = 0;
    for (unsigned i = 0; i < static_cast<unsigned>(first_other_channel); ++i)
        if (mask64_test_bit(cameras, i) && sound_comes_with(static_cast<int>(i) + 1))
            mask64_set_bit(all->groups, i);
    if (all->groups != 0) have_task(*all);
}
