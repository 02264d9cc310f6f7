// Plays coded pictures as strictly as a player can: everything that it has to say is a fault.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include <gtest/gtest.h>

extern "C" {
#include <libavcodec/avcodec.h>
}

// Feeds coded pictures one by one to a libavcodec decoder and keeps the latest decoded one, so
// that a test can look at its size and pixels. play() hands a packet in and takes out whatever
// frames are ready, so shown() tells whether the picture came out at once. What the decoder logs
// as a warning or worse fails the running test, as does a refused packet. Size and pixels mean
// something once play() has shown a picture.
class player {
  public:
    explicit player(AVCodecID codec) : context_(avcodec_alloc_context3(nullptr)) {
        av_log_set_callback([](void *, int level, const char *text, va_list) {
            if (level <= AV_LOG_WARNING) ADD_FAILURE() << "the player says: " << text;
        });
        // Has to be set before avcodec_open2, so that the decoder starts with it.
        context_->err_recognition = AV_EF_EXPLODE | AV_EF_BITSTREAM | AV_EF_BUFFER;
        const bool opened =
            avcodec_open2(context_.get(), avcodec_find_decoder(codec), nullptr) == 0;
        EXPECT_TRUE(opened);
    }

    // Shows the picture, of which the pixels can be looked at until the next one.
    void play(std::span<const std::uint8_t> coded) {
        padded_.assign(coded.begin(), coded.end());
        // The decoder may read this far beyond the data's end; resize fills the room with zeros.
        padded_.resize(coded.size() + AV_INPUT_BUFFER_PADDING_SIZE);
        packet_->data = padded_.data();
        packet_->size = static_cast<int>(coded.size());
        EXPECT_EQ(avcodec_send_packet(context_.get(), packet_.get()), 0);
        while (avcodec_receive_frame(context_.get(), next_.get()) == 0) {
            // Receiving clears the frame it is given, even when there is none to get. So it works
            // on next_, and frame_ keeps the last picture.
            std::swap(frame_, next_);
            ++shown_;
        }
    }

    int shown() const { return shown_; }
    int width() const { return frame_->width; }
    int height() const { return frame_->height; }

    // Luma, blue and red of a pixel.
    std::array<int, 3> pixel(int x, int y) const {
        std::array<int, 3> found{};
        for (int plane = 0; plane < 3; ++plane) {
            // Blue and red have half the width and height: for pixel (5, 3) they are at (2, 1).
            const int half = plane == 0 ? 0 : 1;
            found[plane] = frame_->data[plane][(y >> half) * frame_->linesize[plane] + (x >> half)];
        }
        return found;
    }

  private:
    struct release {
        void operator()(AVCodecContext *one) const { avcodec_free_context(&one); }
        void operator()(AVFrame *one) const { av_frame_free(&one); }
        void operator()(AVPacket *one) const { av_packet_free(&one); }
    };
    std::unique_ptr<AVCodecContext, release> context_;
    std::unique_ptr<AVFrame, release> frame_{av_frame_alloc()};
    std::unique_ptr<AVFrame, release> next_{av_frame_alloc()};
    std::unique_ptr<AVPacket, release> packet_{av_packet_alloc()};
    std::vector<std::uint8_t> padded_;
    int shown_ = 0;
};
