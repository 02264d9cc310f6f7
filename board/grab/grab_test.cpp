#include "board/grab/grab.h"

#include "platform/dma/dma.h"
#include "platform/kernel/kernel.h"
#include "platform/videoin/videoin.h"
#include "runtime/timers/timers.h"

#include <list>

#include <gtest/gtest.h>

namespace {

int camera_on_port = 1;

struct caller {
    grab_request request;
    int calls = 0;

    explicit caller(int camera, int kind = 0) {
        request.camera = camera;
        request.kind = kind;
        request.context = this;
        request.done = [](grab_request *done) { ++static_cast<caller *>(done->context)->calls; };
    }
    caller(const caller &) = delete;
};

class Grab : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        dma::attach();
        videoin::attach();
        timer_init();
        caller early(1);
        EXPECT_EQ(cgrab_request(&early.request), -1);
    }
    void SetUp() override {
        camera_on_port = 1;
        videoin::plug(0, videoin::pal, videoin::test_picture);
        start(grab_mode_frames);
    }
    static void start(int mode) {
        ASSERT_EQ(cgrab_init({.mode = mode,
                              .channel_mask = [] { return 0x3U; },
                              .current_camera = [] { return camera_on_port; }}),
                  0);
    }
    static int luma(const grab_buffer &buffer, int line, int pixel) {
        return std::to_integer<int>(buffer.data[line * buffer.line_bytes + 2 * pixel + 1]);
    }
};

} // namespace

TEST_F(Grab, EverybodyWhoWaitsGetsTheNextPictureOnce) {
    caller first(1, 1), second(1, 1), other(2);
    for (caller *each : {&first, &second, &other}) EXPECT_EQ(cgrab_request(&each->request), 0);
    kernel::advance(100);
    ASSERT_EQ(first.calls, 1);
    ASSERT_EQ(second.calls, 1);
    EXPECT_EQ(other.calls, 0);
    grab_buffer *const picture = first.request.buffer;
    ASSERT_EQ(second.request.buffer, picture);
    EXPECT_EQ(picture->users, 2);
    for (const int line : {0, 1, 300, 575}) {
        EXPECT_EQ(luma(*picture, line, 0), line / 2 % 256);
        EXPECT_EQ(luma(*picture, line, 1) % 2, line % 2);
    }
    cgrab_release(picture);
    cgrab_release(picture);
    cgrab_release(picture); // once too often changes nothing

    kernel::advance(5000);
    EXPECT_EQ(other.calls, 1);
    EXPECT_EQ(other.request.status, GRAB_TIMED_OUT);
    EXPECT_EQ(other.request.buffer, nullptr);
    EXPECT_EQ(first.calls, 1);
}

TEST_F(Grab, APictureThatIsThereIsServedAtOnceAndBuffersComeBack) {
    kernel::advance(100);
    std::uint32_t age = 0;
    for (int n = 0; n < 15; ++n) {
        caller each(1);
        ASSERT_EQ(cgrab_request(&each.request), 0);
        kernel::settle();
        ASSERT_EQ(each.calls, 1) << n;
        EXPECT_GT(each.request.buffer->age, age);
        age = each.request.buffer->age;
        cgrab_release(each.request.buffer);
        kernel::advance(80);
    }
}

TEST_F(Grab, GoesOnWhenBuffersOrTheSignalComeBack) {
    std::list<caller> holders;
    for (int n = 0; n < 14; ++n) {
        cgrab_request(&holders.emplace_back(1).request);
        kernel::advance(80);
    }
    std::size_t served = 0;
    for (const caller &each : holders) served += each.calls;
    EXPECT_LT(served, holders.size()); // every buffer is in use
    for (const caller &each : holders)
        if (each.calls > 0) cgrab_release(each.request.buffer);
    kernel::advance(100);
    for (const caller &each : holders) EXPECT_EQ(each.calls, 1);
    std::size_t index = 0;
    for (const caller &each : holders)
        if (index++ >= served) cgrab_release(each.request.buffer);

    videoin::plug(0, videoin::pal, {});
    kernel::advance(300);
    caller patient(1), next(1);
    cgrab_request(&patient.request); // may still get the last picture
    cgrab_request(&next.request);
    kernel::advance(500);
    EXPECT_EQ(next.calls, 0);
    videoin::plug(0, videoin::pal, videoin::test_picture);
    kernel::advance(500);
    EXPECT_EQ(next.calls, 1);
    EXPECT_EQ(next.request.status, GRAB_DONE);
    for (const caller *each : {&patient, &next}) cgrab_release(each->request.buffer);
}

TEST_F(Grab, SingleFieldsAndRefusals) {
    start(0);
    caller frame(1, 1), nobody(3), field(2);
    EXPECT_EQ(cgrab_request(&frame.request), -1);
    EXPECT_EQ(cgrab_request(&nobody.request), -1);
    camera_on_port = 2;
    EXPECT_EQ(cgrab_request(&field.request), 0);
    kernel::advance(60);
    ASSERT_EQ(field.calls, 1);
    EXPECT_EQ(luma(*field.request.buffer, 255, 0), 255);
    cgrab_release(field.request.buffer);
}
