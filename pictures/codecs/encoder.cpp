#include "pictures/codecs/internal.h"

#include <algorithm>

struct cw_encoder {
    visual_session *session;
    visual_context context;
    cw_encoder(visual_session *of, visual_context in) : session(of), context(in) {}
    ~cw_encoder() { visual_session_free(session); }
};

namespace {

namespace field = dsp::session_field;

} // namespace

cw_encoder *cw_encoder_open(codec kind, int width, int height, visual_context context,
                            int gov_length) {
    visual_session *const session = visual_session_create();
    if (session == nullptr) return nullptr;
    std::unique_ptr<cw_encoder> encoder(new cw_encoder{session, context});
    std::byte *const record = session->record.get();
    dsp::set_word(record, field::width, width);
    dsp::set_word(record, field::height, height);
    dsp::set_word(record, field::gov_length, gov_length);
    if (visualEncoderSelect(session, kind) != 0 || visualEncoderOpen(session, context) != 0)
        return nullptr;
    return encoder.release();
}

int cw_encode_frame(cw_encoder *encoder, const image_descriptor &picture, void *output,
                    std::size_t limit, cw_frame &frame) {
    std::byte *const record = encoder->session->record.get();
    dsp::set_word(record, field::output, chip::bus_address(output));
    dsp::set_word(record, field::limit, limit);
    dsp::set_word(record, field::quality, frame.quality);
    dsp::set_word(record, field::second_quality, frame.second_quality);
    dsp::set_word(record, field::single, frame.single ? 1 : 0);
    dsp::set_word(record, field::bit_rate, frame.bit_rate);
    dsp::set_word(record, field::frame_rate, frame.frame_rate);
    dsp::set_word(record, field::key, frame.key ? 1 : 0);
    describe_image(picture, record + field::image);
    const int length = visualEncoderEncode(encoder->session, encoder->context);
    if (length < 0) return length;
    frame.quality = dsp::number_of(record, field::quality);
    frame.second_quality = dsp::number_of(record, field::second_quality);
    frame.key = dsp::number_of(record, field::key) != 0;
    return length;
}

void cw_encoder_close(cw_encoder *encoder) {
    if (encoder == nullptr) return;
    visualEncoderClose(encoder->session, encoder->context);
    delete encoder;
}

int cw_jpeg_quality_step(int quality, int size, int target) {
    const std::int64_t step = std::max((std::int64_t{target} + size + 1) >> 5, std::int64_t{1});
    return static_cast<int>(
        std::clamp<std::int64_t>(quality + (std::int64_t{size} - target) / step, 2, 255));
}
