#include "streams/sound/packets.h"

#include "runtime/bytes/bytes.h"

#include <algorithm>
#include <string_view>

namespace sound {

namespace {

constexpr std::uint8_t version = 0x80;
constexpr std::uint8_t receiver_report = 201, source_description = 202, goodbye = 203;

// An empty report, and behind it another packet of `words` further words.
std::vector<std::uint8_t> with_report(std::uint8_t kind, std::uint8_t words, std::uint32_t source) {
    constexpr std::size_t report = 8;
    std::vector<std::uint8_t> made(report + 4 + std::size_t{4} * words);
    made[0] = version;
    made[1] = receiver_report;
    made[3] = 1;
    made[report] = version | 0x21; // padded, about one source
    made[report + 1] = kind;
    made[report + 3] = words;
    bytes::store_le32(&made[4], source); // peers compare it, and read it nowhere
    bytes::store_le32(&made[report + 4], source);
    return made;
}

} // namespace

std::optional<packet> read_packet(std::span<const std::uint8_t> datagram) {
    if (datagram.size() < packet_head_size || (datagram[0] & 0xC0) != version) return std::nullopt;
    std::size_t head = packet_head_size + std::size_t{4} * (datagram[0] & 0x0F);
    if ((datagram[0] & 0x10) != 0) { // an extension, which tells its length in words
        if (head + 4 > datagram.size()) return std::nullopt;
        head += 4 + std::size_t{4} * bytes::load_be16(&datagram[head + 2]);
    }
    if (head >= datagram.size()) return std::nullopt;
    auto payload = datagram.subspan(head);
    if ((datagram[0] & 0x20) != 0) {
        const std::size_t padding = payload.back();
        if (padding == 0 || padding >= payload.size()) return std::nullopt;
        payload = payload.first(payload.size() - padding);
    }
    return packet{.type = datagram[1] & 0x7F,
                  .sequence = bytes::load_be16(&datagram[2]),
                  .timestamp = bytes::load_be32(&datagram[4]),
                  .source = bytes::load_le32(&datagram[8]),
                  .payload = payload};
}

std::vector<std::uint8_t> make_packet(const packet &from) {
    std::vector<std::uint8_t> made(packet_head_size + from.payload.size());
    made[0] = version;
    made[1] = static_cast<std::uint8_t>(from.type);
    bytes::store_be16(&made[2], from.sequence);
    bytes::store_be32(&made[4], from.timestamp);
    bytes::store_le32(&made[8], from.source);
    std::ranges::copy(from.payload, made.begin() + packet_head_size);
    return made;
}

std::vector<std::uint8_t> make_report(std::uint32_t source) {
    constexpr std::string_view tool("\x10\0\3\0\6\x18Speak Freely for Windows", 30);
    std::vector<std::uint8_t> made = with_report(source_description, 10, source);
    std::ranges::copy(tool, made.begin() + 16);
    return made;
}

std::vector<std::uint8_t> make_bye(std::uint32_t source) {
    constexpr std::string_view reason("\x16User closed connection");
    std::vector<std::uint8_t> made = with_report(goodbye, 8, source);
    std::ranges::copy(reason, made.begin() + 16);
    return made;
}

} // namespace sound
