// One of the unit's UDP ports. Several threads may send through it; one receives.
#pragma once

#include "net/sockets/sockets.h"

#include <atomic>
#include <cstdint>
#include <span>

namespace unitlink {

class udp_port {
  public:
    // A service's own port, without the machine's offset.
    explicit udp_port(int port) : port_(port) {}
    udp_port(const udp_port &) = delete;
    udp_port &operator=(const udp_port &) = delete;

    // 0, or -1 when it can't be had now or is closed to everybody; once it is open nothing happens.
    int open();
    bool is_open() const { return socket_ >= 0; }
    // A datagram from somebody whom the firewall lets through: its bytes, or -1 when none came.
    int receive(std::span<std::uint8_t> into, ip_address *from, int patience_ms) const;
    // `port` is that of a service at the other end, as sock_port_at has it.
    void send(const ip_address &to, int port, std::span<const std::uint8_t> datagram) const;

  private:
    const int port_;
    std::atomic<int> socket_{-1}; // never closed: who has it open once needs it for good
};

} // namespace unitlink
