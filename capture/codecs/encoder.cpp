/*
 * Answers encoder calls with fixed failure results, and works out the next JPEG quality number
 * from a picture's size.
 */
#include "capture/codecs/codecs.h"

#include <algorithm>

cw_encoder *cw_encoder_open(codec, int, int, visual_context, int) {
    return nullptr;
}
int cw_encode_frame(cw_encoder *, const image_descriptor &, void *, std::size_t, cw_frame &) {
    return -1;
}
void cw_encoder_close(cw_encoder *) {}

int cw_jpeg_quality_step(int quality, int size, int target) {
    // Size 3400 against target 3000 gives step 200, so quality 40 becomes 42. The minimum of 1
    // prevents a division by zero.
    const int step = std::max((target + size + 1) >> 5, 1);
    return std::clamp(quality + (size - target) / step, 2, 255);
}

int encode_decoded_picture(void *, int, std::size_t) {
    return -3;
}
