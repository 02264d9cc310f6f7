#include "board/eeprom/internal.h"

#include "platform/machine/machine.h"
#include "runtime/bytes/bytes.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <string_view>

namespace {

template <std::size_t Size> void set(char (&field)[Size], std::string_view text) {
    const std::size_t length = std::min(text.size(), Size - 1);
    std::copy_n(text.begin(), length, field);
    field[length] = 0;
}

constexpr std::uint8_t usage_debug = 1;
constexpr std::uint8_t usage_general = 5;
constexpr int debug_port = 1; // COM2

} // namespace

void eeprom_default_boot(eeprom_boot_data *record) {
    *record = {};
    set(record->password, machine::text("board.login_password", "quintile"));
    for (eeprom_serial_port &port : record->serial) port = {115200, 8, 1, "even", "none"};
    record->console_access = 10;
    std::ranges::fill(record->serial_usage, usage_general);
    record->serial_usage[debug_port] = usage_debug;
    for (auto &name : record->serial_usage_name) set(name, "GENERAL ");
    set(record->serial_usage_name[debug_port], "DEBUG");
    record->setting = 26;
    set(record->serial_number, "XXX000");
    set(record->application, "KART");
    record->ethernet_ports = 1;
    set(record->marker, "OK");
    for (auto *role : {&record->appdrive, &record->ftpdrive, &record->webdrive, &record->datadrive,
                       &record->dbasedrive, &record->logdrive})
        set(*role, "mdd0");
    set(record->tempdrive, "rdd0");
    set(record->nvrdrive, "nvd0");
}

void eeprom_default_cal(eeprom_cal_data *record) {
    eeprom_report("EEPROM: >>>>>>>>>unknown calibration data - setting defaults<<<<<<<<<\n");
    *record = {};
    set(record->tag, "ZRK");
    const std::uint32_t number = machine::unit_number();
    set(record->machine_serial, str_printf("K%08X", number));
    record->cameras = 1;
    // Of those that anybody may use.
    record->eth0_mac = {0x02, 0x4b};
    record->eth1_mac = {0x06, 0x4b};
    for (eeprom_mac *mac : {&record->eth0_mac, &record->eth1_mac})
        bytes::store_be32(mac->data() + 2, number);
    record->setting_316 = 160;
    record->setting_336 = 1;
}
