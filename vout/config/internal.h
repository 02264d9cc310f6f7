// What the files under vout/config/ share: the modes, as they are built before anybody can ask.
#pragma once

#include "vout/config/config.h"

#include <string>
#include <string_view>
#include <vector>

namespace voutconfig {

inline constexpr std::size_t mode_name_size = 24; // with the end mark
inline constexpr std::size_t layout_name_size = 12;

struct layout {
    std::string name;
    std::vector<vout_segment> segments;
};

struct mode {
    std::string name;
    vout_mode_geometry geometry;
    std::vector<layout> layouts;
};

// The layouts for an active area of that size, on a wide screen and on any other.
std::vector<layout> wide_layouts(int width, int height);
std::vector<layout> standard_layouts(int width, int height);

std::vector<mode> built_in_modes();

// Adds the modes of the text, as long as there is room.
void parse_ini_file(std::string_view text, std::vector<mode> &modes);

// Registers the variables that tell the modes. They don't change any more.
void register_modes(const std::vector<mode> &modes);

} // namespace voutconfig
