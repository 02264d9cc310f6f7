/*
 * Finds pictures in shared memory, converts and scales them, and changes them in place.
 * described_picture() checks a description and turns its addresses into host pointers, so that the
 * other functions work on plain planes and strides. scaler copies lines itself where nothing
 * changes but the place, and otherwise uses a libswscale context that it keeps for each pair of
 * sizes and formats. own_picture holds the planar copy that as_planes() makes for the encoders.
 * cover() and filter_noise() write straight into the planes they are given.
 */
#include "platform/dsp/codecs/picture.h"

#include "platform/chip/chip.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

extern "C" {
#include <libswscale/swscale.h>
}

namespace dsp {

namespace {

struct format_row {
    image_format format;
    int pixel_bytes;
    int planes;
    AVPixelFormat pixels; // as the library names the format
};
// Both interleaved formats have the same layout for the library, so copy_lines() treats one as the
// other.
constexpr format_row formats[] = {
    {image_format::ycc420, 1, 3, AV_PIX_FMT_YUV420P},
    {image_format::gray, 1, 1, AV_PIX_FMT_GRAY8},
    {image_format::ycc422i, 2, 1, AV_PIX_FMT_UYVY422},
    {image_format::rgba32i, 4, 1, AV_PIX_FMT_RGBA},
    {image_format::ycc422i_601, 2, 1, AV_PIX_FMT_UYVY422},
};

const format_row *row_of(image_format format) {
    const auto *const row = std::ranges::find(formats, format, &format_row::format);
    return row == std::end(formats) ? nullptr : row;
}

// `lines` lines of `line_bytes`, whose beginnings lie `stride` bytes apart.
std::uint8_t *plane_at(std::uint32_t address, std::int64_t offset, std::int64_t stride,
                       std::int64_t line_bytes, std::int64_t lines) {
    // In 64 bits, so that no sum wraps round. The last line counts only with its pixels: three
    // lines of 100 bytes, 128 apart, end 356 bytes after the beginning. A picture may thus end
    // exactly where the memory does.
    const std::int64_t begin = (address & ~chip::uncached) + offset;
    const std::int64_t end = begin + stride * (lines - 1) + line_bytes;
    if (begin < chip::memory_base || end > chip::memory_end) return nullptr;
    return static_cast<std::uint8_t *>(chip::host_pointer(static_cast<std::uint32_t>(begin)));
}

} // namespace

bool is_interleaved(const picture &image) {
    return image.format == image_format::ycc422i || image.format == image_format::ycc422i_601;
}

std::optional<picture> described_picture(const std::byte *description) {
    namespace field = image_field;
    // Keeps the products below small: a line has at most 16384 pixels of 4 bytes, so its stride
    // fits an int with ease.
    constexpr int longest = 16384;
    const auto number = [description](std::size_t at) { return number_of(description, at); };
    const auto is_length = [](int value) { return value > 0 && value <= longest; };
    picture image{.format = static_cast<image_format>(word_of(description, field::format)),
                  .width = number(field::width),
                  .height = number(field::height)};
    const format_row *const row = row_of(image.format);
    // An odd 7 becomes 6. A negative value stays negative and is refused below.
    const int x = number(field::x) & ~1; // pairs of pixels share their colour
    const int y = number(field::y);
    if (row == nullptr || !is_length(image.width) || !is_length(image.height) ||
        !is_length(number(field::stride)) || x < 0 || y < 0 || x > longest || y > longest)
        return std::nullopt;
    // With x 6 and y 5 in ycc420, luma begins 5 lines and 6 bytes into its plane, chroma 2 lines
    // and 3 bytes into each of its own. Lengths round up, so a width of 5 has 3 chroma samples.
    for (int n = 0; n < row->planes; ++n) {
        const int part = n == 0 ? 1 : 2; // chroma has half the pixels and half the lines
        const int stride = number(n == 0 ? field::stride : field::chroma_stride) * row->pixel_bytes;
        const int line_bytes = (image.width + part - 1) / part * row->pixel_bytes;
        // Lines must not overlap. For chroma this is also what refuses a stride of zero or less.
        if (stride < line_bytes) return std::nullopt;
        image.strides[n] = stride;
        image.planes[n] = plane_at(word_of(description, field::addresses + 4 * n),
                                   std::int64_t{y / part} * stride + x / part * row->pixel_bytes,
                                   stride, line_bytes, (image.height + part - 1) / part);
        if (image.planes[n] == nullptr) return std::nullopt;
    }
    return image;
}

// ---------------------------------------------------------------- scaling

void scaler::release::operator()(SwsContext *context) const {
    sws_freeContext(context);
}

// Null when the library can't do this pair, and then nothing is kept. The context belongs to
// contexts_ and may be gone after the next call, since a full map is emptied as a whole.
SwsContext *scaler::context_for(const pair &wanted) {
    constexpr std::size_t most_pairs = 32; // cameras and streams rarely need as many
    if (const auto known = contexts_.find(wanted); known != contexts_.end())
        return known->second.get();
    const auto [width, height, format, new_width, new_height, new_format, all_levels] = wanted;
    const bool same_size = width == new_width && height == new_height;
    std::unique_ptr<SwsContext, release> made(
        sws_getContext(width, height, static_cast<AVPixelFormat>(format), new_width, new_height,
                       static_cast<AVPixelFormat>(new_format),
                       same_size ? SWS_FAST_BILINEAR : SWS_BILINEAR, nullptr, nullptr, nullptr));
    if (made == nullptr) return nullptr;
    // Gray pictures have the same levels as all others.
    const int *const colours = sws_getCoefficients(SWS_CS_ITU601);
    constexpr int one = 1 << 16;
    // The source's range is as the picture says, the result's always the limited one. Brightness
    // stays at 0, contrast and saturation at 1 in 16.16 fixed point.
    sws_setColorspaceDetails(made.get(), colours, all_levels, colours, 0, 0, one, one);
    // Has to come before the new context goes in, or it would be freed with the others.
    if (contexts_.size() >= most_pairs) contexts_.clear();
    return (contexts_[wanted] = std::move(made)).get();
}

namespace {

// The library copies such lines with what stands beside them.
bool copy_lines(const picture &from, const picture &to) {
    // Both formats must stand in the table, since row_of() is used without a check. Pictures with
    // all levels are left to the library, which has to narrow them.
    const format_row &format = *row_of(from.format);
    if (from.width != to.width || from.height != to.height || format.planes != 1 ||
        format.pixels != row_of(to.format)->pixels || from.all_levels)
        return false;
    for (int y = 0; y < to.height; ++y)
        std::memcpy(to.line(0, y), from.line(0, y),
                    static_cast<std::size_t>(to.width) * format.pixel_bytes);
    return true;
}

} // namespace

bool scaler::scale(const picture &from, const picture &to) {
    if (copy_lines(from, to)) return true;
    SwsContext *const context =
        context_for({from.width, from.height, row_of(from.format)->pixels, to.width, to.height,
                     row_of(to.format)->pixels, from.all_levels ? 1 : 0});
    // The library returns the number of lines it wrote, so fewer than asked for is a failure.
    return context != nullptr &&
           sws_scale(context, from.planes.data(), from.strides.data(), 0, from.height,
                     to.planes.data(), to.strides.data()) == to.height;
}

const picture *scaler::as_planes(const picture &image) {
    if (image.format == image_format::ycc420) return &image;
    const picture &copy = planes_.resize(image.width, image.height);
    return scale(image, copy) ? &copy : nullptr;
}

// For 100 x 75 the strides are 128 and 64, so luma takes 9600 bytes and each chroma plane 64 * 38
// = 2432. The same size again returns the old view with its content untouched.
const picture &own_picture::resize(int width, int height) {
    if (width == view_.width && height == view_.height) return view_;
    const int luma_stride = (width + 31) & ~31;
    const int chroma_stride = luma_stride / 2;
    const int luma = luma_stride * height;
    const int chroma = chroma_stride * ((height + 1) / 2);
    bytes_.assign(luma + 2 * chroma, 0);
    // Has to be built anew after assign(), which may move the bytes. The format stays at its
    // default, ycc420.
    view_ = {.width = width,
             .height = height,
             .planes = {bytes_.data(), bytes_.data() + luma, bytes_.data() + luma + chroma},
             .strides = {luma_stride, chroma_stride, chroma_stride}};
    return view_;
}

// ---------------------------------------------------------------- changes in place

void cover(const picture &image, const std::uint8_t *mask, int mask_stride, std::uint32_t colour) {
    const auto cr = static_cast<std::uint8_t>(colour >> 16);
    const auto luma = static_cast<std::uint8_t>(colour >> 8);
    const auto cb = static_cast<std::uint8_t>(colour);
    const bool interleaved = is_interleaved(image);
    for (int y = 0; y < image.height; ++y) {
        const std::uint8_t *const bits = mask + y * mask_stride;
        for (int x = 0; x < image.width; ++x) {
            // Skips eight pixels whose mask byte is empty: x goes from 8 to 15, whose bit is clear
            // too, and the loop moves on to 16. The highest bit of a byte is its leftmost pixel.
            if (bits[x / 8] == 0) x |= 7;
            if ((bits[x / 8] >> (7 - x % 8) & 1) == 0) continue;
            if (interleaved) {
                // Two pixels share four bytes: Cb, Y, Cr, Y. Pixel 5 is the second of the pair at
                // byte 8, so its luma is byte 11. One covered pixel colours its neighbour as well.
                std::uint8_t *const pair = image.line(0, y) + x / 2 * 4;
                pair[0] = cb;
                pair[1 + x % 2 * 2] = luma;
                pair[2] = cr;
            } else {
                image.line(0, y)[x] = luma;
                // Without chroma planes there is only luma to set.
                if (image.planes[1] == nullptr) continue;
                image.line(1, y / 2)[x / 2] = cb;
                image.line(2, y / 2)[x / 2] = cr;
            }
        }
    }
}

void filter_noise(const picture &fresh, const picture &kept) {
    // Interleaved lines have two bytes per pixel, so their colours are filtered too; of planar
    // pictures only the luma is. Both pictures need the same layout, and what lies outside the
    // smaller size stays as it is.
    const int width = std::min(fresh.width, kept.width) * (is_interleaved(kept) ? 2 : 1);
    const int height = std::min(fresh.height, kept.height);
    for (int y = 0; y < height; ++y) {
        const std::uint8_t *const from = fresh.line(0, y);
        std::uint8_t *const to = kept.line(0, y);
        for (int x = 0; x < width; ++x) {
            const int change = from[x] - to[x];
            // The share grows with the change. A rise of 1 gives (5 + 8) / 16 = 0 and is ignored,
            // a rise of 4 gives (32 + 8) / 16 = 2, and from 12 on the share is 16, which takes the
            // new value whole.
            const int share = std::min(4 + std::abs(change), 16); // sixteenths
            to[x] = static_cast<std::uint8_t>(to[x] + (change * share + 8) / 16);
        }
    }
}

} // namespace dsp
