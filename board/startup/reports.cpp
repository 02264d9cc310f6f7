// What start-up tells about times, drives and the last halt.
#include "board/startup/steps.h"

#include "board/bootwords/bootwords.h"
#include "board/eeprom/eeprom.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"

#include <array>
#include <ctime>

namespace {

using time_text = std::array<char, 64>;

time_text format_time(const char *format, std::uint32_t seconds) {
    const std::time_t time = seconds;
    std::tm parts{};
    gmtime_r(&time, &parts);
    time_text text{};
    std::strftime(text.data(), text.size(), format, &parts);
    return text;
}

} // namespace

void report_start_time() {
    const std::uint32_t now = timer_wall_seconds();
    log_printf(LOG_DEBUG, "MAIN: RTC time %s\n",
               format_time("%I:%M:%S %p, %A %d %B %Y", now).data());
    std::uint32_t reason = 0;
    std::uint32_t halted = 0;
    rtc_nv_get_halt_info(&reason, &halted);
    log_printf(LOG_DEBUG, "MAIN: last halt %s, reason %u\n",
               format_time("%H:%M:%S %d-%m-%Y", halted).data(), reason);
    log_printf(LOG_DEBUG, "%s\n",
               format_time("System Startup at %H:%M:%S on %d/%m/%Y", now).data());
}

void report_application_drive() {
    log_printf(LOG_DEBUG, "MAIN: app drive %s (%d)\n", eeprom_boot.appdrive, 0);
}

// Times are kept as 32 bits of seconds.
void report_time_range() {
    log_printf(LOG_DEBUG, "MAIN: Representable time range:\n");
    log_printf(LOG_DEBUG, "MAIN: Earliest time: %s\n", format_time("%H:%M:%S %d-%m-%Y", 0).data());
    log_printf(LOG_DEBUG, "MAIN: Latest time: %s\n\n",
               format_time("%H:%M:%S %d-%m-%Y", UINT32_MAX).data());
}
