// The unit's cameras as RTP: to groups that everybody may join (multicast), and to single viewers
// that the RTSP server has let in.
//
// Cameras count from 1. For threads.
#pragma once

#include "net/sockets/sockets.h"
#include "runtime/numbers/numbers.h"

#include <memory>
#include <string>

// Before "stored settings".
void multicast_init_sysvars();
// Starts "mcast" and "sap", where the settings allow it.
void multicast_start();

struct rtp_group {
    ip_address address{};
    int port = 0; // for the control packets 1 more, for sound 2 more
    int ttl = 1;

    bool operator==(const rtp_group &) const = default;
};
rtp_group rtp_group_of(int camera);

enum class rtp_codec { none, mpeg4, h264 };
// As the settings want it, or as a network camera sends it; pictures on their way may still be of
// another kind.
rtp_codec rtp_codec_of(int camera);

// How players learn what comes (SDP). `unit` is this machine as they reach it.
std::string rtp_describe_group(int camera, const ip_address &unit);
std::string rtp_describe_viewer(int camera, const ip_address &unit);
std::string rtp_describe_listener(int camera, const ip_address &unit); // only its sound
// The part about sound, which all have; empty for a camera without.
std::string rtp_describe_sound(int camera, int port, bool is_for_one);

// ---------------------------------------------------------------- single viewers

// A pair of UDP ports of this unit, for packets and for what is said about them.
class rtp_ports {
  public:
    // Any pair, or this one if it is free; below 0 none. `here` is that one of the unit's addresses
    // from which the packets come: players may drop others.
    explicit rtp_ports(int wanted = 0, const ip_address &here = {});
    ~rtp_ports();
    rtp_ports(const rtp_ports &) = delete;
    rtp_ports &operator=(const rtp_ports &) = delete;

    // Whether he has said something about what he receives since he was asked last.
    bool has_report(const ip_address &viewer) const;

    int first = 0; // 0: there was none
    int data = -1, control = -1;
};

// Somebody who gets a camera by himself. The functions are called by the camera's task.
class rtp_viewer {
  public:
    rtp_viewer(int number, const ip_address &his_address, int his_port, const ip_address &here = {})
        : camera(number), address(his_address), port(his_port),
          ports(his_port != 0 ? 0 : -1, here) {}
    virtual ~rtp_viewer() = default;

    const int camera;
    const ip_address address;
    const int port; // the next one is for control packets; 0: he wants no pictures
    const rtp_ports ports;

    // Asked once a second. Who doesn't gets nothing more, and is told so unless he is silent.
    virtual bool goes_on() = 0;
    // He must have left.
    virtual bool is_silent() const = 0;
    // He has said something about what he receives.
    virtual void is_alive() = 0;
};
using rtp_viewer_ref = std::shared_ptr<rtp_viewer>;

// One task a camera sends to all its viewers. Both do nothing when it is so already. The first is
// false when the task can't be had, the second when he gets nothing as it is.
bool rtp_start(const rtp_viewer_ref &viewer);
bool rtp_stop(const rtp_viewer_ref &viewer);

// ---------------------------------------------------------------- sound

// Where a viewer wants the camera's sound.
struct rtp_ears {
    rtp_ears(int his_port, const ip_address &here) : port(his_port), ports(0, here) {}

    const int port; // the next one is for control packets
    const rtp_ports ports;
};
using rtp_ears_ref = std::shared_ptr<const rtp_ears>;

// As with his pictures. His functions are called by this task, too.
bool rtp_sound_start(const rtp_viewer_ref &viewer, const rtp_ears_ref &ears);
bool rtp_sound_stop(const rtp_viewer_ref &viewer);
