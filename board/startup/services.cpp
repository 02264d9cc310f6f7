/*
 * Holds the start-up steps that need more than a single call into a service, for the table in
 * sequence.cpp to run in its order. Many of them adapt to safe_mode, which wait_for_drives itself
 * may set, and to hw_config and eeprom_boot, which were filled in before the table began. Some
 * raise the system-up level on their way, so that others can wait for a service. After start-up,
 * the second callbacks registered by start_system_monitor keep running.
 */
#include "board/startup/steps.h"

#include "board/bootwords/bootwords.h"
#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "board/monitor/monitor.h"
#include "board/sdhost/sdhost.h"
#include "board/startup/internal.h"
#include "board/systemstate/systemstate.h"
#include "board/watchdog/watchdog.h"
#include "cameras/camfail/camfail.h"
#include "cameras/resolution/resolution.h"
#include "capture/decompress/decompress.h"
#include "cmd/console/console.h"
#include "cmd/daemons/daemons.h"
#include "cmd/debugconsole/debugconsole.h"
#include "drives/setup/setup.h"
#include "fs/chkdsk/chkdsk.h"
#include "fs/posix/posix.h"
#include "net/firewall/firewall.h"
#include "net/netboot/netboot.h"
#include "net/zrnet/zrnet.h"
#include "platform/chip/chip.h"
#include "platform/kernel/process.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/numbers/numbers.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/pools/pools.h"
#include "runtime/servant/servant.h"
#include "runtime/sync/sync.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "store/realms/realms.h"
#include "store/record/record.h"
#include "store/writeonce/writeonce.h"
#include "sysvars/forms/forms.h"
#include "sysvars/rstext/rstext.h"
#include "sysvars/serialset/serialset.h"
#include "vout/config/config.h"
#include "web/arptable/arptable.h"
#include "web/hmac/hmac.h"
#include "web/motion/motion.h"
#include "web/realms/realms.h"
#include "web/seclog/seclog.h"
#include "web/server/server.h"
#include "web/storeinfo/storeinfo.h"
#include "web/useradmin/useradmin.h"
#include "web/users/users.h"

#include <string>

namespace {

// Levels that other services wait for.
enum level : int { level_services = 2, level_watchdog = 3, level_network = 4 };

} // namespace

void begin_services() {
    OS_THREAD_YIELD();
    set_system_up_level(level_services);
}

void start_servant() {
    // Handed over before the servant starts, so that it knows how to close files from the first
    // task it reclaims.
    servant_close_files_with(posix::close);
    servant_start();
}

void start_consoles() {
    console_init();
    debug_console_start();
}

void start_card_slots() {
    log_printf(LOG_DEBUG, "MAIN: %d SD slots supported\n", sd_host_init());
}

void seed_random_numbers() {
    const std::uint32_t time = timer_wall_seconds();
    const std::uint32_t ticks = chip::hw_ticks();
    const auto later = static_cast<std::int32_t>(chip::hw_ticks()) >> 16;
    // The seconds alone would give the same seed to two starts within one second, so the tick
    // counter is mixed in. The cast keeps the lower half: 0x66001234 and 0x00012345 give
    // 0x66013171, and the seed is 0x3171.
    random15_seed(static_cast<std::uint16_t>(time ^ ticks));
    random32_seed(time ^ (~(ticks << 16) | static_cast<std::uint32_t>(later)));
}

void start_watchdog() {
    log_printf(LOG_DEBUG, "MAIN: Init watchdog\n");
    // This level is raised before the service starts, while start_network raises its own only
    // after zrnet_start. Whoever waits for level 3 can therefore not count on wdog_start having
    // returned.
    set_system_up_level(level_watchdog);
    wdog_start();
}

void wait_for_drives() {
    log_printf(LOG_DEBUG, "MAIN: Wait for drives to mount\n");
    // A missing or negative setting falls back to five seconds. This pause is always made in full,
    // and the patience below counts only after it.
    const int settle = hw_config.drive_settle_seconds > 0 ? hw_config.drive_settle_seconds : 5;
    OS_SLEEP(settle * os_ticks_per_second());
    // 240 quarters make a minute, but only quarters without a running disk check are counted. A
    // check of ten minutes therefore does not use up any of it.
    constexpr int patience = 240; // quarters of a second
    int waited = 0;
    while (drv_root_ioctl(eeprom_boot.appdrive) != 0 && waited < patience) {
        // After a power cut a large drive is checked for longer, and mounted then.
        if (chkdsk_in_progress() == 0) ++waited;
        OS_SLEEP(os_ticks_per_second() / 4);
    }
    // Done in either case, before the decision on safe mode, so the log drives have their defaults
    // even when the application drive did not answer.
    drv_default_log_drives();
    // If safe mode is already on, its first reason is kept and engineering mode is not initialised
    // a second time.
    if (waited < patience || safe_mode != SAFE_MODE_NONE) return;
    log_printf(LOG_ERROR, "MAIN: APPLICATION DRIVE NOT FORMATTED\n");
    enter_safe_mode(SAFE_MODE_DISK);
}

// Has no limit, unlike wait_for_drives: start-up stands still for as long as a check is reported.
// The state is looked at every two seconds, and without a check the step ends at once.
void wait_for_disk_checks() {
    while (chkdsk_in_progress() != 0) {
        log_printf(LOG_DEBUG, "MAIN: Waiting for CHKDSK to complete\n");
        OS_SLEEP(2 * os_ticks_per_second());
    }
}

void start_access_control() {
    useracc_init();
    // Registered after useracc_init, and after firewall_init in an earlier row, because the
    // callback calls into both. It takes up the settings first, then the users, then the firewall.
    drv_on_application_drive([] {
        sv_drive_arrived();
        useracc_drive_arrived();
        firewall_drive_arrived();
    });
    realm_register_variables();
    web_server_init();
    activity_cgi_add();
    arp_table_cgi_add();
    sec_log_init();
    useradmin_init();
    hkm_init();
}

// In safe mode only the built-in ones.
void start_daemons() {
    const std::string ini = path_join(eeprom_boot.appdrive, "/etc/daemons.ini");
    daemon_manager_init(safe_mode == SAFE_MODE_NONE ? ini.c_str() : "");
}

void start_network() {
    log_printf(LOG_DEBUG, "MAIN: Initialise network\n");
    zrnet_start();
    set_system_up_level(level_network);
}

// Without all of the settings the unit runs with its own, which stay here.
void boot_over_network() {
    netboot_init();
    // network_boot is still set only if choose_application_drive found the server list. A list
    // that does not parse ends the step as quietly as no network boot at all; a failed load is
    // logged.
    if (!hw_config.network_boot || netboot_parse() != 0) return;
    if (netboot_load_config() != 0) {
        log_printf(LOG_ERROR, "MAIN: error getting config files from FTP server\n");
        return;
    }
    // Reached only when the configuration has been loaded completely. Set any earlier, a failed
    // load could leave the unit sending its own settings to the server.
    sv_set_form_upload(netboot_save_folder);
}

void configure_monitors() {
    const bool reduced = safe_mode != SAFE_MODE_NONE; // an installer's modes may be the reason
    voutconfig_init(reduced ? "" : "/appdrive/etc/voutconfig.ini");
    voutconfig_restrict_modes(reduced);
}

void start_codecs() {
    constexpr int decoding_priority = 7;
    compress_versions_init();
    decomp_start(decoding_priority);
}

void create_image_store() {
    store_vars_create();
    wonce_vars_create();
    storeinfo_init();
}

void start_image_store() {
    if (safe_mode != SAFE_MODE_NONE) return;
    // Has to come before record_init, since it can decide against recording.
    wonce_init(); // it may keep the recording from starting
    record_init();
}

void create_serial_variables() {
    ser_init();
    rs_create_variables();
}

void announce_watchdog() {
    log_printf(LOG_DEBUG, "MAIN: run watchdog\n");
}

// ---------------------------------------------------------------- the start-up script

namespace {

void run_script(std::intptr_t, void *finished) {
    os_sem_post(static_cast<os_sem *>(finished));
}

} // namespace

void run_startup_script() {
    constexpr int wait_seconds = 15;
    // Static, because the script's task holds its address and may post only after the wait below
    // has timed out and this function has returned.
    static os_sem finished;
    OS_SEM_CREATE(&finished, "startup.c", 0);
    if (create_task("startup.c", run_script, 0, &finished, 16384, 10) == nullptr) {
        log_printf(LOG_DEBUG, "MAIN: Error starting startup.c thread\n");
        // Posted in place of the task that was not created, so that the checks below find the
        // semaphore ready and do not wait 15 seconds for nothing.
        os_sem_post(&finished);
    }
    // Safe mode does not wait for the script, and a script that is already done needs neither the
    // message nor the wait.
    if (safe_mode != SAFE_MODE_NONE || os_sem_trywait(&finished) == 0) return;
    log_printf(LOG_DEBUG, "MAIN: Wait for startup.c to complete\n");
    // A timeout is only logged: start-up goes on with the next row, and the task is not stopped.
    if (os_sem_timedwait(&finished, wait_seconds * os_ticks_per_second()) != 0)
        log_printf(LOG_DEBUG,
                   "MAIN: Timed out waiting for startup.c to complete, problem with QNC script\n");
}

void start_camera_detection() {
    boot_sticky_vars_create();
    failhand_start();
}

// ---------------------------------------------------------------- the end

void announce_system_up() {
    kernel::process_need_threads(false);
    set_system_up_state(SYSTEM_UP, "system up");
}

void unit_shut_down() {
    constexpr std::int64_t patience_ms = 10'000;
    static kernel::semaphore done;
    const auto store = [](std::intptr_t, void *) {
        set_system_up_state(SYSTEM_STOPPING, "The program was ended");
        boot_clear_count(); // no failure
        shutdown_hooks_run(0);
        done.post();
    };
    if (create_task("shutdown", store, 0, nullptr, 32 * 1024, 9) != nullptr) done.wait(patience_ms);
}

namespace {

// While memory is short nobody new is served, so that those who are connected keep what they need.
void guard_connections(std::uint32_t, void *) {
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

void start_system_monitor() {
    // Both callbacks start only here, almost at the end of the table, so memory is not guarded
    // while the services are coming up.
    timer_add_second_callback(system_monitor, nullptr, 0, "main.c");
    timer_add_second_callback(guard_connections, nullptr, 0, "main.c");
}
