// The chip's video-output port and the monitor behind it. At the beginning of each field the port
// raises its interrupt; what its two DMA channels then hold ready, a picture and a plane of text,
// it takes from memory and sends to the monitor.
//
// The monitor is a picture on a local port (server.cpp). While nobody looks, no picture is copied,
// and fields begin with the clock's next tick.
#pragma once

#include "platform/chip/map.h"

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

namespace videoout {

// ---------------------------------------------------------------- registers

inline constexpr std::uint32_t control_register = chip::video_out_base;
enum control : std::uint32_t { run = 1 << 3 };

inline constexpr std::uint32_t interrupt_register = chip::video_out_base + 0x08;
enum interrupt : std::uint32_t { enable = 1, acknowledge = 2 };

// The raster: pixels - 1 in bits 0 to 15, a field's lines - 1 in bits 16 to 31.
inline constexpr std::uint32_t size_register = chip::video_out_base + 0x0c;
inline constexpr std::uint32_t format_register = chip::video_out_base + 0x10;
enum format : std::uint32_t {
    interlaced = 1,
    wide_pixels = 2, // R G B and a spare byte; otherwise pairs of pixels, Cb Y Cr Y
    sixty_hertz = 4, // fields a second; otherwise 50
};

// The field whose data the port takes next: 0, or 1 for an interlaced frame's lower lines.
inline constexpr std::uint32_t field_register = chip::video_out_base + 0x14;
// Set when there was nothing to show; write ones to clear it.
inline constexpr std::uint32_t underflow_register = chip::video_out_base + 0x18;

// The plane of text: whether it is shown, and where it begins in the field, x and y << 16. Words of
// zeros let the picture through.
inline constexpr std::uint32_t plane_register = chip::video_out_base + 0x20;
enum plane : std::uint32_t { shown = 1 };
inline constexpr std::uint32_t plane_origin_register = chip::video_out_base + 0x24;

// 1 while somebody looks at the monitor behind the port.
inline constexpr std::uint32_t watched_register = chip::video_out_base + 0x28;

// ---------------------------------------------------------------- the machine's side

// What the monitor shows: whole frames, with the text in them.
struct picture {
    unsigned width = 0;
    unsigned height = 0;
    bool rgb = false;
    std::vector<std::uint32_t> words; // as they lay in memory

    std::size_t line_words() const { return rgb ? width : width / 2; }
    // Y, Cb and Cr in studio range; or R, G and B.
    std::array<std::uint8_t, 3> pixel(unsigned x, unsigned y) const;
};

// Plugs the port into the chip. Does nothing when called again.
void attach();

// Somebody who looks at the monitor.
class viewer {
  public:
    // Called after each new picture, by the port's thread.
    explicit viewer(std::function<void()> on_change = {});
    ~viewer();
    viewer(const viewer &) = delete;
    viewer &operator=(const viewer &) = delete;

    // Null until there was a whole picture. A monitor without a signal is black.
    std::shared_ptr<const picture> latest() const;

    const std::function<void()> changed;
};

// Shows the monitor on the local port that the machine file names.
void serve();

} // namespace videoout
