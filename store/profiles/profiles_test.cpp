/*
 * Runs the profiles against test cameras and a clock that the tests move on themselves. The suite
 * starts the cameras and registers the settings once, so a setting that one test changes still
 * holds in the next. Each test has its own buffer queue: it attaches a session to that, collects
 * pictures with watch() and detaches before the queue is deleted. The last test needs no pictures
 * and only asks for parameters at chosen hours.
 */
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
            // A mask: 15 is cameras 1 to 4.
            vidfncs_set_live_cameras(15);
            rec_profile_init();
        });
        kernel::settle();
    }
    void SetUp() override { queue_ = buffqueue_create(60); }
    void TearDown() override { buffqueue_delete(queue_); }

    // Empties the queue after every 20 ms step. Otherwise a long watch would fill its 60 places,
    // and a full queue cuts the camera's pictures off.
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

bool is_key(int format) {
    return format == PIC_MODE_MPEG4_I || format == PIC_MODE_MPEG4_GOV_I ||
           format == PIC_MODE_H264_I;
}

TEST_F(Profiles, ViewersGetTheirLevel) {
    struct {
        int level;
        int width;
        int format;
    } const cases[] = {{PROFILE_JPEG_HI, 704, PIC_MODE_JPEG_411},
                       {PROFILE_JPEG_MED, 352, PIC_MODE_JPEG_411},
                       {PROFILE_MPEG_LO, 176, PIC_MODE_H264_I}};
    for (const auto &[level, width, format] : cases) {
        // The cameras are a mask, so 2 is bit 1, which is camera 2.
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

TEST_F(Profiles, ASharedRecordingIsLeftWhenItChanges) {
    set_sysvar("share_rec_stream", "1");
    // Sharing needs a recording that is at least as frequent as the level, hence the short
    // interval.
    set_sysvar("global_normal_unset_ms[0]", "40");
    profile_session *const session =
        profile_share_rec({.cameras = 1, .level = PROFILE_JPEG_HI, .queue = queue_});
    EXPECT_EQ(profile_restart_live(session, 0), 0U);
    EXPECT_GE(watch(1000).size(), 5U);
    // An interval of 0 stops the recorded pictures, so there is nothing left to share. The restart
    // then reports mask 1, camera 1, and the session has to get pictures without the recording.
    set_sysvar("global_normal_unset_ms[0]", "0");
    EXPECT_EQ(profile_restart_live(session, 0), 1U);
    EXPECT_GE(watch(1000).size(), 5U);
    profile_detach_live(session);
    // Back to the default of normal recording, on which later tests of the suite may rely.
    set_sysvar("global_normal_unset_ms[0]", "450");
    set_sysvar("share_rec_stream", "0");
}

// Who searches a recording can begin with any of them.
TEST_F(Profiles, EveryKindOfVideoHasKeyPicturesAsOftenAsSet) {
    set_sysvar("tx_prof_gop_lo_ratio", "5");
    for (const int kind : {PROFILE_MPEG4, PROFILE_MPEG4_GOV, PROFILE_H264}) {
        set_sysvar("mpeg_tx_prof_lo_comp[0]", std::to_string(kind).c_str());
        profile_session *const session =
            profile_attach_live({.cameras = 1, .level = PROFILE_MPEG_LO, .queue = queue_});
        std::string keys;
        for (const img_ref &each : watch(3000))
            keys += is_key(each->picture->vid_format) ? 'I' : 'p';
        // With 5 pictures from key to key, keys are numbers 0, 5 and 10, so twelve pictures end in
        // "Ip". Fewer than twelve in the 3 seconds would fail here, too.
        EXPECT_EQ(keys.substr(0, 12), "IppppIppppIp") << kind;
        profile_detach_live(session);
    }
}

TEST_F(Profiles, AnyPaceIsKept) {
    struct {
        const char *interval;
        std::size_t pictures; // in a minute
    } const cases[] = {{"0", 0}, {"300", 200}, {"1500", 40}, {"20000", 3}};
    // A minute has 60000 / 300 = 200 pictures, or 60000 / 20000 = 3. The tolerance is a twentieth
    // in whole numbers plus one: 11 for 200, 3 for 40, and 1 for 3.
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

TEST_F(Profiles, TheHourChoosesAChannelProfile) {
    constexpr std::uint32_t midnight = 1'700'006'400;
    // The clock is set before the question, because the hour counts when the profile is read.
    const auto interval_at = [](std::uint32_t hour, int state) {
        timer_set_wall_seconds(midnight + hour * 3600);
        return profile_get_record_param(PROFILE_JPEG_INTERVAL, 0, state);
    };
    const int usual = interval_at(3, 0);
    set_sysvar("channel_prof02_jpeg_ms", "5000");
    // Each hour has two entries, so 3 o'clock begins at 3 * 2 = 6, and "2,2" fills both halves.
    // Entry 10 is 5 o'clock.
    set_sysvar("channel_cam01_unset_bgrd_prof[6]", "2,2"); // from 3 to 4 o'clock
    set_sysvar("channel_cam01_unset_bgrd_prof[10]", "99");
    EXPECT_EQ(interval_at(3, 0), 5000);
    EXPECT_NE(interval_at(3, 1), 5000) << "in an event";
    EXPECT_EQ(interval_at(4, 0), usual);
    EXPECT_EQ(interval_at(5, 0), usual) << "there is no such profile";
    profile_select_schedule(PROFILE_OVERRIDE);
    // The entries were made for the unset schedule only. Normal recording has the same default
    // interval in override, so the usual value comes back.
    EXPECT_EQ(interval_at(3, 0), usual);
    profile_select_schedule(PROFILE_UNSET);
}

} // namespace
