// The allocation file's contents, and what follows from them.
#pragma once

#include "capture/allocation/allocation.h"
#include "runtime/numbers/numbers.h"

#include <string>
#include <string_view>
#include <vector>

namespace allocation {

enum class fault : int { none = 0, inputs_used = 1, feature_mix = 2, no_route = 3, order = 5 };

// What a codec can still take.
struct capacity {
    int free_inputs = 0;
    mask64 routable = 0;
};

struct plan {
    std::vector<int> codecs;             // of each camera, -1 for none
    std::vector<std::uint32_t> features; // of each camera
    std::vector<std::uint32_t> by_codec; // features
    fault last_fault = fault::none;
    std::string report; // lines for the installer
};

// Reads the file's text and deals out the cameras that it doesn't name.
plan make_plan(std::string_view text, int cameras, std::vector<capacity> capacities);

} // namespace allocation
