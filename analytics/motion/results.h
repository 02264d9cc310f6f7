// What motion detection is told and what it finds. Other units send and get the same words.
#pragma once

#include <array>
#include <cstdint>

inline constexpr int vmd_most_cameras = 32;
inline constexpr int vmd_zones = 16;
inline constexpr int vmd_width = 80;
inline constexpr int vmd_height = 64; // 60 with NTSC

enum vmd_zone_type : std::int32_t {
    VMD_OFF = 0,
    VMD_MOVES = 1,   // something differs from a second ago
    VMD_CHANGES = 2, // from when the zone triggered last
    VMD_STAYS = 3,   // for longer than `seconds`
    VMD_DRIFTS = 4,  // from a picture that follows slowly
};

// Corners count in the small picture, both included.
struct vmd_zone_config {
    std::int32_t enabled = 0;
    std::int32_t x0 = 0, y0 = 0, x1 = 0, y1 = 0;
    std::int32_t type = VMD_OFF;
    std::int32_t pixel_percent = 1; // by which a pixel has to change
    std::int32_t count_percent = 1; // of the zone's pixels
    std::int32_t seconds = 0;
    bool operator==(const vmd_zone_config &) const = default;
};
using vmd_zone_configs = std::array<vmd_zone_config, vmd_zones>;

struct vmd_zone_results {
    std::uint32_t active = 0; // zone 1 is bit 0
    std::uint32_t mean = 0;   // grey level of the last picture
    std::uint32_t variance = 0;
    std::uint32_t references = 0; // how often the picture to compare with was replaced
    std::uint32_t no_image = 0;
    std::uint32_t reserved = 0;
    std::uint32_t width = 0, height = 0; // of the picture that came
    std::uint32_t left = 0, top = 0;     // what was cut off it
};

// Rows of 16 cells, the first one in bit 15.
using vmd_cells = std::array<std::uint16_t, 16>;

struct vmd_activity_config {
    std::uint32_t sensitivity = 0; // 0 to 4
    vmd_cells mask{};
    bool operator==(const vmd_activity_config &) const = default;
};

struct vmd_activity_results {
    std::uint32_t alarm = 0; // something moves within the mask
    std::uint32_t no_image = 0;
    vmd_cells active{};
};
static_assert(sizeof(vmd_zone_results) == 40 && sizeof(vmd_activity_results) == 40);
