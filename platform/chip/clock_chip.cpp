#include "platform/chip/clock_chip.h"

#include <cstdlib>
#include <ctime>
#include <utility>

namespace chip {

namespace {

constexpr std::size_t clock_registers = 7;
constexpr std::size_t memory_begin = 0x10;

// Bytes 0 to 7 of the battery memory: how far the clock is ahead of the host's, in milliseconds.
constexpr std::uint32_t lead_offset = 0;

std::uint8_t to_digits(int value) {
    return static_cast<std::uint8_t>(value / 10 << 4 | value % 10);
}
int from_digits(std::uint8_t digits) {
    return (digits >> 4) * 10 + (digits & 15);
}

} // namespace

// A host without a battery has its time only from the network, maybe after this clock was set. When
// its own is set to about what this one tells, it was the host's that was wrong, and the lead goes:
// else this clock would leap by it. Any other step, as after a pause, is followed.
void clock_chip::look_at_host() {
    const std::int64_t start = wires_.milliseconds() - wires_.uptime();
    const std::int64_t step = start - std::exchange(host_start_, start);
    std::int64_t lead = 0;
    wires_.read(lead_offset, &lead, sizeof lead);
    if (std::abs(lead - step) >= std::abs(lead / 4)) return;
    lead = 0;
    wires_.write(lead_offset, &lead, sizeof lead);
}

std::int64_t clock_chip::time() const {
    std::int64_t lead = 0;
    wires_.read(lead_offset, &lead, sizeof lead);
    return wires_.milliseconds() + lead;
}

void clock_chip::latch_time() {
    look_at_host();
    const std::time_t seconds = time() / 1000;
    std::tm now{};
    gmtime_r(&seconds, &now);
    const int year = now.tm_year + 1900;
    const std::array fields = {now.tm_sec,     now.tm_min, now.tm_hour, now.tm_mday,
                               now.tm_mon + 1, year % 100, year / 100};
    for (std::size_t n = 0; n < clock_registers; ++n) bytes_[n] = to_digits(fields[n]);
}

void clock_chip::set_time() {
    std::tm set{};
    set.tm_sec = from_digits(bytes_[0]);
    set.tm_min = from_digits(bytes_[1]);
    set.tm_hour = from_digits(bytes_[2]);
    set.tm_mday = from_digits(bytes_[3]);
    set.tm_mon = from_digits(bytes_[4]) - 1;
    set.tm_year = from_digits(bytes_[6]) * 100 + from_digits(bytes_[5]) - 1900;
    const std::int64_t part = written_[0] ? 0 : time() % 1000;
    const std::int64_t lead = std::int64_t{timegm(&set)} * 1000 + part - wires_.milliseconds();
    wires_.write(lead_offset, &lead, sizeof lead);
}

void clock_chip::start(bool read) {
    if (read) return;
    number_comes_ = true;
    latch_time();
    written_ = {};
}

bool clock_chip::take(std::uint8_t byte) {
    if (number_comes_) {
        number_ = byte;
        number_comes_ = false;
        return true;
    }
    bytes_[number_] = byte;
    written_[number_++] = true;
    return true;
}

std::uint8_t clock_chip::give() {
    const std::uint8_t number = number_++;
    if (number >= memory_begin) wires_.read(number, &bytes_[number], 1);
    return bytes_[number];
}

void clock_chip::stop() {
    bool clock_written = false;
    for (std::size_t n = 0; n < clock_registers; ++n) clock_written |= written_[n];
    if (clock_written) set_time();
    for (std::size_t begin = memory_begin; begin < written_.size(); ++begin) {
        std::size_t end = begin;
        while (end < written_.size() && written_[end]) ++end;
        if (end == begin) continue;
        wires_.write(static_cast<std::uint32_t>(begin), &bytes_[begin], end - begin);
        begin = end;
    }
    written_ = {};
}

} // namespace chip
