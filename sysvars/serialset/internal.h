// What the files of this module share.
#pragma once

#include "sysvars/registry/sysvars.h"
#include "sysvars/serialset/serialset.h"

#include <array>

struct tn_session;

namespace serialset {

inline constexpr int boot_lines = 3;  // ports whose line settings stand in the boot record
inline constexpr int boot_usages = 4; // ports whose usage does by name

// A variable with an element a port.
using per_port = std::array<sv_word, serial_port_count>;

struct settings {
    per_port baud, data_bits, stop_bits;
    per_port parity, handshake; // places in the name lists
    per_port usage;
    per_port line_interface; // 0 RS-232, 1 RS-485, 2 RS-422
    per_port direction;      // of RS-485 and RS-422: uart_direction

    per_port usages;     // bit n: the port can have usage n
    per_port interfaces; // bit n: it has line interface n
};
extern settings ports;

using name_list = std::array<const char *, 3>;
inline constexpr name_list parities = {"none", "odd", "even"};
inline constexpr name_list handshakes = {"none", "hware", "sware"};
inline constexpr name_list interface_names = {"Serial RS232", "Serial RS485", "Serial RS422"};

struct usage_entry {
    const char *name;
    std::size_t compared; // characters that tell it from the others
    const char *shown;    // on pages; one that can't be chosen is empty
};
inline constexpr std::uint32_t usage_count = 15;
extern const std::array<usage_entry, usage_count> usage_table;

// Whether the port can have the usage on this board.
bool suits(int port, std::uint32_t usage);

void read_boot_record();
void create_variables();
// The console command.
int show_modem_lines(tn_session *session);

} // namespace serialset
