// What stands on the wire around a picture's data.
#pragma once

#include "delivery/formats/formats.h"

// A part's header, if any, then what goes before the data, and what goes behind it.
struct picture_frame {
    std::string_view part_header;
    std::string_view front;
    std::span<const std::uint8_t> data;
    std::string_view back;
};

struct framing {
    picture_format format = picture_format::jfif;
    tx_mode mode = tx_mode::mime;
    const picture_cipher *cipher = nullptr;
    bool tells_size = false; // in the content type of MPEG-4 and H.264
};

// Made once for all viewers who get it so. Nothing when the picture can't be sent.
picture_frame frame_picture(const img_struct *img, const framing &how);
