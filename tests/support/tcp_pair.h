// TCP connections within this machine.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include <arpa/inet.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

// Gives tests TCP connections over the loopback address without fixed port numbers.
// listen_locally() lets the system choose a port and connect_locally() reaches it; tcp_pair uses
// both to hold the two ends of one connection in a single thread. Whoever calls listen_locally()
// closes the listener, while tcp_pair closes its own ends.
struct tcp_listener {
    int socket;
    int port; // that nobody else had
};
inline tcp_listener listen_locally() {
    const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof address;
    // The port in the address is still 0, so the system picks a free one; getsockname tells which.
    bind(listener, reinterpret_cast<sockaddr *>(&address), length);
    listen(listener, 100);
    getsockname(listener, reinterpret_cast<sockaddr *>(&address), &length);
    return {listener, ntohs(address.sin_port)};
}

// The listener is closed again, so the number is free at this moment but not reserved.
inline int free_port() {
    const auto [listener, port] = listen_locally();
    close(listener);
    return port;
}

// -1 when nobody listens there.
inline int connect_locally(int port) {
    const int client = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(static_cast<std::uint16_t>(port));
    if (connect(client, reinterpret_cast<sockaddr *>(&address), sizeof address) == 0) return client;
    close(client);
    return -1;
}

class tcp_pair {
  public:
    tcp_pair() {
        const auto [listener, port] = listen_locally();
        // The kernel completes the connection in the listener's backlog, so this returns before
        // accept is called.
        client = connect_locally(port);
        server = accept(listener, nullptr, nullptr);
        close(listener);
    }
    ~tcp_pair() {
        close_client();
        close(server);
    }
    tcp_pair(const tcp_pair &) = delete;
    tcp_pair &operator=(const tcp_pair &) = delete;

    void close_client() {
        if (client >= 0) close(client);
        // The destructor calls this again; -1 keeps it from closing a number that something else
        // may have by then.
        client = -1;
    }
    // What has arrived at the client; so many bytes are on their way and are waited for.
    std::string heard(std::size_t length = 0) const {
        std::string all;
        std::array<char, 65536> data;
        pollfd news{client, POLLIN, 0};
        // Waits up to 5 seconds for each further piece while fewer than length bytes have come,
        // then takes what is there already. With 0 it doesn't wait at all.
        while (poll(&news, 1, all.size() < length ? 5000 : 0) > 0) {
            const ssize_t count = recv(client, data.data(), data.size(), MSG_DONTWAIT);
            if (count <= 0) break;
            all.append(data.data(), static_cast<std::size_t>(count));
        }
        return all;
    }

    int server = -1;
    int client = -1;
};
