#include "board/bitbang/bitbang.h"

#include "board/gpio/gpio.h"
#include "platform/kernel/kernel.h"

#include <array>

namespace {

struct bus_pins {
    bool set_up = false;
    int clock = 0;
    int data = 0;
    int select = 0; // low: the register follows the clock
    int load = 0;   // low: it takes its inputs
};
std::array<bus_pins, 2> buses;

bool is_bus(int bus) {
    return bus >= 0 && bus < static_cast<int>(buses.size());
}

} // namespace

int bitbang_bus_init(int bus, int clock_pin, int data_pin, int select_pin, int load_pin) {
    if (!is_bus(bus)) return -1;
    for (const int pin : {clock_pin, data_pin, select_pin, load_pin})
        if (gpio_register place; gpio_describe(pin, &place) != 0) return -1;
    gpio_write(clock_pin, 0);
    gpio_write(select_pin, 1);
    gpio_write(load_pin, 1);
    for (const int pin : {clock_pin, select_pin, load_pin}) gpio_set_output(pin, 1);
    gpio_set_output(data_pin, 0);
    buses[static_cast<std::size_t>(bus)] = {true, clock_pin, data_pin, select_pin, load_pin};
    return 0;
}

int bitbang_bus_transfer(int bus, std::uint8_t *first, std::uint8_t *second) {
    if (!is_bus(bus) || !buses[static_cast<std::size_t>(bus)].set_up) return -1;
    const bus_pins &pins = buses[static_cast<std::size_t>(bus)];
    unsigned inputs = 0;
    gpio_write(pins.select, 0);
    {
        kernel::interrupt_mask steady_clock;
        gpio_write(pins.load, 0);
        gpio_write(pins.load, 1);
        for (int n = 0; n < 16; ++n) {
            inputs = inputs << 1 | static_cast<unsigned>(gpio_read(pins.data));
            gpio_write(pins.clock, 1);
            gpio_write(pins.clock, 0);
        }
    }
    gpio_write(pins.select, 1);
    if (first != nullptr) *first = static_cast<std::uint8_t>(inputs >> 8);
    if (second != nullptr) *second = static_cast<std::uint8_t>(inputs);
    return 0;
}
