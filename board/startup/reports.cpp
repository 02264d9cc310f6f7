// What start-up tells about times, drives and the last halt.
#include "board/startup/internal.h"

#include "board/bootwords/bootwords.h"
#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "board/rtc/rtc.h"
#include "fs/posix/posix.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"

#include <array>
#include <cstdio>
#include <optional>
#include <string>

namespace {

constexpr const char *date_and_time = "%H:%M:%S %d-%m-%Y";

struct halt {
    std::uint32_t reason;
    std::uint32_t time;
};

// How the last run ended; none after a power cut. The record stays, so it may be an older one's.
std::optional<halt> find_last_halt() {
    halt found{};
    rtc_nv_get_halt_info(&found.reason, &found.time);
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

// A line for each start: what ran here, when, and under which address.
void append_start_log() {
    const std::string path = path_join(eeprom_boot.logdrive, "/logs/STARTUP.TXT");
    const int file = posix::open(path.c_str(), posix::WRONLY | posix::CREAT | posix::APPEND);
    if (file < 0) return;
    const eeprom_address &ip = eeprom_boot.eth0_ip;
    std::array<char, 160> line{};
    const int length =
        std::snprintf(line.data(), line.size(), "%s %s %s %u.%u.%u.%u\r\n",
                      time_text(timer_wall_seconds(), date_and_time).c_str(), sys_unit_name(),
                      hw_config.version.c_str(), ip[0], ip[1], ip[2], ip[3]);
    posix::write(file, line.data(), static_cast<std::size_t>(length));
    posix::close(file);
}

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
    log_printf(LOG_DEBUG, "MAIN: Latest time: %s\n\n",
               time_text(UINT32_MAX, date_and_time).c_str());
}
