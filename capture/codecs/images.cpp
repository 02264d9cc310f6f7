/*
 * Creates and frees picture descriptors. image_create() places the planes of a picture one after
 * another in a single arena block, image_free() gives that block back, and image_over() describes
 * pixels that belong to someone else.
 */
#include "capture/codecs/codecs.h"

#include "platform/chip/chip.h"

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

} // namespace

image_descriptor *image_create(int width, int height, int stride, image_format format,
                               int extra_lines) {
    // A stride of 0 means lines without padding. Strides count pixels here, not bytes.
    if (stride == 0) stride = width;
    if (width <= 0 || height <= 0 || extra_lines < 0 || stride < width) return nullptr;
    for (const format_row &row : formats) {
        if (row.format != format) continue;
        const auto lines = static_cast<std::size_t>(height + extra_lines);
        const std::size_t luma = static_cast<std::size_t>(stride * row.bytes) * lines;
        const int chroma_stride = row.planes > 1 ? (stride + 1) / 2 : 0;
        // For 704 x 576 in ycc420 without extra lines, luma takes 704 * 576 = 405,504 bytes and
        // each chroma plane 352 * 288 = 101,376, together 608,256. Odd sizes round up, so the last
        // column and line keep their chroma. With a single plane this is 0.
        const std::size_t chroma = static_cast<std::size_t>(chroma_stride) *
                                   static_cast<std::size_t>((height + 1) / 2 + extra_lines);
        auto *const block = static_cast<std::byte *>(chip::arena_allocate(luma + 2 * chroma));
        if (block == nullptr) return nullptr;
        auto *const image = new image_descriptor{.width = width,
                                                 .height = height,
                                                 .stride = stride,
                                                 .chroma_stride = chroma_stride,
                                                 .format = format,
                                                 .planes = {block}};
        if (row.planes > 1) {
            image->planes[1] = block + luma;
            image->planes[2] = block + luma + chroma;
        }
        return image;
    }
    // Reached when the format has no row in the table.
    return nullptr;
}

void image_free(image_descriptor *image) {
    if (image == nullptr) return;
    // Plane 0 is the start of the block, so this releases the chroma planes too. Only descriptors
    // from image_create() may come here.
    chip::arena_free(image->planes[0]);
    delete image;
}

// Takes two bytes a pixel for granted: 1408 bytes a line become a stride of 704.
image_descriptor image_over(void *pixels, int width, int height, int bytes_per_line) {
    return {.width = width, .height = height, .stride = bytes_per_line / 2, .planes = {pixels}};
}
