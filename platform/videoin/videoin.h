// The chip's video-input ports, one for each decoder before them: fields arrive at the pace of the
// plugged-in signal, and while a port runs, it hands their lines to its DMA channel. The signal's
// frame-sync line is high while a field's picture comes; it moves only while somebody takes its
// interrupts.
#pragma once

#include "platform/chip/map.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>

namespace videoin {

inline constexpr unsigned ports = chip::video_in_base.size();

// ---------------------------------------------------------------- registers

// Of each port, from its base on.
inline constexpr std::uint32_t control_register = 0x00;
enum control : std::uint32_t {
    run = 1 << 1, // cleared by the port after one field, unless it runs continuously
    enable = 1 << 9,
    whole_frames = 1 << 14, // starts with a frame's first field, and counts its lines
    continuous = 1 << 17,
};
inline constexpr std::uint32_t mode_register = 0x04;
inline constexpr std::uint32_t cropping_mode = 8;
// First in bits 0 to 15, end in bits 16 to 31. Lines are those of a whole frame.
inline constexpr std::uint32_t line_window_register = 0x08;
inline constexpr std::uint32_t pixel_window_register = 0x0c;
inline constexpr std::uint32_t last_line_register = 0x10;
// The number of the field that was taken last.
inline constexpr std::uint32_t field_register = 0x14;
// When the signal began that field, by hw_ticks().
inline constexpr std::uint32_t begin_register = 0x18;
// Counts the fields that were waited for, also while there is no signal.
inline constexpr std::uint32_t count_register = 0x1c;

// ---------------------------------------------------------------- the machine's side

// Field numbers are even for a frame's first field, whose lines are the frame's even ones.
struct standard {
    unsigned lines; // of a field
    unsigned pixels;
    std::int64_t field_ns;
    std::int64_t picture_ns; // the rest of the field is blank
};
inline constexpr standard pal = {288, 720, 20'000'000, 18'432'000};
inline constexpr standard ntsc = {240, 720, 16'683'333, 15'253'333};

// Paints a line, two bytes a pixel: Cb Y Cr Y.
using scene = std::function<void(std::int64_t field, unsigned line, std::span<std::byte> pixels)>;

// Asked once for each field before it is painted. False: there is no signal.
using presence = std::function<bool(std::int64_t field)>;

// Colour bars. The luma of the first two pixels is the line's and the field's number, modulo 256.
void test_picture(std::int64_t field, unsigned line, std::span<std::byte> pixels);

// Plugs the ports into the chip, with the test picture at their inputs. Does nothing when called
// again.
void attach();

// An empty picture unplugs the signal: no more fields.
void plug(unsigned port, const standard &signal, scene picture, presence present = {});

} // namespace videoin
