// Four callers with a context each, against one: the coprocessor gives each a core.
#include "capture/codecs/codecs.h"

#include "board/dspload/dspload.h"
#include "platform/chip/chip.h"
#include "platform/dsp/dsp.h"
#include "platform/kernel/kernel.h"
#include "tests/support/bench.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <span>

namespace {

constexpr int width = 704;
constexpr int height = 576;
// Bytes of output for one coded picture; the same block is written again for each picture of a
// caller.
constexpr std::size_t room = 400'000;
constexpr int pictures = 15; // a turn, short enough to find the machine idle now and then

// Members are initialised in the order they are declared, so the context has to stay ahead of the
// encoder that is opened with it.
struct caller {
    visual_context context = visualContextCreate();
    image_descriptor *picture = image_create(width, height, 0, image_format::ycc422i);
    cw_encoder *encoder = cw_encoder_open(codec::jpeg, width, height, context);
    void *output = chip::arena_allocate(room);

    caller() {
        auto *const pixels = static_cast<std::uint8_t *>(picture->planes[0]);
        // Two bytes a pixel: even bytes stay at 128, odd ones rise by one every 704 bytes from 40
        // to 190 and then start over, which always fits a byte.
        for (int n = 0; n < 2 * width * height; ++n)
            pixels[n] = static_cast<std::uint8_t>(n % 2 == 0 ? 128 : 40 + n / width % 151);
    }
    void run() {
        for (int n = 0; n < pictures; ++n) {
            cw_frame frame = {.quality = 40};
            // A failure is printed and the loop goes on, so the call still counts in the rate.
            if (cw_encode_frame(encoder, *picture, output, room, frame) <= 0)
                std::puts("a call failed");
        }
    }
};

// Calls a second of all of them together.
double calls_a_second(std::span<caller> callers) {
    const double time = bench::seconds([callers] {
        // Room for four threads, which is the most callers that may be passed.
        std::array<kernel::thread *, 4> threads{};
        for (std::size_t n = 0; n < callers.size(); ++n)
            threads[n] = kernel::thread_create(
                "caller", [](void *self) { static_cast<caller *>(self)->run(); }, &callers[n], 0,
                21);
        // Joining inside the timed part makes the time last until the slowest caller is done.
        for (std::size_t n = 0; n < callers.size(); ++n) kernel::thread_join(threads[n]);
    });
    // Four callers make 15 * 4 = 60 calls; in half a second that is a rate of 120.
    return pictures * static_cast<double>(callers.size()) / time;
}

} // namespace

int main() {
    kernel::start();
    kernel::thread_adopt("bench", 21);
    dsp::attach();
    const auto image = dsp_firmware();
    dsp_load_image(image.data(), image.size(), dsp_load_begin, dsp_load_end);
    // The callers are constructed only after this check, so no encoder is opened when the start
    // fails.
    if (dsp_start(dsp_load_begin) != 0) return 1;

    // In turns, so that both meet the same machine.
    std::array<caller, 4> callers;
    double one = 0;
    double four = 0;
    for (int turn = 0; turn < 60; ++turn) {
        // Keeps the best of the 60 turns, so a turn slowed by other work doesn't lower the result.
        one = std::max(one, calls_a_second(std::span(callers).first(1)));
        four = std::max(four, calls_a_second(callers));
    }
    std::printf("one caller %.0f calls a second, four callers %.0f\n", one, four);
    bench::at_least("dsp_calls_of_four_callers_against_one", four / one, 3);
    // _Exit runs no destructors and needn't flush the streams, so the printed results are flushed
    // first.
    std::fflush(nullptr);
    std::_Exit(0);
}
