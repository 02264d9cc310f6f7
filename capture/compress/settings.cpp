#include "capture/compress/settings.h"

#include "cameras/resolution/resolution.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <array>

namespace {

constexpr int coarsest = 31;
std::array<sv_word, RES_CODES> mp4_ranges;
std::array<sv_word, 32> mp4_thresholds;
std::array<sv_word, 32> framestores;

const sv_definition settings[] = {
    {"mp4_dequant_range", SV_UNSIGNED | SV_INDEXED, mp4_ranges.data(), sizeof(sv_word), RES_CODES,
     nullptr, "Coarsest quantiser of MPEG-4 pictures by their size, 1 to 31"},
    {"mp4_zmv_threshold", SV_UNSIGNED | SV_INDEXED | SV_NOT_BUILT, mp4_thresholds.data(),
     sizeof(sv_word), mp4_thresholds.size(), nullptr,
     "How much may change in a part of an MPEG-4 picture that stays, for each camera"},
    {"codec_fsto_connection", SV_UNSIGNED | SV_INDEXED | SV_NOT_BUILT, framestores.data(),
     sizeof(sv_word), framestores.size(), nullptr, "The framestore of each codec"},
};

} // namespace

void compress_register_settings() {
    std::ranges::fill(mp4_ranges, coarsest);
    std::ranges::fill(mp4_thresholds, 2);
    sv_register(SV_IMAGE, settings);
}

int compress_coarsest_mp4(int resolution) {
    if (resolution < 0 || resolution >= RES_CODES) return coarsest;
    return std::clamp<int>(mp4_ranges[resolution], 1, coarsest);
}
