/*
 * Takes the unit from its first instruction in the main thread to the point where the services can
 * be started. Application_Initialize reads the EEPROM records first, because the board
 * description, the application drive and the debug port are worked out from them and from
 * hw_config. Log text is held until start_serial_log has chosen a port, and that choice waits for
 * hardware phase 1, which may still change safe_mode. Safe mode can also be entered later, through
 * enter_safe_mode.
 */
#include "board/startup/internal.h"

#include "board/bootwords/bootwords.h"
#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "board/phases/phases.h"
#include "board/watchdog/watchdog.h"
#include "cmd/engmode/engmode.h"
#include "fs/tree/tree.h"
#include "net/netboot/netboot.h"
#include "runtime/assertions/assertions.h"
#include "runtime/commands/commands.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/pools/pools.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "sysvars/clock/clock.h"
#include "sysvars/serialset/serialset.h"
#include "sysvars/sysevents/sysevents.h"

#include <algorithm>

#include <unistd.h>

namespace {

constexpr std::size_t system_events = 100;

// Called before the first hardware phase, so that a failure there already finds the hooks in
// place.
void take_care_of_restarts() {
    os_set_board_restart(wdog_enable, hw_restart);
    set_exception_hooks({boot_store_assertion, os_restart});
}

// The kernel below has no debugger stub: a debugger attaches to the program.
void add_debugger_command() {
    const auto tell = [](tn_session *) {
        std::fprintf(OS_THREAD_STDOUT_GET(), "gdb -p %d\r\n", static_cast<int>(getpid()));
        return 0;
    };
    tn_cmd_add("GDB_PORT", tell, "Set COM port for GDB (indexed from 1)\r\n");
}

void read_records() {
    log_printf(LOG_DEBUG, "MAIN: get cal_eeprom\n");
    eeprom_read_cal(&eeprom_cal);
    log_printf(LOG_DEBUG, "MAIN: get boot_eeprom\n");
    if (eeprom_read_boot(&eeprom_boot) < 0)
        log_printf(LOG_DEBUG, "MAIN: No boot data, setting defaults\n");
    eeprom_flush_changes();
    // Copied last, so the pending records start out equal to what the read calls left, also after
    // a negative result. choose_application_drive changes appdrive later in eeprom_boot alone, so
    // the network drive does not get into the pending record from here.
    eeprom_cal_pending = eeprom_cal;
    eeprom_boot_pending = eeprom_boot;
}

// Without a server its settings would be lost at each restart.
void choose_application_drive() {
    if (!hw_config.network_boot) return;
    const std::string servers = netboot_servers_path();
    hw_config.network_boot = !fs_is_missing(servers.c_str());
    if (hw_config.network_boot)
        strncpy_term(eeprom_boot.appdrive, network_boot_drive);
    else
        log_printf(LOG_ERROR, "MAIN: network boot needs %s\n", servers.c_str());
}

void describe_board() {
    log_printf(LOG_DEBUG, "MAIN: get config\n");
    // Has to go first: the calls below read or correct the fields of hw_config that it fills in.
    hw_config_detect();
    choose_application_drive();
    hw_config.ntsc = eeprom_cal.video_standard == 1;
    settle_camera_counts(hw_config);
    pool_set_sizes(hw_config.small_pool_size, hw_config.large_pool_size);
}

// ---------------------------------------------------------------- the debug port

// The port that is used for debugging, 1 or higher; 0 when there is none.
int choose_debug_port() {
    // Safe mode passes over the stored usages and takes the console port. console_port counts from
    // 0, so 0 gives port 1.
    if (safe_mode != SAFE_MODE_NONE) return hw_config.console_port + 1;
    const auto &usages = eeprom_boot.serial_usage_name;
    // ser_find_usage turns each stored name into a usage for the comparison, and the first match
    // wins. A match at index 2 gives port 3, which start_serial_log opens as /tool/com3.
    const auto found = std::ranges::find(usages, +SERIAL_DEBUG, ser_find_usage);
    return found == std::end(usages) ? 0 : static_cast<int>(found - std::begin(usages)) + 1;
}

void start_serial_log() {
    const int port = hw_config.debug_port = choose_debug_port();
    if (port == 0) {
        log_printf(LOG_DEBUG, "MAIN: serial_debug not defined\n");
    } else {
        const std::string device = "/tool/com" + std::to_string(port);
        log_set_output(device.c_str());
        log_printf(LOG_DEBUG, "MAIN: logger started on %s\n", device.c_str());
    }
    // Without a port too: readers and the other logs get nothing before.
    log_enable_output(1);
}

// ---------------------------------------------------------------- first words

void print_banner() {
    log_printf(LOG_DEBUG, "\n\vMAIN: ************************************************\n");
    log_printf(LOG_DEBUG, "MAIN: *\n");
    log_printf(LOG_DEBUG, "MAIN: * Product <%s>, Version <%s>\n", hw_config.display_name.c_str(),
               hw_config.version.c_str());
    log_printf(LOG_DEBUG, "MAIN: *\n");
    log_printf(LOG_DEBUG, "MAIN: ************************************************\n");
}

} // namespace

// A count of 0 or above 32 is replaced by the inputs and IP cameras together: 16 and 4 give 20. A
// count from 1 to 32 stays, unless cameras_disabled turns it into 0. recordable_cameras is filled
// in only when it is 0.
void settle_camera_counts(hw_config_record &config) {
    const int all = config.camera_inputs + config.ip_cameras;
    if (config.cameras == 0 || config.cameras > 32)
        config.cameras = all;
    else if (config.cameras == -1 || config.cameras_disabled)
        config.cameras = 0;
    if (config.recordable_cameras == 0) config.recordable_cameras = all;
}

// Application_Initialize passes the value that safe_mode already has; the assignment matters to
// callers that find a reason later, such as wait_for_drives.
void enter_safe_mode(int reason) {
    safe_mode = reason;
    log_printf(LOG_DEBUG,
               "MAIN: >>>>>>>>>>>--------RUNNING IN SAFE MODE------------<<<<<<<<<<<<<<<\n");
    engmode_init(0);
}

void Application_Initialize() {
    take_care_of_restarts();
    hdwr_init_phase(0);
    add_debugger_command();
    log_init("/tool/nil"); // keeps the text until there is a port for it
    log_printf(LOG_DEBUG, "MAIN: Starting up\n");
    read_records();
    describe_board();
    timer_init();
    clock_start();
    hdwr_init_phase(1); // may set safe_mode, on which the rest depends
    start_serial_log();
    print_banner();
    if (safe_mode != SAFE_MODE_NONE) enter_safe_mode(safe_mode);
    eeprom_print();
    sysevent_init(system_events);
}
