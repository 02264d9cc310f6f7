// The settings as variables. What is set for the first ports goes into the boot record at once.
#include "sysvars/serialset/internal.h"

#include "board/hwconfig/hwconfig.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <atomic>
#include <bit>
#include <cstring>
#include <span>

namespace serialset {

namespace {

std::array<std::atomic<void (*)()>, 4> usage_watchers{};

sv_word port_to_set;
sv_word port_under_test;
sv_word port_count;

// ---------------------------------------------------------------- the boot record

bool are_same(const serial_settings &a, const serial_settings &b) {
    return a.baud == b.baud && a.data_bits == b.data_bits && a.stop_bits == b.stop_bits &&
           std::strncmp(a.parity, b.parity, sizeof a.parity) == 0 &&
           std::strncmp(a.handshake, b.handshake, sizeof a.handshake) == 0;
}

void store_line(int port) {
    serial_settings now;
    std::uint32_t usage = 0;
    if (port >= boot_lines || ser_get_settings(port, &now, &usage) != 0) return;
    if (are_same(eeprom_boot.serial[port], now)) return;
    if (eeprom_boot.serial[port].baud != now.baud)
        log_printf(LOG_DEBUG, "SER_SET: save baudrate for %d in EEPROM\n", port);
    eeprom_boot.serial[port] = eeprom_boot_pending.serial[port] = now;
    eeprom_write_boot(eeprom_boot);
}

// The name stays as it is while it means the same.
void store_usage(int port, std::uint32_t usage) {
    if (port < boot_usages && usage < usage_count &&
        ser_find_usage(eeprom_boot.serial_usage_name[port]) != static_cast<int>(usage)) {
        const char *name = usage_table[usage].name;
        log_printf(LOG_DEBUG, "SER_SET: set port %d to %s in EEPROM\n", port, name);
        strncpy_term(eeprom_boot.serial_usage_name[port], name);
    }
    if (port < boot_usages)
        strncpy_term(eeprom_boot_pending.serial_usage_name[port],
                     eeprom_boot.serial_usage_name[port]);
    const auto byte = static_cast<std::uint8_t>(usage);
    eeprom_boot.serial_usage[port] = eeprom_boot_pending.serial_usage[port] = byte;
    eeprom_write_boot(eeprom_boot);
}

// ---------------------------------------------------------------- settings of every port

void on_line(const sv_change &change) {
    store_line(change.index);
}

// A port that this board hasn't got keeps what a form for a larger one says.
void on_usage(const sv_change &change) {
    const int port = change.index;
    if (!ser_is_usable(port)) return;
    sv_word &usage = ports.usage[static_cast<std::size_t>(port)];
    if (!suits(port, usage)) {
        log_printf(LOG_DEBUG, "SER_SET: Invalid %s port COM%d\n",
                   usage < usage_count ? usage_table[usage].shown : "", port + 1);
        usage = SERIAL_DISABLED;
    }
    store_usage(port, usage);
    for (const auto &each : usage_watchers)
        if (const auto watcher = each.load()) watcher();
}

void on_port_to_set(const sv_change &) {
    ser_set_port(static_cast<int>(port_to_set));
}

void set_all(const char *) {
    ser_set_all();
}

// ---------------------------------------------------------------- other names of the first ports'

// They lie in the boot record. The variables above follow, or the next start would undo it.
template <int port> void on_boot_line(const sv_change &) {
    serial_settings &line = eeprom_boot.serial[port];
    std::uint32_t usage = ser_usage(port);
    ser_store_settings(port, line, usage);
    ser_get_settings(port, &line, &usage); // without names that mean nothing
    for (const char *name : {"baudrate", "databits", "stopbits", "parity", "handshake"})
        sv_mark_changed(name);
    eeprom_boot_pending.serial[port] = line;
    eeprom_write_boot(eeprom_boot);
}

template <int port> void on_boot_usage(const sv_change &change) {
    const int usage = ser_find_usage(eeprom_boot.serial_usage_name[port]);
    ports.usage[port] = static_cast<std::uint32_t>(usage < 0 ? +SERIAL_DISABLED : usage);
    on_usage({change.variable, nullptr, 0, port});
    sv_mark_changed("port_type");
}

// ---------------------------------------------------------------- the tables

constexpr int number = SV_UNSIGNED;
constexpr int by_port = SV_UNSIGNED | SV_INDEXED;
constexpr int boot_number = SV_UNSIGNED | SV_NO_STORE;
constexpr int boot_text = SV_STRING | SV_NO_STORE;

constexpr int word = 4;
constexpr int all = serial_port_count;

const sv_definition variables[] = {
    {"baudrate", by_port, ports.baud.data(), word, all, on_line, "Baud rate of each serial port"},
    {"databits", by_port, ports.data_bits.data(), word, all, on_line, "7 or 8"},
    {"stopbits", by_port, ports.stop_bits.data(), word, all, on_line, "1 or 2"},
    {"parity", by_port, ports.parity.data(), word, all, on_line, "A place in port_parity"},
    {"handshake", by_port, ports.handshake.data(), word, all, on_line,
     "A place in port_flow_control"},
    {"port_type", by_port, ports.usage.data(), word, all, on_usage,
     "What each port is used for: a place in port_function; 15: telemetry, for want of a usage"},
    {"port_iface", by_port, ports.line_interface.data(), word, all, nullptr,
     "A place in port_interface"},
    {"port_direction", by_port, ports.direction.data(), word, all, nullptr,
     "RS-485 and RS-422: 0 drives the line while sending, 1 always, 2 never; 32 more: hears "
     "nothing"},
    {"port_functions", by_port | SV_READ_ONLY, ports.usages.data(), word, all, nullptr,
     "Mask of the usages that each port can have"},
    {"port_iface_functions", by_port | SV_READ_ONLY | SV_NO_STORE, ports.interfaces.data(), word,
     all, nullptr, "Mask of the interfaces that each port has"},

    {"port_set", number | SV_NO_STORE, &port_to_set, word, 1, on_port_to_set,
     "Sets one port, COM1 being 0, as its settings say"},
    {"set_serial", SV_FUNCTION | SV_NO_STORE, sv_function(set_all), 0, 1, nullptr,
     "Sets every port as its settings say"},
    {"port_test", number | SV_NO_STORE, &port_under_test, word, 1, nullptr, "Port under test"},
    {"serial_ports", number | SV_READ_ONLY, &port_count, word, 1, nullptr,
     "Serial ports of this board"},

    {"port1_baud", boot_number, &eeprom_boot.serial[0].baud, word, 1, on_boot_line<0>,
     "baudrate[0] in the boot record"},
    {"port1_nbits", boot_number, &eeprom_boot.serial[0].data_bits, word, 1, on_boot_line<0>,
     "databits[0] in the boot record"},
    {"port1_stop", boot_number, &eeprom_boot.serial[0].stop_bits, word, 1, on_boot_line<0>,
     "stopbits[0] in the boot record"},
    {"port1_parity", boot_text, eeprom_boot.serial[0].parity, 8, 1, on_boot_line<0>,
     "parity[0] by name"},
    {"port1_hand", boot_text, eeprom_boot.serial[0].handshake, 8, 1, on_boot_line<0>,
     "handshake[0] by name"},
    {"port1_type", boot_text, eeprom_boot.serial_usage_name[0], 9, 1, on_boot_usage<0>,
     "port_type[0] by name"},
    {"port2_baud", boot_number, &eeprom_boot.serial[1].baud, word, 1, on_boot_line<1>,
     "baudrate[1] in the boot record"},
    {"port2_nbits", boot_number, &eeprom_boot.serial[1].data_bits, word, 1, on_boot_line<1>,
     "databits[1] in the boot record"},
    {"port2_stop", boot_number, &eeprom_boot.serial[1].stop_bits, word, 1, on_boot_line<1>,
     "stopbits[1] in the boot record"},
    {"port2_parity", boot_text, eeprom_boot.serial[1].parity, 8, 1, on_boot_line<1>,
     "parity[1] by name"},
    {"port2_hand", boot_text, eeprom_boot.serial[1].handshake, 8, 1, on_boot_line<1>,
     "handshake[1] by name"},
    {"port2_type", boot_text, eeprom_boot.serial_usage_name[1], 9, 1, on_boot_usage<1>,
     "port_type[1] by name"},
};

void create_names(const char *variable, std::span<const char *const> names, const char *help) {
    constexpr int size = 32;
    char **const texts = sv_create_string_array(SV_SERIAL, variable, static_cast<int>(names.size()),
                                                size, SV_READ_ONLY, nullptr, nullptr, help);
    if (texts == nullptr) return;
    for (std::size_t n = 0; n < names.size(); ++n) strncpy_term({texts[n], size}, names[n]);
}

} // namespace

void create_variables() {
    port_count = static_cast<std::uint32_t>(
        std::popcount(hw_config.serial_ports_mask & ((1U << serial_port_count) - 1)));
    sv_register(SV_SERIAL, variables);
    create_names("port_parity", parities, "Names of the parities");
    create_names("port_flow_control", handshakes, "Names of the handshakes");
    create_names("port_interface", interface_names, "Names of the electrical interfaces");
    std::array<const char *, usage_count> usages;
    for (std::size_t n = 0; n < usage_count; ++n) usages[n] = usage_table[n].shown;
    create_names("port_function", usages, "Names of what a port can be used for");
}

} // namespace serialset

void ser_watch_usages(void (*watcher)()) {
    for (auto &each : serialset::usage_watchers) {
        void (*nobody)() = nullptr;
        if (each.compare_exchange_strong(nobody, watcher)) return;
    }
}
