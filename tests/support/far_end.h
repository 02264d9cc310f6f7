// A serial port's other end, which takes and gives when the test says so.
#pragma once

#include "board/uart/uart.h"
#include "platform/chip/chip.h"
#include "platform/chip/gpio.h"
#include "platform/chip/map.h"
#include "platform/chip/uart.h"

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

struct far_end {
    chip::uart model;

    explicit far_end(std::size_t port) : model(chip::uart_vector[port]) {
        model.connect([] {});
        chip::attach_device(chip::uart_base[port], 0x100, model);
    }
    std::string take() {
        std::string all;
        std::array<std::uint8_t, 1000> bytes;
        while (const std::size_t count = model.take(bytes))
            all.append(bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(count));
        model.sent();
        return all;
    }
    std::size_t give(std::string_view text) {
        return model.give({reinterpret_cast<const std::uint8_t *>(text.data()), text.size()});
    }
};

// The pins that switch the ports' transceivers.
inline chip::gpio_block serial_pins;

// The other ends of all ports, with the driver started. They stay for the whole test program.
inline std::array<far_end *, 3> start_serial_ports() {
    chip::attach_device(chip::gpio_base, 0x100, serial_pins);
    const std::array ends{new far_end(0), new far_end(1), new far_end(2)};
    uart_init();
    return ends;
}
