// Turns coded pictures into pixels: JPEG, MPEG-4, H.264 and raw ones.
//
// Callers queue requests from any thread; the task "DECOMP" decodes them in order and calls each
// one's completion function, also after an error. It keeps a decoder for each stream, so that
// predicted pictures find those before them.
#pragma once

#include "pictures/codecs/codecs.h"

#include <cstdint>
#include <span>

// ---------------------------------------------------------------- requests

// As in picture headers. Of the MPEG-4 and H.264 formats, the odd ones are key pictures.
enum decomp_format : int {
    DECOMP_JPEG_422 = 0,
    DECOMP_JPEG_420 = 1,
    DECOMP_MP4_RAW_P = 2, // without the headers of a sequence
    DECOMP_MP4_RAW_I = 3,
    DECOMP_MP4_GOV_P = 4,
    DECOMP_MP4_GOV_I = 5,
    DECOMP_RAW_422I = 6,
    DECOMP_H264_I = 7,
    DECOMP_H264_P = 8,
};

inline constexpr int decomp_streams = 98;

// Belongs to the decompression until `completed` has been called, and so do data and output, which
// lie in memory that both processors see.
struct decomp_request {
    void *data = nullptr;
    int format = DECOMP_JPEG_420;
    int length = 0;
    int pixels = 0; // of the coded picture
    int lines = 0;
    int q_factor = 0; // of JPEG data without markers

    image_descriptor output; // filled by the whole picture, scaled where the sizes differ
    // For encode_decoded_picture. Others save a copy when their output is planar and has the size
    // in which the picture is shown (shown_size in capture/picdecoder).
    bool is_kept = true;

    int camera = 0;
    int stream = 0; // 0 to 97
    // It belongs to another sequence of pictures than the stream's last one, and builds on none of
    // them.
    bool begins = false;

    void (*completed)(decomp_request *request) = nullptr; // runs in "DECOMP"
    void *context = nullptr;

    int result = 0; // 0 decoded, -1 an error or skipped, -2 nothing but the headers of a stream
};

// 0 queued; -2 the task hasn't been started, -6 the queue is full: then `completed` isn't called.
[[nodiscard]] int jpeg_decompress_image(decomp_request *request);

// Starts "DECOMP". 0, also when it runs already; -1 when it failed.
int decomp_start(int priority);

// ---------------------------------------------------------------- the last picture

// The picture that was decoded last, as a whole JPEG file. Its length; -1 for an error, -2 when
// `output` doesn't hold it, -3 when nothing has been decoded yet.
[[nodiscard]] int encode_decoded_picture(std::span<std::uint8_t> output, int q_factor);
