// What viewers see where neither a camera nor the drive has a picture.
#pragma once

#include <cstdint>
#include <span>

// A JPEG file of 352 x 256 that says without words that there is no picture.
std::span<const std::uint8_t> built_in_no_picture();
