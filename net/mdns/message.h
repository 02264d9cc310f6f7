// Inside net/mdns: what is asked and answered.
#pragma once

#include "net/sockets/sockets.h"

#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace mdns {

inline constexpr std::uint16_t port = 5353;

struct identity {
    std::string host;  // "k1775ec88"
    std::string title; // as people read it in a list of web pages
    std::uint16_t web_port = 80;
    ip_address address{};
};

// Empty when the question isn't the unit's to answer, or no question at all. Who asks from another
// port than `port` is an ordinary resolver, and gets an ordinary answer.
std::vector<std::uint8_t> answer(std::span<const std::uint8_t> question, const identity &unit,
                                 bool is_ordinary);

// All that the unit has to tell, unasked.
std::vector<std::uint8_t> announcement(const identity &unit);

} // namespace mdns
