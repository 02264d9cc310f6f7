// Commands that take back what a user chose or recorded, before the unit goes to another one.
#include "cmd/builtin/commands.h"

#include "board/eeprom/eeprom.h"
#include "board/systemstate/systemstate.h"
#include "cmd/mci/mci.h"
#include "cmd/services/services.h"
#include "drives/alloc/alloc.h"
#include "fs/tree/tree.h"
#include "net/ipv4/ipv4.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "store/realms/realms.h"
#include "sysvars/clock/clock.h"
#include "sysvars/pending/pending.h"
#include "sysvars/registry/sysvars.h"
#include "sysvars/serialset/serialset.h"
#include "web/seclog/seclog.h"

#include <string>

// Asks for itself, so every caller gets this question, prepare_for_shipping included. Recording is
// stopped before the realms are re-initialised under it. A partial failure is only reported: the
// closing message about the restart holds either way.
void clear_video(std::FILE *output) {
    if (!tn_confirm("This will destroy all recorded video on the system. Are you sure ?")) return;
    std::fprintf(output, "Re-initialising video control files\r\n");
    stop_recording("Command line clearvideo");
    if (!fs_reinitialise_realms()) std::fprintf(output, "Some video couldn't be removed\r\n");
    std::fprintf(output, "The system must be re-started to record again\r\n");
}

// ---------------------------------------------------------------- FACTORY

namespace {

// Tells the operator what is about to happen, then hands the message over as if it had come in as
// MCI text.
void send_command(const char *what, const std::string &message) {
    tn_printf("%s \r\n", what);
    process_mci_msg(message.c_str());
}

} // namespace

void restore_factory_settings(std::FILE *) {
    if (tn_confirm("This will reset all user non-volatile to factory defaults: Continue?"))
        pending_change_boot([](eeprom_boot_data &boot) { eeprom_default_boot(&boot); });
    send_command("Clear username", "M\\USERNAME\\");
    send_command("Save settings", "M\\SAVE");
}

// ---------------------------------------------------------------- DEFAULT

namespace {

// The defaults are filled into a local structure, so eeprom_boot isn't written here directly. The
// changes travel as messages instead, and M\SAVE has to follow the settings it is meant to keep.
void reset_network() {
    eeprom_boot_data defaults;
    eeprom_default_boot(&defaults);
    send_command("Reset Base IP", "M\\BASE_IP\\10.0.0.1");
    send_command("Reset Ethernet IP", "M\\ETHER_IP\\" + ip_text(defaults.eth0_ip));
    send_command("Reset Subnet", "M\\SUBNET\\" + ip_text(defaults.eth0_mask));
    send_command("Reset Gateway IP", "M\\GATEWAY\\" + ip_text(defaults.eth0_gateway));
    send_command("Save settings", "M\\SAVE");
    process_mci_msg("M\\STATUS");
}

// The logs are looked for on the drive that the boot data name. A path that can't be found is
// reported and ends the step, but the shipping sequence goes on after it, as it does after a
// failed deletion.
void delete_logs() {
    tn_printf("Delete logfiles \r\n");
    const std::string path = path_join(eeprom_boot.logdrive, "/logs");
    posix::stat_record record;
    if (posix::stat(path.c_str(), &record) != 0) {
        tn_printf("Logfiles path %s not found\r\n", path.c_str());
        return;
    }
    // Comes before the deletion, so that the security log has let go of its files when the tree is
    // removed. When the path wasn't found, the log isn't disturbed at all.
    sec_log_let_go();
    if (fs_deltree(path.c_str()) == 0) return;
    tn_printf("Failed to delete logfiles, please reset and try again\r\n\n");
    log_printf(LOG_DEBUG, "TN_CMD: failed to delete <%s>\n", path.c_str());
}

// The line speeds stay.
void reset_serial_ports() {
    // Only the port type comes from the boot defaults; the framing is fixed at 8 data bits, 1 stop
    // bit, no parity and no handshake.
    eeprom_boot_data defaults;
    eeprom_default_boot(&defaults);
    for (int port = 0; port < serial_port_count; ++port) {
        // Ports this unit can't use are passed over, so no variable is set for them.
        if (!ser_is_usable(port)) continue;
        const auto set = [port](const char *name, int value) {
            // The variables are indexed by port: for port 0 the first call sets "databits[0]" to
            // "8".
            set_sysvar_changed(str_printf("%s[%d]", name, port).c_str(),
                               std::to_string(value).c_str());
        };
        set("databits", 8);
        set("stopbits", 1);
        set("parity", 0);
        set("handshake", 0);
        set("port_type", defaults.serial_usage[port]);
    }
}

} // namespace

// In this order. Services that keep something about the last user's site add a step.
void prepare_for_shipping(std::FILE *output) {
    // Whoever asked may have gone, and then nothing is deleted.
    const tn_answer network = tn_ask("Reset network settings?");
    // Must stay ahead of everything below. "No" spares only the network settings, while nobody
    // answering ends the command before the unit's state has changed.
    if (network == tn_answer::nobody) return;
    set_system_up_state(SYSTEM_STOPPING, "Command line default");
    if (network == tn_answer::yes) reset_network();
    delete_logs();
    std::fprintf(output, "Reset Database\r\n");
    // A database that can't be emptied is reported, but the remaining steps still run, so the
    // operator has to read the output and not just its last line.
    if (!cmd_calls.delete_events())
        std::fprintf(output, "The event database couldn't be emptied\r\n");
    cmd_calls.delete_reports();
    // Puts its own question; a "no" there keeps the video and the sequence carries on with the
    // counters.
    clear_video(output);
    if (tn_confirm("Reset total runtime counter?")) clock_clear_running_time();
    if (tn_confirm("Reset video storage allocations?")) {
        // The allocation files and the variable for the disk configuration are cleared under the
        // same answer, so that neither is left describing what the other has lost.
        drv_delete_alloc_files();
        set_sysvar_changed("video_disk_config", "");
    }
    if (tn_confirm("Reset debug port?")) reset_serial_ports();
    std::fprintf(output, "\r\nThe system is now ready for shipping\r\n\n");
}
