#include "pictures/codecs/internal.h"

#include <algorithm>
#include <iterator>

namespace {

struct format_row {
    image_format format;
    int bytes; // a pixel, in plane 0
    int planes;
};
constexpr format_row formats[] = {
    {image_format::gray, 1, 1},    {image_format::ycc420, 1, 3},      {image_format::ycc422i, 2, 1},
    {image_format::rgba32i, 4, 1}, {image_format::ycc422i_601, 2, 1},
};

const format_row *row_of(image_format format) {
    const auto *const row = std::ranges::find(formats, format, &format_row::format);
    return row == std::end(formats) ? nullptr : row;
}

} // namespace

void describe_image(const image_descriptor &image, std::byte *description) {
    namespace field = dsp::image_field;
    std::fill_n(description, field::size, std::byte{});
    const format_row *const row = row_of(image.format);
    if (row == nullptr) return; // the coprocessor refuses it
    dsp::set_word(description, field::width, image.width);
    dsp::set_word(description, field::height, image.height);
    dsp::set_word(description, field::stride, image.stride);
    dsp::set_word(description, field::chroma_stride, image.chroma_stride);
    dsp::set_word(description, field::x, image.x);
    dsp::set_word(description, field::y, image.y);
    description[field::pixel_bytes] = static_cast<std::byte>(row->bytes);
    description[field::planes] = static_cast<std::byte>(row->planes);
    dsp::set_word(description, field::format, image.format);
    for (int n = 0; n < row->planes; ++n)
        dsp::set_word(description, field::addresses + 4 * n, chip::bus_address(image.planes[n]));
}

image_descriptor *image_create(int width, int height, int stride, image_format format,
                               int extra_lines) {
    if (stride == 0) stride = width;
    if (width <= 0 || height <= 0 || extra_lines < 0 || stride < width) return nullptr;
    const format_row *const row = row_of(format);
    if (row == nullptr) return nullptr;
    const bool planar = row->planes > 1;
    const int chroma_stride = planar ? (stride + 1) / 2 : 0;
    const auto bytes = [extra_lines](int line, int lines) {
        return static_cast<std::size_t>(line) * static_cast<std::size_t>(lines + extra_lines);
    };
    const std::size_t luma = bytes(stride * row->bytes, height);
    const std::size_t chroma = bytes(chroma_stride, (height + 1) / 2);
    auto *const block = static_cast<std::byte *>(chip::arena_allocate(luma + 2 * chroma));
    if (block == nullptr) return nullptr;
    auto *const image = new image_descriptor{.width = width,
                                             .height = height,
                                             .stride = stride,
                                             .chroma_stride = chroma_stride,
                                             .format = format,
                                             .planes = {block}};
    if (planar) {
        image->planes[1] = block + luma;
        image->planes[2] = block + luma + chroma;
    }
    return image;
}

void image_free(image_descriptor *image) {
    if (image == nullptr) return;
    chip::arena_free(image->planes[0]);
    delete image;
}

image_descriptor image_field(const image_descriptor &picture, int field) {
    const format_row *const row = row_of(picture.format);
    image_descriptor result = picture;
    if (row == nullptr) return result;
    result.height = (picture.height + 1 - field) / 2;
    result.stride *= 2;
    result.chroma_stride *= 2;
    result.x = result.y = 0;
    for (int n = 0; n < row->planes; ++n) {
        const int part = n == 0 ? 1 : 2; // chroma has half the pixels and half the lines
        const int stride = n == 0 ? picture.stride : picture.chroma_stride;
        result.planes[n] =
            static_cast<std::byte *>(picture.planes[n]) +
            ((picture.y / part + field) * stride + (picture.x & ~1) / part) * row->bytes;
    }
    return result;
}

image_descriptor image_over(void *pixels, int width, int height, int bytes_per_line) {
    return {.width = width, .height = height, .stride = bytes_per_line / 2, .planes = {pixels}};
}
