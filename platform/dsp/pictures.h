// What the unit and the coprocessor agree on for pictures: formats, codecs, and the records and
// parameters of their remote calls. Both sides include this.
#pragma once

#include <cstddef>
#include <cstdint>

namespace dsp {

// The layout of a raw picture. Luma reaches from 16 to 235, chroma from 16 to 240. Interleaved
// pixels stand in pairs: Cb Y Cr Y.
enum class image_format : std::uint32_t {
    gray = 7,
    ycc420 = 5,
    ycc422i = 11,
    rgba32i = 15,
    ycc422i_601 = 17, // as ycc422i: pictures in the output's colours, and single fields
};

enum class codec : std::uint32_t { mpeg4 = 2, h264 = 3, jpeg = 8 };

} // namespace dsp
