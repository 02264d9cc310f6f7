/*
 * Passes clock calls on to the installed driver's operations, and lays numbered 32-bit words over
 * the driver's memory. One shared state holds the operations, the number of words and where they
 * begin. The driver has to be installed first and the words set aside after it; before that, no
 * word number is valid.
 */
#include "board/rtc/rtc.h"

#include "runtime/logger/logger.h"
#include "runtime/threads/errors.h"

#include <algorithm>

namespace {

struct {
    const rtc_ops *ops = nullptr;
    std::uint32_t variables = 0;
    std::uint32_t area = 0; // where they begin in the memory
} state;

constexpr std::uint32_t size = sizeof(std::uint32_t);

bool is_variable(unsigned n) {
    return state.ops != nullptr && n < state.variables;
}

} // namespace

int rtc_install_ops(const rtc_ops *ops) {
    // Just these three are required; the optional operations are checked where they are used.
    if (ops == nullptr || ops->init == nullptr || ops->set == nullptr || ops->get == nullptr)
        return OS_EINVAL;
    // The new driver's memory may have another size, so the words must be set aside again. Only
    // the pointer is kept: the operations must outlive their use.
    state = {ops, 0, 0};
    return 0;
}

void rtc_set_date_time(int year, int month, int day, int hour, int minute, int second) {
    if (state.ops != nullptr) state.ops->set(year, month, day, hour, minute, second);
}

void rtc_set_date(int year, int month, int day) {
    rtc_set_date_time(year, month, day, -1, -1, -1);
}

void rtc_set_time(int hour, int minute, int second) {
    rtc_set_date_time(-1, -1, -1, hour, minute, second);
}

void rtc_get_date_time(int *year, int *month, int *day, int *hour, int *minute, int *second) {
    if (state.ops != nullptr) state.ops->get(year, month, day, hour, minute, second);
}

void rtc_get_date(int *year, int *month, int *day) {
    rtc_get_date_time(year, month, day, nullptr, nullptr, nullptr);
}

void rtc_get_time(int *hour, int *minute, int *second) {
    rtc_get_date_time(nullptr, nullptr, nullptr, hour, minute, second);
}

std::uint32_t rtc_read_secs_ms(std::uint32_t *milliseconds) {
    // Cleared here because a driver may return 0 without touching it, as the clock chip's does
    // before the chip has answered.
    if (milliseconds != nullptr) *milliseconds = 0;
    if (state.ops == nullptr || state.ops->seconds == nullptr) return 0;
    return state.ops->seconds(milliseconds);
}

std::uint32_t rtc_read_counter() {
    return state.ops != nullptr && state.ops->counter != nullptr ? state.ops->counter() : 0;
}

// The words take the top of the memory.
int rtc_var_partition(std::uint32_t count) {
    if (state.ops == nullptr || state.ops->reserve == nullptr) return OS_EINVAL;
    // Asking for more than fits isn't an error: 240 bytes hold 60 words, so a count of 64 becomes
    // 60.
    state.variables = std::min(count, state.ops->memory_size / size);
    // 48 words in 240 bytes begin at 240 - 192 = 48; word 47 then takes bytes 236 to 239, the last
    // ones.
    state.area = state.ops->memory_size - state.variables * size;
    return state.ops->reserve(state.area, state.variables * size);
}

int rtc_var_read(unsigned n, std::uint32_t *value) {
    *value = 0;
    if (is_variable(n)) {
        if (state.ops->read_memory == nullptr) return OS_EINVAL;
        return state.ops->read_memory(state.area + n * size, value, size);
    }
    log_printf(LOG_DEBUG,
               "RTC_DRV: Attempt to read system variable %d, var num outside valid range\n", n);
    return OS_EINVAL;
}

int rtc_var_write(unsigned n, std::uint32_t value) {
    // The pointer is good only until this returns, so a driver whose transfer goes on later must
    // copy the word first.
    return rtc_var_write_ptr(n, &value);
}

int rtc_var_write_ptr(unsigned n, const std::uint32_t *value) {
    if (is_variable(n)) {
        if (state.ops->write_memory == nullptr) return OS_EINVAL;
        return state.ops->write_memory(state.area + n * size, value, size);
    }
    log_printf(LOG_DEBUG,
               "RTC_DRV: Attempt to write system variable %d (value %d), var num outside valid "
               "range\n",
               n, *value);
    return OS_EINVAL;
}
