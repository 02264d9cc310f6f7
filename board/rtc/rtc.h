// The real-time clock and the 32-bit words in its battery-backed memory, which survive restarts
// and power cuts. The clock's driver installs its operations; until then reads give 0.
#pragma once

#include <cstdint>

struct rtc_ops {
    int (*init)() = nullptr;       // required
    std::uint32_t memory_size = 0; // battery-backed bytes
    int (*reserve)(std::uint32_t offset, std::uint32_t length) = nullptr;
    // -1 leaves a field as it is. Required.
    void (*set)(int year, int month, int day, int hour, int minute, int second) = nullptr;
    // Null for a field that isn't wanted. Required.
    void (*get)(int *year, int *month, int *day, int *hour, int *minute, int *second) = nullptr;
    int (*write_memory)(std::uint32_t offset, const void *data, std::uint32_t length) = nullptr;
    int (*read_memory)(std::uint32_t offset, void *data, std::uint32_t length) = nullptr;
    std::uint32_t (*seconds)(std::uint32_t *milliseconds) = nullptr;
    std::uint32_t (*counter)() = nullptr;
};

// 1 January 1980, where an illegal clock begins again.
inline constexpr std::uint32_t rtc_earliest = 315'532'800;

int rtc_install_ops(const rtc_ops *ops);
// Installs the driver of this board's clock chip. After i2c_setup; 0, or why the chip doesn't
// answer.
int rtc_install_clock_chip();

void rtc_set_date_time(int year, int month, int day, int hour, int minute, int second);
void rtc_set_date(int year, int month, int day);
void rtc_set_time(int hour, int minute, int second);
// Looks at the clock, where the seconds below go on from the last look.
void rtc_get_date_time(int *year, int *month, int *day, int *hour, int *minute, int *second);
void rtc_get_date(int *year, int *month, int *day);
void rtc_get_time(int *hour, int *minute, int *second);
// Seconds since 1970; 0 when the clock doesn't answer.
std::uint32_t rtc_read_secs_ms(std::uint32_t *milliseconds);
std::uint32_t rtc_read_counter(); // milliseconds, from any beginning

// ---------------------------------------------------------------- battery-backed words
//
// Any context. 0, or the driver's status; a word that can't be read is 0.

// Sets `count` words aside. 0, or OS_EINVAL without a clock that has memory.
int rtc_var_partition(std::uint32_t count = 64);
int rtc_var_read(unsigned n, std::uint32_t *value);
int rtc_var_write(unsigned n, std::uint32_t value);
int rtc_var_write_ptr(unsigned n, const std::uint32_t *value);
