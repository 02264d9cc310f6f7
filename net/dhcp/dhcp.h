// The DHCP client of one network port: gets it an address, keeps it, and gives it up when its time
// is over.
//
// A client belongs to one thread, which calls `run` when there is something to do. That waits for
// answers, some 15 seconds when nobody gives any.
#pragma once

#include "net/dhcp/message.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

// As installers read them in the log.
enum dhcp_state : int {
    DHCP_IDLE = 0,
    DHCP_BOUND = 5,
    DHCP_UNBOUND = 11, // the lease is over
    DHCP_FAILED = 12,  // there is no server, or none that gives an address
};

struct dhcp_lease {
    ip_address address{};
    ip_address netmask{};
    ip_address broadcast{};
    ip_address gateway{}; // 0.0.0.0: none
    ip_address dns{};     // likewise
    std::string host_name;
    std::string domain_name;

    bool operator==(const dhcp_lease &) const = default;
};

// How messages leave and reach the port.
class dhcp_link {
  public:
    virtual ~dhcp_link() = default;
    // To everybody where no server is given. False when it can't be sent.
    virtual bool send(const dhcp::message &message, const ip_address *server) = 0;
    // The next one for a client, or null when none came in time.
    virtual std::optional<dhcp::message> receive(int patience_ms) = 0;
};
// Null when the port can't be had.
std::unique_ptr<dhcp_link> dhcp_open_link(const std::string &port);

class dhcp_client {
  public:
    // The name is offered to the server.
    dhcp_client(const std::array<std::uint8_t, 6> &hardware, std::string host_name)
        : hardware_(hardware), host_name_(std::move(host_name)) {}

    dhcp_state state() const { return state_; }
    const dhcp_lease &lease() const { return lease_; } // while bound

    // Whether the lease wants to be renewed, or to be given up.
    bool needs_attention() const;
    bool is_over() const; // its time is
    // The link was gone, so that this may be another network: the next run asks whether the lease
    // holds there. While nobody answers it stays, and is asked about once a minute.
    void doubt();
    dhcp_state run(dhcp_link &link);

  private:
    enum class answer { yes, no, none };

    dhcp::message build(dhcp::kind kind) const;
    bool acquire(dhcp_link &link);
    answer request(dhcp_link &link, dhcp::message wanted, const ip_address *server,
                   std::span<const int> patience_ms);
    void confirm(dhcp_link &link);
    void renew(dhcp_link &link);
    void take(const dhcp::message &given);

    std::array<std::uint8_t, 6> hardware_;
    std::string host_name_;
    dhcp_state state_ = DHCP_IDLE;
    bool is_doubtful_ = false;
    dhcp_lease lease_;
    ip_address server_{};
    // On the kernel's clock.
    std::int64_t renewal_ = 0;
    std::int64_t rebinding_ = 0;
    std::int64_t end_ = 0;
    std::int64_t next_try_ = 0;
};
