// The brightness of a picture, as detectors look at it: borrowed, and without pixels where there is
// none.
#pragma once

#include <cstdint>

struct grey_picture {
    const std::uint8_t *pixels = nullptr;
    int width = 0;
    int height = 0;
    int stride = 0;
};
