// Records of sound as samples, for those who code them in their own way.
#pragma once

#include "pictures/images/images.h"
#include "streams/sound/sound.h"

#include <cstdint>
#include <optional>
#include <vector>

struct sound_samples {
    int channel = 0;           // from 0
    int rate = 0;              // hertz
    std::uint64_t wall_ms = 0; // when it begins, since 1970
    std::vector<std::int16_t> samples;
};
// Nothing when the image holds no sound.
std::optional<sound_samples> sound_samples_of(const img_struct &record);

// How the unit codes its sound now.
struct sound_coding {
    int adpcm_type = 0; // also where it keeps plain samples
    int rate = 0;
};
sound_coding sound_coding_now();
