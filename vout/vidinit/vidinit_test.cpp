#include "vout/vidinit/vidinit.h"

#include "pictures/dispbuff/dispbuff.h"
#include "platform/kernel/kernel.h"
#include "runtime/commands/commands.h"
#include "runtime/timers/timers.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/home.h"
#include "tests/support/in_task.h"
#include "vout/framestore/framestore.h"
#include "vout/osd/osd.h"
#include "vout/port/testing/output.h"
#include "vout/vidinit/internal.h"

#include <algorithm>

#include <gtest/gtest.h>

namespace {

constexpr int minute = 60'000;

fsto_request *live = nullptr;
const fsto_ops framestore = {.submit = [](int, fsto_request *request, int) {
    live = request;
    return 0;
}};

// Somebody else's picture takes the monitor.
void take_monitor() {
    live->is_last = true;
    live->callback(0, live);
}

bool has_text() {
    const std::byte *const plane = osd_soft_buffer(0);
    return !std::all_of(plane, plane + 720 * 576 * 2, [](std::byte b) { return b == std::byte{}; });
}

class TemporaryDisplay : public testing::Test {
  protected:
    void SetUp() override {
        timer_init();
        prepare_output();
        fsto_channel_register(0, &framestore);
        vidinit_start();
        kernel::advance(10);
        ASSERT_NE(live, nullptr);
        EXPECT_EQ(live->display.camera, 1);
        EXPECT_TRUE(has_text());
    }
    void TearDown() override {
        take_monitor();
        kernel::advance(11 * minute);
        EXPECT_FALSE(has_text());
        vidinit_chosen.banner_timeout = 0;
    }
    test_home home;
};

TEST_F(TemporaryDisplay, StaysWhereNothingTakesItsPlace) {
    kernel::advance(11 * minute);
    EXPECT_FALSE(has_text());
    EXPECT_EQ(live->display.operation, FSTO_LIVE) << "nobody has halted it";
}

TEST_F(TemporaryDisplay, IsCoveredAlsoWhenTheFramestoreIsSlow) {
    privacy_init();
    fsto_request *const first = live;
    set_sysvar("privacy_zone_brx[0]", "100");
    set_sysvar("privacy_zone_bry[0]", "100");
    kernel::advance(1000);
    fsto_request *const second = live;
    ASSERT_NE(second, first);
    set_sysvar("privacy_zone_brx[0]", "200");
    kernel::advance(3000);
    EXPECT_EQ(live, second) << "the first one isn't over yet";
    first->is_last = true;
    first->callback(0, first);
    kernel::advance(1000);
    EXPECT_EQ(live, first);
    EXPECT_EQ(live->private_area.right, 200);
    second->is_last = true;
    second->callback(0, second);
    set_sysvar("privacy_zone_brx[0]", "0");
}

TEST_F(TemporaryDisplay, ItsTextOutlivesItsPicture) {
    take_monitor();
    kernel::advance(9 * minute);
    EXPECT_TRUE(has_text());
    kernel::advance(minute);
    EXPECT_FALSE(has_text());
}

TEST_F(TemporaryDisplay, ItsPatternsEndWithIt) {
    ASSERT_EQ(dispbuff_init(100), 0);
    const auto has_pattern = [] {
        int buffers = 0;
        dispbuff_get_stats(nullptr, &buffers, nullptr);
        return buffers > 0;
    };
    add_pattern_commands();
    in_task([] { tn_cmd_run_line("colourbars 1"); });
    EXPECT_TRUE(has_pattern());
    kernel::advance(11 * minute);
    EXPECT_FALSE(has_pattern());
}

TEST_F(TemporaryDisplay, TheTextMayGoEarlier) {
    vidinit_chosen.banner_timeout = 2;
    kernel::advance(2 * minute - 1000);
    EXPECT_TRUE(has_text());
    kernel::advance(2000);
    EXPECT_FALSE(has_text());
}

} // namespace
