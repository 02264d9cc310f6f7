/*
 * Passes the same arbitrary bytes to five of the H.264 and MPEG-4 parsers and ignores their
 * results.
 */
#include "pictures/bitstream/bitstream.h"

#include <cstddef>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size) {
    const std::span frame(data, size);
    h264_get_frame_type(frame);
    h264_get_size(frame);
    h264_parse_sps_size(frame);
    mp4_get_frame_type(frame);
    mp4_parse_vol_size(frame);
    return 0;
}
