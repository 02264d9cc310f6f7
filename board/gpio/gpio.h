// The board's numbered pins. 0 to 95 are the chip's own; higher numbers lie on expander banks,
// which this board hasn't got: they read 0 and take nothing. Any context.
#pragma once

#include <cstdint>

inline constexpr int gpio_chip_pins = 96;

// The level that the pin has while it is an output. Set it before the direction, so that the line
// doesn't twitch.
void gpio_write(int pin, int level);
void gpio_set_output(int pin, int output); // 1 output, 0 input
int gpio_read(int pin);

bool gpio_has_irq(int pin);
// The vector that the pin's edges raise; -1 when it has none. A pin gets one when it is first asked
// for, and keeps it. Until gpio_irq_edges says something else, rising edges count.
int gpio_irq_vector(int pin);
enum gpio_edges { GPIO_NO_EDGE = 0, GPIO_RISING = 1, GPIO_FALLING = 2 };
void gpio_irq_edges(int pin, int edges);
// The pin interrupts as long as it is low, whatever its edges do. To be called again once an
// interrupt has been served, before its vector is unmasked: the cause may still be there.
void gpio_irq_low_level(int pin);

// The board's chain of shift registers. Hexadecimal digits in pairs go in, most significant bit
// first, and hold from the end on. The second one lets the chain's outputs drive their lines.
void gpio_shift_out_hex(const char *digits);
void gpio_serial_set_line(bool on);

// Where the pin's level can be read and written directly, for readers that clock a line themselves.
struct gpio_register {
    std::uint32_t address;
    std::uint32_t mask;
    unsigned width; // bytes
};
// 0, or -1 for a pin that isn't the chip's own.
int gpio_describe(int pin, gpio_register *place);
