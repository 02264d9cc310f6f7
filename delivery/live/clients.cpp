/*
 * Counts the live streams of a peer address and publishes the addresses in a read-only setting.
 * The same index in `counts` and `addresses` belongs to one peer. Adding and removing both look
 * the peer up while they hold the lock of `counts`, and they rewrite the setting only when a count
 * leaves 0 or returns to it.
 */
#include "delivery/live/clients.h"

#include "runtime/sync/guarded.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <array>

namespace {

constexpr std::size_t most_clients = 30;

os_guarded<std::array<int, most_clients>> counts("livelist"); // 0: the place is free
std::array<ip_address, most_clients> addresses{};             // as the setting shows them

void set_address(std::size_t place, const ip_address &address) {
    const sv_guard settings;
    addresses.at(place) = address;
}

} // namespace

void live_clients_init() {
    static const sv_definition table[] = {
        {"client_ip", SV_IP_STRING | SV_INDEXED | SV_NO_STORE | SV_READ_ONLY, addresses.data(), 4,
         most_clients, nullptr, "Who watches live pictures; 0.0.0.0 for free places"},
    };
    sv_register(SV_NETWORK, table);
}

void live_client_add(const ip_address &peer) {
    const auto held = counts.lock();
    // A listed peer keeps its place: a second stream raises its count from 1 to 2 and leaves the
    // setting alone.
    auto place = std::ranges::find(addresses, peer);
    if (place == addresses.end()) place = std::ranges::find(addresses, ip_address{});
    if (place == addresses.end()) return; // watches all the same
    const auto index = static_cast<std::size_t>(place - addresses.begin());
    if ((*held)[index]++ == 0) set_address(index, peer);
}

int live_client_remove(const ip_address &peer) {
    const auto held = counts.lock();
    const auto place = std::ranges::find(addresses, peer);
    if (place == addresses.end()) return 0;
    const auto index = static_cast<std::size_t>(place - addresses.begin());
    if (--(*held)[index] > 0) return 2;
    set_address(index, {});
    return 1;
}
