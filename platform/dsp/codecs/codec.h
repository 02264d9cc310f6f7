// The coprocessor's encoders and decoders, one interface each over the libraries that do the work.
#pragma once

#include "platform/dsp/codecs/picture.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

namespace dsp {

// How a picture is to be encoded.
struct encoder_order {
    bool key = false;       // the first picture of an encoder is always one
    int quality = 1;        // of key pictures, as the codec counts it
    int second_quality = 1; // of predicted ones
};

class encoder {
  public:
    virtual ~encoder() = default;
    // The bytes written, encoding_failed or output_full. After a failure the encoder isn't used
    // again.
    virtual int encode(const picture &planes, std::span<std::uint8_t> output,
                       const encoder_order &order) = 0;
};

struct encoder_setup {
    int width = 0;
    int height = 0;
};

// Null when the library refuses.
std::unique_ptr<encoder> make_encoder(codec kind, const encoder_setup &setup);
std::unique_ptr<encoder> make_jpeg_encoder(const encoder_setup &setup);
std::unique_ptr<encoder> make_h264_encoder(const encoder_setup &setup);
std::unique_ptr<encoder> make_mpeg4_encoder(const encoder_setup &setup);

// What JPEG data without markers doesn't tell.
struct jpeg_details {
    int width = 0;
    int height = 0;
    int q_factor = 0;
    bool chroma_lines_halved = true;
};

// The largest picture that any camera makes. A stream may name any size, and each of its decoder's
// buffers would take as much.
inline constexpr int most_decoded_pixels = 4096 * 3072;
// Decoding a larger one takes so long that others would miss the time.
inline constexpr int usual_pixels = 2048 * 1536;

class decoder {
  public:
    virtual ~decoder() = default;
    // The picture, which stays valid until the next call; null when there is none.
    virtual const picture *decode(std::span<const std::uint8_t> coded,
                                  const jpeg_details &details) = 0;
};

std::unique_ptr<decoder> make_decoder(codec kind);
std::unique_ptr<decoder> make_jpeg_decoder();
std::unique_ptr<decoder> make_stream_decoder(codec kind);

} // namespace dsp
