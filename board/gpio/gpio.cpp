#include "board/gpio/gpio.h"

#include "platform/chip/chip.h"
#include "platform/chip/map.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"

namespace {

constexpr std::uint32_t set_bits = 4;
constexpr std::uint32_t clear_bits = 8;
constexpr std::uint32_t direction = 12;
constexpr std::uint32_t source_of_pin = 0x80;
constexpr std::uint32_t low_levels_of_bank = 0xe0;
// Beside the source in a pin's byte.
constexpr std::uint8_t source_bits = 0x3f;
constexpr std::uint8_t with_falling = 0x40;
constexpr std::uint8_t without_rising = 0x80;

// The interrupt controller's sources that no other block of the chip uses.
constexpr int first_source = 50;
constexpr int end_of_sources = 64;

bool is_chip_pin(int pin) {
    return pin >= 0 && pin < gpio_chip_pins;
}

std::uint32_t bank_of(int pin) {
    return chip::gpio_base + static_cast<std::uint32_t>(pin) / 32 * 0x20;
}
std::uint32_t mask_of(int pin) {
    return 1U << pin % 32;
}
std::uint32_t low_levels_place(int pin) {
    return chip::gpio_base + low_levels_of_bank + static_cast<std::uint32_t>(pin) / 32 * 4;
}
std::uint32_t source_place(int pin) {
    return chip::gpio_base + source_of_pin + static_cast<std::uint32_t>(pin);
}

} // namespace

void gpio_write(int pin, int level) {
    if (is_chip_pin(pin))
        chip::write32(bank_of(pin) + (level != 0 ? set_bits : clear_bits), mask_of(pin));
}

void gpio_set_output(int pin, int output) {
    if (!is_chip_pin(pin)) return;
    kernel::interrupt_mask masked; // the bank's other pins belong to other drivers
    const std::uint32_t outputs = chip::read32(bank_of(pin) + direction);
    chip::write32(bank_of(pin) + direction,
                  output != 0 ? outputs | mask_of(pin) : outputs & ~mask_of(pin));
}

int gpio_read(int pin) {
    return is_chip_pin(pin) && (chip::read32(bank_of(pin)) & mask_of(pin)) != 0 ? 1 : 0;
}

bool gpio_has_irq(int pin) {
    return is_chip_pin(pin);
}

int gpio_irq_vector(int pin) {
    static int next_source = first_source;
    if (!is_chip_pin(pin)) return -1;
    kernel::interrupt_mask masked;
    if (const int source = chip::read8(source_place(pin)) & source_bits; source != 0) return source;
    if (next_source == end_of_sources) {
        log_printf(LOG_ERROR, "GPIO_DRV: No interrupt source left for pin %d\n", pin);
        return -1;
    }
    chip::write8(source_place(pin), static_cast<std::uint8_t>(next_source));
    return next_source++;
}

void gpio_irq_edges(int pin, int edges) {
    if (!is_chip_pin(pin)) return;
    kernel::interrupt_mask masked;
    chip::write32(low_levels_place(pin), chip::read32(low_levels_place(pin)) & ~mask_of(pin));
    std::uint8_t value = chip::read8(source_place(pin)) & source_bits;
    if ((edges & GPIO_FALLING) != 0) value |= with_falling;
    if ((edges & GPIO_RISING) == 0) value |= without_rising;
    chip::write8(source_place(pin), value);
}

void gpio_irq_low_level(int pin) {
    if (!is_chip_pin(pin)) return;
    kernel::interrupt_mask masked;
    chip::write32(low_levels_place(pin), chip::read32(low_levels_place(pin)) | mask_of(pin));
}

int gpio_describe(int pin, gpio_register *place) {
    if (!is_chip_pin(pin)) return -1;
    *place = {bank_of(pin), mask_of(pin), 4};
    return 0;
}
