// The table of hosts, the unit itself included.
#include "net/hosts/hosts.h"

#include "board/eeprom/eeprom.h"
#include "fs/tree/tree.h"
#include "net/hosts/files.h"
#include "net/interfaces/interfaces.h"
#include "net/ipv4/ipv4.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "sysvars/registry/sysvars.h"

#include <sstream>
#include <vector>

namespace {

constexpr std::size_t name_size = 32;
constexpr ip_address loopback = {127, 0, 0, 1};
constexpr const char *home = "HOME";

struct host {
    std::string name;
    ip_address address{};
};

struct host_table {
    std::vector<host> hosts = {{home, loopback}, {"localhost", loopback}};
    bool is_loaded = false;
    bool has_fixed_home = false;
};

os_guarded<host_table> &table() {
    static os_guarded<host_table> all("HOSTS");
    return all;
}

// "name address", as a line of the file has it.
std::optional<host> parse_host(const std::string &line) {
    std::istringstream words(line);
    std::string name;
    std::string address;
    if (line.starts_with('#') || !(words >> name >> address)) return std::nullopt;
    const auto parsed = ip_parse(address);
    if (parsed && name.size() < name_size) return host{name, *parsed};
    log_printf(LOG_DEBUG, "HOSTRD: skipped host %s\n", name.c_str());
    return std::nullopt;
}

// The host's network keeps its own address whatever the unit's record says, and with a netmask that
// is none the port asks for an address.
bool has_fixed_address() {
    const ip_address &mask = eeprom_boot.eth0_mask;
    return eeprom_boot.eth0_ip != ip_none && (mask == ip_none || ip_is_netmask(mask)) &&
           !net_if_is_host("eth0");
}

void follow_interface(const char *interface) {
    ip_address address = loopback;
    net_eth_addrs_get(net_primary_if_get().c_str(), &address, nullptr, nullptr);
    const auto now = table().lock();
    if (now->has_fixed_home || now->hosts[0].address == address) return;
    log_printf(LOG_DEBUG, "HOSTRD: %s changed - updating HOME\n", interface);
    now->hosts[0].address = address;
}

} // namespace

int net_host_find(const char *name, ip_address *address) {
    const auto now = table().lock();
    for (const host &each : now->hosts) {
        if (stricmp(each.name, name) != 0) continue;
        *address = each.address;
        return 0;
    }
    return -1;
}

int net_hosts_load() {
    std::vector<std::string> names;
    {
        const auto now = table().lock();
        if (now->is_loaded) {
            log_printf(LOG_DEBUG, "HOSTRD: ERROR - Host table already initialised\n");
            return -1;
        }
        now->is_loaded = true;
        now->has_fixed_home = has_fixed_address();
        if (now->has_fixed_home) now->hosts[0].address = eeprom_boot.eth0_ip;
        for (const std::string &line : read_lines("host", "/etc/hosts"))
            if (auto found = parse_host(line)) now->hosts.push_back(*std::move(found));
        for (const host &each : now->hosts) names.push_back(each.name);
    }
    net_on_connect_add(follow_interface);
    net_on_disconnect_add(follow_interface);
    const int count = static_cast<int>(names.size());
    char **const shown =
        sv_create_string_array(SV_NETWORK, "hosts", count, name_size, SV_NO_STORE | SV_READ_ONLY,
                               nullptr, nullptr, "Names that the unit knows itself");
    for (std::size_t i = 0; shown != nullptr && i < names.size(); ++i)
        strncpy_term({shown[i], name_size}, names[i]);
    log_printf(LOG_DEBUG, "HOSTRD: added %d hosts to HOST system variable\n", count);
    return 0;
}

void net_hosts_print(std::FILE *stream) {
    const std::vector<host> hosts = table().lock()->hosts;
    std::fprintf(stream, "Host table\r\n");
    for (const host &each : hosts)
        std::fprintf(stream, "%-32s\t%s\r\n", each.name.c_str(), ip_text(each.address).c_str());
    std::fprintf(stream, "\r\n");
}
