// One suite for every front end: the driver, its chip and pictures through the grab engine.
#include "cameras/frontend/frontend.h"

#include "board/hwconfig/hwconfig.h"
#include "board/i2c/i2c.h"
#include "cameras/frontend/drivers.h"
#include "cameras/frontend/tw9910_levels.h"
#include "cameras/grab/img_grab.h"
#include "cameras/resolution/resolution.h"
#include "fs/testing/memfs.h"
#include "platform/chip/chip.h"
#include "platform/dma/dma.h"
#include "platform/imagers/imagers.h"
#include "platform/imagers/internal.h"
#include "platform/kernel/kernel.h"
#include "platform/videoin/videoin.h"
#include "runtime/commands/commands.h"
#include "runtime/timers/timers.h"
#include "tests/support/home.h"
#include "tests/support/in_task.h"
#include "tests/support/snapshot.h"

#include <array>
#include <atomic>
#include <fstream>
#include <mutex>
#include <set>
#include <string>

#include <gtest/gtest.h>

namespace {

// Puts the same tests to four front ends, one after the other. The platform is started once for
// the whole program, and SetUp installs a driver and its chip at the first test of a front end;
// the later tests find the state that the earlier ones left, so a test has to put back the light
// and the settings it changes. Work that waits for the chip runs in a task while the test moves
// the clock on, and snapshots of the picture are then compared. Two plain tests cover the TW9910's
// levels and the driver tables.
struct front_end {
    const front_end_driver &driver;
    void (*attach_chip)();
    bool is_sensor() const { return driver.lens != nullptr; }
};
// Pairs by position: entry n of front_end_drivers has to be the driver of the chip attached here.
// The assertion below compares just the lengths, so a driver inserted in the middle of that table
// needs its line at the same place here.
const front_end front_ends[] = {
    {front_end_drivers[0], imagers::attach_tw9910},
    {front_end_drivers[1], imagers::attach_mt9v136},
    {front_end_drivers[2], imagers::attach_mt9d131},
    {front_end_drivers[3], imagers::attach_ov10633},
};
static_assert(std::size(front_ends) == std::size(front_end_drivers), "each is tried");

std::string home_path;

void set_light(double percent) {
    std::ofstream(home_path + "/light") << percent << "\n";
}

// Of an input that can't be selected.
int answers_to_selecting(int decoder) {
    static int answers;
    answers = 0;
    const auto count = [](void *, int status) {
        EXPECT_NE(status, 0);
        ++answers;
    };
    dmsd_select_input_cb(decoder, 1, count, nullptr);
    kernel::advance(100);
    return answers;
}

// Runs what waits for the chip.
void run(std::function<void()> work, std::int64_t ms = 20'000) {
    // Static, since a task that overruns its time would still write to it after this function has
    // returned.
    static std::atomic<bool> done;
    done = false;
    in_task([work = std::move(work)] {
        work();
        done = true;
    });
    // The task gets past its sleeps only as the clock moves. The default of 20 s leaves room for
    // the MT9D131, whose load alone sleeps for five.
    kernel::advance(ms);
    EXPECT_TRUE(done);
}

class FrontEnd : public testing::TestWithParam<front_end> {
  protected:
    static void SetUpTestSuite() {
        if (!home_path.empty()) return;
        static test_home home("[cameras]\ncamera1 = scene\n");
        home_path = home.path();
        timer_init();
        chip::power_on();
        dma::attach();
        videoin::attach();
        i2c_setup(1);
        ASSERT_EQ(i2c_start_queue(1), 0);
        chip::attach_device(chip::pwm_base, 0x10, imagers::lens());
    }

    // The first time of each front end.
    void SetUp() override {
        static const front_end_driver *present = nullptr;
        const front_end_driver &driver = GetParam().driver;
        // The driver is noted before anything is checked: if an assertion below fails, the later
        // tests of this front end don't repeat the set-up.
        if (std::exchange(present, &driver) == &driver) return;
        hw_config.image_sensors = GetParam().is_sensor();
        set_light(100);
        ASSERT_EQ(dmsd_register(0, driver.board_type, driver.ops), 0);
        EXPECT_EQ(board_get_hw_type(), driver.board_type);
        run([] { EXPECT_NE(dmsd_probe(0, 0), 0); }); // nobody answers yet
        static std::once_flag engine;
        // The grab engine is started once for the whole program, at a moment when no chip answers,
        // which is why an error is expected.
        std::call_once(engine, [] { run([] { EXPECT_NE(img_grab_init(0), 0); }); });
        if (!GetParam().is_sensor()) {
            EXPECT_EQ(answers_to_selecting(0), 1);
        }
        GetParam().attach_chip();
        kernel::advance(11'000); // it is tried again
        run([] { EXPECT_EQ(dmsd_probe(0, 0), 0); });
    }
};

TEST_P(FrontEnd, ShowsItsCamera) {
    const snapshot taken;
    // The wall's colour down to the floor, and the number in another one.
    const int floor = taken.height * 2 / 3;
    for (int y = 0; y < floor; ++y) ASSERT_EQ(taken.line(y)[0], taken.line(0)[0]) << y;
    const std::byte *const middle = taken.line(taken.height / 3);
    bool has_number = false;
    // Steps of two pixels read bytes 0, 4, 8 and so on, so that like is compared with like; byte 2
    // is the pair's other colour value.
    for (int x = 0; x < taken.width; x += 2) has_number |= middle[2 * x] != middle[0];
    EXPECT_TRUE(has_number);
}

TEST_P(FrontEnd, CompletionsRunOnce) {
    std::atomic<int> answers{0};
    const auto count = [](void *counter, int status) {
        EXPECT_EQ(status, 0);
        ++*static_cast<std::atomic<int> *>(counter);
    };
    const dmsd_format format = {0, 240, 0, 640, 0x100, 0x100};
    for (int n = 0; n < 2; ++n) { // the second time nothing changes
        dmsd_select_input_cb(0, 0, count, &answers);
        dmsd_decoder_output_enable_cb(0, 1, count, &answers);
        dmsd_set_image_format_cb(0, 0, 0, &format, count, &answers);
    }
    kernel::advance(50);
    EXPECT_EQ(answers, 6);
    EXPECT_EQ(answers_to_selecting(1), 1) << "there is no such decoder";
}

TEST_P(FrontEnd, TurnsThePicture) {
    if (!GetParam().is_sensor()) return; // a decoder can't
    const snapshot straight;
    run([] { dmsd_set_flip(1, 1); });
    const snapshot flipped;
    run([] { dmsd_set_mirror(1, 1); });
    const snapshot both;
    run([] {
        dmsd_set_flip(1, 0);
        dmsd_set_mirror(1, 0);
    });
    const int last = straight.width - 1;
    const auto near = [](std::byte a, std::byte b) {
        return std::abs(std::to_integer<int>(a) - std::to_integer<int>(b)) <= 1;
    };
    // Of 240 lines, 60 to 119 are compared with 179 to 120 of the turned pictures, and in a
    // mirrored line pixel x with last - x. The byte at 2 * x + 1 may differ by one.
    for (int y = straight.height / 4; y < straight.height / 2; ++y) {
        const std::byte *const line = straight.line(y);
        const std::byte *const turned = both.line(straight.height - 1 - y);
        for (const int x : {0, 11, 102, last}) {
            ASSERT_TRUE(near(flipped.line(straight.height - 1 - y)[2 * x + 1], line[2 * x + 1]));
            ASSERT_TRUE(near(turned[2 * (last - x) + 1], line[2 * x + 1]));
        }
        // Mirroring must not exchange the two colour bytes of a pair. They are compared at the
        // same place, not the mirrored one, which works as long as the wall has one colour at both
        // edges.
        ASSERT_EQ(turned[0], line[0]);
        ASSERT_EQ(turned[2], line[2]);
    }
}

TEST_P(FrontEnd, WhatAFileLoadsStays) {
    if (GetParam().driver.board_type != DMSD_BOARD_MT9V136) return; // the others load it alike
    memfs::mount("/mdd0");
    memfs::the_volume().nodes["/etc/cam/try.cfg"] =
        std::make_shared<memfs::node>(memfs::node{"C80A 8041 turned over, against the settings"});
    std::array<std::uint8_t, 2> value{};
    run([&] {
        tn_cmd_run_line("dmsd_loadcfg try.cfg");
        i2c_get_wait(0x90, 2, 0xc80a, value.size(), value.data());
        tn_cmd_run_line("dmsd_reset");
    });
    EXPECT_EQ(value[0], 0x80);
}

TEST_P(FrontEnd, PicturesOfASensorKeepItsShape) {
    if (!GetParam().is_sensor()) return;
    int width = 0, lines = 0;
    EXPECT_EQ(dmsd_get_max_res(0, 0, &width, &lines), 0);
    for (const int code : {RES_4CIF, RES_CIF, RES_QCIF}) {
        // For 1600 by 1200 the ratio is 1.333: a picture of 640 by 480 would pass, one of 704 by
        // 576, 1.222, would not.
        int picture_width = 0, picture_lines = 0;
        compress_res_size(code, &picture_width, &picture_lines);
        EXPECT_NEAR(1.0 * picture_width / picture_lines, 1.0 * width / lines, 0.03) << code;
    }
}

TEST_P(FrontEnd, BrightnessReturnsAfterAChangeOfLight) {
    const double usual = snapshot().brightness();
    set_light(10);
    // A decoder passes the light on as it is, so a tenth of it gives a tenth of the brightness. A
    // sensor has these two seconds to make up for the loss.
    kernel::advance(2000);
    const double later = snapshot().brightness();
    if (!GetParam().is_sensor()) {
        EXPECT_NEAR(later, usual / 10, 2);
    } else {
        EXPECT_NEAR(later, usual, usual / 10);
        run([] { tn_cmd_run_line("dmsd_reset"); });
        EXPECT_NEAR(snapshot().brightness(), usual, usual / 10);
        // 22 is about half of 45, so the brightness halves too; the reset that follows shows that
        // the new target outlasts it.
        run([] { dmsd_set_ae_target(1, 22); });
        run([] { tn_cmd_run_line("dmsd_reset"); });
        EXPECT_NEAR(snapshot().brightness(), usual / 2, usual / 10);
        run([] { dmsd_set_ae_target(1, 45); });
    }
    set_light(100);
}

// Levels of -8 to 8, and what was calibrated for the input, which survives a restart.
TEST(Tw9910Levels, FollowUsersAndCalibration) {
    const test_home home;
    const auto colours = [](int camera) {
        const tw9910_colours now = tw9910_colours_of(camera - 1);
        return std::array<int, 4>{now.contrast, static_cast<std::int8_t>(now.brightness), now.blue,
                                  now.red};
    };
    tw9910_load_calibration(0);
    EXPECT_EQ(colours(3), (std::array{128, 0, 96, 85}));
    tw9910_set_level(3, tw9910_level::contrast, 8);
    tw9910_set_level(3, tw9910_level::colour, -20);
    tw9910_set_level(3, tw9910_level::brightness, -2);
    // Contrast at its top level gives 255. A colour of -20 counts as -8, the lowest, and gives 0;
    // a level of brightness is worth two, so -2 gives -4.
    EXPECT_EQ(colours(3), (std::array{255, -4, 0, 0}));
    EXPECT_FALSE(tw9910_set_level(5, tw9910_level::contrast, 1));

    // Index 3 is camera 4, whose levels are untouched, so the calibrated 200 and -10 show
    // unchanged.
    tw9910_set_calibration(3, TW9910_CONTRAST, 200);
    tw9910_set_calibration(3, TW9910_BRIGHTNESS, -10);
    EXPECT_EQ(tw9910_save_calibration(), 0);
    tw9910_load_calibration(1);
    EXPECT_EQ(colours(4), (std::array{100, 0, 134, 134}));
    tw9910_load_calibration(0);
    EXPECT_EQ(colours(4), (std::array{200, -10, 96, 85}));
    EXPECT_EQ(tw9910_get_calibration(3, TW9910_CONTRAST), 200);
    EXPECT_EQ(tw9910_default_calibration(TW9910_CONTRAST), 128);
    tw9910_set_level(3, tw9910_level::contrast, 0);
    tw9910_set_level(3, tw9910_level::colour, 0);
    tw9910_set_level(3, tw9910_level::brightness, 0);
}

TEST(FrontEndTables, DriversAndChipsBelongTogether) {
    const auto names = [](const auto &table) {
        std::set<std::string> found;
        for (const auto &each : table) found.insert(each.name);
        return found;
    };
    EXPECT_EQ(names(front_end_drivers), names(imagers::chips()));
}

// One after the other: the board has one front end at a time.
INSTANTIATE_TEST_SUITE_P(Tw9910, FrontEnd, testing::Values(front_ends[0]));
// Separate instantiations are separate suites, so the tests of a front end all run before those of
// the next. With all four as values of one instantiation the front end would change from test to
// test, and SetUp would install a driver anew for each.
INSTANTIATE_TEST_SUITE_P(Mt9v136, FrontEnd, testing::Values(front_ends[1]));
INSTANTIATE_TEST_SUITE_P(Mt9d131, FrontEnd, testing::Values(front_ends[2]));
INSTANTIATE_TEST_SUITE_P(Ov10633, FrontEnd, testing::Values(front_ends[3]));

} // namespace
