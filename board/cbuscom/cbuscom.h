// The line of the peripheral bus: whole frames go out and come in. How they look on the line is
// told in platform/busline/frame.h.
#pragma once

#include "platform/busline/frame.h"

#include <array>
#include <cstddef>
#include <cstdint>

// A frame that arrived. Whoever took it gives it back.
struct cbus_com_buffer {
    cbus_com_buffer *next = nullptr; // the receiver's own
    std::uint16_t length = 0;
    std::uint16_t channel = 1; // bit n: line n; there is one
    std::array<std::uint8_t, busline::longest_frame> frame{};
};

// Called in interrupt context with each good frame: true when the buffer was taken.
using cbus_com_receiver = bool (*)(cbus_com_buffer *buffer);
void cbus_com_connect_receive(cbus_com_receiver receiver);
void cbus_com_free_buffer(cbus_com_buffer *buffer);

// Programs the port and lets frames in. 0 or -1.
int plat_cbus_receive_enable();

// Takes the frame whole and returns at once; 0, or -1 when too many wait. Threads only.
int plat_cbus_send(const std::uint8_t *frame, std::size_t length);

// What arrived broken since the start.
std::uint32_t cbus_com_errors();
