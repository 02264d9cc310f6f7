// One end of a connection by PPP over a serial line: both ends agree how they use the line, log in,
// and get their addresses. Without compression.
//
// It only computes. Whoever drives it brings the time and the line's bytes, and takes along what
// is to be sent. One thread at a time.
#pragma once

#include "net/sockets/sockets.h"

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

struct ppp_options {
    ip_address local{};  // 0.0.0.0: as the other end says
    ip_address remote{}; // for the other end
    // Both addresses hold. Otherwise the other end may have its own, and change this one.
    bool insists = false;

    // What this end logs in with, when it's asked to; without a name it doesn't.
    std::string user;
    std::string password;
    // The other end has to log in. Null lets everybody in.
    bool (*check)(std::string_view user, std::string_view password) = nullptr;
};

enum class ppp_phase { opening, up, closed };

class ppp_link {
  public:
    ppp_link(const ppp_options &options, std::uint64_t now_ms);
    ~ppp_link();
    ppp_link(const ppp_link &) = delete;
    ppp_link &operator=(const ppp_link &) = delete;

    // Closed for good after a minute in which it didn't come up.
    ppp_phase phase() const;
    const std::string &reason() const; // why it's closed

    // Once it's up.
    ip_address local() const;
    ip_address remote() const;
    const std::string &peer() const; // the name with which the other end has logged in
    int largest_packet() const;

    // From the line; a few times a second also without bytes.
    void receive(std::span<const std::uint8_t> line, std::uint64_t now_ms);
    void close(); // tells the other end
    // For the line.
    std::vector<std::uint8_t> take_line();

    // IP packets, while it's up.
    void send(std::span<const std::uint8_t> packet);
    std::vector<std::vector<std::uint8_t>> take_packets();

  private:
    struct ends;
    std::unique_ptr<ends> ends_;
};
