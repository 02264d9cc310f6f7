// The text engine of a TW2836, the display chip of boards that put their monitors' pictures
// together in hardware. What is drawn is kept here too, since the chip can't be read.
#pragma once

#include "vout/osd/osd.h"

#include <cstdint>

// ---------------------------------------------------------------- registers

// The chips' registers lie in pages of 256, each behind an address and a data register of the bus.
struct tw2836_page {
    std::uint32_t address = 0;
    std::uint32_t data = 0;
};
inline constexpr int tw2836_pages = 3;
// Chips count from 0; `pages` has three for each.
void tw2836_set_bus(const tw2836_page *pages, int chips);

// 0, or -1 for a chip or register that doesn't exist.
int tw2836_reg_write(int device, int number, int value);
int tw2836_reg_read(int device, int number); // 0 for those

// ---------------------------------------------------------------- drawing

// Columns and widths are multiples of four pixels, or are rounded down to them. `colour` has four
// pixels. -1 when the chip doesn't finish.
int tw2836_fill(int device, std::uint32_t colour, int x, int y, int width, int lines);

extern const osd_ops tw2836_osd;
