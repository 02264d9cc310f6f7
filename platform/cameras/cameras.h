// What the unit's cameras look at, as the machine file says: a moving test scene, a picture, a
// video file or nothing; and how much daylight there is.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>

namespace cameras {

// Of a whole picture: an interlaced camera shows half the lines in each field.
struct frame_size {
    unsigned width = 0; // even
    unsigned height = 0;
    bool operator==(const frame_size &) const = default;
};

// Looked at and painted by one thread; any thread may ask for the signal.
class view {
  public:
    virtual ~view() = default;
    virtual bool has_signal() = 0;
    // Fixes what `paint` shows: the view at this moment of the kernel's clock. False without
    // signal.
    virtual bool look(frame_size size, std::int64_t ms) = 0;
    // A line of the whole picture, two bytes a pixel: Cb Y Cr Y.
    virtual void paint(unsigned line, std::span<std::byte> pixels) = 0;
};

// The camera's, counted from 1. A file that is missing or no picture is told on standard error.
std::unique_ptr<view> open(int camera);

std::unique_ptr<view> make_scene(int camera);
std::unique_ptr<view> make_film(const std::string &path, bool moves);

// 1 by day, less at dusk and never quite 0: the machine file's `light`, or the number in the home
// folder's file "light", which may change while the unit runs.
double daylight();

} // namespace cameras
