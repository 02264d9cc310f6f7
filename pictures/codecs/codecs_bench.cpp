// Four callers with a context each, against one: the coprocessor gives each a core.
#include "pictures/codecs/codecs.h"

#include "platform/chip/chip.h"
#include "platform/dsp/codecs/codec.h"
#include "platform/kernel/kernel.h"
#include "tests/support/bench.h"
#include "tests/support/coprocessor.h"

#include <algorithm>
#include <array>
#include <memory>
#include <span>

namespace {

constexpr int width = 704;
constexpr int height = 576;
constexpr std::size_t room = 800'000;
constexpr int quality = 40;
constexpr int pictures = 5; // a turn, short enough to find the machine idle now and then

struct caller {
    visual_context context = visualContextCreate();
    image_descriptor *picture = image_create(width, height, 0, image_format::ycc420);
    cw_encoder *encoder = cw_encoder_open(codec::jpeg, width, height, context);
    std::span<std::uint8_t> output = {static_cast<std::uint8_t *>(chip::arena_allocate(room)),
                                      room};
    std::unique_ptr<dsp::encoder> library =
        dsp::make_encoder(codec::jpeg, {.width = width, .height = height});

    caller() {
        auto *const pixels = static_cast<std::uint8_t *>(picture->planes[0]);
        for (int n = 0; n < width * height; ++n)
            pixels[n] = static_cast<std::uint8_t>(40 + n / width * n % 151);
    }

    void call() const {
        for (int n = 0; n < pictures; ++n) {
            cw_frame frame = {.quality = quality};
            if (cw_encode_frame(encoder, *picture, output.data(), room, frame) <= 0)
                std::puts("a call failed");
        }
    }

    // The same work without the way to the coprocessor.
    void work() const {
        dsp::picture planes = {
            .width = width,
            .height = height,
            .strides = {picture->stride, picture->chroma_stride, picture->chroma_stride}};
        for (std::size_t n = 0; n < 3; ++n)
            planes.planes[n] = static_cast<std::uint8_t *>(picture->planes[n]);
        for (int n = 0; n < pictures; ++n)
            library->encode(planes, output, {.key = true, .quality = quality});
    }
};

// The rate at which so many threads do the work, in work a second.
double rate(std::span<caller> callers, void (*work)(void *caller)) {
    const double time = bench::seconds([&] {
        std::array<kernel::thread *, 4> threads{};
        for (std::size_t n = 0; n < callers.size(); ++n)
            threads[n] = kernel::thread_create("caller", work, &callers[n], 0, 21);
        for (std::size_t n = 0; n < callers.size(); ++n) kernel::thread_join(threads[n]);
    });
    return static_cast<double>(callers.size()) / time;
}

} // namespace

int main() {
    if (!start_bench_coprocessor()) return 1;

    // In turns, so that all meet the same machine. A busy one doesn't give four threads four cores:
    // how many it gives is told by threads that do the work themselves.
    std::array<caller, 4> callers;
    const auto call = [](void *each) { static_cast<caller *>(each)->call(); };
    const auto work = [](void *each) { static_cast<caller *>(each)->work(); };
    double one = 0, four = 0, one_alone = 0, four_alone = 0;
    for (int turn = 0; turn < 100; ++turn) {
        one = std::max(one, rate(std::span(callers).first(1), call));
        four = std::max(four, rate(callers, call));
        one_alone = std::max(one_alone, rate(std::span(callers).first(1), work));
        four_alone = std::max(four_alone, rate(callers, work));
    }
    const double cores = four_alone / one_alone;
    std::printf("one caller %.0f calls a second, four callers %.0f, with %.1f cores\n",
                one * pictures, four * pictures, cores);
    bench::at_least("dsp_calls_of_four_callers_against_one", four / one / cores * 4, 3);
    std::fflush(nullptr);
    std::_Exit(0);
}
