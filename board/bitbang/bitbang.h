// Reads 16 inputs from a shift register on four pins of the chip, clocking it by hand. One thread a
// bus.
//
// For boards whose alarm inputs come that way: this one's come through board/contacts, so nobody
// calls this.
#pragma once

#include <cstdint>

// Bus 0 or 1. 0, or -1 for another bus or pins that aren't the chip's own.
int bitbang_bus_init(int bus, int clock_pin, int data_pin, int select_pin, int load_pin);

// The first eight inputs and the next ones, each most significant first; either may be null. 0, or
// -1 for a bus that isn't set up.
int bitbang_bus_transfer(int bus, std::uint8_t *first, std::uint8_t *second);
