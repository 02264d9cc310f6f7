// A web server for tests of what asks one. It gives each connection what the test says, and keeps
// it open until the test ends it.
#pragma once

#include "tests/support/tcp_pair.h"

#include <array>
#include <functional>
#include <string>
#include <thread>
#include <utility>
#include <vector>

class web_peer {
  public:
    // `answer` gets a request's head. What it gives is sent; the connection stays open when
    // `keeps_open`.
    explicit web_peer(std::function<std::string(const std::string &)> answer,
                      bool keeps_open = false)
        : answer_(std::move(answer)), keeps_open_(keeps_open) {
        const auto [listener, port] = listen_locally();
        listener_ = listener;
        host = "127.0.0.1:" + std::to_string(port);
        server_ = std::thread([this] { serve(); });
    }
    ~web_peer() {
        shutdown(listener_, SHUT_RDWR);
        server_.join();
        close(listener_);
        for (const int each : open_) close(each);
    }
    web_peer(const web_peer &) = delete;
    web_peer &operator=(const web_peer &) = delete;

    std::string host; // with the port

  private:
    void serve() {
        for (int peer = 0; (peer = accept(listener_, nullptr, nullptr)) >= 0;) {
            std::string head;
            std::array<char, 4096> data;
            while (!head.ends_with("\r\n\r\n")) {
                const ssize_t count = recv(peer, data.data(), data.size(), 0);
                if (count <= 0) break;
                head.append(data.data(), static_cast<std::size_t>(count));
            }
            const std::string text = answer_(head);
            send(peer, text.data(), text.size(), MSG_NOSIGNAL);
            if (keeps_open_)
                open_.push_back(peer);
            else
                close(peer);
        }
    }

    int listener_;
    std::function<std::string(const std::string &)> answer_;
    bool keeps_open_;
    std::vector<int> open_;
    std::thread server_;
};
