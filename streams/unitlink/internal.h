// Inside streams/unitlink: what serves other units.
#pragma once

#include "net/interfaces/interfaces.h"
#include "streams/imgstreams/imgstreams.h"
#include "streams/streamfs/streamfs.h"

#include <cstdint>
#include <span>
#include <string>
#include <vector>

struct daemon_entry;

namespace unitlink {

// By which other units know this one.
mac_address own_identity();

// What both ends have room for: several key pictures of 1080 lines.
inline constexpr std::size_t stream_room = 4 << 20;
inline constexpr std::size_t longest_packet = stream_room - 32;

// ---------------------------------------------------------------- serving (commands.cpp)

void create_command_settings();
// One command of another unit.
void serve_command(int socket, const daemon_entry &entry);

// Ends all that the peer has asked for by this way, as nothing can reach him any more.
void withdraw_requests(stream_kind way);
// Tells the peer which cameras come this way; each new one is told by itself.
void tell_of_streams(stream_kind way);
// This unit's clock goes by that of the peer, if he tells it.
void follow_peer_clock();
// What the peer calls this unit's camera; 0 when he doesn't watch it.
int peer_camera(stream_kind way, int camera);

// ---------------------------------------------------------------- serving (outlet.cpp)

// Packets for the peer, as they are written to "/stream/ip/image" or "/stream/udp/image", and the
// texts that are stored of his cameras. For one thread.
class outlet {
  public:
    explicit outlet(stream_kind way);
    ~outlet();
    outlet(const outlet &) = delete;
    outlet &operator=(const outlet &) = delete;

    bool is_open() const { return stream_ != nullptr; }
    stream_bytes next(int patience_ms); // null when none came
    void sent(std::size_t length);      // once a minute the log tells

  private:
    stream_bytes next_text() const;

    const stream_kind way_;
    int writer_ = -1, reader_ = -1, texts_ = -1;
    stream_ref stream_;
    std::uint64_t sent_ = 0;
    std::uint32_t last_report_ = 0;
};

// Beside the pictures, when somebody gets them that way.
void send_to_peer(stream_kind way, std::span<const std::uint8_t> packet);

// ---------------------------------------------------------------- serving (tcp_out.cpp,
// udp_out.cpp)

// Sends packets to the peer until one of both has gone.
void serve_data(int socket, const daemon_entry &entry);
// Whether the port is open at which the peer would answer.
bool can_send_by_udp();
// The same by UDP, in a task of its own, unless that runs. False while the one before is ending,
// which would take what is asked for now with it.
bool start_udp_sender();
// The task that hears what has arrived there.
void hear_udp_answers(std::intptr_t, void *);

} // namespace unitlink
