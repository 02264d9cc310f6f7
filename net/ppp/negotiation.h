// How both ends agree on options, which LCP and IPCP do in the same way: each asks until the other
// one has nothing against it.
#pragma once

#include "net/ppp/frames.h"

#include <cstdint>
#include <string>

namespace ppp {

enum code : std::uint8_t {
    REQUEST = 1,
    ACK = 2,
    NAK = 3,
    REJECT = 4,
    TERMINATE = 5,
    TERMINATED = 6,
    CODE_REJECT = 7,
    PROTOCOL_REJECT = 8,
    ECHO = 9,
    ECHO_REPLY = 10,
    DISCARD = 11,
};

// Packets of all the line's protocols begin with a code, a number and their length.
buffer packet(std::uint8_t code, std::uint8_t number, view content);
struct packet_parts {
    std::uint8_t code = 0; // 0: it's none
    std::uint8_t number = 0;
    view content;
};
packet_parts parse(view packet);

inline constexpr std::uint64_t repeat_ms = 3000;

class negotiation {
  public:
    negotiation(std::uint16_t protocol, buffer &line) : protocol_(protocol), line_(line) {}
    virtual ~negotiation() = default;
    negotiation(const negotiation &) = delete;
    negotiation &operator=(const negotiation &) = delete;

    void begin(std::uint64_t now);
    void receive(const packet_parts &packet, std::uint64_t now);
    void tick(std::uint64_t now);
    // Until either end begins anew.
    bool is_agreed() const { return they_agreed_ && we_agreed_; }
    bool is_over() const { return is_over_; } // the other end's wish
    void send(std::uint8_t code, std::uint8_t number, view content);

  protected:
    enum class answer { ack, nak, reject };
    // Of an option that the other end wants; `value` becomes what it may have instead.
    virtual answer judge(std::uint8_t type, buffer &value) = 0;
    virtual void add_options(buffer &to) const = 0;
    virtual void on_nak(std::uint8_t type, view value) = 0;
    virtual void on_reject(std::uint8_t type) = 0;
    virtual bool take(const packet_parts &) { return false; } // other codes

    static void add_option(buffer &to, std::uint8_t type, view value);
    void ask_again() { they_agreed_ = false, asked_at_ = 0; }

  private:
    void ask(std::uint64_t now);
    void answer_request(const packet_parts &request);

    const std::uint16_t protocol_;
    buffer &line_;
    std::uint64_t asked_at_ = 0; // 0: at the next tick
    std::uint8_t number_ = 0;
    std::uint8_t refusals_ = 0;
    bool they_agreed_ = false;
    bool we_agreed_ = false;
    bool is_over_ = false;
};

} // namespace ppp
