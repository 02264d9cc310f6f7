#include "cmd/builtin/builtin.h"

#include "cmd/builtin/commands.h"
#include "cmd/filecmd/filecmd.h"
#include "cmd/services/services.h"
#include "fs/api/api.h"
#include "fs/paths/paths.h"
#include "net/firewall/firewall.h"
#include "net/hosts/hosts.h"
#include "runtime/threads/threads.h"

namespace {

// No vehicle tells the unit more than where it is.
void make_vehicle_log(std::FILE *output) {
    std::fprintf(output, "Please wait, extracting data from video partitions....\r\n"
                         "No records found\r\n");
}

// Looked through in this order.
constexpr tn_fixed_command fixed_commands[] = {
    {"BREAK", break_here, nullptr},
    {"CLEARVIDEO", clear_video, "Clears down all video partition control files\r\n"},
    {"CONNECTIONS", net_profiles_print, nullptr},
    {"DATALOG", make_vehicle_log, "Create a vehicle data log for the last hour\r\n"},
    {"DEFAULT", prepare_for_shipping, nullptr},
    {"CLEAR RUNTIME", clear_running_time, nullptr},
    {"FACTORY", restore_factory_settings, nullptr},
    {"GPS TRACK", [](std::FILE *output) { cmd_calls.make_gps_track(output); },
     "Create a GPS logfile for the last hour\r\n"},
    {"HEAP", print_heap, "Report heap memory available\r\n"},
    {"HOSTS", net_hosts_print, "Display the host table\r\n"},
    {"IPCFG", print_addresses, "Show the Ethernet IP information\r\n"},
    {"PCMCIA", print_card, "List the tuple information for a single PCMCIA card\r\n"},
    {"RUNTIME", print_running_time, "Display the total runtime of the system\r\n"},
    {"PIPES", print_pipes, "Details of open pipe devices\r\n"},
    {"REPORTCARDS", print_board, "Displays host board & expansion boards\r\n"},
    {"THREADS", os_thread_list_print, "Display all current thread info\r\n"},
    {"VERSION", print_version, "reports the software version number\r\n"},
    {"FIREWALL", firewall_print, "Show the current firewall information\r\n"},
    {"FIREWALL LOG", firewall_print_log, "Show the most recent firewall events\r\n"},
    {"HEX EEPROM", print_eeprom, nullptr},
    {"LOGICAL NAMES", fs_print_lognames, "Lists the aliases for the mounted drives\r\n"},
    {"MOUNT LIST", fs_print_mount_list, " Display list of mounted drives / filesystems\r\n"},
    {"PCCARDS", print_card_functions, "List all installed PCMCIA card functions\r\n"},
    {"TCP PORTS", print_ports, "List of initialised TCP ports\r\n"},
    {"TCP SOCKETS", print_sockets, "Number of available sockets\r\n"},
    {"USER EVENTS", [](std::FILE *output) { cmd_calls.print_requested_events(output); },
     "Print the list of video data requested by user for download\r\n"},
    {"PROCS", [](std::FILE *output) { cmd_calls.basic_print_processes(output); },
     "list all Zudadu processes\r\n"},
    {"VARS", [](std::FILE *output) { cmd_calls.basic_print_variables(output); },
     "list all current Zudadu variables\r\n"},
};

struct command {
    const char *name;
    tn_handler handler;
    const char *help; // null: not listed
};

// With arguments behind the name.
constexpr command commands[] = {
    {"ZUDADU", open_basic_prompt, "Zudadu command prompt\r\n"},
    {"SHUTDOWN", restart_later,
     "<delay> mark the system down, stop recording and restart after <delay> seconds\r\n"},
    {"DEBUG", switch_log, "<on/off> Switches on/off output to the debug port\r\n"},
    {"ENGMODE", restart_in_safe_mode, "resets the system and reboots into engineering mode\r\n"},
    {"FSEXTENTS", print_extents, "<file> get the extents for the specified file\r\n"},
    {"FSREAD", measure_file,
     "<file> <buffer size> measure the time to open, read and close a file\r\n"},
    {"NETREAD", measure_web,
     "<file> measures the time to open, read and close a file over localhost\r\n"},
    {"PARROT", measure_echo, nullptr},
    {"BUCKET", measure_sending, nullptr},
    {"TAP", measure_receiving, nullptr},
    {"LOGFILE", save_log,
     "<file> <drive>  copies the current debug buffer into the specified\r\n"
     "\t\t\t\t\tfile in the /logs directory of the specified drive or into\r\n"
     "\t\t\t\t\ttn_log.txt on the default logdrive if no file/drive specified\r\n"},
    {"PING", ping_machine,
     "<address> <count> Ping the specified address the 'count' times or\r\n"
     "\t\t\t\t\t5 times if no count is specifed. If a name is specified for the address,\r\n"
     "\t\t\t\t\tit will be resolved using DNS\r\n"},
    {"TRACEROUTE", trace_route, "trace network route, type traceroute ? for help\r\n"},
    {"GETIP", print_interface_address,
     "<interface> returned the IP address for the specified interface\r\n"},
    {"ACTIVE", print_profile,
     "<interface> returns the active profile for the specified interface\r\n"},
    {"LOGGER", add_to_log, "<string> add the string to the debug log\r\n"},
    {"RESET", restart_unit, "Restarts the system\r\n"},
    {"SERIAL", connect_serial_port, "<port> Serial IO to the specified COM port\r\n"},
    {"DRIVEINFO", print_drive, "displays low level disk drive information\r\n"},
    {"TESTCD", [](tn_session *session) { return file_cmd_dispatch(session->line); },
     "<MiB> test CD, burning MiB data and checking the resulting directory structure\r\n"},
    {"SNTP", ask_time_server,
     "<server> <set> compare the clock with a time server, and set it\r\n"},
    {"MASK", convert_mask, "<string> test function to convert a string to a bitmask\r\n"},
    {"CHKDSK", check_drive, "<drive> execute chkdsk on the specified drive\r\n"},
    {"REBUILD", rebuild_video, nullptr},
    {"J1708_PRG", program_vehicle_module,
     "BOOT takes the vehicle module into its boot loader, for ATBOOT\r\n"},
    {"ATBOOT", command_boot_loader,
     "<command> STATUS, CLEAR, ABORT, ERASE, BLANK, FLASH or START the vehicle module\r\n"},
};

} // namespace

void builtin_commands_init() {
    tn_set_fixed_commands(fixed_commands);
    for (const command &each : commands) tn_cmd_add(each.name, each.handler, each.help);
}
