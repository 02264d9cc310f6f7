// Inside LLDP: the frames, which stand behind the Ethernet header, and the neighbours that they
// tell of.
#pragma once

#include "net/interfaces/interfaces.h"
#include "net/lldp/lldp.h"

#include <optional>
#include <span>
#include <string>
#include <vector>

namespace lldp {

constexpr int protocol = 0x88CC;
// Bridges don't pass on what is sent there, so that only the next one hears it.
constexpr mac_address group = {0x01, 0x80, 0xC2, 0x00, 0x00, 0x0E};

struct identity {
    mac_address mac{};
    std::string port;
    std::string system_name;
    std::string system_description;
    ip_address address{};
    int seconds = 0; // for which others remember it; 0: the unit takes its leave
};
std::vector<std::uint8_t> make_frame(const identity &own);

struct heard {
    lldp_neighbour neighbour;
    int seconds = 0;
    std::uint32_t broken = 0; // pieces that say something else than their kind
    std::uint32_t unknown = 0;
};
// Nothing when the frame is none.
std::optional<heard> read_frame(std::span<const std::uint8_t> frame);

// For people: "00:1A:2B:3C:4D:5E", "192.168.0.1", or a text without control characters.
std::string chassis_text(const lldp_neighbour &neighbour);
std::string port_text(const lldp_neighbour &neighbour);
std::string address_text(const lldp_neighbour::address &address);
std::string printable(std::string_view text);

// Who is at the other end of the cable.
class neighbours {
  public:
    // `now`: milliseconds of the kernel's clock. Counts into the port.
    void hear(std::span<const std::uint8_t> frame, std::int64_t now);
    void forget_old(std::int64_t now);
    void forget_all(std::int64_t now);

    lldp_port port; // what it counted, and the neighbours
    lldp_totals totals;

  private:
    void remove(std::size_t place, std::int64_t now);

    std::vector<std::int64_t> until_; // of each neighbour
    int last_index_ = 0;
};

} // namespace lldp
