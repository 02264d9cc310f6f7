// Building the text of a picture, against compressing the picture as JPEG.
#include "cameras/vidfncs/vidfncs.h"
#include "platform/kernel/kernel.h"
#include "tests/support/bench.h"

#include <cstdlib>
#include <vector>

#include <jpeglib.h>

namespace {

constexpr int width = 704;
constexpr int height = 576;

void compress(const std::vector<unsigned char> &pixels) {
    jpeg_error_mgr errors;
    jpeg_compress_struct encoder;
    encoder.err = jpeg_std_error(&errors);
    jpeg_create_compress(&encoder);
    unsigned char *output = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&encoder, &output, &size);
    encoder.image_width = width;
    encoder.image_height = height;
    encoder.input_components = 3;
    encoder.in_color_space = JCS_YCbCr;
    jpeg_set_defaults(&encoder);
    jpeg_set_linear_quality(&encoder, 100, TRUE);
    jpeg_start_compress(&encoder, TRUE);
    while (encoder.next_scanline < height) {
        auto *line = const_cast<JSAMPROW>(&pixels[encoder.next_scanline * width * 3]);
        jpeg_write_scanlines(&encoder, &line, 1);
    }
    jpeg_finish_compress(&encoder);
    jpeg_destroy_compress(&encoder);
    std::free(output);
}

// As busy a unit as there is: every service has something to say.
void add_lines(int camera, std::string &text, std::uint32_t *) {
    char line[80];
    for (int i = 0; i < 4; ++i) {
        const int length = std::snprintf(line, sizeof line, "Vmdzone:%d,%d,%d,%d,%d\n", camera, i,
                                         i * 2, 100, 200);
        text.append(line, static_cast<std::size_t>(length));
    }
}

} // namespace

int main() {
    kernel::start();
    kernel::thread_adopt("bench", 21);
    for (int line = 0; line < COMMENT_LINES; ++line)
        vidfncs_set_comment_writer(static_cast<comment_line>(line), add_lines);

    std::vector<unsigned char> pixels(std::size_t{width} * height * 3);
    for (std::size_t i = 0; i < pixels.size(); ++i)
        pixels[i] = static_cast<unsigned char>(i / 3 % width / 3 + i / width / 9 % 60);
    const double jpeg = bench::best_seconds(20, [&] { compress(pixels); });
    constexpr int texts = 100;
    const double text = bench::best_seconds(20, [] {
        std::uint32_t flags = 0;
        for (int i = 0; i < texts; ++i) vidfncs_build_comment(1, &flags);
    });
    std::printf("a picture's text: %.2f us, its JPEG: %.0f us\n", text / texts * 1e6, jpeg * 1e6);
    bench::at_most("comment_text", text / texts / jpeg, 0.02);
    std::fflush(nullptr);
    std::_Exit(0);
}
