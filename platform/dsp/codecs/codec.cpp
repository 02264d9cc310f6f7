/*
 * Chooses the maker for a kind of codec: encoders have one each, while every decoder but JPEG's is
 * a stream decoder.
 */
#include "platform/dsp/codecs/codec.h"

namespace dsp {

std::unique_ptr<encoder> make_encoder(codec kind, const encoder_setup &setup) {
    switch (kind) {
    case codec::jpeg: return make_jpeg_encoder(setup);
    case codec::h264: return make_h264_encoder(setup);
    case codec::mpeg4: return make_mpeg4_encoder(setup);
    }
    return nullptr;
}

std::unique_ptr<decoder> make_decoder(codec kind) {
    return kind == codec::jpeg ? make_jpeg_decoder() : make_stream_decoder(kind);
}

} // namespace dsp
