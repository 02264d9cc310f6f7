/*
 * Tests the order of turns by itself and then a whole collection, from seqcam_init to reading. The
 * Turns tests pass times in directly; the Sequence tests move the kernel's clock and play the
 * codec in pass, so no real time or hardware decides the result. Both write what they got as a
 * string of camera numbers, which shows order and gaps at once.
 */
#include "board/hwconfig/hwconfig.h"
#include "capture/sequence/seqcam.h"
#include "capture/sequence/turns.h"
#include "platform/kernel/kernel.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"

#include <gtest/gtest.h>

#include <string>

namespace {

// The cameras that are asked for at each of these times.
std::string asked(int dwell, mask64 sequence, mask64 interleave, int step_ms, int steps) {
    // Each camera is reported as started right after it was asked for, so none is ever busy here
    // and a 0 can only mean that there is no camera.
    seqcam::turns turns(dwell);
    turns.set_cameras(sequence, interleave, 0);
    std::string cameras;
    for (int i = 0; i < steps; ++i) {
        const int camera = turns.next(static_cast<std::uint32_t>(i * step_ms));
        cameras += std::to_string(camera);
        if (camera != 0) turns.started(camera);
    }
    return cameras;
}

TEST(Turns, PassFromCameraToCamera) {
    hw_config.cameras = 8;
    // The round is 1 5 2 5 3 5, and the seventh step begins it again.
    EXPECT_EQ(asked(0, 0b111, 0b10000, 40, 7), "1525351");
    EXPECT_EQ(asked(0, 0, 0b110, 40, 3), "232");
    EXPECT_EQ(asked(0, 0, 0, 40, 2), "00");
    // At 500 ms a step, the times 0 to 1500 belong to camera 1, 2000 to 3500 to camera 3, and 4000
    // is camera 1 again.
    EXPECT_EQ(asked(2, 0b101, 0, 500, 9), "111133331") << "two seconds each";
    EXPECT_EQ(asked(0, mask64{1} << 63, 0, 40, 2), "6464");
}

TEST(Turns, WaitForACameraThatNoCodecHasBegun) {
    seqcam::turns turns(0);
    turns.set_cameras(0b11, 0, 0);
    EXPECT_EQ(turns.next(0), 1);
    EXPECT_EQ(turns.next(40), 2);
    // Camera 1 was asked for at 0 and hasn't started, so its turn is missed and the sequence stays
    // at it.
    EXPECT_EQ(turns.next(80), 0);
    EXPECT_TRUE(turns.started(1)) << "the missed turn is made up for at once";
    EXPECT_EQ(turns.next(90), 1);
    // The turn at 90 succeeded, which cleared the missed one.
    EXPECT_FALSE(turns.started(2));
}

std::uint32_t now() {
    std::uint32_t seconds = 0;
    std::uint32_t milliseconds = 0;
    time_ms(&seconds, &milliseconds);
    return milliseconds;
}

class Sequence : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        hw_config.cameras = 4;
        timer_init();
        ASSERT_EQ(imgrequest_init(), 0);
    }

    // The codec makes what was asked for meanwhile, one picture of a camera after the other.
    static void pass(int ms) {
        // Small steps let each collection fall due at its own time. All schedules waiting at one
        // step are made before the clock moves on.
        for (; ms > 0; ms -= 10) {
            kernel::advance(10);
            imgrequest_schedule schedule;
            while (imgrequest_get_next_schedule(0, &schedule, timer_get_ticks()) > 0) {
                for (const schedule_stream &stream : schedule.streams)
                    if (stream.picture_count > 0) {
                        img_struct *const img = stream.pictures[0].img;
                        img_header(img)->camera = schedule.camera;
                        // Stamped with the test's clock, against which pick_oldest measures a
                        // picture's age.
                        img_header(img)->milliseconds = now();
                        img_make_room(img, "", 10);
                    }
                EXPECT_EQ(imgrequest_distribute_images(0, schedule.number), 0);
            }
        }
    }
    // Empties the queue as far as seqcam_read allows; pictures that a picker holds back stay in
    // it.
    static std::string read(seqcam_context *context) {
        std::string cameras;
        img_ref img;
        while (seqcam_read(context, &img, nullptr) == 0)
            cameras += std::to_string(img->picture->camera);
        return cameras;
    }
};

TEST_F(Sequence, CollectsAndLetsItsOwnerRead) {
    EXPECT_EQ(seqcam_init({.sequence = 1, .interval = 40}), nullptr) << "no queue";
    seqcam_context *const context =
        seqcam_init({.sequence = 0b1101, .queue_size = 8, .interval = 40});
    ASSERT_NE(context, nullptr);
    // 160 ms at 40 ms each give four pictures, of cameras 1, 3, 4 and 1; without camera 3 that
    // reads 141.
    pass(160);
    std::uint32_t events = 0;
    EXPECT_EQ(seqcam_wait(context, SEQCAM_COLLECTED, &events, 0), 0);
    // The first wait consumed the event, although four pictures had set it.
    EXPECT_NE(seqcam_wait(context, SEQCAM_COLLECTED, &events, 0), 0);
    seqcam_discard_camera(context, 3);
    EXPECT_EQ(read(context), "141");

    // Camera 2 is in neither set, so its picture can only come from this request.
    EXPECT_EQ(seqcam_async_request(context, 2, 0, ""), 0);
    seqcam_set_cameras(context, 0b1000, 0);
    pass(40);
    EXPECT_EQ(read(context), "24");
    imgrequest_async_done();
    seqcam_destroy(context);
}

TEST_F(Sequence, CanReadByTheTimeOfThePictures) {
    seqcam_context *const context =
        seqcam_init({.sequence = 1, .queue_size = 8, .interval = 1000, .oldest_first = true});
    pass(20);
    EXPECT_EQ(read(context), "") << "an older one may still come";
    const auto add = [&](int camera, std::uint32_t time) {
        img_struct *const img = imgrequest_alloc_image_structure();
        img_header(img)->camera = camera;
        img->timestamp = time;
        const img_ref held(img);
        buffqueue_write(seqcam_queue(context), img);
    };
    // Both are older than the 101 ms rest and come out by time, 2 before 3, against their arrival.
    // The fresh picture of camera 1 stays queued.
    add(3, now() - 300);
    add(2, now() - 400);
    EXPECT_EQ(read(context), "23");
    // This takes the picture of camera 1 past its rest, while the next collection, due after 1000
    // ms, is still to come.
    pass(100);
    EXPECT_EQ(read(context), "1");
    seqcam_destroy(context);
}

} // namespace
