#include "board/bootwords/bootwords.h"

#include "board/rtc/rtc.h"
#include "runtime/sync/sync.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace {

constexpr std::uint32_t valid = 0x12345678;

// Guards words that are read, changed and written back.
os_mutex changing;

std::uint32_t now() {
    return rtc_read_secs_ms(nullptr);
}

// Each counter is one byte of the word, the first the lowest.
template <typename Change> std::uint8_t change_counter(boot_counter counter, Change change) {
    const os_mutex_guard guard(changing);
    const unsigned shift = 8 * counter;
    const std::uint32_t word = boot_word_read(BOOT_WORD_COUNTERS);
    const auto old = static_cast<std::uint8_t>(word >> shift);
    const std::uint32_t next = static_cast<std::uint8_t>(change(old));
    if (next != old)
        boot_word_write(BOOT_WORD_COUNTERS, (word & ~(0xffU << shift)) | next << shift);
    return old;
}

} // namespace

std::uint32_t boot_word_read(unsigned word) {
    std::uint32_t value = 0;
    rtc_var_read(word, &value);
    return value;
}

void boot_word_write(unsigned word, std::uint32_t value) {
    rtc_var_write(word, value);
}

bool boot_flag_is_set(boot_flag flag) {
    return (boot_word_read(BOOT_WORD_GEN_FLAGS) & flag) != 0;
}

void boot_flag_set(boot_flag flag, bool on) {
    const os_mutex_guard guard(changing);
    const std::uint32_t flags = boot_word_read(BOOT_WORD_GEN_FLAGS);
    const std::uint32_t changed = on ? flags | flag : flags & ~flag;
    if (changed != flags) boot_word_write(BOOT_WORD_GEN_FLAGS, changed);
}

// ---------------------------------------------------------------- the last halt

void boot_store_halt(std::uint32_t reason, std::uint32_t time) {
    boot_word_write(BOOT_WORD_HALT_REASON, reason);
    boot_word_write(BOOT_WORD_HALT_TIME, time);
    boot_word_write(BOOT_WORD_HALT_MAGIC, valid);
}

void rtc_nv_get_halt_info(std::uint32_t *reason, std::uint32_t *time) {
    if (boot_word_read(BOOT_WORD_HALT_MAGIC) != valid) {
        const std::uint32_t present = now();
        boot_word_write(BOOT_WORD_LAST_HALT_TIME, present);
        boot_store_halt(0, present);
    }
    *reason = boot_word_read(BOOT_WORD_HALT_REASON);
    *time = boot_word_read(BOOT_WORD_HALT_TIME);
}

// ---------------------------------------------------------------- the last assertion

void boot_store_assertion(const char *file, int line) {
    std::array<std::uint32_t, 4> words{};
    std::memcpy(words.data(), file, strnlen(file, sizeof words));
    for (unsigned n = 0; n < words.size(); ++n)
        boot_word_write(BOOT_WORD_ASSERT_FILE + n, words[n]);
    boot_word_write(BOOT_WORD_ASSERT_LINE, static_cast<std::uint32_t>(line));
}

void boot_read_assertion(char (&file)[17], int *line) {
    for (unsigned n = 0; n < 4; ++n) {
        const std::uint32_t word = boot_word_read(BOOT_WORD_ASSERT_FILE + n);
        std::memcpy(file + 4 * n, &word, sizeof word);
    }
    file[16] = 0;
    *line = static_cast<int>(boot_word_read(BOOT_WORD_ASSERT_LINE));
}

// ---------------------------------------------------------------- counters

void boot_counter_increment(boot_counter counter) {
    change_counter(counter, [](std::uint8_t old) { return std::min(old + 1, 255); });
}

void boot_counter_decrement(boot_counter counter) {
    change_counter(counter, [](std::uint8_t old) { return std::max(old - 1, 0); });
}

std::uint8_t boot_counter_take(boot_counter counter) {
    return change_counter(counter, [](std::uint8_t) { return 0; });
}
