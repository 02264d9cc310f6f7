/*
 * Runs the analysis of a camera over drawn pictures whose content is known, and checks its wire
 * counts and its text. A film draws background, noise and boxes, moves its clock on by 200 ms and
 * passes the picture to its own camera_analysis; the tests decide picture by picture where the
 * boxes are. Model, tracks and totals stay in the film, so the order of the calls matters, and a
 * case that needs fresh totals makes a new film. The noise has a fixed seed, which makes a failure
 * repeatable.
 */
#include "analytics/pass/pass.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

namespace {

constexpr int width = 352, height = 288;
constexpr int learning = 100; // pictures

// A film whose truth is known: a scene with noise, and boxes that somebody puts there.
class film {
  public:
    film() : picture_(width * height) {}

    struct box {
        double x, y; // the middle
        int width, height;
        int brightness;
    };
    // The next fifth of a second.
    std::string show(const std::vector<box> &boxes, const analysis_settings &settings) {
        // Without light the background lies between 80 - 3 = 77 and 80 + 43 + 20 + 3 = 146: a
        // slope to the right, stripes of 32 rows and noise of 3 either way. Light above 109 could
        // push a pixel over 255, where the cast wraps to dark.
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                at(x, y) = static_cast<std::uint8_t>(80 + x / 8 + (y / 32 % 2) * 20 +
                                                     static_cast<int>(light) +
                                                     static_cast<int>(noise_() % 7) - 3);
        // Boxes are drawn over the finished background, so they carry no noise and don't follow
        // `light`. A later box hides an earlier one.
        for (const box &each : boxes)
            for (int y = 0; y < each.height; ++y)
                for (int x = 0; x < each.width; ++x)
                    at(static_cast<int>(each.x) - each.width / 2 + x,
                       static_cast<int>(each.y) - each.height / 2 + y) =
                        static_cast<std::uint8_t>(each.brightness);
        // Comes last so that boxes are dimmed too. As it multiplies, bright things lose more: at
        // 0.6, 230 falls by 92 but 100 by only 40.
        for (std::uint8_t &each : picture_) each = static_cast<std::uint8_t>(each * sun);
        now_ += 200;
        return camera_.analyse(picture_.data(), width, height, width, settings, now_);
    }
    void rest() { camera_.rest(); }
    wire_counts count(int region = 0) const { return camera_.tracker().total(region); }

    double light = 0;
    double clouds = 0; // what the light changes by in each picture
    double sun = 1;    // of which everything shows its part

  private:
    std::uint8_t &at(int x, int y) {
        // Takes what is drawn beyond the edges, so a box may hang over the border without a check
        // in show().
        static std::uint8_t outside;
        if (x < 0 || x >= width || y < 0 || y >= height) return outside;
        return picture_[static_cast<std::size_t>(y * width + x)];
    }

    std::vector<std::uint8_t> picture_;
    camera_analysis camera_{1};
    std::minstd_rand noise_{5};
    std::uint64_t now_ = 1000;
};

analysis_settings wire(std::uint32_t ax, std::uint32_t ay, std::uint32_t bx, std::uint32_t by) {
    analysis_settings made;
    made.regions[0] = {.capability = 3,
                       .mode = REGION_WIRE,
                       .tl_x = ax,
                       .tl_y = ay,
                       .br_x = bx,
                       .br_y = by,
                       .scale = 1,
                       .max_size = 20000,
                       .proximity = 30};
    return made;
}

// Somebody walks over the middle of the wire, there and back.
TEST(Analysis, CountsWhoCrossesAWire) {
    const struct {
        std::uint32_t ax, ay, bx, by;
    } wires[] = {{176, 100, 176, 200}, {176, 200, 176, 100}, {100, 144, 250, 144},
                 {5, 144, 345, 144},   {100, 60, 250, 220},  {250, 60, 100, 220},
                 {130, 220, 220, 60}};
    for (const auto &each : wires) {
        SCOPED_TRACE(testing::Message()
                     << each.ax << "," << each.ay << " to " << each.bx << "," << each.by);
        const analysis_settings settings = wire(each.ax, each.ay, each.bx, each.by);
        // The 1.0 makes this a subtraction of doubles. Unsigned, a wire from x = 250 to 100 would
        // give a huge number in place of -150.
        const double dx = each.bx * 1.0 - each.ax, dy = each.by * 1.0 - each.ay;
        const double length = std::hypot(dx, dy);
        film own;
        for (int i = 0; i < learning; ++i) own.show({}, settings);
        for (int walk = 0; walk < 6; ++walk) {
            const double way = walk % 2 == 0 ? 1 : -1;
            // (-dy, dx) / length is at right angles to the wire, so each wire is crossed squarely,
            // 7 pixels a picture. On 176,100 to 176,200 the first walk goes from x = 260 to 92 at
            // y = 150, the next one back.
            for (int step = -12; step <= 12; ++step)
                own.show({{176 - way * step * 7 * dy / length,
                           (each.ay + each.by) / 2.0 + way * step * 7 * dx / length, 16, 24, 220}},
                         settings);
            // A second without anybody parts one walk from the next.
            for (int i = 0; i < 5; ++i) own.show({}, settings);
        }
        // The six walks take turns in direction, so each side gets three, whichever of them counts
        // as "in".
        EXPECT_EQ(own.count().in, 3U);
        EXPECT_EQ(own.count().out, 3U);
    }
}

// Also those who need a minute for the picture, and two side by side.
TEST(Analysis, CountsSlowAndFastOnes) {
    const analysis_settings settings = wire(176, 60, 176, 230);
    // At 1.0 the way takes 151 pictures, at 14.0 it takes 11, with steps as wide as the box
    // itself.
    for (const double speed : {1.0, 2.5, 14.0}) {
        film own;
        for (int i = 0; i < learning; ++i) own.show({}, settings);
        for (double x = 100; x <= 250; x += speed)
            own.show({{x, 120, 14, 24, 220}, {x + 4, 160, 14, 24, 200}}, settings);
        EXPECT_EQ(own.count().in, 2U) << speed;
        EXPECT_EQ(own.count().out, 0U) << speed;
    }
}

TEST(Analysis, TotalsOutliveAPause) {
    const analysis_settings settings = wire(176, 60, 176, 230);
    film own;
    for (unsigned passage = 1; passage <= 2; ++passage) {
        // rest() dropped the background, so the second round has to learn it again before anybody
        // can be found. The expected total is 1, then 2, since the wire's count isn't reset.
        for (int i = 0; i < learning; ++i) own.show({}, settings);
        for (int x = 100; x < 250; x += 7) own.show({{x * 1.0, 180, 16, 24, 220}}, settings);
        EXPECT_EQ(own.count().in, passage);
        own.rest();
    }
}

// A bush moves before the wire for two minutes; then somebody comes by below it.
TEST(Analysis, LeavesAreNobody) {
    analysis_settings settings = wire(176, 60, 176, 230);
    // Between a leaf of 9 * 9 = 81 pixels and a walker of 16 * 24 = 384.
    settings.regions[0].min_size = 100;
    film own;
    // `picture` lives on in the lambda, so the leaves sway on without a jump when the walker
    // comes. They hang in two rows of six, x from 140 to 210 around y = 100 and 120, across the
    // wire at 176; the walker passes at y = 180.
    auto show = [&, picture = 0](std::vector<film::box> leaves) mutable {
        ++picture;
        for (int i = 0; i < 12; ++i)
            leaves.push_back({140 + i % 6 * 14 + 3 * std::sin(picture * 0.8 + i * 1.7),
                              100 + i / 6 * 20 + 1.5 * std::cos(picture * 0.63 + i * 1.7), 9, 9,
                              50 + i * 3});
        return own.show(leaves, settings).find("<track") != std::string::npos;
    };
    int followed = 0;
    for (int i = 0; i < 2 * 60 * 5; ++i) followed += show({}) ? 1 : 0;
    // Some tracks are tolerated, in fewer than 50 of 600 pictures, but not a single crossing.
    EXPECT_LT(followed, 50);
    EXPECT_EQ(own.count().in + own.count().out, 0U);
    for (int x = 100; x < 250; x += 7) show({{x * 1.0, 180, 16, 24, 220}});
    EXPECT_EQ(own.count().in, 1U);
}

TEST(Analysis, FindsWhatIsLeftAndTakenAway) {
    analysis_settings settings;
    settings.regions[2] = {.capability = 1,
                           .mode = REGION_AREA,
                           .tl_x = 50,
                           .tl_y = 50,
                           .br_x = 300,
                           .br_y = 250,
                           .scale = 1,
                           .max_size = 5000};
    film own;
    // Gives the seconds until region 3, which is regions[2], appears in the text, or 999 when 45
    // seconds pass without it. Whole seconds are rounded down: picture 7 gives 1. The light
    // changes before each picture, and stays as it is while `clouds` is 0.
    const auto seconds_until_told = [&](const std::vector<film::box> &boxes) {
        for (int picture = 1; picture <= 45 * 5; ++picture)
            if (own.light += own.clouds;
                own.show(boxes, settings).find("<region id=\"3\" count") != std::string::npos)
                return picture / 5;
        return 999;
    };
    // These calls build on each other: the first one also teaches the empty scene, against which
    // the bag then stands out. Once the bag has been told it belongs to the scene, so taking it
    // away is news again.
    EXPECT_EQ(seconds_until_told({}), 999) << "an empty scene";
    const film::box bag{150, 120, 20, 16, 200};
    EXPECT_LE(seconds_until_told({bag}), 45);
    EXPECT_EQ(seconds_until_told({bag}), 999) << "it is told once";
    EXPECT_LE(seconds_until_told({}), 45);
    own.clouds = 0.4;
    // More than the 101376 pixels of a picture, so that a change of the whole scene isn't dropped
    // just for its size. The light rises by 225 * 0.4 = 90.
    settings.regions[2].max_size = 200000;
    EXPECT_EQ(seconds_until_told({}), 999) << "a cloud isn't a bag";
}

// The sun goes behind clouds and comes back: a white door changes by more than the wall around it.
TEST(Analysis, WhatIsBrighterLosesMoreLight) {
    analysis_settings settings;
    settings.regions[0] = {.capability = 1,
                           .mode = REGION_AREA,
                           .br_x = 351,
                           .br_y = 287,
                           .scale = 1,
                           .max_size = 200000};
    film own;
    std::string told;
    // The sun swings between 1 and 0.6, once in about 628 pictures, so 900 of them hold a full
    // swing and part of the next.
    for (int picture = 0; picture < 3 * 60 * 5; ++picture) {
        own.sun = 0.8 + 0.2 * std::cos(picture * 0.01);
        told += own.show({{170, 140, 30, 60, 230}}, settings);
    }
    // The text behind << is evaluated only when the check fails, thus when find() has a place to
    // give; with npos, substr() would throw.
    EXPECT_EQ(told.find("<events"), std::string::npos) << told.substr(told.find("<events"), 300);
}

// It falls over wire and area for three minutes.
TEST(Analysis, RainIsNobody) {
    analysis_settings settings = wire(100, 144, 250, 144);
    settings.regions[0].min_size = 100;
    settings.regions[1] = {.capability = 1,
                           .mode = REGION_AREA,
                           .tl_x = 0,
                           .tl_y = 0,
                           .br_x = 351,
                           .br_y = 287,
                           .scale = 1,
                           .max_size = 50000};
    film own;
    std::minstd_rand random(9);
    std::string told;
    // It rains from the first picture, so the background has to be learnt through the drops. Each
    // picture has 150 new places of 1 * 5 pixels, under one percent of it.
    for (int picture = 0; picture < 3 * 60 * 5; ++picture) {
        std::vector<film::box> drops;
        for (int i = 0; i < 150; ++i)
            drops.push_back({static_cast<double>(random() % width),
                             static_cast<double>(random() % height), 1, 5, 200});
        told += own.show(drops, settings);
    }
    EXPECT_EQ(own.count().in + own.count().out, 0U);
    EXPECT_EQ(told.find("<events"), std::string::npos) << told.substr(told.find("<events"), 300);
}

} // namespace
