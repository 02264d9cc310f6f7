/*
 * Turns a picture into a complete JPEG or PNG file in memory. Both encoders get their lines from
 * copy_line(), which brings either pixel layout to three bytes of RGB, so they don't depend on how
 * the picture is stored. The JPEG goes through libjpeg line by line, while the PNG is put together
 * here from chunks around one zlib stream.
 */
#include "platform/videoout/encode.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <string_view>

#include <arpa/inet.h>
#include <jpeglib.h>
#include <zlib.h>

namespace videoout {

namespace {

constexpr int jpeg_quality = 85;

// From studio range, by ITU-R BT.601.
void put_rgb(int luma, int blue, int red, std::uint8_t *to) {
    // Fixed point with 8 fractional bits, where 128 rounds to nearest. Luma 16 gives 128 >> 8 = 0,
    // and 235 gives 65390 >> 8 = 255.
    const int y = 298 * (luma - 16) + 128;
    const int cb = blue - 128;
    const int cr = red - 128;
    const auto level = [](int value) {
        // Strong colours leave the range on either side, so clamping comes before the cast, which
        // would wrap.
        return static_cast<std::uint8_t>(std::clamp(value >> 8, 0, 255));
    };
    to[0] = level(y + 409 * cr);
    to[1] = level(y - 100 * cb - 208 * cr);
    to[2] = level(y + 516 * cb);
}

// Three bytes a pixel.
void copy_line(const picture &shown, unsigned y, std::uint8_t *to) {
    // Each word yields 3 bytes for RGB, whose top byte is dropped, and 6 otherwise; `to` needs
    // room for line_words() times that.
    const std::uint32_t *const words = &shown.words[y * shown.line_words()];
    for (std::size_t n = 0; n < shown.line_words(); ++n) {
        const auto byte = [word = words[n]](unsigned place) { return word >> 8 * place & 0xff; };
        if (shown.rgb) {
            for (unsigned part = 0; part < 3; ++part) *to++ = static_cast<std::uint8_t>(byte(part));
            continue;
        }
        // One word holds two pixels as Cb Y Cr Y from the lowest byte up, so both share their
        // colour.
        const auto blue = static_cast<int>(byte(0));
        const auto red = static_cast<int>(byte(2));
        put_rgb(static_cast<int>(byte(1)), blue, red, to);
        put_rgb(static_cast<int>(byte(3)), blue, red, to + 3);
        to += 6;
    }
}

std::string big_endian(std::size_t number) {
    const std::uint32_t word = htonl(static_cast<std::uint32_t>(number));
    return {reinterpret_cast<const char *>(&word), sizeof word};
}

std::string png_chunk(const std::string &type, std::string_view data) {
    std::string chunk = type;
    chunk += data;
    // The checksum covers type and data but not the length, which counts the data alone.
    const auto check =
        crc32(0, reinterpret_cast<const Bytef *>(chunk.data()), static_cast<uInt>(chunk.size()));
    return big_endian(data.size()) + chunk + big_endian(check);
}

} // namespace

std::string as_jpeg(const picture &shown) {
    jpeg_error_mgr errors;
    jpeg_compress_struct encoder;
    // Has to be in place before jpeg_create_compress(), which already reports errors through it.
    encoder.err = jpeg_std_error(&errors);
    jpeg_create_compress(&encoder);
    unsigned char *file = nullptr;
    unsigned long size = 0;
    // libjpeg allocates the buffer. `file` and `size` are final only after jpeg_finish_compress(),
    // and destroying the encoder doesn't free the buffer, so that is done below.
    jpeg_mem_dest(&encoder, &file, &size);
    encoder.image_width = shown.width;
    encoder.image_height = shown.height;
    encoder.input_components = 3;
    encoder.in_color_space = JCS_RGB;
    // Derives its settings from in_color_space, so it follows that and comes before the quality.
    jpeg_set_defaults(&encoder);
    jpeg_set_quality(&encoder, jpeg_quality, TRUE);
    jpeg_start_compress(&encoder, TRUE);
    std::vector<std::uint8_t> line(std::size_t{3} * shown.width);
    JSAMPROW row = line.data();
    for (unsigned y = 0; y < shown.height; ++y) {
        copy_line(shown, y, line.data());
        jpeg_write_scanlines(&encoder, &row, 1);
    }
    jpeg_finish_compress(&encoder);
    jpeg_destroy_compress(&encoder);
    std::string made(reinterpret_cast<const char *>(file), size);
    std::free(file);
    return made;
}

std::string as_png(const picture &shown) {
    const std::size_t line_bytes =
        std::size_t{3} * shown.width + 1; // a line begins with its filter
    std::vector<std::uint8_t> lines(line_bytes * shown.height);
    // The byte skipped before each line stays 0, PNG's filter type for unfiltered data.
    for (unsigned y = 0; y < shown.height; ++y) copy_line(shown, y, &lines[y * line_bytes + 1]);
    // The worst case goes in as the room available; compress2() replaces it with the real size, to
    // which the string is then cut.
    uLongf size = compressBound(lines.size());
    std::string packed(size, '\0');
    compress2(reinterpret_cast<Bytef *>(packed.data()), &size, lines.data(), lines.size(),
              Z_BEST_SPEED);
    packed.resize(size);
    // The explicit length keeps the zeros, at the first of which a plain literal would end. It
    // says 8 bits a channel, colour type 2 for RGB, and no interlacing.
    constexpr std::string_view eight_bits_rgb("\x08\x02\0\0\0", 5);
    return "\x89PNG\r\n\x1a\n" +
           png_chunk("IHDR", big_endian(shown.width) + big_endian(shown.height) +
                                 std::string(eight_bits_rgb)) +
           png_chunk("IDAT", packed) + png_chunk("IEND", {});
}

} // namespace videoout
