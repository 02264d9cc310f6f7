// The thread of each interface: it watches the link, asks for a lease and keeps it, and runs the
// handlers of those who want to know.
#include "net/interfaces/state.h"

#include "net/ipv4/ipv4.h"
#include "platform/net/net.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/numbers/numbers.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <utility>

#include <unistd.h>

namespace {

using namespace netmgr;

constexpr int round_seconds = 5;

enum class occasion { disconnect, connect, back };

struct handler {
    occasion when;
    net_handler run;
};
os_guarded<std::vector<handler>> &handlers() {
    static os_guarded<std::vector<handler>> all("CONNLIST");
    return all;
}

void run_all(occasion when, const std::string &name) {
    const std::vector<handler> all = *handlers().lock();
    // Each reads how things are now, so that only one after the other ends with what is true.
    static os_mutex running("CONNRUN");
    const os_mutex_guard hold(running);
    for (const handler &each : all)
        if (each.when == when) each.run(name.c_str());
}

void log_dns_servers() {
    const auto servers = net_dns_servers();
    if (servers.empty()) log_printf(LOG_DEBUG, "NETMGR: No DNS server configured\n");
    for (const ip_address &each : servers)
        log_printf(LOG_DEBUG, "NETMGR: Using DNS server %s (%s)\n", ip_text(each).c_str(),
                   net_dns_is_fixed() ? "Static" : "DHCP");
}

template <typename Change> void change(const std::string &name, Change change) {
    const auto now = interfaces().lock();
    if (interface *const found = now->find(name)) change(*found);
}

// What the host's network says, as if DHCP had given it to the unit.
std::optional<dhcp_lease> host_lease(const std::string &name) {
    const auto addresses = lan::addresses(name);
    if (addresses.empty()) return std::nullopt;
    dhcp_lease lease;
    lease.address = addresses[0].local;
    lease.netmask = addresses[0].netmask;
    lease.broadcast = ip_broadcast(lease.address, lease.netmask);
    lease.gateway = lan::host_gateway();
    if (const auto servers = lan::host_name_servers(); !servers.empty()) lease.dns = servers[0];
    std::array<char, 256> host{};
    gethostname(host.data(), host.size() - 1);
    const std::string_view whole(host.data());
    const std::size_t dot = std::min(whole.find('.'), whole.size());
    lease.host_name = whole.substr(0, dot);
    lease.domain_name = whole.substr(std::min(dot + 1, whole.size()));
    return lease;
}

// An interface as its own thread sees it.
class keeper {
  public:
    explicit keeper(const interface &kept)
        : name_(kept.name), dhcp_name_(kept.dhcp_name), is_own_(lan::is_own(kept.name)),
          uses_dhcp_(kept.uses_dhcp), uses_autoip_(kept.uses_autoip),
          client_(lan::hardware(kept.name), kept.dhcp_name) {}

    void run_round() {
        if (!is_own_) return follow_host();
        if (!lan::is_up(name_)) bring_up();
        const bool had_link = std::exchange(has_link_, lan::has_link(name_));
        const std::uint32_t changes = lan::link_changes(name_);
        // A link that went and came again within a round may have taken the routes with it.
        const bool was_gone = std::exchange(link_changes_, changes) != changes;
        if (was_gone) client_.doubt();
        if (was_gone || has_link_ != had_link) {
            log_printf(LOG_DEBUG, "NETMGR: %s went %s, reassigning default route\n", name_.c_str(),
                       has_link_ ? "UP" : "DOWN");
            choose_default_route();
        }
        if (uses_autoip_ && has_link_ && !std::exchange(autoip_runs_, true)) start_autoip(name_);
        if (uses_dhcp_)
            keep_lease();
        else if (has_link_ && !std::exchange(is_announced_, true))
            run_handlers(true, name_);
    }

    void tell_return() {
        ip_address address{};
        const bool is_there = lan::has_link(name_) &&
                              net_eth_addrs_get(name_.c_str(), &address, nullptr, nullptr) == 0 &&
                              address != ip_none && !ip_is_link_local(address);
        const auto now = std::pair(is_there ? address : ip_none, lan::link_changes(name_));
        if (std::exchange(told_, now) != now && is_there) run_all(occasion::back, name_);
    }

  private:
    void follow_host() {
        const auto now = host_lease(name_);
        if (now != lease_) take(now);
    }

    // An adapter was plugged in only now, or again: it knows nothing of what was set.
    void bring_up() {
        interface set;
        change(name_, [&](const interface &now) { set = now; });
        if (set.mac != mac_address{}) lan::set_mac(name_, set.mac);
        if (set.mtu != 0) lan::set_mtu(name_, set.mtu);
        if (lan::set_up(name_) != 0) return;
        log_printf(LOG_DEBUG, "NETMGR: %s is there\n", name_.c_str());
        change(name_, [](interface &now) { now.is_up = true; });
        is_announced_ = false;
        if (!uses_dhcp_) {
            net_eth_addrs_set(name_.c_str(), set.address, ip_broadcast(set.address, set.netmask),
                              set.netmask, set.gateway);
            return;
        }
        if (set.additional != ip_none)
            net_eth_addrs_additional_set(name_.c_str(), set.additional, set.additional_mask);
        if (lease_) take(std::nullopt);
        if (client_.state() == DHCP_BOUND)
            client_.doubt();
        else
            client_ = dhcp_client(lan::hardware(name_), dhcp_name_);
    }

    void keep_lease() {
        const bool wants_attention = client_.needs_attention();
        if (!has_link_ && !(wants_attention && client_.is_over())) return;
        if (!wants_attention && client_.state() == DHCP_BOUND && lease_ == client_.lease()) return;
        const dhcp_state before = client_.state();
        log_printf(LOG_DEBUG, "NETMGR: Starting DHCP client for %s (reason: %s, state %d)\n",
                   name_.c_str(), wants_attention ? "Needs attention" : "Not bound", before);
        const auto link = dhcp_open_link(name_);
        if (link == nullptr) {
            log_printf(LOG_DEBUG, "NETMGR: DHCP failed for interface %s\n", name_.c_str());
            return;
        }
        const dhcp_state state = client_.run(*link);
        if (state != DHCP_BOUND) {
            log_printf(LOG_DEBUG,
                       state == DHCP_FAILED ? "NETMGR: DHCP failed for interface %s\n"
                                            : "NETMGR: DHCP unbound for interface %s\n",
                       name_.c_str());
            if (lease_) take(std::nullopt);
        } else if (lease_ == client_.lease()) {
            log_printf(LOG_DEBUG, "NETMGR: DHCP renewed or received no response but still within "
                                  "lease time\n");
        } else {
            log_printf(LOG_DEBUG, "NETMGR: DHCP went from state %d to %d\n", before, state);
            log_printf(LOG_DEBUG, "NETMGR: DHCP succeeded for interface %s\n", name_.c_str());
            take(client_.lease());
        }
    }

    // A lease came, changed or ended.
    void take(const std::optional<dhcp_lease> &lease) {
        const std::optional<dhcp_lease> before = std::exchange(lease_, lease);
        change(name_, [&](interface &now) {
            now.dhcp = lease ? DHCP_BOUND : DHCP_IDLE;
            now.lease = lease.value_or(dhcp_lease{});
            if (!is_own_ || !lease) now.gateway = now.lease.gateway;
        });
        if (before) {
            if (is_own_ && !lease) {
                log_printf(LOG_DEBUG,
                           "NETMGR: Deleting previous DHCP IP address (%s) and gateway route\n",
                           ip_text(before->address).c_str());
                net_eth_addrs_del(name_.c_str(), before->address);
            }
            run_handlers(false, name_);
        }
        if (!lease) return;
        if (is_own_ && net_eth_addrs_set(name_.c_str(), lease->address, lease->broadcast,
                                         lease->netmask, lease->gateway) != 0)
            lease_.reset(); // the next round tries again
        else
            run_handlers(true, name_);
    }

    std::string name_;
    std::string dhcp_name_;
    bool is_own_;
    bool uses_dhcp_;
    bool uses_autoip_;
    bool autoip_runs_ = false;
    bool is_announced_ = false; // of a fixed address: that it has link
    bool has_link_ = false;
    std::uint32_t link_changes_ = 0;
    std::pair<ip_address, std::uint32_t> told_{}; // the address, and link changes by then
    dhcp_client client_;
    std::optional<dhcp_lease> lease_; // as the interface has it
};

void manage(std::intptr_t place, void *) {
    interface kept;
    {
        const auto now = interfaces().lock();
        kept = now->interfaces[static_cast<std::size_t>(place)];
    }
    log_printf(LOG_DEBUG, "NETMGR: Starting management thread for interface %s\n",
               kept.name.c_str());
    // So that not all of them ask at once.
    if (kept.uses_dhcp && place > 0) OS_SLEEP(random15() * 10 / 32768 * os_ticks_per_second());
    for (keeper each(kept);;) {
        each.run_round();
        each.tell_return();
        OS_SLEEP(round_seconds * os_ticks_per_second());
    }
}

} // namespace

namespace netmgr {

void run_handlers(bool connect, const std::string &name) {
    choose_default_route();
    if (connect) log_dns_servers();
    run_all(connect ? occasion::connect : occasion::disconnect, name);
}

} // namespace netmgr

void net_on_connect_add(net_handler run) {
    handlers().lock()->push_back({occasion::connect, run});
}

void net_on_disconnect_add(net_handler run) {
    handlers().lock()->push_back({occasion::disconnect, run});
}

void net_on_return_add(net_handler run) {
    handlers().lock()->push_back({occasion::back, run});
}

void netmgr_start() {
    const std::vector<std::string> names = net_if_names();
    for (std::size_t i = 0; i < names.size(); ++i)
        if (create_task(("NETMGR_" + names[i]).c_str(), manage, static_cast<std::intptr_t>(i),
                        nullptr, 8192, 10) == nullptr)
            log_printf(LOG_DEBUG, "NETMGR: Error starting IF manager thread\n");
}
