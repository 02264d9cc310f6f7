#include "board/gpio/gpio.h"

#include <string_view>

namespace {

constexpr int enable_pin = 80;
constexpr int clock_pin = 81;
constexpr int strobe_pin = 82;
constexpr int data_pin = 83;

int value_of(char digit) {
    constexpr std::string_view digits = "0123456789abcdef";
    if (digit >= 'A' && digit <= 'F') digit += 'a' - 'A';
    const auto value = digits.find(digit);
    return value == digits.npos ? 0 : static_cast<int>(value);
}

void pulse(int pin) {
    gpio_write(pin, 1);
    gpio_write(pin, 0);
}

} // namespace

void gpio_shift_out_hex(const char *digits) {
    for (const int pin : {data_pin, clock_pin, strobe_pin}) {
        gpio_write(pin, 0);
        gpio_set_output(pin, 1);
    }
    for (; *digits != 0; ++digits)
        for (int bit = 3; bit >= 0; --bit) {
            gpio_write(data_pin, value_of(*digits) >> bit & 1);
            pulse(clock_pin);
        }
    pulse(strobe_pin);
}

void gpio_serial_set_line(bool on) {
    gpio_write(enable_pin, on ? 1 : 0);
    gpio_set_output(enable_pin, 1);
}
