#include "board/eeprom/internal.h"

#include "board/hwconfig/hwconfig.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"

#include <cstdarg>
#include <cstdio>

namespace {

constexpr std::size_t report_room = 4096;

struct {
    os_mutex lock;
    std::string text;
} report;

void print_address(const char *name, const eeprom_address &ip) {
    log_printf(LOG_DEBUG, "EEPROM: %s %u.%u.%u.%u\n", name, ip[0], ip[1], ip[2], ip[3]);
}

void print_mac(const char *port, const eeprom_mac &mac) {
    log_printf(LOG_DEBUG, "EEPROM: %s mac address %02X %02X %02X %02X %02X %02X\n", port, mac[0],
               mac[1], mac[2], mac[3], mac[4], mac[5]);
}

void print_report() {
    const std::string text = eeprom_report_text();
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t end = std::min(text.find('\n', at), text.size() - 1) + 1;
        log_printf(LOG_DEBUG, "%s", text.substr(at, end - at).c_str());
        at = end;
    }
}

void print_calibration(bool two_ports) {
    const eeprom_cal_data &cal = eeprom_cal;
    log_printf(LOG_DEBUG, "EEPROM: Production/Calibration data\n");
    log_printf(LOG_DEBUG, "EEPROM: ===========================\n");
    log_printf(LOG_DEBUG, "EEPROM:\tmachine serial %s\n", cal.machine_serial);
    log_printf(LOG_DEBUG, "EEPROM:\tpcb serial %s\n", cal.pcb_serial);
    log_printf(LOG_DEBUG, "EEPROM: cameras %d\n", cal.cameras);
    log_printf(LOG_DEBUG, "EEPROM: video standard %d\n", cal.video_standard);
    print_mac("eth0", cal.eth0_mac);
    if (two_ports) print_mac("eth1", cal.eth1_mac);
}

void print_configuration(bool two_ports) {
    const eeprom_boot_data &boot = eeprom_boot;
    log_printf(LOG_DEBUG, "EEPROM: Configuration data\n");
    log_printf(LOG_DEBUG, "EEPROM: ==================\n");
    log_printf(LOG_DEBUG, "EEPROM: site name %s\n", boot.site_name);
    print_address("eth0 ip", boot.eth0_ip);
    print_address("eth0 subnet", boot.eth0_mask);
    print_address("eth0 gateway", boot.eth0_gateway);
    if (two_ports) {
        print_address("eth1 ip", boot.eth1_ip);
        print_address("eth1 subnet", boot.eth1_mask);
        print_address("eth1 gateway", boot.eth1_gateway);
    }
    print_address("base_ip", boot.base_ip);
    log_printf(LOG_DEBUG, "EEPROM: application %s.OUT\n", boot.application);
}

// This machine starts without a boot loader of its own: the values are those of an unset one.
void print_boot_loader() {
    log_printf(LOG_DEBUG, "EEPROM: Redboot IP address %s\n", "0.0.0.0");
    log_printf(LOG_DEBUG, "EEPROM: Redboot IP subnet %s\n", "0.0.0.0");
    log_printf(LOG_DEBUG, "EEPROM: Redboot gateway %s\n", "0.0.0.0");
    log_printf(LOG_DEBUG, "EEPROM: Redboot bootp %s\n", "FALSE");
}

} // namespace

void eeprom_report(const char *format, ...) {
    std::array<char, 128> line{};
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(line.data(), line.size(), format, arguments);
    va_end(arguments);
    const os_mutex_guard guard(report.lock);
    if (report.text.size() + std::char_traits<char>::length(line.data()) < report_room)
        report.text += line.data();
}

std::string eeprom_report_text() {
    const os_mutex_guard guard(report.lock);
    return report.text;
}

void eeprom_print() {
    const bool two_ports = hw_config.ethernet_ports > 1;
    print_report();
    print_calibration(two_ports);
    print_configuration(two_ports);
    print_boot_loader();
}
