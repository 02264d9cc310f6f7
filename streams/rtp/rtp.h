// The unit's cameras as RTP: to groups that everybody may join (multicast), and to single viewers
// that the RTSP server has let in.
//
// Cameras count from 1. For threads.
#pragma once

#include "net/sockets/sockets.h"
#include "runtime/numbers/numbers.h"

#include <atomic>
#include <functional>
#include <string>

// Before "stored settings".
void multicast_init_sysvars();
// Starts "mcast" and "sap", where the settings allow it.
void multicast_start();

struct rtp_group {
    ip_address address{};
    int port = 0; // for the control packets 1 more, for sound 2 more
    int ttl = 1;
};
rtp_group rtp_group_of(int camera);

enum class rtp_codec { none, mpeg4, h264 };
rtp_codec rtp_codec_of(int camera);

// How players learn what comes (SDP). `unit` is this machine as they reach it.
std::string rtp_describe_group(int camera, const ip_address &unit);
std::string rtp_describe_viewer(int camera, const ip_address &unit);

// ---------------------------------------------------------------- single viewers

// A pair of UDP ports of this unit, for packets and for what is said about them.
class rtp_ports {
  public:
    rtp_ports();
    ~rtp_ports();
    rtp_ports(const rtp_ports &) = delete;
    rtp_ports &operator=(const rtp_ports &) = delete;

    int first = 0; // 0: there was none
    int data = -1, control = -1;
};

struct rtp_viewer {
    int camera = 0;
    ip_address address{};
    int port = 0;             // his, even; the next one is for control packets
    std::uint32_t source = 0; // the stream's number

    // Asked a few times a second.
    std::function<bool()> goes_on;
    // He has said something about what he receives.
    std::function<void()> is_alive;
};
// Sends until he goes.
void rtp_send_to_viewer(const rtp_ports &ports, const rtp_viewer &viewer);
