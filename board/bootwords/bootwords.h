// The words of the clock's battery memory that survive a restart: how often the unit started
// lately, why it went down, where its last assertion failed, and what some services must not
// forget.
//
// Words can be read and written in any context; the rest is for threads. Without a clock they
// read 0.
#pragma once

#include <cstdint>

// Which word holds what. Other units' tools read them by number.
enum boot_word : unsigned {
    BOOT_WORD_SHUTDOWN_CODE = 3, // why the unit restarted itself: 100 a shutdown, 201 the watchdog
    BOOT_WORD_ARCHIVE_RESULT = 16, // of the last archive by FTP: 1 it failed, 2 it succeeded
    BOOT_WORD_SET_RESULTS = 22,    // of timers and key switch (alarms/setstate)
    BOOT_WORD_GEN_FLAGS = 23,
    BOOT_WORD_TOTAL_SECS = 24, // how long the unit has run in all
    BOOT_WORD_OVERRIDE_TIME = 25,
    BOOT_WORD_FORCED_SET_TIME = 26,
    BOOT_WORD_FORCED_UNSET_TIME = 27,
    BOOT_WORD_SYSTEM_STATE_TIME = 28,
    BOOT_WORD_RECORD_FLAGS = 29,
    BOOT_WORD_30 = 30,
    BOOT_WORD_COUNTERS = 31,
    BOOT_WORD_STICKY_CAM_FAIL = 32, // two words, the low one first
    BOOT_WORD_RUN_START = 34,       // of recording into a store that is filled once
    BOOT_WORD_RUN_COUNT = 35,
    BOOT_WORD_ASSERT_FILE = 36, // four words
    BOOT_WORD_ASSERT_LINE = 40,
    BOOT_WORD_LAST_HALT_TIME = 41,
    BOOT_WORD_HALT_MAGIC = 42,
    BOOT_WORD_HALT_REASON = 43,
    BOOT_WORD_HALT_TIME = 44,
    BOOT_WORD_MAGIC = 45,
    BOOT_WORD_BOOT_COUNT = 46,
    BOOT_WORD_LAST_BOOT_TIME = 47,
    BOOT_WORDS = 48,
};

// In BOOT_WORD_RUN_COUNT: the rest is the number of partitions that were begun since.
inline constexpr std::uint32_t BOOT_RUN_COUNTS = 0x80000000;

std::uint32_t boot_word_read(unsigned word);
void boot_word_write(unsigned word, std::uint32_t value);

// The general flags.
enum boot_flag : std::uint32_t {
    BOOT_FLAG_RESTARTS_UNCOUNTED = 0x1,
    BOOT_FLAG_CLOCK_IS_GUESSED = 0x2, // by the last recording (sysvars/clock)
    BOOT_FLAG_LAST_ON_IS_KNOWN = 0x8, // by BOOT_WORD_LAST_HALT_TIME
    // What protects the unit, which must not open when the drive that holds it can't be read.
    BOOT_FLAG_TELNET_USERS = 0x100,
    BOOT_FLAG_SERIAL_USERS = 0x200,
    BOOT_FLAG_WEB_REALMS = 0x400,
};
bool boot_flag_is_set(boot_flag flag);
void boot_flag_set(boot_flag flag, bool on);

// ---------------------------------------------------------------- the reboot check

// Once at each start: counts restarts that come within an hour of the last one and says how to
// start, as a safe_mode_reason (board/hwconfig). The calibration record knows how many are too
// many.
int check_reboot();
// When the unit started the last time before this one, as far as that was counted.
std::uint32_t boot_previous_start();

// The next start is in safe mode, as an operator asked.
void boot_force_safe_mode();
void boot_clear_count();

// ---------------------------------------------------------------- the last halt

void boot_store_halt(std::uint32_t reason, std::uint32_t time);
// What was stored; without that, reason 0 and the present time, which are stored then.
void rtc_nv_get_halt_info(std::uint32_t *reason, std::uint32_t *time);

// ---------------------------------------------------------------- the last assertion

// The first 16 characters of the file's name are kept.
void boot_store_assertion(const char *file, int line);
void boot_read_assertion(char (&file)[17], int *line);

// ---------------------------------------------------------------- counters

// The first counts restarts, the second belongs to the services. Both stop at 255.
enum boot_counter : unsigned { BOOT_COUNTER_REBOOTS = 0, BOOT_COUNTER_EVENTS = 1 };
void boot_counter_increment(boot_counter counter);
void boot_counter_decrement(boot_counter counter);
std::uint8_t boot_counter_take(boot_counter counter); // reads and clears

// ---------------------------------------------------------------- cameras that once failed

std::uint64_t boot_sticky_cam_fail();
// Adds to the mask that is kept across restarts.
void boot_merge_sticky_cam_fail(std::uint64_t mask);
void boot_clear_sticky_cam_fail();
// The variables "sticky_cam_fail_mask" and "sticky_cam_fail_string".
void boot_sticky_vars_create();
