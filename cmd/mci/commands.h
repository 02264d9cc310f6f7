// The commands' handlers, by what they are about. Each takes the whole message.
#pragma once

#include "cmd/mci/fields.h"
#include "net/sockets/sockets.h"

#include <optional>
#include <string>

namespace mci {

// ---------------------------------------------------------------- who the unit is (identity.cpp)

int set_system(const std::string &message);
int set_arc_id(const std::string &message);
int set_account(const std::string &message);
int set_password(const std::string &message);
int set_security(const std::string &message);
int set_max_reboot(const std::string &message);
int set_build_options(const std::string &message);
int set_hd_mode(const std::string &message);
int show_account(const std::string &message);
int show_build_options(const std::string &message);
int show_max_reboot(const std::string &message);
int show_mode(const std::string &message);

int set_board_revision(const std::string &message);
int set_quad_codec(const std::string &message);
int set_spot_monitor(const std::string &message);
int set_standard(const std::string &message);
int set_framestore(const std::string &message);
int set_raw_alarm(const std::string &message);
int set_bs8418(const std::string &message);
int show_board_revision(const std::string &message);
int show_standard(const std::string &message);
int show_framestore(const std::string &message);
int show_raw_alarm(const std::string &message);
int show_bs8418(const std::string &message);

std::string account_text(const eeprom_boot_data &boot);

// ---------------------------------------------------------------- drives and lines (ports.cpp)

int set_drive(const std::string &message);
int show_drive(const std::string &message);
// In the order in which STATUS shows them.
struct drive_role {
    const char *name;
    char (eeprom_boot_data::*drive)[8];
};
extern const std::array<drive_role, 9> drive_roles;

int set_serial_mode(const std::string &message);
int show_serial_mode(const std::string &message);
int check_serial(const std::string &message);
int set_modem(const std::string &message);
int show_modem(const std::string &message);
int set_phone(const std::string &message);
int show_phone(const std::string &message);
std::string serial_mode_name(unsigned usage);

int refuse_card_slot(const std::string &message);    // no board here has codec cards
int refuse_card_setting(const std::string &message); // the same below SET and ENQUIRE

// ---------------------------------------------------------------- the network (network.cpp)

// "a.b.c.d" or four fields from `index` on; the first octet is argument `argument`. Nothing once
// the reply has refused it.
std::optional<eeprom_address> get_address(const std::string &message, std::size_t index,
                                          int argument, int *status);

template <auto field> int set_address(const std::string &message) {
    int status = 0;
    const auto address = get_address(message, 2, 1, &status);
    if (!address) return status;
    change(field, *address);
    return mci_ok();
}
template <auto field> int show_address(const std::string &message) {
    const eeprom_address ip = value_of(field, source::pending);
    mci_reply("%s\\%u.%u.%u.%u", enquired(message).c_str(), ip[0], ip[1], ip[2], ip[3]);
    return 0;
}
int set_arc_address(const std::string &message);
int show_arc_address(const std::string &message);

int set_mac(const std::string &message);
int set_ethernet_mask(const std::string &message);
int set_ethernet_link(const std::string &message);
int show_port_address(const std::string &message); // ETHER_IP, SUBNET and GATEWAY
int show_mac(const std::string &message);
int show_ethernet_mask(const std::string &message);
int show_ethernet_link(const std::string &message);
// "10BaseT, half-duplex"
std::string link_text(std::uint32_t ethernet_ports, unsigned port);

// ---------------------------------------------------------------- done at once (actions.cpp)

int save(const std::string &message);
int write_form(const std::string &message);
int show_time(const std::string &message);
int set_time(const std::string &message);
int set_termination(const std::string &message);
int show_termination(const std::string &message);
int control_recording(const std::string &message);
int drive_relay(const std::string &message);
int test_alarms(const std::string &message);
int reset_eeprom(const std::string &message);
int save_calibration(const std::string &message);
int refuse_format(const std::string &message);
int not_implemented(const std::string &message);
// Of what no board here has: for test rigs, which wait for these answers.
int select_input(const std::string &message);
int show_calibration_error(const std::string &message);
int show_pulses(const std::string &message);
int restore_factory(const std::string &message);
int shut_down(const std::string &message);
int clear_video(const std::string &message);

// disc.cpp
int test_disc(const std::string &message);
// One file onto a blank disc: iso_status.
int burn_file(const std::string &file, const std::string &name);

// copies.cpp
int copy_settings(const std::string &message);
int copy_logs(const std::string &message);

// ---------------------------------------------------------------- reports

int show_status(const std::string &message); // status.cpp
int show_variable(const std::string &message);

} // namespace mci
