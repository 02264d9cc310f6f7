// The device "/tool/udp": a UDP endpoint as a file, a datagram for each read and write.
//
// "/tool/udp/514" receives on port 514, and a write answers whoever was read last;
// "/tool/udp/514/10.0.0.9" sends to that address, without waiting. Services that need more open
// with the functions below. The operations are those of board/tooldev, and a handle is the socket's
// number.
//
// Any thread may call. Closing ends a read that waits. Datagrams that the firewall refuses are
// dropped. All return -1 with the reason in os_error().
#pragma once

#include "net/sockets/sockets.h"

#include <cstddef>
#include <cstdint>
#include <string_view>

int udp_open(const char *name, int flags);
int udp_close(int socket);
int udp_read(int socket, void *buffer, std::size_t length);
int udp_write(int socket, const void *data, std::size_t length);

// "udp/10.0.0.9". To read, it receives from that address and port only or, when it is a multicast
// group, what comes to the group; to write, it sends there. Reads don't wait.
int udp_connected_open(const char *name, int local_port, int remote_port, int flags);
// "udp/5000/239.255.1.1" or "udp/5000". To read, it shares the port with others and hears
// broadcasts or the group; to write, it sends there. Reads don't wait.
int udp_mcast_open(const char *name, int flags);

// The count that was sent.
int udp_send_once(std::string_view host, int port, const void *data, std::size_t length);

struct udp_datagram { // in pieces
    const sock_block *pieces;
    std::size_t count;
};

enum udp_control : std::uint32_t { // the argument points to
    UDP_GET_ADDRESS = 0,           // std::uint32_t: of the peer
    UDP_GET_LOCAL_PORT = 1,        // std::uint16_t
    UDP_GET_SOCKET = 2,            // int
    UDP_WAIT_READABLE = 3,         // int: seconds to wait; then 1 when there is a datagram, else 0
    UDP_GET_PORT = 5,              // std::uint16_t: of the peer
    UDP_SET_MULTICAST_TTL = 6,     // int
    UDP_SET_MULTICAST_INTERFACE = 7, // a name as net/interfaces knows it
    UDP_SEND = 8,                    // udp_datagram; the count that was sent
    UDP_SET_BLOCKING = 9,            // int: 0 for reads that don't wait
};
int udp_ioctl(int socket, std::uint32_t what, void *argument);
