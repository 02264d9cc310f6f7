// What cameras answer, taken apart. It may be anything.
#pragma once

#include "net/sockets/sockets.h"
#include "streams/rtpin/rtpin.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace rtsp_client {

// The video of a camera's description.
struct description {
    rtp_payload codec = rtp_payload::h264;
    int payload_type = -1; // there is none that can be taken
    std::string control;   // the address to set it up by, or a part of it
    std::vector<std::uint8_t> begin = {};
    int width = 0, height = 0; // where it tells them
};
description parse_description(const std::string &text);
// The address of the video below that of the whole.
std::string control_url(const std::string &base, const std::string &control);

// The value of a header; empty without one.
std::string field(std::string_view headers, std::string_view name);

// The header "Transport" of the answer to SETUP.
struct transport {
    std::optional<std::uint32_t> source; // SSRC; some cameras don't name it
    int control_port = 0;                // where the camera wants reports
    std::optional<ip_address> address;   // where packets come from, if not from where it was asked
};
transport parse_transport(const std::string &text);

} // namespace rtsp_client
