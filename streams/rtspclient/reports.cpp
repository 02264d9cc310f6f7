#include "streams/rtspclient/reports.h"

#include "board/eeprom/eeprom.h"
#include "runtime/bytes/bytes.h"
#include "runtime/numbers/numbers.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <array>

namespace {

enum packet_type : std::uint8_t { SENDER_REPORT = 200, RECEIVER_REPORT, NAMES, FAREWELL };

void put(std::vector<std::uint8_t> &to, std::uint32_t word) {
    std::array<std::uint8_t, 4> bytes;
    bytes::store_be32(bytes.data(), word);
    to.insert(to.end(), bytes.begin(), bytes.end());
}

// `words` follow.
void put_head(std::vector<std::uint8_t> &to, packet_type type, std::uint32_t words) {
    constexpr std::uint32_t version_2_with_one_entry = 0x81;
    put(to, version_2_with_one_entry << 24 | std::uint32_t{type} << 16 | words);
}

std::string unit_name() {
    const auto &mac = eeprom_cal.eth0_mac;
    return str_printf("%02X:%02X:%02X:%02X:%02X:%02X", mac[0], mac[1], mac[2], mac[3], mac[4],
                      mac[5]);
}

// Behind its reports, perhaps.
bool says_farewell(std::span<const std::uint8_t> packet, std::uint32_t source) {
    constexpr std::size_t head = 4;
    while (packet.size() >= head) {
        const std::size_t size = head + std::size_t{4} * bytes::load_be16(&packet[2]);
        if (size > packet.size()) return false;
        const std::size_t leaving = std::min<std::size_t>(packet[0] & 0x1F, size / 4 - 1);
        for (std::size_t n = 1; packet[1] == FAREWELL && n <= leaving; ++n)
            if (bytes::load_be32(&packet[4 * n]) == source) return true;
        packet = packet.subspan(size);
    }
    return false;
}

} // namespace

rtcp_reporter::rtcp_reporter() : own_(random32()) {}

void rtcp_reporter::hear(std::span<const std::uint8_t> packet, std::uint32_t source) {
    constexpr std::size_t shortest = 28;
    has_heard_farewell_ = has_heard_farewell_ || says_farewell(packet, source);
    if (packet.size() < shortest || packet[1] != SENDER_REPORT) return;
    if (bytes::load_be32(&packet[4]) != source) return;
    last_clock_ = bytes::load_be32(&packet[10]); // the middle of its time
    last_heard_ = timer_get_ticks();
}

std::vector<std::uint8_t> rtcp_reporter::report(const rtp_receiver &about, bool is_last) {
    constexpr std::uint32_t most_lost = 0x7FFFFF;
    const rtp_counts &counts = about.counts();
    const std::uint32_t lost = counts.lost - heard_lost_;
    const std::uint32_t expected = std::max(counts.packets - heard_packets_ + lost, 1U);
    const std::uint32_t part = std::min(std::uint64_t{lost} * 256 / expected, std::uint64_t{255});
    heard_packets_ = counts.packets;
    heard_lost_ = counts.lost;

    std::vector<std::uint8_t> made;
    put_head(made, RECEIVER_REPORT, 7);
    put(made, own_);
    put(made, about.source());
    put(made, part << 24 | std::min(counts.lost, most_lost));
    put(made, about.highest_sequence());
    put(made, about.jitter());
    put(made, last_clock_);
    const std::uint64_t since = last_clock_ != 0 ? timer_ticks_since(last_heard_) : 0;
    put(made, static_cast<std::uint32_t>(since * 65536 / 1000));

    const std::string name = unit_name();
    const std::size_t words = 1 + (2 + name.size()) / 4 + 1; // with the mark at its end
    put_head(made, NAMES, static_cast<std::uint32_t>(words));
    const std::size_t begin = made.size();
    put(made, own_);
    made.push_back(1); // what it is called
    made.push_back(static_cast<std::uint8_t>(name.size()));
    made.insert(made.end(), name.begin(), name.end());
    made.resize(begin + 4 * words);
    if (!is_last) return made;
    put_head(made, FAREWELL, 1);
    put(made, own_);
    return made;
}
