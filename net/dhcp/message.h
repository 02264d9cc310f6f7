// What a DHCP client and its server tell each other (RFC 2131, RFC 2132).
#pragma once

#include "net/sockets/sockets.h"

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace dhcp {

enum option : std::uint8_t {
    subnet_mask = 1,
    gateway = 3,
    domain_server = 6,
    host_name = 12,
    domain_name = 15,
    broadcast = 28,
    ntp_servers = 42,
    requested_address = 50,
    lease_time = 51,
    overload = 52,
    message_type = 53,
    server_id = 54,
    parameter_list = 55,
    renewal_time = 58,
    rebinding_time = 59,
    client_id = 61,
};

enum class kind : std::uint8_t { none, discover, offer, request, decline, ack, nak };

struct message {
    std::uint8_t op = 1; // 1 from a client, 2 from a server
    std::uint8_t hops = 0;
    std::uint32_t xid = 0;
    std::uint16_t secs = 0;
    std::uint16_t flags = 0;
    ip_address client{}; // the client's present one
    ip_address own{};    // the one it gets
    ip_address server{};
    ip_address relay{};
    std::array<std::uint8_t, 6> hardware{};
    std::string server_name;
    std::string file;
    std::map<std::uint8_t, std::vector<std::uint8_t>> options;

    kind type() const;
    // 0 and "" where the option is missing.
    ip_address address(option which) const;
    std::uint32_t number(option which) const;
    std::string text(option which) const;

    void set(option which, std::span<const std::uint8_t> value);
    void set(option which, std::string_view text);
};

std::vector<std::uint8_t> encode(const message &from);
// Null for bytes that are no such message.
std::optional<message> decode(std::span<const std::uint8_t> bytes);

// The whole message in the log, for installers.
void log_message(const message &from);

} // namespace dhcp
