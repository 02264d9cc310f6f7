// The unit's two start-up records, which it needs before any drive or setting can be read. The boot
// record says who the unit is and how it is reached: site name, addresses, serial ports, the roles
// of the drives. The calibration record comes from production: serial numbers, cameras, MAC
// addresses. Both live in flash, in two copies of which a power cut spares one
// (docs/formats/start-up-records.md).
//
// Everybody reads the records in use, eeprom_boot and eeprom_cal. For threads.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

// ---------------------------------------------------------------- the records

using eeprom_address = std::array<std::uint8_t, 4>; // most significant byte first
using eeprom_mac = std::array<std::uint8_t, 6>;

struct eeprom_serial_port {
    std::uint32_t baud;
    std::uint32_t data_bits;
    std::uint32_t stop_bits;
    char parity[8];
    char handshake[8];
};

struct eeprom_dial_up {
    char phone[21];
    eeprom_address address; // of the alarm receiving centre
    char modem[11];
};

// Texts end within their field. Fields that only other modules understand are kept for them.
struct eeprom_boot_data {
    std::uint32_t word;
    char site_name[41];
    char password[9];
    eeprom_address base_ip;
    eeprom_address eth0_ip;
    eeprom_address eth0_gateway;
    eeprom_address eth0_mask;
    eeprom_dial_up dial_up[3];    // PPP ports 1 to 3
    eeprom_serial_port serial[3]; // ports 1 to 3

    // The alarm receiving centre.
    char arc_profile[32];
    char arc_id[32]; // what it knows this unit as
    char arc_host[32];
    std::uint16_t arc_port;
    std::array<std::uint8_t, 6> account; // a name and a site, three characters each

    std::uint8_t console_access; // bits 0-1 the debug port, bits 2-3 telnet
    std::uint16_t options;       // bit 0: drives lose their power at a restart
    std::uint32_t camera_hd_mode;
    std::uint8_t spot_monitor;
    std::uint8_t framestore; // 0 none, 1 PRQA, 2 PRQB, 3 PRQC
    std::uint8_t raw_alarm;  // not both of these
    std::uint8_t bs8418;
    std::uint8_t serial_usage[9]; // ports 1 to 9
    char serial_usage_name[4][9]; // ports 1 to 4
    std::int16_t setting;
    char time_zone[9];
    char serial_number[7];
    char application[9];
    eeprom_address eth1_ip;
    eeprom_address eth1_gateway;
    eeprom_address eth1_mask;
    std::uint32_t ethernet_ports; // see eeprom_has_port
    char marker[3];               // "OK"
    char model[21];

    // Which drive plays which role: "mdd0" a card, "hdd0" a disk, "rdd0" memory, "nvd0" flash.
    char appdrive[8];
    char ftpdrive[8];
    char webdrive[8];
    char datadrive[8];
    char tempdrive[8];
    char nvrdrive[8];
    char pcappdrive[8];
    char dbasedrive[8];
    char logdrive[8];

    eeprom_address dns_primary;
    eeprom_address dns_secondary;
};

struct eeprom_cal_data {
    char tag[4]; // "ZRK"
    char machine_serial[20];
    char pcb_serial[21];
    char production_texts[2][21];
    char operator_id[10];
    char first_calibration[10]; // "31122026"
    char last_calibration[10];
    char test_jig[10];
    std::uint8_t test_stage;
    std::uint8_t calibrations;
    std::array<std::uint8_t, 2> build_options; // the low byte first
    std::uint8_t video_standard;               // 1 NTSC, else PAL
    std::uint8_t cameras;
    eeprom_mac eth0_mac;
    std::uint8_t max_reboots; // quick restarts before safe mode; 0: 15
    char user_name[23];
    std::uint32_t last_change; // of engineering
    std::uint8_t setting_316;
    std::int16_t setting_320;
    std::int16_t setting_322;
    std::uint8_t setting_324;
    std::uint8_t setting_336;
    eeprom_mac eth1_mac;
};

extern eeprom_boot_data eeprom_boot;
extern eeprom_cal_data eeprom_cal;

// What commands change until it is saved (sysvars/pending). Whoever changes a record in use changes
// its pending copy too, or the next save would undo it.
extern eeprom_boot_data eeprom_boot_pending;
extern eeprom_cal_data eeprom_cal_pending;

// Bit n of "ethernet_ports" is port n, which the unit uses. They count where this bit is set, too:
// without it they were never chosen.
inline constexpr std::uint32_t eeprom_ports_chosen = 1U << 31;
// Whether the unit has the Ethernet port, and uses it. A single one is always in use.
bool eeprom_has_port(const eeprom_boot_data &boot, int port);

// ---------------------------------------------------------------- reading and storing

// Creates the module's lock and the console command EEREPORT; every function below does it first.
void eeprom_init();

// 0, or -1 when nothing valid was stored and the record got its defaults.
int eeprom_read_boot(eeprom_boot_data *record);
int eeprom_read_cal(eeprom_cal_data *record);

// 0 stored, 1 nothing to store, -1 failed; the next store tries again.
int eeprom_write_boot(const eeprom_boot_data &record);
int eeprom_write_cal(const eeprom_cal_data &record);

void eeprom_default_boot(eeprom_boot_data *record);
void eeprom_default_cal(eeprom_cal_data *record);

// Reads the newest valid copy from flash: which one, 0 or 1, or -1 when there is none.
int eeprom_load();
// Writes what is in memory over the older copy. 0 or -1.
int eeprom_flush();
// Writes what start-up had to build or repair; 1 when there is nothing of that kind.
int eeprom_flush_changes();

// ---------------------------------------------------------------- video decoder calibration

// Three words for each decoder and video standard. The first byte is also a request: 1 stores the
// tables in flash, or reads them from there first, and is cleared.
using eeprom_cal_entry = std::array<std::uint32_t, 3>;
inline constexpr unsigned eeprom_cal_rows = 24;

// 0 stored in flash, -1 when only kept in memory, failed, or there is no such row.
int eeprom_set_cal_entry(unsigned row, unsigned table, eeprom_cal_entry *entry);
// 0, or -1 when flash had nothing valid or there is no such row.
int eeprom_get_cal_entry(unsigned row, unsigned table, eeprom_cal_entry *entry);

// ---------------------------------------------------------------- reports

// The stored image as it is in memory, the login password blanked; empty when there is none.
std::vector<std::uint8_t> eeprom_contents();
// What was found in flash, and both records in use, in the log.
void eeprom_print();
