/*
 * Encodes pictures as MPEG-4 video with libavcodec, one packet for each picture. The constructor
 * opens a context that leaves the choice of key pictures and of quality to the caller; if that
 * fails, context_ stays null and encode() reports failure. describe() wraps the caller's planes in
 * frame_ without a copy, and encode() sends that frame, fetches its packet at once and copies it
 * to the output if it fits.
 */
#include "platform/dsp/codecs/av_library.h"
#include "platform/dsp/codecs/codec.h"

#include "platform/kernel/kernel.h"

#include <algorithm>
#include <cstring>

extern "C" {
#include <libavutil/opt.h>
}

namespace dsp {

namespace {

constexpr int never = 1 << 30;
constexpr int worst_quality = 31;

class mpeg4_encoder final : public encoder {
  public:
    explicit mpeg4_encoder(const encoder_setup &setup)
        : frame_(av_frame_alloc()), packet_(av_packet_alloc()) {
        const AVCodec *const library = avcodec_find_encoder(AV_CODEC_ID_MPEG4);
        if (library == nullptr) return;
        context_.reset(avcodec_alloc_context3(library));
        context_->width = setup.width;
        context_->height = setup.height;
        context_->pix_fmt = AV_PIX_FMT_YUV420P;
        context_->time_base = {1, 1000};
        context_->thread_count = 1;
        // Without pictures that wait for later ones, each frame sent gives its packet at once,
        // which encode() relies on.
        context_->max_b_frames = 0;
        // Whoever uses the encoder decides which pictures are key pictures.
        context_->gop_size = never;
        context_->strict_std_compliance = FF_COMPLIANCE_EXPERIMENTAL; // or it shortens the GOV
        // Otherwise a change of scene could turn a predicted picture into a key picture.
        av_opt_set_int(context_->priv_data, "sc_threshold", never, 0);
        // QSCALE makes the encoder follow each frame's own quality; BITEXACT leaves the library's
        // name out of the stream.
        context_->flags |= AV_CODEC_FLAG_QSCALE | AV_CODEC_FLAG_BITEXACT;
        context_->qmin = 1;
        context_->qmax = worst_quality;
        if (avcodec_open2(context_.get(), library, nullptr) != 0) context_.reset();
    }

    int encode(const picture &image, std::span<std::uint8_t> output,
               const encoder_order &order) override {
        if (context_ == nullptr) return encoding_failed;
        describe(image, order);
        const int sent = avcodec_send_frame(context_.get(), frame_.get());
        // Frees only the wrappers: the planes' release function does nothing, so the pixels stay
        // with their owner.
        av_frame_unref(frame_.get());
        if (sent != 0 || avcodec_receive_packet(context_.get(), packet_.get()) != 0)
            return encoding_failed;
        const int length = packet_->size;
        const bool fits = length <= std::ssize(output);
        if (fits) std::memcpy(output.data(), packet_->data, length);
        av_packet_unref(packet_.get());
        return fits ? length : output_full;
    }

  private:
    // The library reads the picture where it lies.
    void describe(const picture &image, const encoder_order &order) {
        frame_->format = AV_PIX_FMT_YUV420P;
        frame_->width = image.width;
        frame_->height = image.height;
        for (std::size_t n = 0; n < 3; ++n) {
            const int lines = n == 0 ? image.height : (image.height + 1) / 2;
            frame_->data[n] = image.planes[n];
            frame_->linesize[n] = image.strides[n];
            // A frame without buffers would be copied when it is sent.
            frame_->buf[n] = av_buffer_create(
                image.planes[n], lines * image.strides[n], [](void *, std::uint8_t *) {}, nullptr,
                AV_BUFFER_FLAG_READONLY);
        }
        // The encoder refuses a time that doesn't grow. A second picture in millisecond 500 gets
        // 501.
        last_ms_ = std::max(last_ms_ + 1, kernel::now_ms());
        frame_->pts = last_ms_;
        frame_->pict_type = order.key ? AV_PICTURE_TYPE_I : AV_PICTURE_TYPE_P;
        // The library counts quality in lambda units, and an order of 40 is held to 31.
        frame_->quality =
            FF_QP2LAMBDA *
            std::clamp(order.key ? order.quality : order.second_quality, 1, worst_quality);
    }

    av_context context_;
    av_frame frame_;
    av_packet packet_;
    std::int64_t last_ms_ = -1;
};

} // namespace

std::unique_ptr<encoder> make_mpeg4_encoder(const encoder_setup &setup) {
    return std::make_unique<mpeg4_encoder>(setup);
}

} // namespace dsp
