// Addresses of the unit's own choice (RFC 3927): it asks the network whether anybody has one, takes
// it, and looks for another when somebody else claims it.
#include "net/interfaces/state.h"

#include "net/ipv4/ipv4.h"
#include "platform/net/net.h"
#include "runtime/bytes/bytes.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/numbers/numbers.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <memory>
#include <span>

#include <linux/if_ether.h>

namespace {

using namespace netmgr;

constexpr ip_address netmask = {255, 255, 0, 0};
constexpr mac_address everybody = {0xff, 0xff, 0xff, 0xff, 0xff, 0xff};

// ---------------------------------------------------------------- ARP

struct arp_message {
    bool is_reply = false;
    mac_address sender{};
    ip_address sender_ip{};
    ip_address target_ip{};
};

constexpr std::size_t arp_size = 28;

std::array<std::uint8_t, arp_size> encode(const arp_message &from) {
    std::array<std::uint8_t, arp_size> bytes{0, 1, 8, 0, 6, 4, 0, 1}; // Ethernet, IPv4, a request
    if (from.is_reply) bytes[7] = 2;
    std::ranges::copy(from.sender, bytes.begin() + 8);
    std::ranges::copy(from.sender_ip, bytes.begin() + 14);
    std::ranges::copy(from.target_ip, bytes.begin() + 24);
    return bytes;
}

std::optional<arp_message> decode(std::span<const std::uint8_t> bytes) {
    if (bytes.size() < arp_size || bytes::load_be16(&bytes[2]) != ETH_P_IP) return std::nullopt;
    arp_message found;
    found.is_reply = bytes[7] == 2;
    std::copy_n(&bytes[8], 6, found.sender.begin());
    std::copy_n(&bytes[14], 4, found.sender_ip.begin());
    std::copy_n(&bytes[24], 4, found.target_ip.begin());
    return found;
}

// ---------------------------------------------------------------- one interface

class chooser {
  public:
    explicit chooser(const interface &of)
        : name_(of.name), keeps_it_(of.autoip_keeps), address_(of.autoip_saved) {
        if (!ip_is_link_local(address_)) address_ = another();
    }

    [[noreturn]] void run() {
        for (int failures = 0;;) {
            constexpr int many = 10; // from there on somebody means harm, or the network is full
            if (failures >= many) OS_SLEEP(60 * os_ticks_per_second());
            own_ = lan::hardware(name_);
            wire_ = std::make_unique<lan::packets>(name_, ETH_P_ARP);
            bool is_taken = !is_free();
            if (!is_taken && *wire_ && claim()) {
                failures = 0;
                is_taken = defend();
                lan::delete_address(name_, address_);
                note({});
                run_handlers(false, name_);
            } else {
                ++failures;
            }
            if (is_taken) address_ = another();
        }
    }

  private:
    static ip_address another() {
        const std::uint32_t value = random32();
        return {169, 254, static_cast<std::uint8_t>(1 + (value >> 8) % 254),
                static_cast<std::uint8_t>(value)};
    }

    // Whether somebody else says that he has the address, or, while it isn't taken, wants it.
    bool is_claimed(const arp_message &heard, bool is_taken) const {
        if (heard.sender == own_) return false;
        if (heard.sender_ip == address_) return true;
        return !is_taken && heard.sender_ip == ip_none && heard.target_ip == address_;
    }

    bool hears_claim(int patience_ms, bool is_taken) {
        const std::int64_t until = kernel::now_ms() + patience_ms;
        std::array<std::uint8_t, 128> packet;
        for (std::int64_t left; (left = until - kernel::now_ms()) > 0;) {
            const std::size_t length = wire_->receive(packet, static_cast<int>(left));
            const auto heard = decode(std::span(packet).first(length));
            if (heard && is_claimed(*heard, is_taken)) return true;
        }
        return false;
    }

    void say(const ip_address &sender_ip) {
        wire_->send(encode({.sender = own_, .sender_ip = sender_ip, .target_ip = address_}),
                    everybody);
    }

    bool is_free() {
        constexpr int probes = 3;
        constexpr int pause_ms = 1500;
        for (int i = 0; i < probes; ++i) {
            say(ip_none);
            if (hears_claim(pause_ms, false) && !keeps_it_) return false;
        }
        return true;
    }

    bool claim() {
        if (lan::add_address(name_, {address_, netmask}, ip_broadcast(address_, netmask)) != 0) {
            log_printf(LOG_DEBUG, "NETMGR: Error setting address %s on iface %s\n",
                       ip_text(address_).c_str(), name_.c_str());
            return false;
        }
        say(address_);
        note(address_);
        run_handlers(true, name_);
        return true;
    }

    void note(const ip_address &used) { interfaces().lock()->find(name_)->autoip = used; }

    // True when somebody claims the address twice within ten seconds, false when the interface
    // has lost it: it was unplugged.
    bool defend() {
        constexpr int pause_ms = 10'000;
        for (;;) {
            const bool is_claimed_again = hears_claim(pause_ms, true) && !keeps_it_;
            const auto has = lan::addresses(name_);
            if (std::ranges::find(has, address_, &lan::port_address::local) == has.end())
                return false;
            if (!is_claimed_again) continue;
            say(address_);
            if (hears_claim(pause_ms, true)) return true;
        }
    }

    std::string name_;
    bool keeps_it_;
    mac_address own_{};
    std::unique_ptr<lan::packets> wire_;
    ip_address address_;
};

void choose(std::intptr_t place, void *) {
    interface of;
    {
        const auto now = interfaces().lock();
        of = now->interfaces[static_cast<std::size_t>(place)];
    }
    std::make_unique<chooser>(of)->run();
}

} // namespace

namespace netmgr {

void start_autoip(const std::string &name) {
    std::intptr_t place = 0;
    {
        const auto now = interfaces().lock();
        place = now->find(name) - now->interfaces.data();
    }
    create_task(("AUTOIP_" + name).c_str(), choose, place, nullptr, 8192, 10);
}

} // namespace netmgr
