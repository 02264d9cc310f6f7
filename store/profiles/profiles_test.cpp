#include "store/profiles/profiles.h"

#include "sysvars/core/core.h"
#include "tests/support/cameras.h"
#include "tests/support/home.h"

#include <gtest/gtest.h>

namespace {

class Profiles : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        static test_home home;
        start_cameras();
        in_task([] {
            vidfncs_set_live_cameras(15);
            rec_profile_init();
        });
        kernel::settle();
    }
    void SetUp() override { queue_ = buffqueue_create(60); }
    void TearDown() override { buffqueue_delete(queue_); }

    std::vector<img_ref> watch(int milliseconds) {
        std::vector<img_ref> all;
        for (int passed = 0; passed < milliseconds; passed += 20) {
            kernel::advance(20);
            for (img_ref img; buffqueue_read(queue_, &img, nullptr) >= 0;) all.push_back(img);
        }
        return all;
    }

    int queue_ = -1;
};

TEST_F(Profiles, ViewersGetTheirLevel) {
    struct {
        int level;
        int width;
        int format;
    } const cases[] = {{PROFILE_JPEG_HI, 704, PIC_MODE_JPEG_411},
                       {PROFILE_JPEG_MED, 352, PIC_MODE_JPEG_411},
                       {PROFILE_MPEG_LO, 176, PIC_MODE_H264_I}};
    for (const auto &[level, width, format] : cases) {
        profile_session *const session =
            profile_attach_live({.cameras = 2, .level = level, .queue = queue_});
        ASSERT_NE(session, nullptr);
        const auto pictures = watch(1000);
        ASSERT_GE(pictures.size(), 3U) << level;
        EXPECT_EQ(pictures[0]->picture->camera, 2);
        EXPECT_EQ(pictures[0]->picture->vid_format, format);
        EXPECT_EQ(pictures[0]->picture->width, width);
        profile_detach_live(session);
    }
}

TEST_F(Profiles, AnyPaceIsKept) {
    struct {
        const char *interval;
        std::size_t pictures; // in a minute
    } const cases[] = {{"0", 0}, {"300", 200}, {"1500", 40}, {"20000", 3}};
    for (const auto &[interval, expected] : cases) {
        set_sysvar("jpeg_tx_prof_lo_ms[0]", interval);
        profile_session *const session =
            profile_attach_live({.cameras = 1, .level = PROFILE_JPEG_LO, .queue = queue_});
        const std::size_t found = watch(60'000).size();
        EXPECT_NEAR(static_cast<double>(found), static_cast<double>(expected), expected / 20 + 1)
            << interval;
        profile_detach_live(session);
    }
}

} // namespace
