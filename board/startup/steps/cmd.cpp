#include "board/startup/steps/steps.h"

#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "cmd/console/console.h"
#include "cmd/daemons/daemons.h"
#include "cmd/debugconsole/debugconsole.h"
#include "cmd/mci/mci.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/pools/pools.h"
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
