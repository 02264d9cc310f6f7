/*
 * Drives the zones and the grid directly with painted scenes and made-up times, without the task
 * or the feed. A detector fits each scene before its zones or a grid look at it. The first look
 * after new settings just supplies something to compare with, so the alarm tests spend a picture
 * on that. Several cases lie just on either side of a threshold, so a changed rounding or
 * comparison shows up here.
 */
#include "analytics/motion/motion.h"

#include "analytics/motion/grid.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

using namespace motion_detection;

// A grey wall with a lighter square on it.
struct wall {
    int width = vmd_width, height = vmd_height;
    std::vector<std::uint8_t> pixels = std::vector<std::uint8_t>(352 * 288, 100);

    void paint(int x0, int y0, int size, int grey) {
        for (int y = y0; y < y0 + size; ++y)
            std::fill_n(pixels.begin() + y * width + x0, size, static_cast<std::uint8_t>(grey));
    }
    // Points into pixels, so the wall has to outlive the use of the picture.
    operator grey_picture() const { return {pixels.data(), width, height, width}; }
};

// A zone of 10 by 10 pixels, the same ones that paint(10, 10, 10, ...) covers. The defaults give a
// pixel threshold of 51 and a count threshold of 20.
vmd_zone_configs zone_1(int type, int pixel_percent = 20, int count_percent = 20, int seconds = 0) {
    vmd_zone_configs all{};
    all[0] = {1, 10, 10, 19, 19, type, pixel_percent, count_percent, seconds};
    return all;
}

TEST(MotionZones, TriggerByTheirType) {
    // VMD_STAYS last sees no change in second 4, so with 2 seconds it triggers in second 7, the
    // first one later than 4 + 2. VMD_DRIFTS compares 200 with references of 100, 125 and 143,
    // then with 157, where the difference of 43 is too small. When the square goes, the reference
    // is at 175, and 75 is enough again.
    const struct {
        int type, seconds;
        const char *scene;  // a second each: the square is there, or it isn't
        const char *active; // and a second later each zone is
    } cases[] = {
        {VMD_MOVES, 0, "..###....", "..#..#.."},
        {VMD_CHANGES, 0, "..###....", "..#..#.."},
        {VMD_STAYS, 2, "..#..####", ".......#"},
        {VMD_DRIFTS, 0, "..#####..", "..###..#"},
    };
    for (const auto &each : cases) {
        detector camera;
        camera.configure(zone_1(each.type, 20, 20, each.seconds));
        std::string triggers;
        for (int second = 0; each.active[second] != '\0'; ++second) {
            wall scene;
            if (each.scene[second] == '#') scene.paint(10, 10, 10, 200);
            // Alarms are held for two seconds, so without this a trigger would still show a second
            // later.
            camera.end_alarms();
            camera.fit(scene);
            camera.look_at_zones(10'000 + static_cast<std::uint64_t>(second) * 1000);
            triggers += camera.results().active == 1 ? '#' : '.';
        }
        EXPECT_EQ(triggers, each.active) << each.type;
    }
}

TEST(MotionZones, CountWhatHasChangedEnough) {
    // A pixel counts from 52 brighter or 51 darker. At 20 percent more than 20 of the 100 pixels
    // have to change: a square of 4 gives 16, one of 5 gives 25. At 100 percent all have to, so 81
    // aren't enough.
    const struct {
        int grey, size, count_percent;
        bool triggers;
    } cases[] = {
        {151, 10, 20, false}, {152, 10, 20, true}, {49, 10, 20, true},   {50, 10, 20, false},
        {200, 4, 20, false},  {200, 5, 20, true},  {200, 10, 100, true}, {200, 9, 100, false},
    };
    for (const auto &each : cases) {
        detector camera;
        camera.configure(zone_1(VMD_CHANGES, 20, each.count_percent));
        wall scene;
        camera.fit(scene);
        camera.look_at_zones(0);
        scene.paint(10, 10, each.size, each.grey);
        camera.fit(scene);
        camera.look_at_zones(160);
        EXPECT_EQ(camera.results().active == 1, each.triggers)
            << each.grey << " " << each.size << " " << each.count_percent;
        // It lasts for two seconds, and ends with the settings.
        camera.pass_time(2159);
        EXPECT_EQ(camera.results().active == 1, each.triggers);
        EXPECT_FALSE(camera.configure(zone_1(VMD_CHANGES, 20, each.count_percent)));
        EXPECT_EQ(camera.configure(zone_1(VMD_CHANGES, 30, each.count_percent)), each.triggers);
        EXPECT_EQ(camera.results().active, 0U);
    }
}

TEST(MotionZones, PicturesOfAnySizeFit) {
    detector camera;
    wall scene{352, 288};
    // This becomes the first pixel of the cut-out: (352 - 80) / 2 = 136 and (288 - 64) / 2 = 112.
    scene.paint(136, 112, 1, 7);
    camera.fit(scene);
    EXPECT_EQ(camera.picture()[0], 7);
    EXPECT_EQ(camera.results().left, 136U);
    EXPECT_EQ(camera.results().top, 112U);
    camera.fit(wall{40, 30});
    // The margins are 0, so just the picture's own pixels are 100, and the mean leaves the margins
    // out.
    EXPECT_EQ(std::ranges::count(camera.picture(), 100), 40 * 30);
    EXPECT_EQ(camera.picture()[17 * vmd_width + 20], 100);
    EXPECT_EQ(camera.results().mean, 100U);
    EXPECT_EQ(camera.results().variance, 0U);
    camera.fit({});
    EXPECT_EQ(camera.results().no_image, 1U);
    camera.fit(scene);
    EXPECT_EQ(camera.results().no_image, 0U);
}

TEST(ActivityGrid, FindsWhatMovesAndGetsUsedToIt) {
    for (std::uint32_t sensitivity = 0; sensitivity <= 4; ++sensitivity) {
        activity_grid grid;
        vmd_activity_config config{sensitivity, {}};
        config.mask.fill(0xffff);
        ASSERT_TRUE(grid.configure(config));
        detector camera;
        const auto show = [&](const wall &scene) {
            camera.fit(scene);
            grid.look(camera.picture(), camera.height());
            return grid.results();
        };
        wall scene;
        scene.paint(10, 8, 8, 180);
        EXPECT_EQ(show(scene).alarm, 0U) << "nothing to compare with";
        show(scene);
        wall moved;
        moved.paint(40, 8, 8, 180);
        EXPECT_EQ(show(moved).alarm, 1U);
        // The squares are 8 wide and start at x 10 and 40, so with cells 5 wide they touch columns
        // 2 and 3, then 8 and 9.
        EXPECT_EQ(grid.results().active[2], 0x3000 | 0x00c0) << "where it was and where it is";
        EXPECT_EQ(grid.results().active[5], 0);

        config.mask[2] = config.mask[3] = 0;
        // A changed mask resets the grid, so the next show() only primes it again.
        grid.configure(config);
        show(scene);
        EXPECT_EQ(show(moved).alarm, 0U) << "outside the mask";
        EXPECT_NE(grid.results().active[2], 0);
    }
    EXPECT_FALSE(activity_grid().configure({5, {}}));
}

} // namespace
