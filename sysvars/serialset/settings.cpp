// The ports' settings: where they come from at the start, and how they reach the driver.
#include "sysvars/serialset/internal.h"

#include "board/hwconfig/hwconfig.h"
#include "board/uart/uart.h"
#include "runtime/commands/commands.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

namespace serialset {

settings ports;

namespace {

// Those of RS-232: the transmitter always on, nothing of what arrives is dropped.
constexpr std::uint8_t both_ways = 17;

const char *name_at(const name_list &names, std::uint32_t place) {
    return names[place < names.size() ? place : 0];
}

void take_name(sv_word &place, const name_list &names, std::string_view name) {
    for (std::uint32_t n = 0; n < names.size(); ++n)
        if (stricmp(names[n], name) == 0) place = n;
}

std::uint32_t usages_of(int port) {
    if (!ser_is_usable(port)) return 0;
    constexpr std::uint32_t audio_links = 1U << SERIAL_VUD100 | 1U << SERIAL_VAD200;
    constexpr std::uint32_t dial_up = 1U << SERIAL_PPP;
    std::uint32_t impossible = port < 2 ? audio_links : dial_up;
    if (port >= boot_usages) impossible |= audio_links;
    return hw_config.serial_usages_mask & ~impossible;
}

void set_defaults(std::size_t n) {
    const int port = static_cast<int>(n);
    ports.baud[n] = hw_config.default_baud != 0 ? hw_config.default_baud : 115200;
    ports.data_bits[n] = 8;
    ports.stop_bits[n] = 1;
    ports.usages[n] = usages_of(port);
    ports.interfaces[n] = uart_interfaces(port);
}

void take_boot_usage(int port) {
    constexpr std::array<const char *, boot_usages> defaults = {"Debug", "PPP", "Disabled",
                                                                "Telem"};
    char *const name = eeprom_boot.serial_usage_name[port];
    log_printf(LOG_DEBUG, "SER_SET: port %d, EEPROM serial usage %s\n\r", port, name);
    int usage = ser_find_usage(name);
    if (usage < 0 || !suits(port, static_cast<std::uint32_t>(usage))) {
        const char *chosen = defaults[static_cast<std::size_t>(port)];
        log_printf(LOG_DEBUG, "SER_SET: setting port %d to default (%s)\n\r", port, chosen);
        strncpy_term(eeprom_boot.serial_usage_name[port], chosen);
        strncpy_term(eeprom_boot_pending.serial_usage_name[port], chosen);
        usage = port < 2 ? ser_find_usage(chosen) : +SERIAL_SPARE_TELEMETRY;
    }
    const auto n = static_cast<std::size_t>(port);
    ports.usage[n] = static_cast<std::uint32_t>(usage);
    if (port < boot_lines) ser_store_settings(port, eeprom_boot.serial[port], ports.usage[n]);
}

void take_expansion_usage(int port) {
    const std::uint32_t usage = eeprom_boot.serial_usage[port];
    if (!suits(port, usage)) return;
    ports.usage[static_cast<std::size_t>(port)] = usage;
    log_printf(LOG_DEBUG, "SER_SET: port %d = %s\n", port,
               usage < usage_count ? usage_table[usage].name : "");
}

} // namespace

void read_boot_record() {
    for (std::size_t n = 0; n < serial_port_count; ++n) {
        const int port = static_cast<int>(n);
        set_defaults(n);
        if (!ser_is_usable(port)) continue;
        if (port < boot_usages)
            take_boot_usage(port);
        else
            take_expansion_usage(port);
    }
}

} // namespace serialset

using namespace serialset;

void ser_init() {
    read_boot_record();
    create_variables();
    tn_cmd_add("MDM_LIGHTS", show_modem_lines, "Display staus of modem control lines\r\n");
}

void ser_store_settings(int port, const serial_settings &settings, std::uint32_t usage) {
    if (!ser_is_usable(port)) return;
    const auto n = static_cast<std::size_t>(port);
    ports.baud[n] = settings.baud;
    ports.data_bits[n] = settings.data_bits;
    ports.stop_bits[n] = settings.stop_bits;
    take_name(ports.parity[n], parities, settings.parity);
    take_name(ports.handshake[n], handshakes, settings.handshake);
    ports.usage[n] = usage;
}

int ser_get_settings(int port, serial_settings *settings, std::uint32_t *usage) {
    if (!ser_is_usable(port)) return -1;
    const auto n = static_cast<std::size_t>(port);
    *settings = {ports.baud[n], ports.data_bits[n], ports.stop_bits[n], {}, {}};
    strncpy_term(settings->parity, name_at(parities, ports.parity[n]));
    strncpy_term(settings->handshake, name_at(handshakes, ports.handshake[n]));
    *usage = ports.usage[n];
    return 0;
}

void ser_set_port(int port) {
    serial_settings now;
    std::uint32_t usage = 0;
    if (ser_get_settings(port, &now, &usage) != 0) return;
    log_printf(LOG_DEBUG, "SER_SET: set port %d\n", port);
    uart_line line{now.baud, now.data_bits, now.stop_bits, {}, {}};
    strncpy_term(line.parity, now.parity);
    strncpy_term(line.flow, now.handshake);
    uart_ioctl(port, UART_SET_LINE, &line);

    constexpr std::array<std::uint32_t, 3> commands = {UART_USE_RS232, UART_USE_RS485,
                                                       UART_USE_RS422};
    const auto n = static_cast<std::size_t>(port);
    const std::uint32_t wanted = ports.line_interface[n];
    const bool is_pair = wanted == 1 || wanted == 2;
    std::uint32_t on = 1;
    if (uart_ioctl(port, commands[is_pair ? wanted : 0], &on) != 0)
        log_printf(LOG_DEBUG, "SER_SET: port %d has no interface %s\n", port,
                   interface_names[is_pair ? wanted : 0]);
    auto direction = is_pair ? static_cast<std::uint8_t>(ports.direction[n]) : both_ways;
    uart_ioctl(port, UART_SET_RS485, &direction);
}

void ser_set_all() {
    for (int port = 0; port < serial_port_count; ++port) ser_set_port(port);
}
