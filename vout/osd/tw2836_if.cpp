#include "platform/chip/chip.h"
#include "platform/kernel/kernel.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "vout/osd/tw2836_internal.h"

#include <atomic>

namespace {

constexpr int registers_of_page = 256;

std::atomic<const tw2836_page *> bus{nullptr};
std::atomic<int> chips{0};

const tw2836_page *find_page(int device, int number, const char *what) {
    if (device < 0 || device >= chips) {
        log_printf(LOG_DEBUG, "TW2836_IF: Bad device num (%d) for %s\n", device, what);
        return nullptr;
    }
    if (number < 0 || number >= tw2836_pages * registers_of_page) return nullptr;
    return bus.load() + device * tw2836_pages + number / registers_of_page;
}

} // namespace

void tw2836_set_bus(const tw2836_page *pages, int count) {
    bus = pages;
    chips = count;
}

int tw2836_reg_write(int device, int number, int value) {
    const tw2836_page *const page = find_page(device, number, "write");
    if (page == nullptr) return -1;
    kernel::interrupt_mask masked;
    chip::write8(page->address, static_cast<std::uint8_t>(number));
    chip::write8(page->data, static_cast<std::uint8_t>(value));
    return 0;
}

int tw2836_reg_read(int device, int number) {
    const tw2836_page *const page = find_page(device, number, "read");
    if (page == nullptr) return 0;
    kernel::interrupt_mask masked;
    chip::write8(page->address, static_cast<std::uint8_t>(number));
    return chip::read8(page->data);
}

namespace tw2836 {

bool run(int device, int number, int command) {
    constexpr int busy = 0x80;
    constexpr std::uint32_t patience = 20'000 * chip::ticks_per_us; // afterwards it is dead
    tw2836_reg_write(device, number, command | busy);
    const std::uint32_t begin = chip::hw_ticks();
    while ((tw2836_reg_read(device, number) & busy) != 0)
        if (chip::hw_ticks() - begin >= patience) return false;
    return true;
}

} // namespace tw2836

int tw2836_fill(int device, std::uint32_t colour, int x, int y, int width, int lines) {
    using namespace tw2836;
    x &= ~3;
    width &= ~3;
    if (width <= 0 || lines <= 0) return 0;
    for (int n = 0; n < 4; ++n)
        tw2836_reg_write(device, pixels + n, static_cast<int>(colour >> 8 * n & 0xff));
    const int first = y / 2;
    const int last = (y + lines - 1) / 2;
    tw2836_reg_write(device, begin_column, x / 4);
    tw2836_reg_write(device, end_column, (x + width - 1) / 4);
    tw2836_reg_write(device, begin_line, first);
    tw2836_reg_write(device, end_line, last);
    tw2836_reg_write(device, high_bits, last >> 8 | first >> 8 << 2);
    return run(device, command, fill_block) ? 0 : -1;
}
