// The stations that are told of each start, and of wrong communities from then on.
//
// Behind most switches the network comes later than the unit, and after a power cut name servers
// come later still. So each station hears of the start when it can.
#include "net/snmp/agent.h"
#include "net/snmp/library.h"

#include "net/hosts/hosts.h"
#include "net/interfaces/interfaces.h"
#include "net/ipv4/ipv4.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"

#include <optional>

namespace snmp {

namespace {

constexpr std::int64_t pause_ms = 60'000;

struct station {
    std::string community; // the line that stands before it
    std::string line;      // with an address once it is told
};
std::vector<station> waiting, told;
kernel::semaphore connected;

// An address of the unit's own choice leads to no station.
bool has_network() {
    const auto has_address = [](const std::string &name) {
        ip_address own{};
        return net_link_status_get(name.c_str()) == 1 &&
               net_eth_addrs_get(name.c_str(), &own, nullptr, nullptr) == 0 &&
               !ip_is_link_local(own);
    };
    const auto is_called = [](const dialled_link &each) { return each.is_up && each.is_ours; };
    return std::ranges::any_of(net_if_names(), has_address) ||
           std::ranges::any_of(net_links(), is_called);
}

// Without a network this machine may be a station itself, and nobody is asked for names.
std::optional<ip_address> address_of(const std::string &name, bool has_network) {
    ip_address address{};
    if (has_network) {
        if (net_resolve(name.c_str(), &address) != 0) return std::nullopt;
        return address;
    }
    if (net_host_find(name.c_str(), &address) != 0) address = ip_parse(name).value_or(ip_none);
    if (address[0] != 127) return std::nullopt;
    return address;
}

// The library would ask the machine below, which may be in another network. "" while nobody knows
// the station, or nothing leads there.
std::string with_address(const std::string &line, bool has_network) {
    constexpr std::string_view protocol = "udp:";
    std::size_t begin = line.find_first_not_of(" \t", line.find_first_of(" \t"));
    if (line.compare(begin, protocol.size(), protocol) == 0) begin += protocol.size();
    const std::size_t end = std::min(line.find_first_of(" \t:", begin), line.size());
    const auto address = address_of(line.substr(begin, end - begin), has_network);
    return address ? line.substr(0, begin) + ip_text(*address) + line.substr(end) : "";
}

void add_to_library(const std::vector<station> &stations) {
    for (station each : stations) {
        netsnmp_config(each.community.data());
        netsnmp_config(each.line.data());
    }
}

// The library tells all that it knows, and whoever has heard of the start already would take it for
// another one.
void tell(const std::vector<station> &found) {
    const os_mutex_guard alone(library_lock);
    snmpd_free_trapsinks();
    add_to_library(found);
    send_easy_trap(SNMP_TRAP_COLDSTART, 0);
    add_to_library(told);
    told.insert(told.end(), found.begin(), found.end());
}

void tell_all(std::intptr_t, void *) {
    net_on_connect_add([](const char *) { connected.post(); });
    for (;;) {
        const bool is_connected = has_network();
        std::vector<station> found;
        std::erase_if(waiting, [&](const station &each) {
            std::string addressed = with_address(each.line, is_connected);
            if (addressed.empty()) return false;
            found.push_back({each.community, std::move(addressed)});
            return true;
        });
        if (!found.empty()) tell(found);
        if (waiting.empty()) return;
        connected.wait(pause_ms);
    }
}

} // namespace

void tell_stations(const std::vector<std::string> &lines) {
    constexpr std::size_t stack_size = 256 * 1024;
    constexpr int priority = 11;
    std::string community = "trapcommunity public";
    for (const std::string &line : lines)
        if (names_station(line))
            waiting.push_back({community, line});
        else
            community = line;
    if (!waiting.empty() &&
        create_task("SNMP_TELL", tell_all, 0, nullptr, stack_size, priority) == nullptr)
        log_printf(LOG_ERROR, "SNMP: no thread\n");
}

} // namespace snmp
