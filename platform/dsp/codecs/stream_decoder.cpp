#include "platform/dsp/codecs/av_library.h"
#include "platform/dsp/codecs/codec.h"

#include <algorithm>

namespace dsp {

namespace {

class stream_decoder final : public decoder {
  public:
    explicit stream_decoder(AVCodecID id) : frame_(av_frame_alloc()), packet_(av_packet_alloc()) {
        const AVCodec *const library = avcodec_find_decoder(id);
        if (library == nullptr) return;
        context_.reset(avcodec_alloc_context3(library));
        context_->thread_count = 1;
        context_->max_pixels = most_decoded_pixels;
        context_->flags |= AV_CODEC_FLAG_LOW_DELAY; // every picture comes out at once
        if (avcodec_open2(context_.get(), library, nullptr) != 0) context_.reset();
    }

    const picture *decode(std::span<const std::uint8_t> coded, const jpeg_details &) override {
        // The packet is a copy with the room behind it that the library reads into.
        if (context_ == nullptr ||
            av_new_packet(packet_.get(), static_cast<int>(coded.size())) != 0)
            return nullptr;
        std::ranges::copy(coded, packet_->data);
        const int sent = avcodec_send_packet(context_.get(), packet_.get());
        av_packet_unref(packet_.get());
        if (sent != 0 || avcodec_receive_frame(context_.get(), frame_.get()) != 0) return nullptr;
        return take_frame() ? &image_ : nullptr;
    }

  private:
    // The library mends damaged pictures as well as it can and tells. Cameras whose streams break
    // the standard in small things are nevertheless understood.
    bool take_frame() {
        // A predicted picture shows something even without those before it.
        has_key_ = has_key_ || frame_->pict_type == AV_PICTURE_TYPE_I;
        const bool usual =
            frame_->format == AV_PIX_FMT_YUV420P || frame_->format == AV_PIX_FMT_YUVJ420P;
        if (!has_key_ || !usual || frame_->decode_error_flags != 0) return false;
        image_.width = frame_->width;
        image_.height = frame_->height;
        image_.all_levels = frame_->format == AV_PIX_FMT_YUVJ420P;
        std::copy_n(frame_->data, 3, image_.planes.begin());
        std::copy_n(frame_->linesize, 3, image_.strides.begin());
        return true;
    }

    av_context context_;
    av_frame frame_; // holds the picture until the next one
    av_packet packet_;
    bool has_key_ = false;
    picture image_;
};

} // namespace

std::unique_ptr<decoder> make_stream_decoder(codec kind) {
    return std::make_unique<stream_decoder>(kind == codec::h264 ? AV_CODEC_ID_H264
                                                                : AV_CODEC_ID_MPEG4);
}

} // namespace dsp
