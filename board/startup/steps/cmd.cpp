#include "board/startup/steps/steps.h"

#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "board/startup/internal.h"
#include "board/startup/startup.h"
#include "cmd/console/console.h"
#include "cmd/daemons/daemons.h"
#include "cmd/debugconsole/debugconsole.h"
#include "cmd/mci/mci.h"
#include "cmd/upgrade/upgrade.h"
#include "fs/posix/posix.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/pools/pools.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"

void start_consoles() {
    console_init();
    debug_console_start();
}

// In safe mode only the built-in ones.
void start_daemons() {
    mci_start();
    const std::string ini = path_join(eeprom_boot.appdrive, "/etc/daemons.ini");
    daemon_manager_init(safe_mode == SAFE_MODE_NONE ? ini.c_str() : "");
}

// What the last start, or "upgrade.cgi", left behind comes first: the rest may depend on it.
void run_requested_upgrade() {
    const std::string folder = path_join(eeprom_boot.appdrive, "/upgrade");
    log_printf(LOG_DEBUG, "MAIN: look for upgrade files in %s\n", folder.c_str());
    if (upgrade_search(folder) == 0) return;
    log_printf(LOG_DEBUG, "MAIN: upgrade files were installed, the unit starts again\n");
    unit_go_down(unit_end::restart, "Upgrading system files");
    for (;;) OS_SLEEP(os_ticks_per_second());
}

// Whoever wants to upgrade by a page of his own finds the unit quiet.
void look_for_usb_upgrade() {
    constexpr int usb_drives = 16;
    for (int i = 0; i < usb_drives; ++i) {
        const std::string drive = str_printf("/udd%d", i);
        posix::stat_record page;
        if (posix::stat((drive + "/upgrade.shtml").c_str(), &page) != 0) continue;
        log_printf(LOG_ERROR,
                   "MAIN: FOUND UPGRADE PAGE on %s: nothing is recorded. Afterwards pull the drive "
                   "out and restart the unit\n",
                   drive.c_str());
        if (safe_mode == SAFE_MODE_NONE) enter_safe_mode(SAFE_MODE_USER_UPGRADE);
        return;
    }
}

void start_upgrades() {
    upgrade_cd_page();
    upgrade_console_init();
}

namespace {

// While memory is short nobody new is served, so that those who are connected keep what they need.
void watch_memory(std::uint32_t, void *) {
    constexpr std::size_t least_free = 3 << 20;
    static bool refused = false;
    const std::size_t free = pool_mallinfo().free;
    if ((free < least_free) == refused) return;
    refused = !refused;
    daemon_refuse_connections(refused);
    log_printf(LOG_DEBUG,
               refused ? "MAIN: Disabling new connections at critically low memory (%dKB)\n"
                       : "MAIN: Reenabling new connections due to improved memory (%dKB)\n",
               static_cast<int>(free / 1024));
}

} // namespace

void guard_connections() {
    timer_add_second_callback(watch_memory, nullptr, 0, "main.c");
}
