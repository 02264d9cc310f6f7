// Two ends of a TCP connection within this machine.
#pragma once

#include <array>
#include <string>

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

class tcp_pair {
  public:
    tcp_pair() {
        const int listener = socket(AF_INET, SOCK_STREAM, 0);
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t length = sizeof address;
        bind(listener, reinterpret_cast<sockaddr *>(&address), length);
        listen(listener, 1);
        getsockname(listener, reinterpret_cast<sockaddr *>(&address), &length);
        client = socket(AF_INET, SOCK_STREAM, 0);
        connect(client, reinterpret_cast<sockaddr *>(&address), length);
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
        client = -1;
    }
    // What has arrived at the client.
    std::string heard() const {
        std::string all;
        std::array<char, 65536> data;
        for (ssize_t count = 0; (count = recv(client, data.data(), data.size(), MSG_DONTWAIT)) > 0;)
            all.append(data.data(), static_cast<std::size_t>(count));
        return all;
    }

    int server = -1;
    int client = -1;
};
