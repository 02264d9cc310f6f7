// A network camera for tests: it codes a moving film and hands its pictures in, as those do who
// fetch such pictures. Needs the coprocessor.
#pragma once

#include "pictures/codecs/codecs.h"
#include "pictures/jfif/jfif.h"
#include "platform/chip/chip.h"
#include "platform/kernel/kernel.h"
#include "streams/packets/packets.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include <gtest/gtest.h>

struct film_format {
    codec kind = codec::h264;
    int width = 640;
    int height = 360;
    int gov_length = 25;
};

class film {
  public:
    film(int camera, const film_format &format)
        : camera_(camera), format_(format), context_(visualContextCreate()),
          encoder_(cw_encoder_open(format.kind, format.width, format.height, context_,
                                   format.gov_length)),
          image_(image_create(format.width, format.height, 0, image_format::ycc420)),
          room_(static_cast<std::byte *>(chip::arena_allocate(most_data))) {}
    ~film() {
        cw_encoder_close(encoder_);
        chip::arena_free(room_);
    }
    film(const film &) = delete;
    film &operator=(const film &) = delete;

    // The brightness of the wall, before which a light bar moves.
    int wall = 60;

    // The next picture, which isn't handed in. A key picture when the film says so.
    network_picture next() {
        paint();
        cw_frame frame{.quality = format_.kind == codec::mpeg4 ? 5 : 20,
                       .second_quality = format_.kind == codec::mpeg4 ? 5 : 20};
        const int size = cw_encode_frame(encoder_, *image_, room_, most_data, frame);
        EXPECT_GT(size, 0);
        const auto *const bytes = reinterpret_cast<const std::uint8_t *>(room_);
        data_.assign(bytes, bytes + std::max(size, 0));
        network_picture made;
        made.camera = camera_;
        made.width = format_.width;
        made.height = format_.height;
        switch (format_.kind) {
        case codec::jpeg: {
            made.vid_format = PIC_MODE_JPEG_411;
            pic_struct header;
            header.vid_format = PIC_MODE_JPEG_411;
            header.q_factor = frame.quality;
            header.width = static_cast<std::uint16_t>(format_.width);
            header.height = static_cast<std::uint16_t>(format_.height);
            std::vector<std::uint8_t> file(data_.size() + jfif_header_room);
            file.resize(static_cast<std::size_t>(jfif_make_image(header, {}, data_, file, false)));
            data_ = std::move(file);
            break;
        }
        case codec::h264: made.vid_format = frame.key ? PIC_MODE_H264_I : PIC_MODE_H264_P; break;
        case codec::mpeg4:
            made.vid_format = frame.key ? PIC_MODE_MPEG4_GOV_I : PIC_MODE_MPEG4_GOV_P;
            break;
        }
        made.data = data_;
        return made;
    }
    // Sends pictures, one each 40 ms.
    void play(int pictures) {
        for (; pictures > 0; --pictures) {
            EXPECT_EQ(hand_out_network_picture(next()), 0);
            kernel::advance(40);
        }
    }

  private:
    static constexpr std::size_t most_data = 2 << 20;

    void paint() {
        constexpr int bar = 16;
        auto *const luma = static_cast<std::uint8_t *>(image_->planes[0]);
        const int at = 4 * ++painted_ % (format_.width - bar);
        for (int y = 0; y < format_.height; ++y) {
            std::uint8_t *const line = luma + y * image_->stride;
            std::memset(line, wall, static_cast<std::size_t>(format_.width));
            if (y > format_.height / 2) std::memset(line + at, 200, bar);
        }
        for (const int plane : {1, 2})
            std::memset(image_->planes[static_cast<std::size_t>(plane)], 128,
                        static_cast<std::size_t>(image_->chroma_stride * format_.height / 2));
    }

    const int camera_;
    const film_format format_;
    const visual_context context_;
    cw_encoder *const encoder_;
    const owned_image image_;
    std::byte *const room_;
    std::vector<std::uint8_t> data_;
    int painted_ = 0;
};
