#include "net/ipv4/ipv4.h"

#include "runtime/bytes/bytes.h"
#include "runtime/text/text.h"

#include <bit>

#include <arpa/inet.h>

std::string ip_text(const ip_address &address) {
    return str_printf("%u.%u.%u.%u", address[0], address[1], address[2], address[3]);
}

std::optional<ip_address> ip_parse(std::string_view text) {
    ip_address address;
    if (inet_pton(AF_INET, std::string(text).c_str(), address.data()) != 1) return std::nullopt;
    return address;
}

bool ip_is_link_local(const ip_address &address) {
    return address[0] == 169 && address[1] == 254;
}

bool ip_is_netmask(const ip_address &mask) {
    const std::uint32_t bits = bytes::load_be32(mask.data());
    return std::countl_one(bits) + std::countr_zero(bits) == 32;
}

ip_address ip_class_mask(const ip_address &address) {
    if (address[0] < 128) return {255, 0, 0, 0};
    if (address[0] < 192) return {255, 255, 0, 0};
    return {255, 255, 255, 0};
}

ip_address ip_broadcast(const ip_address &address, const ip_address &mask) {
    ip_address result;
    for (std::size_t i = 0; i < result.size(); ++i)
        result[i] = static_cast<std::uint8_t>(address[i] | ~mask[i]);
    return result;
}

bool ip_same_network(const ip_address &a, const ip_address &b, const ip_address &mask) {
    for (std::size_t i = 0; i < mask.size(); ++i)
        if (((a[i] ^ b[i]) & mask[i]) != 0) return false;
    return true;
}
