// What units send each other as sound. Whatever comes from the network is looked at here first.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace sound {

struct packet {
    int type = 0; // of the payload, as streams/audio has them
    std::uint16_t sequence = 0;
    std::uint32_t timestamp = 0; // in samples
    std::uint32_t source = 0;
    std::span<const std::uint8_t> payload{};
};
inline constexpr std::size_t packet_head_size = 12;

// Nothing for what is no packet, or not wholly there.
std::optional<packet> read_packet(std::span<const std::uint8_t> datagram);
std::vector<std::uint8_t> make_packet(const packet &from);

// "I receive", and "I don't any more".
std::vector<std::uint8_t> make_report(std::uint32_t source);
std::vector<std::uint8_t> make_bye(std::uint32_t source);
inline constexpr std::size_t report_size = 52;

} // namespace sound
