// What it takes to analyse a picture, against having libswscale make one of that size; and what
// snow adds.
#include "analytics/pass/pass.h"

#include "tests/support/bench.h"

#include <random>
#include <vector>

extern "C" {
#include <libswscale/swscale.h>
}

namespace {

constexpr int width = 352, height = 288;
constexpr int raw_width = 704;
constexpr int pictures = 50; // a run

// A wire straight down the middle, x = 176 of 352. The other settings keep their defaults, so the
// search for left objects and the count of crossings are both measured.
analysis_settings with_a_wire() {
    analysis_settings made;
    made.regions[0] = {.capability = 3,
                       .mode = REGION_WIRE,
                       .tl_x = 176,
                       .tl_y = 60,
                       .br_x = 176,
                       .br_y = 230,
                       .scale = 1,
                       .max_size = 20000,
                       .proximity = 30};
    return made;
}

// Pictures of an empty scene.
class scene {
  public:
    scene() {
        // The fixed seed gives the same eight pictures on every start. Brightness goes from 80 up
        // to 80 + 43 + 6 = 129.
        std::minstd_rand random(1);
        for (std::vector<std::uint8_t> &each : pictures_)
            for (std::size_t i = 0; i < each.size(); ++i)
                each[i] = static_cast<std::uint8_t>(80 + i % width / 8 + random() % 7);
        for (int i = 0; i < 2; ++i) analyse(); // the background is learnt then
    }
    void analyse() {
        for (int i = 0; i < pictures; ++i) {
            // The clock goes on from run to run, five pictures a second, so that the analysis
            // doesn't see time jump back.
            now_ms_ += 200;
            analysis_.analyse(pictures_[static_cast<std::size_t>(i) % pictures_.size()].data(),
                              width, height, width, settings_, now_ms_);
        }
    }

  private:
    std::vector<std::vector<std::uint8_t>> pictures_{8, std::vector<std::uint8_t>(width *height)};
    const analysis_settings settings_ = with_a_wire();
    camera_analysis analysis_{1};
    std::uint64_t now_ms_ = 0;
};

// Specks that got past all that drops lone pixels.
void find_specks(const std::vector<std::uint8_t> &map) {
    // Looking at the result keeps the search from being optimised away.
    for (int i = 0; i < pictures; ++i)
        if (find_objects(map, width, height).empty()) std::puts("no specks");
}

std::vector<std::uint8_t> make_specks(int count) {
    std::vector<std::uint8_t> map(width * height);
    std::minstd_rand random(1);
    // Only a pixel that is still 0 counts, so exactly `count` different ones get set. It must not
    // exceed the 352 * 288 = 101376 pixels, or the loop doesn't end.
    while (count > 0) {
        std::uint8_t &pixel = map[random() % map.size()];
        if (pixel == 0) --count;
        pixel = 1;
    }
    return map;
}

class scaling {
  public:
    void make() {
        // UYVY takes two bytes a pixel, hence 1408 a line. The planes lie one behind the other:
        // 101376 bytes of brightness, then two of 25344 for colour, the second at 126720.
        const std::uint8_t *const from = raw_.data();
        const int line = 2 * raw_width;
        std::uint8_t *const to[] = {planes_.data(), planes_.data() + width * height,
                                    planes_.data() + width * height * 5 / 4};
        constexpr int lines[] = {width, width / 2, width / 2};
        for (int i = 0; i < pictures; ++i) sws_scale(scaler_, &from, &line, 0, height, to, lines);
    }

  private:
    SwsContext *scaler_ =
        sws_getContext(raw_width, height, AV_PIX_FMT_UYVY422, width, height, AV_PIX_FMT_YUVJ420P,
                       SWS_BILINEAR, nullptr, nullptr, nullptr);
    std::vector<std::uint8_t> raw_ = std::vector<std::uint8_t>(raw_width * height * 2, 90);
    std::vector<std::uint8_t> planes_ = std::vector<std::uint8_t>(width * height * 3 / 2);
};

} // namespace

int main() {
    bench::use_one_core();
    constexpr int runs = 20;
    scene empty;
    scaling scaler;
    const double own = bench::best_seconds(runs, [&] { empty.analyse(); });
    const double scaled = bench::best_seconds(runs, [&] { scaler.make(); });
    const auto specks = make_specks(10000);
    const double found = bench::best_seconds(runs, [&] { find_specks(specks); });
    // Both times stand for 50 pictures, so their quotient holds for one as well.
    bench::at_most("analyse_against_scaling", own / scaled, 2);
    // The specks are searched for apart from the scene and added to its time: within the limit of
    // 20, find_specks() may take 19 times as long as the analysis of the empty scene.
    bench::at_most("analyse_10000_specks_against_none", (own + found) / own, 20);
}
