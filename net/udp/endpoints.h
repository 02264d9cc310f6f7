// Inside net/udp: open endpoints, and what goes through one.
#pragma once

#include "net/udp/udp.h"

#include <atomic>
#include <memory>
#include <mutex>

#include <netinet/in.h>
#include <sys/types.h>
#include <unistd.h>

namespace udp {

// The result of a call that didn't work.
int fail(int error);

// Whoever works with one keeps it, so that its socket's number belongs to nobody else until the
// last has left.
struct endpoint {
    explicit endpoint(int given) : socket(given) {}
    ~endpoint() { ::close(socket); }
    endpoint(const endpoint &) = delete;
    endpoint &operator=(const endpoint &) = delete;

    sockaddr_in peer() {
        const std::lock_guard hold(changing);
        return peer_address;
    }
    void set_peer(const sockaddr_in &address) {
        const std::lock_guard hold(changing);
        peer_address = address;
    }

    const int socket;
    int service_port = 0; // that the firewall has to permit, 0 for none
    std::atomic<bool> is_closed{false};

  private:
    std::mutex changing; // guards the address
    sockaddr_in peer_address{};
};
using endpoint_ptr = std::shared_ptr<endpoint>;

// Null when the socket is none of the open ones.
endpoint_ptr find(int socket);
// False when there are too many.
bool add(const endpoint_ptr &made);
// Out of the table; null when it isn't there.
endpoint_ptr remove(int socket);

// The next datagram that the firewall lets through, whose sender becomes the peer.
int receive(endpoint &own, void *buffer, std::size_t length);
// Until there is such a datagram. False when there was none in time.
bool wait_readable(const endpoint &own, int seconds);
// One datagram to the peer.
int send(endpoint &own, const udp_datagram &datagram);

} // namespace udp
