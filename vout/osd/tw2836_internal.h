// The chip's text registers.
#pragma once

#include "vout/osd/tw2836.h"

namespace tw2836 {

enum text_register : int {
    pixels = 0x200,       // four of them
    window_entry = 0x204, // takes the pixels into the window's entry of this number
    begin_column = 0x205, // columns count four pixels, lines two
    end_column = 0x206,
    begin_line = 0x207,
    end_line = 0x208,
    high_bits = 0x209, // end line, begin line << 2, second line of the two << 3, entries - 1 << 4
    command = 0x20a,
};
inline constexpr int write_window = 0x00; // of `command`
inline constexpr int fill_block = 0x40;
inline constexpr int window_entries = 16;
inline constexpr std::uint8_t transparent_pixel = 255;

// Writes the register with its busy bit and waits until the chip has cleared that.
bool run(int device, int number, int command);

} // namespace tw2836
