/*
 * Treats fuzzer input as a stored header with what follows it, and reads each byte of the masks
 * found, so that a view beyond the input shows under a sanitizer.
 */
#include "pictures/picture/picture.h"

#include <numeric>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size) {
    const std::span all(data, size);
    if (size < pic_header_size) return 0;
    pic_struct picture = pic_header_load(all.first<pic_header_size>());
    const auto parts = pic_find_parts(picture, all.subspan(pic_header_size));
    pic_masks masks;
    if (!parts || pic_get_pbm_masks(&picture, parts->masks, &masks) == 0) return 0;
    int sum = 0;
    for (const auto &mask : masks.masks) sum = std::accumulate(mask.begin(), mask.end(), sum);
    return sum < 0 ? -1 : 0;
}
