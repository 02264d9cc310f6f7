#include "delivery/live/nopicture.h"

#include <array>
#include <cstdio>
#include <cstdlib>
#include <vector>

#include <jpeglib.h>

namespace {

constexpr int width = 352;
constexpr int height = 256;

using pixel = std::array<std::uint8_t, 3>;
constexpr pixel background = {24, 28, 32};
constexpr pixel camera = {150, 158, 166};
constexpr pixel crossing = {214, 64, 52};

// A camera with its lens to the right, crossed out.
pixel paint(int x, int y) {
    const int along = (x - width / 2) * 3 - (y - height / 2) * 4;
    const bool is_crossing = std::abs(along) < 30 && y > 50 && y < 206;
    const bool is_gap = std::abs(along) < 60 && y > 44 && y < 212;
    const bool is_body = x >= 100 && x < 212 && y >= 92 && y < 164;
    const bool is_lens = x >= 218 && x < 252 && std::abs(y - 128) < 10 + (x - 218) * 2 / 3;
    if (is_crossing) return crossing;
    return (is_body || is_lens) && !is_gap ? camera : background;
}

std::vector<std::uint8_t> encode() {
    jpeg_error_mgr errors;
    jpeg_compress_struct encoder;
    encoder.err = jpeg_std_error(&errors);
    jpeg_create_compress(&encoder);
    unsigned char *file = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&encoder, &file, &size);
    encoder.image_width = width;
    encoder.image_height = height;
    encoder.input_components = 3;
    encoder.in_color_space = JCS_RGB;
    jpeg_set_defaults(&encoder);
    jpeg_start_compress(&encoder, TRUE);
    std::array<std::uint8_t, width * 3> line;
    JSAMPROW row = line.data();
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            const pixel colour = paint(x, y);
            for (int i = 0; i < 3; ++i)
                line.at(static_cast<std::size_t>(x * 3 + i)) =
                    colour.at(static_cast<std::size_t>(i));
        }
        jpeg_write_scanlines(&encoder, &row, 1);
    }
    jpeg_finish_compress(&encoder);
    jpeg_destroy_compress(&encoder);
    std::vector<std::uint8_t> picture(file, file + size);
    std::free(file);
    return picture;
}

} // namespace

std::span<const std::uint8_t> built_in_no_picture() {
    static const std::vector<std::uint8_t> picture = encode();
    return picture;
}
