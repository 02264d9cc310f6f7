// Once a second: are the known devices alive, and are there new ones?
#include "telemetry/cbus/internal.h"

#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"

#include <atomic>

namespace cbus {

namespace {

// Where boards are looked for after the start. Others tell of themselves.
constexpr std::array<std::uint8_t, 19> searched = {96,  97,  98,  160, 161, 162, 163, 164, 165, 166,
                                                   167, 168, 169, 170, 171, 172, 173, 174, 175};
constexpr int quick_rounds = 3;

std::atomic<int> rounds{0}; // of the search

// Used by "CBUS" only.
struct {
    std::uint8_t device = 0; // whose sign of life is awaited
    std::int64_t since_ms = 0;
    int wait = 0;
    int misses = 0;
} question;
std::uint8_t cursor = 0;
int search_countdown = 0;
std::size_t next_searched = 0;

void ask() {
    constexpr int patience = 3;
    question.wait = patience;
    request_status(question.device);
}

// True while the answer is awaited.
bool await_answer() {
    if (question.device == 0) return false;
    const device asked = (*devices.lock())[question.device];
    if (asked.last_seen_ms >= question.since_ms) {
        question.device = 0;
        return false;
    }
    if (question.wait-- > 0) return true;
    constexpr int most_misses = 10;
    if (asked.online && ++question.misses < most_misses) {
        log_printf(LOG_DEBUG, "CBUS_GEN: is %d alive ?\n", question.device);
        ask();
        return true;
    }
    remove_device(question.device);
    question.device = 0;
    return false;
}

void search() {
    request_status(searched[next_searched]);
    next_searched = (next_searched + 1) % searched.size();
    if (next_searched == 0 && rounds < quick_rounds) ++rounds;
}

void ask_next_silent() {
    constexpr std::int64_t silence_ms = 60'000;
    const std::int64_t now = kernel::now_ms();
    const auto all = devices.lock();
    for (int n = 1; n < no_address; ++n) {
        const auto address = static_cast<std::uint8_t>((cursor + n - 1) % (no_address - 1) + 1);
        const device &each = (*all)[address];
        if (each.type == 0 || now - each.last_seen_ms <= silence_ms) continue;
        cursor = address;
        question = {address, now, 0, 0};
        ask();
        return;
    }
    cursor = 0;
}

} // namespace

void poll() {
    if (await_answer()) return;
    if (search_countdown > 0) {
        if (--search_countdown == 0) search();
        return;
    }
    constexpr int slow = 20;
    search_countdown = rounds < quick_rounds ? 1 : slow;
    ask_next_silent();
}

void search_anew() {
    rounds = 0;
}

} // namespace cbus

using namespace cbus;

int cbus_device_check(int address) {
    if (!is_address(address)) return 0;
    wait_for_address();
    const auto now = [address] { return (*devices.lock())[static_cast<std::size_t>(address)]; };
    const auto wait_until = [](auto condition) {
        constexpr int ticks = 10;
        for (int n = 0; n < 4 && !condition(); ++n) OS_SLEEP(ticks);
        return condition();
    };
    const std::uint32_t before = now().reports;
    const auto has_answered = [&] { return now().reports != before; };
    for (int tries = 2; tries > 0 && !has_answered(); --tries) {
        request_status(static_cast<std::uint8_t>(address), true);
        wait_until(has_answered);
    }
    if (!has_answered() || !now().online) return 0;
    if (is_input_board(address)) wait_until([&now] { return now().inputs_known; });
    return 1;
}
