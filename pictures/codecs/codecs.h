// Encoders, decoders and image operations, which the coprocessor carries out.
//
// Threads may call everything here; a call blocks its caller, and calls on different contexts run
// side by side, so every task that uses the coprocessor has a context of its own. When a call
// returns, the coprocessor has finished with the caller's pictures and buffers, also after a
// failure: what it hasn't begun within a second is taken back and returns -1. Pictures and buffers
// must lie in the memory that both processors see (image_create, the display buffers,
// chip::arena_allocate).
#pragma once

#include "platform/dsp/pictures.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

// ---------------------------------------------------------------- raw pictures

using dsp::image_format;

struct image_descriptor {
    int width = 0;
    int height = 0;
    int stride = 0;        // pixels from one line to the next
    int chroma_stride = 0; // the same in the other planes, where there are some
    int x = 0;             // where the picture begins in its planes
    int y = 0;
    image_format format = image_format::ycc422i;
    std::array<void *, 6> planes{};
};

// A picture with its planes in one block, which image_free gives back. `stride` 0 is the width,
// `extra_lines` stand below every plane. Null when there is no memory or no such format.
image_descriptor *image_create(int width, int height, int stride, image_format format,
                               int extra_lines = 0);
void image_free(image_descriptor *image);

// Its only owner.
struct image_release {
    void operator()(image_descriptor *image) const { image_free(image); }
};
using owned_image = std::unique_ptr<image_descriptor, image_release>;

// A picture that lies somewhere else, e.g. in a display buffer: `bytes_per_line` apart.
image_descriptor image_over(void *pixels, int width, int height, int bytes_per_line);

// One field of a picture in which the lines of both stand by turns; field 0 has the first line. A
// view into the same memory.
image_descriptor image_field(const image_descriptor &picture, int field);

// ---------------------------------------------------------------- contexts

// What runs in one context runs in order. Modules keep one in a variable and create it on first
// use.
using visual_context = std::uint32_t;
visual_context visualContextCreate(); // 0 when it failed
[[nodiscard]] int visualContextInit(visual_context context);

// ---------------------------------------------------------------- encoding

using dsp::codec;

// How to encode a picture; afterwards, how it was encoded.
struct cw_frame {
    // JPEG: the Q factor, 1 to 255. H.264 (0 to 51) and MPEG-4 (1 to 31): the quantiser of key
    // pictures, then that of all others; a lower one gives a better and larger picture.
    int quality = 50;
    int second_quality = 50;
    bool key = false; // in: a key picture is wanted whatever the GOV says; out: it is one

    // MPEG-4 without groups: only the first picture, and those that are asked for, are key
    // pictures. A bit rate then chooses the qualities.
    bool single = false;
    int bit_rate = 0; // bits a second; 0: the qualities count
    int frame_rate = 25;
};

struct cw_encoder;

// Pictures between two key pictures are `gov_length` - 1. Null when it failed.
cw_encoder *cw_encoder_open(codec kind, int width, int height, visual_context context,
                            int gov_length = 1);

// The bytes written to `output`; -1 for an error, -2 when `limit` bytes don't hold the picture: the
// session then goes on with a key picture. JPEG: the entropy-coded data, without markers but for
// the end's. H.264: whole NAL units behind four-byte start codes.
[[nodiscard]] int cw_encode_frame(cw_encoder *encoder, const image_descriptor &picture,
                                  void *output, std::size_t limit, cw_frame &frame);

void cw_encoder_close(cw_encoder *encoder);

// The Q factor that brings the next picture of a camera closer to `target` bytes.
int cw_jpeg_quality_step(int quality, int size, int target);

// ---------------------------------------------------------------- decoding

// A decoder's state, which is the coprocessor's own.
struct visual_session;
visual_session *visual_session_create(); // null when there is no memory
void visual_session_free(visual_session *session);

// Data in shared memory. What stands below it is for JPEG data without markers.
struct visual_data {
    std::span<const std::byte> data;
    int width = 0;
    int height = 0;
    int q_factor = 0;
    bool chroma_lines_halved = true; // picture format 1, not 0
};

// In this order. 0, or another number when it failed.
[[nodiscard]] int visualDecoderSelect(visual_session *session, codec kind);
[[nodiscard]] int visualDecoderOpen(visual_session *session, visual_context context);
// The picture is scaled into `output`; without a width it is only decoded, for those that build on
// it. It fails when the data is damaged, and when a predicted picture comes without those before
// it.
[[nodiscard]] int visualDecoderDecode(visual_session *session, visual_context context,
                                      const visual_data &coded, const image_descriptor &output);
int visualDecoderClose(visual_session *session, visual_context context);

// ---------------------------------------------------------------- image operations
//
// 0, or -1.

// The whole of `from` fills the whole of `to`, in its format. Also the way from one format to
// another.
[[nodiscard]] int image_scale(visual_context context, const image_descriptor &from,
                              const image_descriptor &to);

// Paints every pixel whose bit is set. The mask has `mask_stride` bytes a line, the first pixel in
// bit 7; the colour is Cr Y Cb from bit 16 down.
[[nodiscard]] int image_cover(visual_context context, const image_descriptor &image,
                              const void *mask, int mask_stride, std::uint32_t colour);

// Takes noise out of a camera's pictures: `kept` holds the result and goes into the next one.
[[nodiscard]] int image_filter_3d(visual_context context, const image_descriptor &from,
                                  const image_descriptor &kept);

// Turns a picture whose fields were taken one after the other into one without combs. `field` is
// the one that may be trusted. Both pictures have the same size, and are both planar or not.
[[nodiscard]] int image_deinterlace(visual_context context, const image_descriptor &from,
                                    const image_descriptor &to, int field);

// How a context does it from now on; the filter needs no such call.
using dsp::deinterlace_method;
struct deinterlace_setup {
    deinterlace_method method = deinterlace_method::filter;
    // Of `adaptive`: lines that differ by less from their neighbours stay, by more are replaced.
    int weave_threshold = 8;
    int bob_threshold = 24;
    int byte_offset = 1; // in each pixel, where the difference is measured: 1 is luma
};
[[nodiscard]] int image_deinterlace_setup(visual_context context, const deinterlace_setup &setup);

// The rest works on Cb Y Cr Y, the first one also on RGBA.

// `to` becomes `below`, with `text` over it where that isn't 0. All three have the same size.
[[nodiscard]] int image_overlay(visual_context context, const image_descriptor &below,
                                const image_descriptor &text, const image_descriptor &to);

// Left becomes right.
[[nodiscard]] int image_mirror(visual_context context, const image_descriptor &image);

// Says for each pixel of an output where a picture has it. The memory comes from the chip's arena:
// image_map_size bytes.
struct image_map {
    void *points = nullptr;
    int width = 0;
    int height = 0;
};
constexpr std::size_t image_map_size(int width, int height) {
    return std::size_t{4} * static_cast<std::size_t>(width) * static_cast<std::size_t>(height);
}

// A straight view into the round picture of a wide-angle lens. Angles are tenths of a degree.
struct lens_view {
    dsp::lens_angles angles = dsp::lens_angles::upright;
    dsp::lens_projection projection = dsp::lens_projection::equal_angles;
    double diameter = 0; // of the round picture, in lines
    double centre_x = 0; // of it, in pixels of the source
    double centre_y = 0;
    double pixel_aspect = 1; // width by height of a pixel
    int pitch = 0;           // where the lens looks: 900 is up
    int pan = 0;
    int tilt = 0;
    double zoom_x = 1; // pixels of the source for each of the output, in the lens's middle
    double zoom_y = 1;
};
// Fills the map. The direction becomes one that the lens shows.
[[nodiscard]] int image_map_lens(visual_context context, lens_view &view, const image_map &map);

// Takes every pixel from where the map says; black where the picture has none.
[[nodiscard]] int image_warp(visual_context context, const image_descriptor &from,
                             const image_map &map, const image_descriptor &to);

// ---------------------------------------------------------------- vector calls

// Work that mustn't run beside other work of its kind: `work` runs on the caller's thread as soon
// as no other one does, then `done`. 0.
struct vector_call {
    void (*work)(void *argument) = nullptr;
    void *work_argument = nullptr;
    void (*done)(void *argument) = nullptr;
    void *done_argument = nullptr;
};
int vector_drv_call(const vector_call &call);
