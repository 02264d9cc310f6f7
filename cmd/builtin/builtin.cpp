#include "cmd/builtin/builtin.h"

#include "board/hwconfig/hwconfig.h"
#include "fs/api/api.h"
#include "fs/paths/paths.h"
#include "net/firewall/firewall.h"
#include "net/hosts/hosts.h"
#include "runtime/commands/commands.h"
#include "runtime/threads/threads.h"

namespace {

void version(std::FILE *output) {
    std::fprintf(output, "%s, Application version %s\r\n", hw_config.display_name.c_str(),
                 hw_config.version.c_str());
}

// Looked through in this order.
constexpr tn_fixed_command fixed_commands[] = {
    {"CONNECTIONS", net_profiles_print, nullptr},
    {"FIREWALL", firewall_print, "Show the current firewall information\r\n"},
    {"FIREWALL LOG", firewall_print_log, "Show the most recent firewall events\r\n"},
    {"HOSTS", net_hosts_print, "Display the host table\r\n"},
    {"IPCFG", print_addresses, "Show the Ethernet IP information\r\n"},
    {"LOGICAL NAMES", fs_print_lognames, "Lists the aliases for the mounted drives\r\n"},
    {"MOUNT LIST", fs_print_mount_list, " Display list of mounted drives / filesystems\r\n"},
    {"THREADS", os_thread_list_print, "Display all current thread info\r\n"},
    {"VERSION", version, "reports the software version number\r\n"},
};

} // namespace

void builtin_commands_init() {
    tn_set_fixed_commands(fixed_commands);
}
