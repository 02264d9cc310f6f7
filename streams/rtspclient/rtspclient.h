// Asks a camera of the network for its pictures, by RTSP.
//
// For threads: the call lasts as long as the pictures come.
#pragma once

#include "streams/rtpin/rtpin.h"

#include <functional>
#include <string>

struct rtsp_wish {
    std::string url; // "rtsp://10.0.0.7/VideoInput/1/", without a login
    std::string user = {}, password = {};
    bool by_tcp = false; // packets come through the connection of the requests
    // Where they come to otherwise, and reports to the port after it; another pair is taken when it
    // isn't free.
    int port = 0;
    bool goes_on_after_lost_b = true; // see rtp_receiver
    bool is_traced = false;           // requests and answers are logged, without logins
};

struct rtsp_events {
    std::function<void(rtp_payload codec, const rtp_picture &picture)> picture;
    std::function<bool()> goes_on; // asked ten times a second
    // Once a minute, and at the end: of the time since the last call.
    std::function<void(const rtp_counts &counts)> report = [](const rtp_counts &) {};
};

// What ended it, for the log.
enum class rtsp_end {
    stopped,
    no_answer,
    no_login,
    no_video,
    timed_out,
    connection_lost,
    refuses_udp,
    refuses_tcp
};
const char *rtsp_end_text(rtsp_end end);

rtsp_end rtsp_receive(const rtsp_wish &wish, const rtsp_events &events);
