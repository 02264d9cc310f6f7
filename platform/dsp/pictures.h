// What the unit and the coprocessor agree on for pictures: formats, codecs, and the records that
// their remote calls point at. Both sides include this.
//
// Every field is a little-endian word of 32 bits unless it says otherwise.
#pragma once

#include "runtime/bytes/bytes.h"

#include <cstddef>
#include <cstdint>

namespace dsp {

// ---------------------------------------------------------------- raw pictures

// How the pixels of a raw picture lie. Luma reaches from 16 to 235, chroma from 16 to 240.
// Interleaved pixels stand in pairs: Cb Y Cr Y.
enum class image_format : std::uint32_t {
    ycc420 = 5,
    gray = 7,
    ycc422i = 11,
    rgba32i = 15,
    ycc422i_601 = 17, // as ycc422i: pictures in the output's colours, and single fields
};

// An image description.
namespace image_field {
inline constexpr std::size_t width = 0;
inline constexpr std::size_t height = 4;
inline constexpr std::size_t stride = 8; // of plane 0, in pixels
inline constexpr std::size_t chroma_stride = 12;
inline constexpr std::size_t x = 16; // where the picture begins in its planes
inline constexpr std::size_t y = 20;
inline constexpr std::size_t pixel_bytes = 24; // 8 bits
inline constexpr std::size_t planes = 25;      // 8 bits
inline constexpr std::size_t format = 28;
inline constexpr std::size_t addresses = 32;
inline constexpr std::size_t size = 56;
} // namespace image_field

// ---------------------------------------------------------------- sessions

enum class codec : std::uint32_t { mpeg4 = 2, h264 = 3, jpeg = 8 };

// An encoder's or a decoder's record: its codec, the parameters of the current call, and the image
// description that goes with them.
inline constexpr std::size_t session_size = 296;
namespace session_field {
inline constexpr std::size_t kind = 0;
inline constexpr std::size_t width = 4;
inline constexpr std::size_t height = 8;

// Encoder. Those from `quality` on are read with every picture, and tell afterwards how it was
// encoded.
inline constexpr std::size_t gov_length = 12;
inline constexpr std::size_t output = 16; // address
inline constexpr std::size_t limit = 20;  // bytes
inline constexpr std::size_t quality = 24;
inline constexpr std::size_t second_quality = 28;
inline constexpr std::size_t single = 32; // no groups of pictures
inline constexpr std::size_t bit_rate = 36;
inline constexpr std::size_t frame_rate = 40;
inline constexpr std::size_t key = 44;

// Decoder: for JPEG data without markers, besides `width`, `height` and `quality`.
inline constexpr std::size_t chroma_lines_halved = 48;

inline constexpr std::size_t image = 64;
} // namespace session_field

// What an encoder answers instead of a length.
inline constexpr std::int32_t encoding_failed = -1;
inline constexpr std::int32_t output_full = -2;

// ---------------------------------------------------------------- calls

namespace subsystem {
inline constexpr std::int16_t codecs = 3;
inline constexpr std::int16_t images = 5;
inline constexpr std::int16_t blending = 104;
inline constexpr std::int16_t warping = 105;
} // namespace subsystem

enum codec_call : std::int16_t {
    call_create_context = 0,
    call_bind_context = 1,
    call_open_decoder = 2,
    call_decode = 3,
    call_close_decoder = 4,
    call_select_decoder = 5,
    call_open_encoder = 6,
    call_encode = 7,
    call_close_encoder = 8,
    call_select_encoder = 9,
};

enum image_call : std::int16_t { call_scale = 48, call_cover = 50, call_filter = 51 };
enum blend_call : std::int16_t {
    call_set_up_deinterlace = 0,
    call_deinterlace = 1,
    call_overlay = 2,
    call_mirror = 3,
};
enum warp_call : std::int16_t { call_map_lens = 0, call_warp = 1 };

// ---------------------------------------------------------------- fields

enum class deinterlace_method : std::uint32_t {
    repeat = 0,      // a line stands for the other field's below it, too
    interpolate = 1, // the other field's lines become the mean of their neighbours
    adaptive = 2,    // the same, but only where they differ from them
    filter = 4,      // lines that stick out between their neighbours are brought closer to them
};

// ---------------------------------------------------------------- maps

// A map has a word for each pixel of an output: where the source has it, in sixteenths of pixels, x
// in the lower half.
inline constexpr unsigned map_fraction_bits = 4;
inline constexpr std::uint32_t map_outside = ~0U;

// What the angles of a view into a wide-angle lens mean.
enum class lens_angles : std::uint32_t {
    upright = 0,      // pan turns around the vertical, tilt leads down from the lens's axis
    from_axis = 1,    // pan turns around the lens's axis, tilt leads away from it
    from_horizon = 2, // the same, but tilt leads from the edge to the axis
};
// What equal steps from the middle of its picture stand for.
enum class lens_projection : std::uint32_t { equal_angles = 1, equal_areas = 2 };

// The arguments that describe a view; numbers with a fraction have 16 bits for it.
enum lens_word : unsigned {
    lens_counted, // lens_angles
    lens_projected,
    lens_pitch, // tenths of a degree, as all angles
    lens_diameter,
    lens_centre_x,
    lens_centre_y,
    lens_pixel_aspect,
    lens_zoom_x,
    lens_zoom_y,
    lens_pan,
    lens_tilt,
    lens_words,
};

// ---------------------------------------------------------------- access

inline std::uint32_t word_of(const std::byte *record, std::size_t field) {
    return bytes::load_le32(record + field);
}
inline std::int32_t number_of(const std::byte *record, std::size_t field) {
    return static_cast<std::int32_t>(word_of(record, field));
}
template <typename Number> void set_word(std::byte *record, std::size_t field, Number value) {
    bytes::store_le32(record + field, static_cast<std::uint32_t>(value));
}

} // namespace dsp
