// A serial port with a driver as small as can be, for tests of what is plugged in there.
#pragma once

#include "platform/chip/uart.h"
#include "platform/kernel/kernel.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

// It notes what arrives.
struct driven_port {
    const unsigned vector;
    chip::uart model;
    kernel::semaphore arrived;
    std::string text;

    explicit driven_port(unsigned free_vector) : vector(free_vector), model(free_vector) {
        kernel::interrupt_attach(
            vector,
            [](unsigned, void *self) {
                auto &port = *static_cast<driven_port *>(self);
                while ((port.model.read(0x14, 4) & 1) != 0) {
                    port.text += static_cast<char>(port.model.read(0, 4));
                    port.arrived.post();
                }
            },
            this);
        kernel::vector_unmask(vector);
        model.write(0x10, 3, 4); // ready, request to send
        model.write(0x04, 1, 4); // an interrupt for what arrives
    }
    void write(std::string_view bytes) {
        for (const char byte : bytes) model.write(0, static_cast<std::uint8_t>(byte), 4);
    }
    void detach() const { kernel::interrupt_detach(vector); }
    std::string receive(std::size_t count) {
        for (std::size_t n = 0; n < count; ++n) arrived.wait();
        kernel::interrupt_mask masked;
        return std::exchange(text, {});
    }
};
