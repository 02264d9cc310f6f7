// Connections that are dialled, as everybody who uses the network sees them.
#include "net/interfaces/state.h"

#include "net/ipv4/ipv4.h"
#include "platform/net/net.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <cstring>

namespace netmgr {

dialled_link *table::find_link(std::string_view name) {
    for (std::size_t i = 0; i < links.size(); ++i)
        for (const std::string &each :
             {links[i].name, "ppp" + std::to_string(i), "PPP_Link" + std::to_string(i + 1)})
            if (stricmp(name, each) == 0) return &links[i];
    return nullptr;
}

std::optional<dialled_link> find_link(std::string_view name) {
    const auto now = interfaces().lock();
    const dialled_link *const found = now->find_link(name);
    return found != nullptr ? std::optional(*found) : std::nullopt;
}

namespace {

void add_network(const dialled_link &link) {
    if (link.netmask == ip_none || !ip_is_netmask(link.netmask)) return;
    ip_address network = link.network;
    for (std::size_t i = 0; i < network.size(); ++i) network[i] &= link.netmask[i];
    const std::string text = ip_text(network);
    log_printf(LOG_DEBUG, "NETMGR: Add route to %s via %s\n", text.c_str(), link.name.c_str());
    if (const int error = lan::add_route_through(link.name, network, link.netmask); error != 0)
        log_printf(LOG_DEBUG, "NETMGR: Error adding route to %s for %s: %s\n", text.c_str(),
                   link.name.c_str(), std::strerror(error));
}

} // namespace

} // namespace netmgr

using namespace netmgr;

void net_link_add(const std::string &name) {
    const auto now = interfaces().lock();
    if (now->find_link(name) != nullptr) return;
    dialled_link added;
    added.name = name;
    now->links.push_back(added);
    log_printf(LOG_DEBUG, "NETMGR: Added PPP interface %s\n", name.c_str());
}

void net_link_up(const dialled_link &link) {
    {
        const auto now = interfaces().lock();
        dialled_link *const found = now->find_link(link.name);
        if (found == nullptr) return;
        *found = link;
        found->is_up = true;
    }
    add_network(link);
    run_handlers(true, link.name);
}

void net_link_down(const std::string &name) {
    {
        const auto now = interfaces().lock();
        dialled_link *const found = now->find_link(name);
        if (found == nullptr || !found->is_up) return;
        *found = {};
        found->name = name;
    }
    run_handlers(false, name);
}

std::vector<dialled_link> net_links() {
    return interfaces().lock()->links;
}
