// Inside streams/rtp: what the tasks of the cameras' groups share.
#pragma once

#include "runtime/numbers/numbers.h"
#include "streams/rtp/rtp.h"

#include <cstdint>
#include <span>

namespace rtp_groups {

inline constexpr int most_cameras = 32;

// Those that are sent to their groups now.
mask64 sent_cameras();

// On the interface that was chosen, if it has an address.
class group_socket {
  public:
    explicit group_socket(int ttl);
    ~group_socket();
    group_socket(const group_socket &) = delete;
    group_socket &operator=(const group_socket &) = delete;

    void send(const ip_address &group, int port, std::span<const std::uint8_t> head,
              std::span<const std::uint8_t> payload) const;

  private:
    const int socket_;
};

// "mcast_audio_codec".
int sound_coding();
// These cameras' groups get their sound, too, from now on.
void send_sound(mask64 cameras);

// The task "rtcp".
void hear_reports(std::intptr_t, void *);

// "mcastdisplaypic.cgi".
void add_picture_page();

} // namespace rtp_groups
