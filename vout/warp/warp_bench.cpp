// A view into a wide-angle lens's picture, with its map kept, against scaling the same picture to
// the same size.
#include "vout/warp/warp.h"

#include "tests/support/bench.h"
#include "tests/support/coprocessor.h"

#include <algorithm>

namespace {

constexpr int width = 704;
constexpr int height = 576;
constexpr int pictures = 20; // a turn

owned_image make_image(int columns, int lines) {
    owned_image made(image_create(columns, lines, 0, image_format::ycc422i));
    auto *const bytes = static_cast<std::uint8_t *>(made->planes[0]);
    for (int n = 0; n < 2 * columns * lines; ++n) bytes[n] = static_cast<std::uint8_t>(n * 7 % 251);
    return made;
}

} // namespace

int main() {
    if (!start_bench_coprocessor()) return 1;
    const owned_image source = make_image(width, height);
    // A size that makes the scaler work, as nearly all segments have.
    const owned_image output = make_image(640, 512);
    warp_state_ref state;
    const fsto_lens lens = {.type = 1, .ratio = 1.2};
    const auto dewarp = [&] {
        for (int n = 0; n < pictures; ++n) {
            warp_view view;
            if (warp_lens(state, *source, *output, lens, view) != 0) std::puts("a warp failed");
        }
    };
    const auto scale = [&] {
        for (int n = 0; n < pictures; ++n)
            if (warp_zoom(*source, *output, warp_whole(*source, *output), warp_fields::together) !=
                0)
                std::puts("scaling failed");
    };
    // In turns, so that both meet the same machine.
    double warped = 1e9, scaled = 1e9;
    for (int turn = 0; turn < 20; ++turn) {
        warped = std::min(warped, bench::seconds(dewarp));
        scaled = std::min(scaled, bench::seconds(scale));
    }
    std::printf("a picture takes %.2f ms, scaling it %.2f ms\n", 1000 * warped / pictures,
                1000 * scaled / pictures);
    bench::at_most("dewarping_against_scaling", warped / scaled, 3);
    std::fflush(nullptr);
    std::_Exit(0);
}
