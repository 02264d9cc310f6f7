// Asks a camera of the network for its pictures, by RTSP.
//
// For threads: the call lasts as long as the pictures come.
#pragma once

#include "streams/rtpin/rtpin.h"

#include <functional>
#include <string>

struct rtsp_wish {
    std::string url; // "rtsp://10.0.0.7/VideoInput/1/"
    std::string user = {}, password = {};
    bool by_tcp = false; // packets come through the connection of the requests
};

struct rtsp_events {
    std::function<void(rtp_payload codec, const rtp_picture &picture)> picture;
    std::function<bool()> goes_on; // asked a few times a second
};

// What ended it, for the log.
enum class rtsp_end { stopped, no_answer, no_login, no_video, timed_out, connection_lost };
const char *rtsp_end_text(rtsp_end end);

rtsp_end rtsp_receive(const rtsp_wish &wish, const rtsp_events &events);

namespace rtsp_client {

// The video of a camera's description.
struct description {
    rtp_payload codec = rtp_payload::h264;
    int payload_type = -1; // there is none that can be taken
    std::string control;   // the address to set it up by, or a part of it
    std::vector<std::uint8_t> begin = {};
};
description parse_description(const std::string &text);
// The address of the video below that of the whole.
std::string control_url(const std::string &base, const std::string &control);

} // namespace rtsp_client
