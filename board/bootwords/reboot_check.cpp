#include "board/bootwords/bootwords.h"
#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "board/rtc/rtc.h"
#include "runtime/logger/logger.h"

namespace {

constexpr std::uint32_t initialised = 0x12345678;
constexpr std::uint32_t forced = 240; // a count that only an operator's request sets
constexpr std::int64_t quick_seconds = 3601;
constexpr std::uint32_t default_limit = 15;

std::uint32_t previous_start = 0;

int first_start() {
    for (unsigned word = 0; word < BOOT_WORDS; ++word) boot_word_write(word, 0);
    log_printf(LOG_DEBUG, "RTC_DRV: First time in, setting BOOT magic number\n");
    boot_word_write(BOOT_WORD_MAGIC, initialised);
    return SAFE_MODE_INIT;
}

int count_quick_restart(std::uint32_t count, std::uint32_t limit) {
    ++count;
    log_printf(LOG_DEBUG, "RTC_DRV: boot_count incremented to  %d\n", static_cast<int>(count));
    if (count < limit) {
        boot_word_write(BOOT_WORD_BOOT_COUNT, count);
        return SAFE_MODE_NONE;
    }
    log_printf(LOG_DEBUG, "RTC_DRV: max reboot count exceeded\n");
    boot_clear_count();
    return SAFE_MODE_REBOOTS;
}

} // namespace

int check_reboot() {
    const std::uint32_t magic = boot_word_read(BOOT_WORD_MAGIC);
    const std::uint32_t last = boot_word_read(BOOT_WORD_LAST_BOOT_TIME);
    const std::uint32_t count = boot_word_read(BOOT_WORD_BOOT_COUNT);
    const std::uint32_t flags = boot_word_read(BOOT_WORD_GEN_FLAGS);
    const std::uint32_t now = rtc_read_secs_ms(nullptr);
    log_printf(LOG_DEBUG, "RTC_COMMON: check_reboot, BOOT_MAGIC = 0x%X\n", magic);
    log_printf(LOG_DEBUG,
               "RTC_COMMON: check_reboot, LAST_BOOT_TIME = %u (current time = %u, diff = %d)\n",
               last, now, static_cast<int>(now - last));
    log_printf(LOG_DEBUG, "RTC_COMMON: check_reboot, BOOT_COUNT = %d\n", static_cast<int>(count));
    log_printf(LOG_DEBUG, "RTC_COMMON: check_reboot, GEN_FLAGS = 0x%X\n", flags);

    previous_start = last;
    const bool counts = (flags & BOOT_FLAG_RESTARTS_UNCOUNTED) == 0;
    if (counts) boot_word_write(BOOT_WORD_LAST_BOOT_TIME, now);
    if (magic != initialised) return first_start();
    if (counts) boot_counter_increment(BOOT_COUNTER_REBOOTS);

    if (count >= forced) {
        log_printf(LOG_DEBUG, "RTC_DRV: max reboot count exceeded - forced engmode\n");
        boot_clear_count();
        return SAFE_MODE_USER;
    }
    const std::uint32_t limit =
        eeprom_cal.max_reboots != 0 ? eeprom_cal.max_reboots : default_limit;
    if (count >= limit) {
        log_printf(LOG_DEBUG, "RTC_DRV: max reboot count exceeded - engmode\n");
        boot_clear_count();
        return SAFE_MODE_REBOOTS;
    }
    if (!counts) return SAFE_MODE_NONE;
    // A clock that went backwards counts as a quick restart: it may be the fault that restarts us.
    if (std::int64_t{now} - last < quick_seconds) return count_quick_restart(count, limit);
    log_printf(LOG_DEBUG, "RTC_DRV: reset boot count\n");
    boot_clear_count();
    return SAFE_MODE_NONE;
}

std::uint32_t boot_previous_start() {
    return previous_start;
}

void boot_force_safe_mode() {
    boot_word_write(BOOT_WORD_BOOT_COUNT, forced);
}
void boot_clear_count() {
    boot_word_write(BOOT_WORD_BOOT_COUNT, 0);
}
