// IPv4 addresses and netmasks as users write them. For every context.
#pragma once

#include "net/sockets/sockets.h"

#include <optional>
#include <string>
#include <string_view>

inline constexpr ip_address ip_none{}; // 0.0.0.0

std::string ip_text(const ip_address &address); // "192.168.0.1"
// Null for anything but four numbers up to 255.
std::optional<ip_address> ip_parse(std::string_view text);

bool ip_is_link_local(const ip_address &address); // 169.254.x.x

// One bits from the top, then zero bits.
bool ip_is_netmask(const ip_address &mask);
// What a network of the address's class has, for who gives none.
ip_address ip_class_mask(const ip_address &address);
ip_address ip_broadcast(const ip_address &address, const ip_address &mask);
bool ip_same_network(const ip_address &a, const ip_address &b, const ip_address &mask);
