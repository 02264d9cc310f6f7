#include "net/mdns/mdns.h"

#include "board/hwconfig/hwconfig.h"
#include "net/firewall/firewall.h"
#include "net/interfaces/interfaces.h"
#include "net/ipv4/ipv4.h"
#include "net/mdns/message.h"
#include "platform/kernel/kernel.h"
#include "platform/net/net.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <atomic>
#include <cctype>
#include <cstring>
#include <memory>

#include <net/if.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

constexpr ip_address group = {224, 0, 0, 251};
constexpr int look_ms = 2000; // for changes of the interfaces

std::atomic<bool> has_changed{true};

// One interface with an address, and who listens there.
class listener {
  public:
    listener(const std::string &port, const std::string &system_name)
        : interface_(port), system_name_(system_name) {
        const std::string interface = lan::linux_name(port);
        const int on = 1;
        const int hops = 255;
        ip_mreqn membership{};
        membership.imr_ifindex = static_cast<int>(if_nametoindex(interface.c_str()));
        std::memcpy(&membership.imr_multiaddr, group.data(), group.size());
        const sockaddr_in place = sock_place(ip_none, mdns::port);
        socket_ = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
        is_open_ =
            setsockopt(socket_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) == 0 &&
            setsockopt(socket_, SOL_SOCKET, SO_BINDTODEVICE, interface.c_str(),
                       static_cast<socklen_t>(interface.size())) == 0 &&
            bind(socket_, reinterpret_cast<const sockaddr *>(&place), sizeof place) == 0 &&
            setsockopt(socket_, IPPROTO_IP, IP_ADD_MEMBERSHIP, &membership, sizeof membership) ==
                0 &&
            setsockopt(socket_, IPPROTO_IP, IP_MULTICAST_IF, &membership, sizeof membership) == 0 &&
            setsockopt(socket_, IPPROTO_IP, IP_MULTICAST_TTL, &hops, sizeof hops) == 0;
    }
    ~listener() {
        if (socket_ >= 0) ::close(socket_);
    }
    listener(const listener &) = delete;
    listener &operator=(const listener &) = delete;

    int socket() const { return is_open_ ? socket_ : -1; }

    void announce() const { send(mdns::announcement(identity()), sock_place(group, mdns::port)); }

    void reply() const {
        std::array<std::uint8_t, 9000> question;
        sockaddr_in from{};
        socklen_t size = sizeof from;
        const ssize_t length = recvfrom(socket_, question.data(), question.size(), 0,
                                        reinterpret_cast<sockaddr *>(&from), &size);
        if (length <= 0 || !is_neighbour(sock_address(from))) return;
        const bool is_ordinary = ntohs(from.sin_port) != mdns::port;
        send(mdns::answer(std::span(question).first(static_cast<std::size_t>(length)), identity(),
                          is_ordinary),
             is_ordinary ? from : sock_place(group, mdns::port));
    }

  private:
    mdns::identity identity() const {
        mdns::identity unit{.host = str_lower_copy(system_name_),
                            .title = system_name_,
                            .web_port = static_cast<std::uint16_t>(80 + hw_port_offset())};
        std::ranges::replace_if(
            unit.host, [](unsigned char each) { return std::isalnum(each) == 0; }, '-');
        net_eth_addrs_get(interface_.c_str(), &unit.address, nullptr, nullptr);
        const sv_guard texts;
        if (*sys_unit_name() != '\0') unit.title = sys_unit_name() + (" " + unit.title);
        return unit;
    }

    // Only neighbours get answers: others may lend their names to an attack.
    bool is_neighbour(const ip_address &peer) const {
        ip_address own{};
        ip_address mask{};
        return net_eth_addrs_get(interface_.c_str(), &own, &mask, nullptr) == 0 &&
               ip_same_network(peer, own, mask) && firewall_check_ip(peer) == 0 &&
               firewall_check_port(mdns::port, firewall_first_group, peer) == 0;
    }

    void send(const std::vector<std::uint8_t> &message, const sockaddr_in &to) const {
        if (!message.empty())
            sendto(socket_, message.data(), message.size(), 0,
                   reinterpret_cast<const sockaddr *>(&to), sizeof to);
    }

    std::string interface_;
    std::string system_name_;
    int socket_ = -1;
    bool is_open_ = false;
};

using listeners = std::vector<std::unique_ptr<listener>>;

listeners listen_everywhere() {
    std::array<char, 64> system_name{};
    std::size_t size = system_name.size();
    net_system_name_get(system_name.data(), &size);
    listeners all;
    for (const std::string &name : net_if_names()) {
        if (net_if_is_host(name.c_str()) || net_if_addr_get(name.c_str(), nullptr) != 0) continue;
        auto added = std::make_unique<listener>(name, system_name.data());
        if (added->socket() < 0) continue;
        added->announce();
        all.push_back(std::move(added));
    }
    return all;
}

void serve(std::intptr_t, void *) {
    listeners all;
    for (;;) {
        if (has_changed.exchange(false)) all = listen_everywhere();
        std::vector<pollfd> wanted;
        for (const auto &each : all) wanted.push_back({each->socket(), POLLIN, 0});
        {
            const kernel::outside_kernel waiting;
            poll(wanted.data(), wanted.size(), look_ms);
        }
        kernel::thread_test_cancel();
        for (std::size_t i = 0; i < wanted.size(); ++i)
            if (wanted[i].revents != 0) all[i]->reply();
    }
}

} // namespace

int mdns_start() {
    const auto is_host = [](const std::string &name) { return net_if_is_host(name.c_str()); };
    if (std::ranges::all_of(net_if_names(), is_host)) return 0;
    return create_task("MDNS", serve, 0, nullptr, 32 * 1024, 10) != nullptr ? 0 : -1;
}

void mdns_reconfigure() {
    has_changed = true;
}
