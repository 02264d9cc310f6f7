// What start-up tells about times, drives and the last halt.
#include "board/startup/internal.h"

#include "board/bootwords/bootwords.h"
#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "board/rtc/rtc.h"
#include "fs/posix/descriptor.h"
#include "net/interfaces/interfaces.h"
#include "net/ipv4/ipv4.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"

#include <optional>
#include <string>

namespace {

constexpr const char *date_and_time = "%H:%M:%S %d-%m-%Y";

// Both fields come from the non-volatile record. A reason of 0 stands for no halt, which is why
// find_last_halt tests it before the time.
struct halt {
    std::uint32_t reason;
    std::uint32_t time;
};

// How the last run ended; none after a power cut. The record stays, so it may be an older one's.
std::optional<halt> find_last_halt() {
    halt found{};
    rtc_nv_get_halt_info(&found.reason, &found.time);
    // A halt from before the previous start belongs to an older run. With a previous start at
    // 1000, a record of 900 is dropped and one of 1500 is reported.
    if (found.reason == 0 || found.time < boot_previous_start()) return {};
    return found;
}

} // namespace

void report_start_time() {
    const std::uint32_t now = timer_wall_seconds();
    log_printf(LOG_DEBUG, "MAIN: RTC time %s\n",
               time_text(now, "%I:%M:%S %p, %A %d %B %Y").c_str());
    if (const auto halt = find_last_halt())
        log_printf(LOG_DEBUG, "MAIN: halted at %s, reason %u\n",
                   time_text(halt->time, date_and_time).c_str(), halt->reason);
    log_printf(LOG_DEBUG, "%s\n", time_text(now, "System Startup at %H:%M:%S on %d/%m/%Y").c_str());
}

namespace {

// A server may take a while to give one.
ip_address wait_for_address() {
    // Twelve tries with five seconds after each make a minute at the longest. A link-local address
    // does not end the wait, but if nothing better comes, the caller gets whatever the last query
    // left, which may be such an address or an empty one.
    constexpr int tries = 12;
    constexpr int pause_seconds = 5;
    ip_address address{};
    for (int i = 0; i < tries; ++i) {
        const bool is_there = net_if_addr_get(net_primary_if_get().c_str(), &address) == 0;
        if (is_there && !ip_is_link_local(address)) break;
        OS_SLEEP(pause_seconds * os_ticks_per_second());
    }
    return address;
}

// The start time comes in as the argument, because up to a minute may pass in wait_for_address
// before the line is written. If the file cannot be opened, the line is dropped without a message.
void start_log_task(std::intptr_t started, void *) {
    const std::string address = ip_text(wait_for_address());
    const std::string path = path_join(eeprom_boot.logdrive, "/logs/STARTUP.TXT");
    const posix::descriptor file(path, posix::WRONLY | posix::CREAT | posix::APPEND);
    if (!file) return;
    const std::string when = time_text(static_cast<std::uint32_t>(started), date_and_time);
    // The name is copied into a string of its own while the guard is held; the guard ends with the
    // lambda, before the slow file access.
    const std::string name = [] {
        const sv_guard texts;
        return std::string(sys_unit_name());
    }();
    const std::string line = when + " " + name + " " + hw_config.version + " " + address + "\r\n";
    posix::write(file.fd(), line.data(), line.size());
}

} // namespace

// A line for each start: what ran here, when, and under which address.
void append_start_log() {
    // A task of its own, so that the wait for an address does not hold up the remaining start-up
    // steps. The time is taken here, not in the task.
    create_task("STARTLOG", start_log_task, timer_wall_seconds(), nullptr, 8192, 10);
}

// Writes the halt before the start, so that the user log reads in order of time. When
// find_last_halt has nothing, as after a power cut, only the start is noted.
void note_start_for_users() {
    if (const auto halt = find_last_halt())
        log_printf(LOG_USER, "system shutdown at %s\n",
                   time_text(halt->time, date_and_time).c_str());
    log_printf(LOG_USER, "system startup at %s\n",
               time_text(timer_wall_seconds(), date_and_time).c_str());
}

void report_application_drive() {
    log_printf(LOG_DEBUG, "MAIN: app drive %s (%d)\n", eeprom_boot.appdrive, 0);
}

// Times are kept as 32 bits of seconds.
void report_time_range() {
    log_printf(LOG_DEBUG, "MAIN: Representable time range:\n");
    log_printf(LOG_DEBUG, "MAIN: Earliest time: %s\n",
               time_text(rtc_earliest, date_and_time).c_str());
    // The highest value of 32 unsigned bits, 4294967295 seconds.
    log_printf(LOG_DEBUG, "MAIN: Latest time: %s\n\n",
               time_text(UINT32_MAX, date_and_time).c_str());
}
