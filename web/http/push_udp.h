// Inside web/http: a picture stream over UDP. Packets are numbered, and a viewer who misses one
// asks for it again.
#pragma once

#include "net/sockets/sockets.h"

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

class udp_push {
  public:
    // To `port` of the peer of the control connection or, when it is negative, to the port from
    // which he answers after he was told ours. Null when he doesn't.
    static std::unique_ptr<udp_push> open(int control_socket, int port, int packet_size);
    ~udp_push();
    udp_push(const udp_push &) = delete;
    udp_push &operator=(const udp_push &) = delete;

    void begin_image();
    std::size_t packet_size() const { return packet_size_; }
    // At most a packet's size. False when the viewer gave no sign of life for 100 packets.
    bool send(std::span<const std::uint8_t> data);

  private:
    udp_push(int socket, std::size_t packet_size) : socket_(socket), packet_size_(packet_size) {}
    void answer_requests();
    void resend(std::uint8_t image, std::uint8_t packet);
    void transmit(const std::vector<std::uint8_t> &packet) const;

    int socket_;
    std::size_t packet_size_;
    std::uint8_t image_ = 127; // the first one is 0
    std::uint8_t packet_ = 0;
    int missed_requests_ = 0;
    std::array<std::vector<std::uint8_t>, 40> recent_; // [image, packet, data]
    std::size_t next_recent_ = 0;
};
