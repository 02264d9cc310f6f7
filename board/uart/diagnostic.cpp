// Characters out and in without interrupts, on COM2.
#include "board/uart/internal.h"

#include "platform/kernel/kernel.h"

namespace serial {

namespace {

// A line on which nothing moves mustn't stop the unit.
constexpr std::uint32_t patience = 100'000 * chip::ticks_per_us;

template <typename Condition> bool wait_for(Condition &&condition) {
    const std::uint32_t begin = chip::hw_ticks();
    while (!condition())
        if (chip::hw_ticks() - begin > patience) return false;
    return true;
}

bool put_character(const port &line, char character) {
    kernel::interrupt_mask masked;
    if (!wait_for([&] { return accepts_more(line); })) return false;
    line.put(data, static_cast<std::uint8_t>(character));
    return true;
}

} // namespace

} // namespace serial

void uart_diagnostic_write(const char *text, std::size_t length) {
    const serial::port &line = serial::ports[1];
    for (std::size_t n = 0; n < length; ++n)
        if (!serial::put_character(line, text[n])) return;
    serial::wait_for([&] { return (line.get(serial::line_status) & serial::all_sent) != 0; });
}

int uart_diagnostic_read() {
    const serial::port &line = serial::ports[1];
    while ((line.get(serial::line_status) & serial::data_ready) == 0) kernel::thread_yield();
    return line.get(serial::data);
}
