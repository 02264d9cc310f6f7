// The network's addresses and ports. They hold from the next start on.
#include "cmd/mci/commands.h"

#include "net/ipv4/ipv4.h"
#include "runtime/logger/logger.h"

#include <array>
#include <cctype>
#include <charconv>

namespace mci {

namespace {

constexpr unsigned most_ports = 2;

// "ETH1" or "1"; ETH0 without an argument.
int get_port(const std::string &message, std::size_t index, unsigned *port) {
    *port = 0;
    std::string text;
    if (!mci_get_field(message, index, &text)) return 0;
    if (strnicmp(text, "ETH", 3) == 0) text.erase(0, 3);
    if (!str_is_digits(text) || text.size() != 1 || text[0] - '0' >= int{most_ports})
        return mci_invalid(static_cast<int>(index) - 1, "OUT OF RANGE");
    *port = static_cast<unsigned>(text[0] - '0');
    return 0;
}

// The link of a port: three bits.
constexpr unsigned link_shift(unsigned port) {
    return 8 + 3 * port;
}
constexpr std::array speeds{0, 10, 100, 1000};
constexpr unsigned full_duplex = 4;

unsigned link_of(std::uint32_t ethernet_ports, unsigned port) {
    return ethernet_ports >> link_shift(port) & 7;
}

} // namespace

// ---------------------------------------------------------------- addresses

std::optional<eeprom_address> get_address(const std::string &message, std::size_t index,
                                          int argument, int *status) {
    std::string text;
    if (!mci_get_field(message, index, &text, message.size())) {
        *status = mci_missing(argument);
        return std::nullopt;
    }
    const bool is_dotted = text.find('.') != std::string::npos;
    const std::vector<std::string> parts = str_split(text, '.');
    eeprom_address address{};
    for (std::size_t n = 0; n < address.size(); ++n) {
        const int place = argument + static_cast<int>(n);
        std::string octet;
        if (is_dotted ? n >= parts.size() : !mci_get_field(message, index + n, &octet)) {
            *status = is_dotted ? mci_invalid(place) : mci_missing(place);
            return std::nullopt;
        }
        if (is_dotted) octet = parts[n];
        const char *const end = octet.data() + octet.size();
        const auto [rest, error] = std::from_chars(octet.data(), end, address[n]);
        if (error != std::errc() || rest != end) {
            *status = mci_invalid(place);
            return std::nullopt;
        }
    }
    if (is_dotted && parts.size() > address.size()) {
        *status = mci_invalid(argument + static_cast<int>(address.size()));
        return std::nullopt;
    }
    return address;
}

int set_arc_address(const std::string &message) {
    long port = 0;
    if (int status = mci_get_number(message, 2, 1, &port, 1, 3); status != 0) return status;
    int status = 0;
    const auto address = get_address(message, 3, 2, &status);
    if (!address) return status;
    pending_change_boot([&](eeprom_boot_data &boot) { boot.dial_up[port - 1].address = *address; });
    return mci_ok();
}

int show_arc_address(const std::string &message) {
    long port = 0;
    if (const int status = mci_get_number(message, 3, 1, &port, 1, 3); status != 0) return status;
    const eeprom_address ip = boot_record(source::pending).dial_up[port - 1].address;
    mci_reply("ARC_IP\\%ld\\%s", port, ip_text(ip).c_str());
    return 0;
}

int show_port_address(const std::string &message) {
    unsigned port = 0;
    if (const int status = get_port(message, 3, &port); status != 0) return status;
    const std::string name = enquired(message);
    const eeprom_boot_data boot = boot_record(source::pending);
    const eeprom_address &ip = name == "ETHER_IP" ? (port == 0 ? boot.eth0_ip : boot.eth1_ip)
                               : name == "SUBNET"
                                   ? (port == 0 ? boot.eth0_mask : boot.eth1_mask)
                                   : (port == 0 ? boot.eth0_gateway : boot.eth1_gateway);
    mci_reply("%s\\eth%u\\%s", name.c_str(), port, ip_text(ip).c_str());
    return 0;
}

// ---------------------------------------------------------------- hardware addresses

// ETH0_MAC, MAC_ID and ETH1_MAC: six fields.
int set_mac(const std::string &message) {
    std::string name;
    mci_get_field(message, 1, &name);
    const int port = stricmp(name, "ETH1_MAC") == 0 ? 1 : 0;
    eeprom_mac mac{};
    for (std::size_t n = 0; n < mac.size(); ++n) {
        std::string text;
        const int argument = static_cast<int>(n) + 1;
        if (!mci_get_field(message, 2 + n, &text)) return mci_missing(argument);
        const char *const end = text.data() + text.size();
        const auto [rest, error] = std::from_chars(text.data(), end, mac[n], 16);
        if (error != std::errc() || rest != end) return mci_invalid(argument);
    }
    constexpr int many_machines = 1; // an address that none of them may have
    if ((mac[0] & many_machines) != 0) return mci_invalid(1);
    log_printf(LOG_DEBUG, "MCI: Setting MAC %d address %02X%02X%02X%02X%02X%02X\n", port, mac[0],
               mac[1], mac[2], mac[3], mac[4], mac[5]);
    change(port == 0 ? &eeprom_cal_data::eth0_mac : &eeprom_cal_data::eth1_mac, mac);
    return mci_ok();
}

int show_mac(const std::string &message) {
    unsigned port = 0;
    if (const int status = get_port(message, 3, &port); status != 0) return status;
    const eeprom_cal_data cal = cal_record(source::pending);
    const eeprom_mac &mac = port == 0 ? cal.eth0_mac : cal.eth1_mac;
    mci_reply("MAC_ID\\eth%u\\%02X\\%02X\\%02X\\%02X\\%02X\\%02X", port, mac[0], mac[1], mac[2],
              mac[3], mac[4], mac[5]);
    return 0;
}

// ---------------------------------------------------------------- ports

int set_ethernet_mask(const std::string &message) {
    long mask = 0;
    if (const int status = mci_get_number(message, 2, 1, &mask, 0, 255); status != 0) return status;
    pending_change_boot([&](eeprom_boot_data &boot) {
        boot.ethernet_ports =
            (boot.ethernet_ports & ~0xffU) | static_cast<std::uint32_t>(mask) | eeprom_ports_chosen;
    });
    return mci_ok();
}

int show_ethernet_mask(const std::string &) {
    const eeprom_boot_data boot = boot_record(source::in_use);
    std::string text;
    for (int port = 0; port < int{most_ports}; ++port)
        if (eeprom_has_port(boot, port)) text += "\\eth" + std::to_string(port);
    mci_reply("ETHER_MASK%s", text.c_str());
    return 0;
}

int set_ethernet_link(const std::string &message) {
    unsigned port = 0;
    std::string text;
    if (!mci_get_field(message, 2, &text)) return mci_missing(1);
    if (const int status = get_port(message, 2, &port); status != 0) return status;
    long speed = 0;
    if (const int status = mci_get_number(message, 3, 2, &speed, 0, 1000); status != 0)
        return status;
    unsigned link = 0;
    while (link < speeds.size() && speeds[link] != speed) ++link;
    if (link == speeds.size()) return mci_invalid(2);
    text.clear();
    const bool is_full = !mci_get_field(message, 4, &text) || stricmp(text, "FULL") == 0;
    if (!is_full && stricmp(text, "HALF") != 0) return mci_invalid(3);
    if (link != 0 && is_full) link |= full_duplex;
    pending_change_boot([&](eeprom_boot_data &boot) {
        boot.ethernet_ports &= ~(7U << link_shift(port));
        boot.ethernet_ports |= link << link_shift(port);
        log_printf(LOG_DEBUG, "MCI: eth_enable_mask %x\n", boot.ethernet_ports);
    });
    return mci_ok();
}

std::string link_text(std::uint32_t ethernet_ports, unsigned port) {
    const unsigned link = link_of(ethernet_ports, port);
    if ((link & 3) == 0) return "Autonegotiation";
    return str_printf("%dBaseT, %s-duplex", speeds[link & 3],
                      (link & full_duplex) != 0 ? "full" : "half");
}

int show_ethernet_link(const std::string &message) {
    unsigned port = 0;
    std::string text;
    if (!mci_get_field(message, 3, &text)) return mci_missing(1);
    if (const int status = get_port(message, 3, &port); status != 0) return status;
    const unsigned link =
        link_of(value_of(&eeprom_boot_data::ethernet_ports, source::in_use), port);
    if ((link & 3) == 0)
        mci_reply("ETHER_PORT\\%u\\Autonegotiation", port);
    else
        mci_reply("ETHER_PORT\\%u\\%dBaseT\\%s-duplex", port, speeds[link & 3],
                  (link & full_duplex) != 0 ? "Full" : "Half");
    return 0;
}

} // namespace mci
