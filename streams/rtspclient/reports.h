// What a receiver says to the camera about the packets that it gets (RTCP).
#pragma once

#include "streams/rtpin/rtpin.h"

#include <cstdint>
#include <span>
#include <vector>

class rtcp_reporter {
  public:
    rtcp_reporter();

    // A packet of the camera's own.
    void hear(std::span<const std::uint8_t> packet, std::uint32_t source);
    // It has said that nothing more comes.
    bool has_heard_farewell() const { return has_heard_farewell_; }
    // With the unit's name, and as the last one with a farewell.
    std::vector<std::uint8_t> report(const rtp_receiver &about, bool is_last);

  private:
    const std::uint32_t own_;
    std::uint32_t heard_packets_ = 0, heard_lost_ = 0; // at the last report
    std::uint32_t last_clock_ = 0, last_heard_ = 0;    // of the camera's last report
    bool has_heard_farewell_ = false;
};
