#include "pictures/jfif/jfif.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include <jpeglib.h>

std::vector<std::uint8_t> jfif_paint(int width, int height, const jfif_painter &paint,
                                     int quality) {
    jpeg_error_mgr errors;
    jpeg_compress_struct encoder;
    encoder.err = jpeg_std_error(&errors);
    jpeg_create_compress(&encoder);
    unsigned char *file = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&encoder, &file, &size);
    encoder.image_width = static_cast<JDIMENSION>(width);
    encoder.image_height = static_cast<JDIMENSION>(height);
    encoder.input_components = 3;
    encoder.in_color_space = JCS_RGB;
    jpeg_set_defaults(&encoder);
    jpeg_set_quality(&encoder, quality, TRUE);
    jpeg_start_compress(&encoder, TRUE);
    std::vector<std::uint8_t> line(static_cast<std::size_t>(width) * 3);
    JSAMPROW row = line.data();
    for (int y = 0; y < height; ++y) {
        auto at = line.begin();
        for (int x = 0; x < width; ++x) at = std::ranges::copy(paint(x, y), at).out;
        jpeg_write_scanlines(&encoder, &row, 1);
    }
    jpeg_finish_compress(&encoder);
    jpeg_destroy_compress(&encoder);
    std::vector<std::uint8_t> picture(file, file + size);
    std::free(file);
    return picture;
}
