#pragma once

#include "analytics/settings/settings.h"
#include "sysvars/registry/sysvars.h"

#include <array>

namespace analytics {

template <std::size_t size> using words = std::array<sv_word, size>;
using per_camera = words<analytics_cameras>;

// One of the settings of a camera's regions.
struct region_setting {
    const char *name; // "va_mode"
    std::uint32_t region_settings::*field;
    const char *help;
};

void create_kept_settings();

} // namespace analytics
