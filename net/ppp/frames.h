// Packets as they travel on a serial line: between flags, with a checksum, and with every byte
// escaped that a line could take for its own.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

namespace ppp {

using buffer = std::vector<std::uint8_t>;
using view = std::span<const std::uint8_t>;

enum protocol : std::uint16_t {
    IP = 0x0021,
    IPCP = 0x8021,
    LCP = 0xc021,
    PAP = 0xc023,
    CHAP = 0xc223,
};

void append_frame(buffer &line, std::uint16_t protocol, view packet);

class frame_reader {
  public:
    // Calls `take` for each whole frame; what arrived damaged is dropped.
    void read(view line, const std::function<void(std::uint16_t protocol, view packet)> &take);

  private:
    buffer frame_;
    bool escaped_ = false;
    bool too_long_ = false;
};

} // namespace ppp
