// The driver of the board's clock chip, over I2C.
//
// Its memory is read once and kept here, so that interrupt routines may read the words, and write
// them: the transfer then goes on by itself. Between two looks at the chip the kernel's clock tells
// the time.
#include "board/rtc/rtc.h"

#include "board/i2c/i2c.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <ctime>
#include <optional>

namespace {

constexpr std::uint32_t device = 0xd0;
constexpr std::uint32_t memory_begin = 0x10;
constexpr std::uint32_t memory_size = 240;

// Registers 0 to 6, two decimal digits each.
using clock_fields = std::array<int, 7>; // second, minute, hour, day, month, year, century

std::atomic<std::int64_t> lead_ms{0}; // of the chip over the kernel's clock
std::atomic<bool> answers{false};     // the chip has told the time

struct {
    std::array<std::uint8_t, memory_size> bytes{};
    int status = I2C_ERR_BUSY; // 0 once they are read
} memory;

std::int64_t now_ms() {
    return kernel::now_ms() + lead_ms;
}

bool may_wait() {
    return OS_CURRENT_CONTEXT() == OS_CONTEXT_THREAD && !kernel::interrupts_masked();
}

int put_fields(const clock_fields &fields, std::size_t begin, std::size_t end) {
    std::array<std::uint8_t, 7> digits{};
    for (std::size_t i = begin; i < end; ++i)
        digits[i] = static_cast<std::uint8_t>(fields[i] / 10 << 4 | fields[i] % 10);
    return i2c_put_wait(device, 1, static_cast<std::uint32_t>(begin), static_cast<int>(end - begin),
                        &digits[begin]);
}

// Nothing for a date that doesn't exist, or that 32 bits of seconds can't tell.
std::optional<std::int64_t> to_seconds(const clock_fields &fields) {
    std::tm time{};
    time.tm_sec = fields[0];
    time.tm_min = fields[1];
    time.tm_hour = fields[2];
    time.tm_mday = fields[3];
    time.tm_mon = fields[4] - 1;
    time.tm_year = fields[6] * 100 + fields[5] - 1900;
    const std::tm given = time;
    const std::int64_t seconds = timegm(&time); // which corrects what it doesn't find
    const bool exists = time.tm_sec == given.tm_sec && time.tm_min == given.tm_min &&
                        time.tm_hour == given.tm_hour && time.tm_mday == given.tm_mday &&
                        time.tm_mon == given.tm_mon && time.tm_year == given.tm_year;
    if (!exists || seconds <= 0 || seconds > UINT32_MAX) return {};
    return seconds;
}

// The chip's second since 1970; nothing when it doesn't answer.
std::optional<std::int64_t> read_clock() {
    std::array<std::uint8_t, 7> digits{};
    if (i2c_get_wait(device, 1, 0, digits.size(), digits.data()) != 0) return {};
    clock_fields fields{};
    std::ranges::transform(digits, fields.begin(),
                           [](std::uint8_t pair) { return (pair >> 4) * 10 + (pair & 15); });
    answers = true;
    if (const auto seconds = to_seconds(fields)) return seconds;
    log_printf(LOG_ERROR, "RTC_DRV: illegal time %02d%02d-%02d-%02d %02d:%02d:%02d, clock reset\n",
               fields[6], fields[5], fields[4], fields[3], fields[2], fields[1], fields[0]);
    put_fields({0, 0, 0, 1, 1, 80, 19}, 0, fields.size());
    return rtc_earliest;
}

// The chip tells whole seconds. Our milliseconds stay as long as they fit its second.
void follow_clock() {
    const auto second = read_clock();
    if (!second) return;
    const std::int64_t now = now_ms();
    lead_ms += std::clamp(now, *second * 1000, *second * 1000 + 999) - now;
}

void take_over_clock(std::int64_t milliseconds) {
    if (const auto second = read_clock()) lead_ms += *second * 1000 + milliseconds - now_ms();
}

int init() {
    memory.status = i2c_get_wait(device, 1, memory_begin, memory_size, memory.bytes.data());
    take_over_clock(0);
    return memory.status;
}

// Fields that stay aren't written: the chip may count them on meanwhile.
void set(int year, int month, int day, int hour, int minute, int second) {
    const clock_fields fields = {
        second, minute, hour, day, month, year < 0 ? -1 : year % 100, year < 0 ? -1 : year / 100};
    for (std::size_t begin = 0; begin < fields.size(); ++begin) {
        std::size_t end = begin;
        while (end < fields.size() && fields[end] >= 0) ++end;
        if (end > begin) put_fields(fields, begin, end);
        begin = end;
    }
    take_over_clock(second < 0 ? now_ms() % 1000 : 0); // a second begins when it is set
}

void get(int *year, int *month, int *day, int *hour, int *minute, int *second) {
    if (may_wait()) follow_clock();
    const std::time_t seconds = now_ms() / 1000;
    std::tm time{};
    gmtime_r(&seconds, &time);
    const auto store = [](int *place, int value) {
        if (place != nullptr) *place = value;
    };
    store(year, time.tm_year + 1900);
    store(month, time.tm_mon + 1);
    store(day, time.tm_mday);
    store(hour, time.tm_hour);
    store(minute, time.tm_min);
    store(second, time.tm_sec);
}

std::uint32_t seconds(std::uint32_t *milliseconds) {
    if (!answers) return 0;
    const std::int64_t now = now_ms();
    if (milliseconds != nullptr) *milliseconds = static_cast<std::uint32_t>(now % 1000);
    return static_cast<std::uint32_t>(now / 1000);
}

std::uint32_t counter() {
    return static_cast<std::uint32_t>(kernel::now_ms());
}

bool is_inside(std::uint32_t offset, std::uint32_t length) {
    return offset <= memory_size && length <= memory_size - offset;
}

int reserve(std::uint32_t offset, std::uint32_t length) {
    return is_inside(offset, length) ? 0 : I2C_ERR_BADPARM;
}

int read_memory(std::uint32_t offset, void *data, std::uint32_t length) {
    if (!is_inside(offset, length)) return I2C_ERR_BADPARM;
    if (memory.status != 0) return memory.status;
    kernel::interrupt_mask masked;
    std::memcpy(data, &memory.bytes[offset], length);
    return 0;
}

int write_memory(std::uint32_t offset, const void *data, std::uint32_t length) {
    if (!is_inside(offset, length)) return I2C_ERR_BADPARM;
    {
        kernel::interrupt_mask masked;
        std::memcpy(&memory.bytes[offset], data, length);
    }
    const std::uint32_t place = memory_begin + offset;
    const int count = static_cast<int>(length);
    const void *const kept = &memory.bytes[offset];
    if (may_wait()) return i2c_put_wait(device, 1, place, count, kept);
    return i2c_put_nowait(device, 1, place, count, kept, nullptr, nullptr, 0);
}

constexpr rtc_ops ops = {
    .init = init,
    .memory_size = memory_size,
    .reserve = reserve,
    .set = set,
    .get = get,
    .write_memory = write_memory,
    .read_memory = read_memory,
    .seconds = seconds,
    .counter = counter,
};

} // namespace

int rtc_install_clock_chip() {
    rtc_install_ops(&ops);
    return init();
}
