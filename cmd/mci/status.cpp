// STATUS: what the start-up records say, and in parentheses what they will say once it is saved.
#include "cmd/mci/commands.h"

#include "board/hwconfig/hwconfig.h"
#include "net/ipv4/ipv4.h"
#include "runtime/terminal/terminal.h"
#include "sysvars/serialset/serialset.h"

#include <array>

namespace mci {

namespace {

struct records {
    eeprom_boot_data boot;
    eeprom_cal_data cal;
};

std::string mac_text(const eeprom_mac &mac) {
    return str_printf("%02X %02X %02X %02X %02X %02X", mac[0], mac[1], mac[2], mac[3], mac[4],
                      mac[5]);
}

class report {
  public:
    report(const records &used, const records &pending) : used_(used), pending_(pending) {}

    void print() const {
        tn_printf("%s status: current data (user modified)\r\n\r\n",
                  hw_config.display_name.c_str());
        print_dial_up();
        for (unsigned port = 0; port < static_cast<unsigned>(hw_config.ethernet_ports); ++port)
            print_ethernet(port);
        print_unit();
        print_access();
    }

  private:
    // What `text_of` makes of both.
    template <typename Text> void line(const char *label, Text text_of) const {
        tn_printf("%s: %s (%s)\r\n", label, text_of(used_).c_str(), text_of(pending_).c_str());
    }
    template <std::size_t Size>
    void line(const char *label, char (eeprom_boot_data::*field)[Size]) const {
        line(label, [&](const records &each) { return std::string(each.boot.*field); });
    }

    void print_dial_up() const {
        const auto ports = static_cast<unsigned>(ser_port_of_usage("PPP"));
        if (ports == 0) return;
        tn_printf("PPP Configuration :\r\n");
        line("    BASE_IP", [](const records &each) { return ip_text(each.boot.base_ip); });
        for (std::size_t port = 0; port < std::size(used_.boot.dial_up); ++port) {
            if ((ports >> port & 1) == 0) continue;
            tn_printf("    COM%zu :\r\n", port + 1);
            const auto field = [port](const records &each) -> const eeprom_dial_up & {
                return each.boot.dial_up[port];
            };
            line("        ARC_IP",
                 [&](const records &each) { return ip_text(field(each).address); });
            line("        PHONE",
                 [&](const records &each) { return std::string(field(each).phone); });
            line("        MODEM",
                 [&](const records &each) { return std::string(field(each).modem); });
        }
    }

    void print_ethernet(unsigned port) const {
        const bool is_first = port == 0;
        tn_printf("Eth%u Configuration : \r\n", port);
        line("    PORT", [&](const records &each) {
            return std::string(eeprom_has_port(each.boot, static_cast<int>(port)) ? "on" : "off");
        });
        line("    MAC ID", [&](const records &each) {
            return mac_text(is_first ? each.cal.eth0_mac : each.cal.eth1_mac);
        });
        line("    GATEWAY", [&](const records &each) {
            return ip_text(is_first ? each.boot.eth0_gateway : each.boot.eth1_gateway);
        });
        line("    SUBNET", [&](const records &each) {
            return ip_text(is_first ? each.boot.eth0_mask : each.boot.eth1_mask);
        });
        line("    ETHER_IP", [&](const records &each) {
            return ip_text(is_first ? each.boot.eth0_ip : each.boot.eth1_ip);
        });
        tn_printf("    %s\r\n", link_text(used_.boot.ethernet_ports, port).c_str());
    }

    void print_unit() const {
        line("SYSTEM", &eeprom_boot_data::site_name);
        line("APPLICATION",
             [](const records &each) { return std::string(each.boot.application) + ".ELF"; });
        for (const drive_role &each : drive_roles) line(each.name, each.drive);
        line("ACCOUNT", [](const records &each) { return account_text(each.boot); });
        line("VIDSTD", [](const records &each) { return std::to_string(each.cal.video_standard); });
        for (int port = 0; port < serial_port_count; ++port)
            if (ser_is_usable(port))
                line(("COM" + std::to_string(port + 1)).c_str(), [port](const records &each) {
                    return serial_mode_name(each.boot.serial_usage[static_cast<std::size_t>(port)]);
                });
    }

    void print_access() const {
        const auto access = [](int shift) {
            return [shift](const records &each) {
                constexpr std::array modes{"OFF", "OPEN", "PASSWORD", "OPEN"};
                return std::string(modes.at(each.boot.console_access >> shift & 3U));
            };
        };
        line("SECURITY: Eng Telnet access", access(2));
        line("SECURITY: Debug port access", access(0));
        line("USERNAME", [](const records &each) { return std::string(each.cal.user_name); });
        line("ARC_HOST", &eeprom_boot_data::arc_host);
        line("ARC_ID", &eeprom_boot_data::arc_id);
        line("ARC_PROFILE", &eeprom_boot_data::arc_profile);
        tn_printf("\n");
    }

    const records &used_;
    const records &pending_;
};

} // namespace

int show_status(const std::string &) {
    const records used{boot_record(source::in_use), cal_record(source::in_use)};
    const records pending{boot_record(source::pending), cal_record(source::pending)};
    report(used, pending).print();
    if (pending_exists()) tn_printf("WARNING:--Some values modifed and not saved--\r\n\n");
    return 0;
}

} // namespace mci
