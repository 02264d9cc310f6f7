// The commands of the machine command language and their help screens. A service that comes adds
// its rows here.
#include "cmd/mci/commands.h"

#include "board/hwconfig/hwconfig.h"
#include "runtime/sync/guarded.h"
#include "runtime/terminal/terminal.h"
#include "sysvars/registry/sysvars.h"

#include <array>

namespace mci {

namespace {

using boot = eeprom_boot_data;
using cal = eeprom_cal_data;

// ---------------------------------------------------------------- SET, ENQUIRE and HELP

void print_row(const char *prefix, const mci_command &each) {
    if (each.help == nullptr) return;
    const std::string usage = std::string(prefix) + each.name + each.arguments;
    tn_printf("%s %s\r\n", str_pad_right(usage, ' ', 24).c_str(), each.help);
}

void set_help_screen() {
    vt_clear_screen();
    for (const mci_command &each : mci_set_table()) print_row("SET\\", each);
}

void enquire_help_screen() {
    vt_clear_screen();
    for (const mci_command &each : mci_enquire_table()) print_row("ENQUIRE\\", each);
}

// 0 when a search took place and succeeded.
int search_below(std::span<const mci_command> table, const std::string &message,
                 void (*help_screen)()) {
    std::string name;
    if (!mci_get_field(message, 2, &name)) return mci_refuse(3, "UNKNOWN COMMAND");
    if (mci_table_search(table, name, message) == 0) return 0;
    help_screen();
    return 1;
}

// Forms send the separators encoded.
std::string decode_separators(std::string message) {
    for (std::size_t at = 0; (at = message.find("%5c", at)) != std::string::npos; ++at)
        message.replace(at, 3, "\\");
    return message;
}

int set(const std::string &message) {
    return search_below(mci_set_table(), decode_separators(message), set_help_screen);
}

// A failed enquiry has shown its own help.
int enquire(const std::string &message) {
    const int result = search_below(mci_enquire_table(), message, enquire_help_screen);
    return result == 1 ? 0 : result;
}

int help(const std::string &message) {
    std::string name;
    if (mci_get_field(message, 2, &name))
        return search_below(mci_help_table(), message, mci_help_screen);
    vt_clear_screen();
    mci_help_screen();
    return 0;
}

int set_help(const std::string &) {
    set_help_screen();
    return 0;
}

int enquire_help(const std::string &) {
    enquire_help_screen();
    return 0;
}

// ---------------------------------------------------------------- help by topic

constexpr const char *build_options_help = "\r\nBuild options:\r\n"
                                           "  bits 0, 1, 6, 7  not used\r\n"
                                           "  bits 2 to 4      processor crystal frequency\r\n"
                                           "  bit 5            quad video codec fitted (0x0020)\r\n"
                                           "  bits 8 to 10     board revision\r\n"
                                           "  bit 11           spot monitor supported (0x0800)\r\n"
                                           "  bit 12           video out supported (0x1000)\r\n"
                                           "  bit 13           G-sensor fitted (0x2000)\r\n";

void topic_screen(mci_topic topic, const char *title) {
    vt_clear_screen();
    tn_printf("%s %s\r\n", hw_config.display_name.c_str(), title);
    for (const mci_command &each : mci_command_table())
        if (each.topic == topic) print_row("", each);
    if (topic == mci_topic::calibration) tn_printf("%s", build_options_help);
    mci_help_screen();
}

template <mci_topic topic> int help_on(const std::string &) {
    constexpr std::array titles{"",          "Test and Calibration",  "Network Setup",
                                "PPP setup", "Machine Configuration", "Video Commands"};
    topic_screen(topic, titles[static_cast<std::size_t>(topic)]);
    return 0;
}

// ---------------------------------------------------------------- the tables

constexpr auto calibration = mci_topic::calibration;
constexpr auto network = mci_topic::network;
constexpr auto ppp = mci_topic::ppp;
constexpr auto configuration = mci_topic::configuration;
constexpr auto video = mci_topic::video;

constexpr const char *ip = "\\<a.b.c.d>";
constexpr const char *drive = "\\<drive>";

constexpr mci_command command_table[] = {
    {"ACCOUNT", set_account, "account code", "\\<name>\\<site>", configuration},
    {"ALARM_TEST", test_alarms, "whether all alarm inputs answer", "", calibration},
    {"APPLICATION", set_text<&boot::application, 8>, "application to start", "\\<name>",
     configuration},
    {"APPDRIVE", set_drive, "drive of the application", drive, configuration},
    {"ARC_HOST", set_text<&boot::arc_host, 31>, "alarm receiving centre: host", "\\<name>", ppp},
    {"ARC_ID", set_arc_id, "what it calls this unit", "\\<text>", ppp},
    {"ARC_IP", set_arc_address, "its address on a PPP port", "\\<port>\\<a.b.c.d>", ppp},
    {"ARC_PORT", set_number<&boot::arc_port>, "its network port", "\\<number>", ppp},
    {"ARC_PROFILE", set_text<&boot::arc_profile, 31>, "dial profile that leads there", "\\<name>",
     ppp},
    {"BACKUP", copy_logs, "copy a log file to a USB drive or a disc, or back",
     "\\<USB/CD>\\<SAVE/RESTORE>\\LOG\\<name>", configuration},
    {"BASE_IP", set_address<&boot::base_ip>, "the unit's address on dial-up links", ip, ppp},
    {"BUILD_OPT", set_build_options, "build options, in hexadecimal", "\\<mask>", calibration},
    {"CAL_ERROR", show_calibration_error},
    {"CARDSERNUM", refuse_card_slot, "serial number of a codec card", "\\<slot>", calibration},
    {"CARDTYPE", refuse_card_slot, "type of a codec card", "\\<slot>", calibration},
    {"CLEARVIDEO", clear_video, "delete all recordings, then stay, halt or restart",
     "\\<ONLY/SYSTEM/RESET>", video},
    {"DATADRIVE", set_drive, "drive of the recordings", drive, configuration},
    {"DNS_PRI", set_address<&boot::dns_primary>, "DNS server", ip, network},
    {"DNS_SEC", set_address<&boot::dns_secondary>, "second DNS server", ip, network},
    {"ENQUIRE", enquire},
    {"ETH0_GATEWAY", set_address<&boot::eth0_gateway>, "gateway of the first port", ip, network},
    {"ETH1_GATEWAY", set_address<&boot::eth1_gateway>, "gateway of the second port", ip, network},
    {"ETHER_IP", set_address<&boot::eth0_ip>, "address of the first port", ip, network},
    {"ETH0_IP", set_address<&boot::eth0_ip>, "the same", ip, network},
    {"ETH1_IP", set_address<&boot::eth1_ip>, "address of the second port", ip, network},
    {"ETHER_MASK", set_ethernet_mask,
     "ports that are on from the next start on: 1, 2 or 3 for both", "\\<mask>", network},
    {"ETH0_MAC", set_mac, "hardware address of the first port", "\\<six bytes>", network},
    {"ETH1_MAC", set_mac, "hardware address of the second port", "\\<six bytes>", network},
    {"ETHER_PORT", set_ethernet_link,
     "note its speed: 10, 100, 1000 or 0 (automatic), FULL or HALF", "\\<port>\\<speed>", network},
    {"ETH0_SUBNET", set_address<&boot::eth0_mask>, "netmask of the first port", ip, network},
    {"ETH1_SUBNET", set_address<&boot::eth1_mask>, "netmask of the second port", ip, network},
    {"FACTORY", restore_factory, "forget the settings", "", configuration},
    {"FORMAT", refuse_format},
    {"FORMFILE", copy_settings,
     "the same with the settings, which hold at once, or after a SHUTDOWN",
     "\\<USB/CD>\\<SAVE/RESTORE>\\<SHUTDOWN>", configuration},
    {"FTPDRIVE", set_drive, "drive that FTP users see", drive, configuration},
    {"GATEWAY", set_address<&boot::eth0_gateway>, "as ETH0_GATEWAY", ip, network},
    {"HELP", help},
    {"LAST_ECN", set_number<&cal::last_change>, "last engineering change", "\\<number>",
     calibration},
    {"MAX_REBOOT", set_max_reboot, "quick restarts before safe mode", "\\<1-255>", configuration},
    {"MAC_ID", set_mac, "as ETH0_MAC", "\\<six bytes>", network},
    {"MODEM", set_modem, "type of the modem on a port, as MODEMS lists them", "\\<port>\\<code>",
     ppp},
    {"NVRDRIVE", set_drive, "drive of the flash", drive, configuration},
    {"OPERATOR_ID", set_text<&cal::operator_id, 10>, "who calibrates", "\\<text>", calibration},
    {"PASSWORD", set_password, "login password", "\\<old>\\<new>\\<new>", configuration},
    {"PCAPPDRIVE", set_drive, "drive of the PC applications", drive, configuration},
    {"LOGDRIVE", set_drive, "drive of the log files", drive, configuration},
    {"DBASEDRIVE", set_drive, "drive of the event database", drive, configuration},
    {"PCB_SNUM", set_text<&cal::pcb_serial, 20>, "serial number of the board", "\\<text>",
     calibration},
    {"PHONE", set_phone, "number that a PPP port dials for profiles without one",
     "\\<port>\\<number>", ppp},
    {"PRODCODE", set_text<&boot::model, 20>, "product code", "\\<text>", calibration},
    {"HD_MODE", set_hd_mode, "note the kind of the cameras",
     "\\<ANALOG/DIGITAL\\720/DIGITAL\\1080>", video},
    {"REC_CONTROL", control_recording, "start or stop recording", "\\<START/STOP>", video},
    {"REL_DRIVE", drive_relay, "switch a relay", "\\<1-2>\\<0-1>", calibration},
    {"RESET_EEPROM", reset_eeprom},
    {"SAVE", save},
    {"SECURITY", set_security, "who may use the consoles", "\\<ENG/DEBUG>\\<OPEN/OFF/PASS>",
     configuration},
    {"SERIAL_CHECK", check_serial, "test a cable between two ports", "\\<port>\\<port>",
     calibration},
    {"SERIAL_MODE", set_serial_mode, "DISABLED, DEBUG, PPP, TELEM, ENHCOM, GENERAL, VUD100, VAD200",
     "\\<port>\\<mode>", configuration},
    {"SET", set},
    {"SET_TERM", set_termination, "terminated camera inputs, in hexadecimal", "\\<mask>", video},
    {"SET_TIME", set_time, "set the clock to this local time", "\\YY\\MM\\DD\\HH\\MM",
     configuration},
    {"SHUTDOWN", shut_down, "halt, restart, or restart without settings",
     "\\<SYSTEM/RESET/RESTORE>", configuration},
    {"SNUM", set_text<&cal::machine_serial, 20>, "serial number of the unit", "\\<text>",
     calibration},
    {"STATUS", show_status},
    {"STORE", save},
    {"STORE_CARDDATA", refuse_card_slot, "store the data of a codec card", "\\<slot>", calibration},
    {"SUBNET", set_address<&boot::eth0_mask>, "as ETH0_SUBNET", ip, network},
    {"SYSTEM", set_system, "name of the unit", "\\<name>", configuration},
    {"SYS_CAMS", set_number<&cal::cameras>, "number of video inputs", "\\<number>", calibration},
    {"TACHO", show_pulses},
    {"TEMPDRIVE", set_drive, "drive of temporary files", drive, configuration},
    {"TESTCD", test_disc, "burn a small file onto a blank disc", "", calibration},
    {"TEST_JIG", set_text<&cal::test_jig, 10>, "test jig", "\\<text>", calibration},
    {"TEST_STAGE", set_number<&cal::test_stage>, "test stage", "\\<number>", calibration},
    {"TIME", show_time},
    {"TIMEZONE", set_text<&boot::time_zone, 8>,
     "note its name; the clock goes by the setting time_zone", "\\<name>", configuration},
    {"USERNAME", set_text<&cal::user_name, 22>, "user of the software", "\\<name>", configuration},
    {"VIDGET", not_implemented},
    {"VIDSAVE", save_calibration, "save the calibration", "", calibration},
    {"VIDSEL", select_input},
    {"VIDSET", not_implemented},
    {"WEBDRIVE", set_drive, "drive of the web pages", drive, configuration},
    {"WRITEFORM", write_form, "save the system variables", "", configuration},
};

constexpr mci_command set_table[] = {
    {"HELP", set_help, "show this help screen"},
    {"BOARD_REV", set_board_revision, "set the hardware board revision", "\\<rev>"},
    {"TW_CODEC", set_quad_codec, "1: quad video codec fitted", "\\<0/1>"},
    {"BS8418", set_bs8418, "set BS8418 default values", "\\<on/off>"},
    {"CARD_MAC", refuse_card_setting, "set codec mac for path stated",
     "\\<slot>\\<path>\\<mac string>"},
    {"CARDTYPE", refuse_card_setting, "set the type of a codec card", "\\<slot>\\<type>"},
    {"FSTORE", set_framestore, "set framestore type", "\\<NONE/PRQA/PRQB/PRQC>"},
    {"RAW_ALARM", set_raw_alarm, "set raw alarm or BS4737 operation", "\\<on/off>"},
    {"SPOT_MON", set_spot_monitor, "set the output for the spot monitor", "\\<output>"},
    {"STANDARD", set_standard, "set the video standard PAL or NTSC", "\\<std>"},
};

constexpr auto pending = source::pending;

constexpr mci_command enquire_table[] = {
    {"ACCOUNT", show_account, "show the account code"},
    {"APPDRIVE", show_drive, "show the drive of the application"},
    {"APPLICATION", show_text<&boot::application, pending>, "show the application"},
    {"ARC_HOST", show_text<&boot::arc_host, pending>, "show the alarm receiving centre's host"},
    {"ARC_ID", show_text<&boot::arc_id, pending>, "show what it calls this unit"},
    {"ARC_IP", show_arc_address, "show its address on a PPP port", "\\<port>"},
    {"ARC_PORT", show_number<&boot::arc_port, pending>, "show its network port"},
    {"ARC_PROFILE", show_text<&boot::arc_profile, pending>, "show its dial profile"},
    {"BASE_IP", show_address<&boot::base_ip>, "show the address on dial-up links"},
    {"BOARD_REV", show_board_revision, "show the board revision"},
    {"BS8418", show_bs8418, "show whether alarms work as BS8418 asks"},
    {"RAW_ALARM", show_raw_alarm, "show the alarm mode"},
    {"BUILD_OPT", show_build_options, "show the build options"},
    {"CAL_COUNTER", show_number<&cal::calibrations>, "show how often the unit was calibrated"},
    {"DATADRIVE", show_drive, "show the drive of the recordings"},
    {"DBASEDRIVE", show_drive, "show the drive of the event database"},
    {"DNS_PRI", show_address<&boot::dns_primary>, "show the DNS server"},
    {"DNS_SEC", show_address<&boot::dns_secondary>, "show the second DNS server"},
    {"CARD_MAC", refuse_card_setting, "show a codec card's hardware address", "\\<slot>\\<path>"},
    {"ETHER_IP", show_port_address, "show the address of a port", "\\<port>"},
    {"ETHER_MASK", show_ethernet_mask, "show the enabled ports"},
    {"ETHER_PORT", show_ethernet_link, "show the speed of a port", "\\<port>"},
    {"FIRST_CAL", show_text<&cal::first_calibration>, "show the date of the first calibration"},
    {"FTPDRIVE", show_drive, "show the drive that FTP users see"},
    {"FSTORE", show_framestore, "show the framestore type"},
    {"GATEWAY", show_port_address, "show the gateway of a port", "\\<port>"},
    {"HELP", enquire_help, "show this help screen"},
    {"LAST_CAL", show_text<&cal::last_calibration>, "show the date of the last calibration"},
    {"LAST_ECN", show_number<&cal::last_change>, "show the last engineering change"},
    {"LOGDRIVE", show_drive, "show the drive of the log files"},
    {"MAX_REBOOT", show_max_reboot, "show the quick restarts before safe mode"},
    {"MAC_ID", show_mac, "show the hardware address of a port", "\\<port>"},
    {"MODEM", show_modem, "show the type of a port's modem", "\\<port>"},
    {"MODE", show_mode, "show how the unit runs"},
    {"NVRDRIVE", show_drive, "show the drive of the flash"},
    {"OPERATOR_ID", show_text<&cal::operator_id>, "show who calibrated"},
    {"PCAPPDRIVE", show_drive, "show the drive of the PC applications"},
    {"PCB_SNUM", show_text<&cal::pcb_serial>, "show the board's serial number"},
    {"PHONE", show_phone, "show the number that a PPP port dials", "\\<port>"},
    {"PRODCODE", show_text<&boot::model>, "show the product code"},
    {"SERIAL_MODE", show_serial_mode, "show what a serial port is for", "\\<port>"},
    {"SNUM", show_text<&cal::machine_serial>, "show the unit's serial number"},
    {"SPOT_MON", show_number<&boot::spot_monitor>, "show the output for the spot monitor"},
    {"STANDARD", show_standard, "show the video standard"},
    {"SUBNET", show_port_address, "show the netmask of a port", "\\<port>"},
    {"SYSTEM", show_text<&boot::site_name, pending>, "show the name of the unit"},
    {"SYS_CAMS", show_number<&cal::cameras>, "show the number of video inputs"},
    {"SYS_VAR", show_variable, "show the value of a system variable", "\\<name>"},
    {"TEMPDRIVE", show_drive, "show the drive of temporary files"},
    {"TERM", show_termination, "show the terminated camera inputs"},
    {"TEST_JIG", show_text<&cal::test_jig>, "show the test jig"},
    {"TEST_STAGE", show_number<&cal::test_stage>, "show the test stage"},
    {"TIMEZONE", show_text<&boot::time_zone, pending>, "show the name of the time zone"},
    {"USERNAME", show_text<&cal::user_name, pending>, "show the user of the software"},
    {"WEBDRIVE", show_drive, "show the drive letter for webpages"},
    {"HD_MODE", show_number<&boot::camera_hd_mode>, "show the kind of the cameras"},
};

constexpr mci_command help_table[] = {
    {"CAL", help_on<calibration>},      {"NETWORK", help_on<network>}, {"PPP", help_on<ppp>},
    {"CONFIG", help_on<configuration>}, {"VIDEO", help_on<video>},
};

os_guarded<std::vector<mci_command>> added_commands("MCI_COMMANDS");

} // namespace

int show_variable(const std::string &message) {
    std::string name;
    if (!mci_get_field(message, 3, &name, 40)) return mci_missing(1);
    std::array<char, 1024> value{};
    if (find_sysvar_value(name.c_str(), value.data(), value.size(), true) != 0)
        return mci_refuse(2, "UNKNOWN VARIABLE");
    mci_reply("SYS_VAR\\%s\\%s", name.c_str(), value.data());
    return 0;
}

} // namespace mci

void mci_cmd_add(const mci_command &command) {
    mci::added_commands.lock()->push_back(command);
}

std::vector<mci_command> mci_command_table() {
    std::vector<mci_command> all(std::begin(mci::command_table), std::end(mci::command_table));
    const auto added = mci::added_commands.lock();
    all.insert(all.end(), added->begin(), added->end());
    return all;
}
std::span<const mci_command> mci_set_table() {
    return mci::set_table;
}
std::span<const mci_command> mci_enquire_table() {
    return mci::enquire_table;
}
std::span<const mci_command> mci_help_table() {
    return mci::help_table;
}

void mci_help_screen() {
    constexpr std::array lines{
        "HELP          show this help screen",
        "HELP\\CAL      show the calibration help screen",
        "HELP\\NETWORK  show the network help screen",
        "HELP\\PPP      show the PPP help screen",
        "HELP\\CONFIG   show the machine configuration help screen",
        "HELP\\VIDEO    show the video help screen",
        "SET\\HELP      show the SET command help screen",
        "ENQUIRE\\HELP  show the ENQUIRE command help screen",
        "SAVE          save modified variables to EEPROM",
        "STORE         save modified variables to EEPROM",
        "STATUS        show status & variables",
        "TIME          show the current time",
    };
    vt_newline();
    for (const char *line : lines) tn_printf("%s\r\n", line);
    for (const mci_command &each : mci_command_table())
        if (each.topic == mci_topic::main) mci::print_row("", each);
}
