#include "board/hwconfig/hwconfig.h"
#include "capture/requests/imgrequest.h"
#include "platform/kernel/kernel.h"
#include "runtime/heap/heap.h"
#include "runtime/timers/timers.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/in_task.h"

#include <gtest/gtest.h>

#include <atomic>
#include <deque>
#include <memory>
#include <string>
#include <vector>

namespace {

// Asks for one camera every 40 ms, as recording does.
struct wisher {
    collection_request wish{.camera = 1, .interval = 40};
    std::uint32_t first_due = timer_get_ticks();
    int handle = imgrequest_create_requester(control, this, first_due, 1);
    int outstanding = 0;
    int dropped = 0;
    bool key_pair = false; // a new user gets a key picture beside the stream's next one
    bool is_wanted = true;
    std::string offered_text{};

    static int control(collection_request *request, int command, void *self, int) {
        auto &me = *static_cast<wisher *>(self);
        switch (command) {
        case IMGREQUEST_GET_NEXT_COLLECTION: {
            if (me.outstanding > 0) return -1;
            const bool begins = request->restart;
            *request = me.wish;
            if (me.key_pair) request->compression = {COMPRESS_MPEG4_P, COMPRESS_MPEG4_I};
            if (me.key_pair && begins) request->picture_count = 2;
            me.outstanding = request->picture_count;
            return request->camera;
        }
        case IMGREQUEST_COLLECTION_STARTED: --me.outstanding; return 0;
        case IMGREQUEST_REMOVE_REQUEST:
            --me.outstanding;
            ++me.dropped;
            return 0;
        case IMGREQUEST_PICTURE_OFFERED:
            std::copy(me.offered_text.begin(), me.offered_text.end(), request->alarm_text.begin());
            return me.is_wanted ? 1 : 0;
        default: return -1;
        }
    }
    ~wisher() { EXPECT_EQ(imgrequest_destroy_requester(handle), 0); }
};

struct user {
    wisher &asks;
    int queue;
    imgrequest_attachment *attachment;
    std::vector<int> statuses;

    explicit user(wisher &of, int size = 8, std::uint32_t flags = 0)
        : asks(of), queue(buffqueue_create(size)),
          attachment(imgrequest_attach_to_requester(
              of.handle,
              {.queue = queue, .flags = flags, .complete = note, .complete_argument1 = this})) {}
    static void note(const collection_request *, void *self, void *, int status) {
        static_cast<user *>(self)->statuses.push_back(status);
    }
    ~user() {
        EXPECT_EQ(imgrequest_detach_from_requester(asks.handle, attachment), 0);
        EXPECT_EQ(buffqueue_space_available(queue),
                  buffqueue_size(queue) - buffqueue_entries(queue))
            << "places are still reserved";
        buffqueue_delete(queue);
    }

    // What its queue holds, by the names that the codec gave.
    std::string read() {
        std::string names;
        img_ref img;
        while (buffqueue_read(queue, &img, nullptr) > 0)
            names += img->data.empty() ? '!' : static_cast<char>(img->data[0]);
        return names;
    }
};

// A codec whose pictures are named a, b, c ..., key pictures in capitals.
struct codec {
    int number = 0;
    char next = 'a';
    std::deque<imgrequest_schedule> taken{};

    int take() {
        imgrequest_schedule schedule;
        const int camera = imgrequest_get_next_schedule(number, &schedule, timer_get_ticks());
        if (camera > 0) taken.push_back(schedule);
        return camera;
    }
    void finish(bool fail = false) {
        const imgrequest_schedule done = taken.front();
        taken.pop_front();
        for (const schedule_stream &stream : done.streams)
            for (int i = 0; i < stream.picture_count; ++i) {
                const schedule_picture &picture = stream.pictures.at(static_cast<std::size_t>(i));
                const bool key = picture.compression == COMPRESS_MPEG4_I || stream.new_stream;
                if (!fail)
                    img_make_room(picture.img, "", 1)[0] =
                        static_cast<std::uint8_t>(key ? next - 'a' + 'A' : next);
                ++next;
            }
        EXPECT_EQ(imgrequest_distribute_images(number, done.number), 0);
        EXPECT_EQ(imgrequest_distribute_images(number, done.number), -1) << "only once";
    }
    // Everything that was asked for.
    void work(bool fail = false) {
        while (take() > 0) finish(fail);
    }
};

class Requests : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        hw_config.cameras = 4;
        timer_init();
        ASSERT_EQ(imgrequest_init(), 0);
    }
    void SetUp() override { kernel::settle(); }

    void pass(int collections, bool fail = false) {
        for (int i = 0; i < collections; ++i) {
            kernel::advance(40);
            codec_.work(fail);
            kernel::settle();
        }
    }
    codec codec_;
};

TEST_F(Requests, EverybodyGetsEachPictureOnce) {
    wisher asks;
    user first(asks);
    pass(3);
    EXPECT_EQ(first.read(), "abc");
    user second(asks);
    pass(2);
    EXPECT_EQ(first.read(), "de");
    EXPECT_EQ(second.read(), "de");
    EXPECT_EQ(first.statuses, std::vector<int>(5, 0));
}

// Cameras that are only recorded when something happens.
TEST_F(Requests, PicturesComeAfterMonthsWithoutUsers) {
    constexpr std::uint32_t month = 30U * 24 * 60 * 60 * 1000;
    wisher asks{.first_due = timer_get_ticks() - month};
    user first(asks);
    pass(3);
    EXPECT_EQ(first.read(), "abc");
}

TEST_F(Requests, ANewUserOfAStreamBeginsWithTheKeyPicture) {
    wisher asks;
    asks.key_pair = true;
    user old(asks);
    pass(2);
    user fresh(asks);
    pass(2);
    EXPECT_EQ(old.read(), "Bcdf") << "its own key picture came as the second one of a pair";
    EXPECT_EQ(fresh.read(), "Ef");
}

TEST_F(Requests, AUserWhoseKeyPictureFailedBeginsAgain) {
    wisher asks;
    asks.key_pair = true;
    user viewer(asks);
    pass(1, true);
    pass(2);
    EXPECT_EQ(viewer.read(), "!De") << "a failure is told, too";
}

TEST_F(Requests, PicturesOfAnEarlierCollectionArentForWhoCameLater) {
    wisher asks;
    user first(asks);
    kernel::advance(40);
    ASSERT_EQ(codec_.take(), 1);
    user late(asks);
    codec_.finish();
    EXPECT_EQ(first.read(), "a");
    EXPECT_EQ(late.read(), "");
}

TEST_F(Requests, AStalledUserHoldsUpNobodyAndBeginsAgainOnceItReads) {
    wisher asks;
    asks.key_pair = true;
    user good(asks, 100);
    kernel::settle(); // its first request is on its way
    user stalled(asks, 3, ATTACH_DROP_AND_RESTART);
    pass(10);
    EXPECT_EQ(good.read(), "Bcefghijkl") << "and no key pictures for the stalled one";
    EXPECT_EQ(stalled.read(), "Def");
    EXPECT_EQ(stalled.statuses.back(), 1);
    pass(2);
    EXPECT_EQ(stalled.read(), "No");
    EXPECT_EQ(good.read(), "mo");
}

TEST_F(Requests, WhoMustNotMissPicturesIsWaitedFor) {
    imgrequest_skipped_count();
    wisher asks;
    user recorder(asks, 4);
    pass(6);
    EXPECT_EQ(recorder.read(), "abc");
    EXPECT_GE(imgrequest_skipped_count(), 3);
    pass(1);
    EXPECT_EQ(recorder.read(), "d") << "none was lost";
}

TEST_F(Requests, AUserWithOnePlaceGetsPicturesToo) {
    for (const bool key_pair : {false, true}) {
        wisher asks;
        asks.key_pair = key_pair;
        user viewer(asks, 1, ATTACH_DROP_AND_RESTART);
        int pictures = 0;
        for (int i = 0; i < 5; ++i) {
            pass(1);
            pictures += viewer.read().empty() ? 0 : 1;
        }
        EXPECT_GE(pictures, 4) << key_pair;
    }
}

TEST_F(Requests, PlacesComeBackWhateverHappensToTheUser) {
    wisher asks;
    auto gone = std::make_unique<user>(asks);
    kernel::settle();
    user disabled(asks);
    kernel::advance(40);
    ASSERT_EQ(codec_.take(), 1);
    gone.reset(); // its destructor looks at the places
    imgrequest_disable_attachment(disabled.attachment);
    codec_.finish();
    EXPECT_EQ(disabled.read(), "");
    EXPECT_EQ(buffqueue_space_available(disabled.queue), 8);
    pass(3);
    EXPECT_EQ(disabled.read(), "") << "until it is restarted";
    imgrequest_restart_attachment(asks.handle, disabled.attachment);
    pass(1);
    EXPECT_EQ(disabled.read(), "b");
}

TEST_F(Requests, WhatNoCodecHasBegunGoesWithItsLastUser) {
    wisher asks;
    {
        user viewer(asks);
        kernel::advance(40);
        EXPECT_EQ(imgrequest_destroy_requester(asks.handle), -1) << "it still has a user";
    }
    EXPECT_EQ(asks.dropped, 1);
    EXPECT_EQ(codec_.take(), -1);
}

TEST_F(Requests, TheMostUrgentCameraComesFirst) {
    // Priority and interval of cameras 1 to 3, and who is chosen.
    const struct {
        int priority[3], interval[3];
        int order[3];
    } cases[] = {
        {{1, 1, 0}, {150, 100, 2500}, {3, 2, 1}},
        {{2, 2, 2}, {100, 100, 100}, {1, 2, 3}},
        {{0, 9, 1}, {200, 100, 50}, {2, 1, 3}}, // there is no priority 9
    };
    for (const auto &each : cases) {
        std::deque<wisher> asks(3);
        std::deque<user> users;
        for (std::size_t i = 0; i < 3; ++i) {
            asks[i].wish = {.camera = static_cast<int>(i) + 1,
                            .priority = each.priority[i],
                            .interval = each.interval[i]};
            users.emplace_back(asks[i]);
        }
        kernel::advance(10);
        for (const int camera : each.order) {
            EXPECT_EQ(codec_.take(), camera);
            if (!codec_.taken.empty()) codec_.finish();
        }
    }
}

// Both want the same stream, and the codec is slower than they ask.
TEST_F(Requests, RequestersOfOneStreamTakeTurns) {
    std::deque<wisher> asks(2);
    std::deque<user> users;
    for (wisher &each : asks) users.emplace_back(each);
    std::vector<std::size_t> pictures(2);
    for (int turn = 0; turn < 10; ++turn) {
        kernel::advance(100);
        ASSERT_EQ(codec_.take(), 1);
        codec_.finish();
        for (std::size_t i = 0; i < 2; ++i) pictures[i] += users[i].read().size();
    }
    EXPECT_EQ(pictures[0], 5U);
    EXPECT_EQ(pictures[1], 5U);
}

TEST_F(Requests, StreamsOfOneCameraShareACollection) {
    std::deque<wisher> asks(3);
    asks[1].wish.stream = 7;
    std::deque<user> users;
    for (wisher &each : asks) users.emplace_back(each);
    kernel::advance(10);
    ASSERT_EQ(codec_.take(), 1);
    EXPECT_EQ(codec_.taken.front().streams[0].picture_count, 1);
    EXPECT_EQ(codec_.taken.front().streams[7].picture_count, 1);
    codec_.finish();
    codec_.work(); // the other requester's wish for stream 0
    for (user &each : users) EXPECT_EQ(each.read().size(), 1U);
}

TEST_F(Requests, ACodecHasFiveCollectionsAtMost) {
    std::deque<wisher> asks(6);
    std::deque<user> users;
    for (wisher &each : asks) users.emplace_back(each);
    kernel::advance(10);
    for (int i = 0; i < 5; ++i) EXPECT_EQ(codec_.take(), 1);
    EXPECT_EQ(codec_.take(), -1);
    codec_.finish(true);
    EXPECT_EQ(codec_.take(), 1);
    while (!codec_.taken.empty()) codec_.finish();
}

TEST_F(Requests, ASinglePictureComesBesideTheStream) {
    wisher asks;
    asks.wish.camera = 0; // nothing else
    user recorder(asks);
    EXPECT_EQ(imgrequest_async_request(asks.handle, 2, 0, "Door"), 0);
    EXPECT_EQ(imgrequest_async_count(), 1);
    codec_.work();
    img_ref img;
    ASSERT_GT(buffqueue_read(recorder.queue, &img, nullptr), 0);
    EXPECT_STREQ(img->picture->alarm_text, "Door");
    EXPECT_EQ(img->picture->flags & PIC_REQUEST_BITS, 0x60U);
    imgrequest_async_done();
    EXPECT_EQ(imgrequest_async_count(), 0);
}

TEST_F(Requests, StreamsFromElsewhereReachWhoeverWantsThem) {
    std::deque<wisher> asks(3);
    asks[0].offered_text = "Alarm";
    asks[2].is_wanted = false;
    std::deque<user> users;
    for (wisher &each : asks) users.emplace_back(each);
    const pic_struct picture{.camera = 1, .size = 1};
    EXPECT_EQ(ip_distribute_images(1, &picture, std::vector<std::uint8_t>{'x'}, 0), 0);
    EXPECT_EQ(ip_distribute_images(1, &picture, {}, 0), -1) << "shorter than it says";
    img_ref img;
    ASSERT_GT(buffqueue_read(users[0].queue, &img, nullptr), 0);
    EXPECT_STREQ(img->picture->alarm_text, "Alarm");
    ASSERT_GT(buffqueue_read(users[1].queue, &img, nullptr), 0);
    EXPECT_STREQ(img->picture->alarm_text, "") << "that text was the other one's";
    EXPECT_EQ(users[2].read(), "");
}

// The address sanitizer sees what is written to his attachment afterwards.
TEST_F(Requests, AUserMayLeaveWhileHisFilterIsAsked) {
    static kernel::semaphore answer;
    static std::atomic<bool> has_left;
    wisher asks;
    const int queue = buffqueue_create(8);
    imgrequest_attachment *const attachment = imgrequest_attach_to_requester(
        asks.handle, {.queue = queue,
                      .filter = [](const collection_request *, void *, void *, const pic_struct *) {
                          answer.wait();
                          return 1;
                      }});
    kernel::advance(40);
    in_task([this] { codec_.work(); });
    in_task([&] { has_left = imgrequest_detach_from_requester(asks.handle, attachment) == 0; });
    EXPECT_FALSE(has_left);
    answer.post();
    kernel::settle();
    EXPECT_TRUE(has_left);
    EXPECT_EQ(buffqueue_entries(queue), 0);
    buffqueue_delete(queue);
}

TEST_F(Requests, AStreamWaitsForAUserWhoWantsEveryPicture) {
    wisher asks;
    asks.wish.camera = 0;
    user slow(asks, 1, ATTACH_WAIT_FOR_SPACE);
    std::uint32_t waited = 0;
    const auto send = [](void *out) {
        const pic_struct picture{.camera = 1, .size = 1};
        img_struct *const img = imgrequest_alloc_image_structure();
        *img_header(img) = picture;
        img_make_room(img, "", 1)[0] = 'x';
        const img_ref held(img);
        for (int i = 0; i < 2; ++i)
            *static_cast<std::uint32_t *>(out) = imgrequest_distribute_img_struct(1, -1, 0, img);
    };
    kernel::thread *const sender = kernel::thread_create("sender", send, &waited, 0, 10);
    kernel::settle();
    kernel::advance(100);
    EXPECT_EQ(slow.read(), "x") << "reading goes on while the sender waits";
    kernel::advance(30);
    kernel::thread_join(sender);
    EXPECT_NEAR(waited, 110, 20);
    EXPECT_EQ(slow.read(), "x");
}

// Also who was cut off because he didn't read: the source is told, which may make one at once.
TEST_F(Requests, VideoFromTheNetworkBeginsWithAKeyPicture) {
    static mask64 begins;
    imgrequest_set_watch_hook([](mask64 cameras) { begins |= cameras; });
    const auto send = [](std::string_view names) {
        for (const char name : names) {
            const bool is_key = name >= 'A' && name <= 'Z';
            const pic_struct picture{
                .camera = 1, .vid_format = is_key ? PIC_MODE_H264_I : PIC_MODE_H264_P, .size = 1};
            ip_distribute_images(1, &picture, std::vector{static_cast<std::uint8_t>(name)}, 0);
        }
    };
    {
        wisher asks;
        asks.wish.camera = 0; // nothing is collected
        user first(asks, 20);
        EXPECT_EQ(std::exchange(begins, 0), 1U);
        send("abCd");
        user second(asks, 20);
        user slow(asks, 2);
        begins = 0;
        send("efGhijk");
        EXPECT_EQ(begins, 1U);
        EXPECT_EQ(first.read(), "CdefGhijk");
        EXPECT_EQ(second.read(), "Ghijk");
        EXPECT_EQ(slow.read(), "Gh");
        send("lmNo");
        EXPECT_EQ(slow.read(), "No");
        EXPECT_EQ(imgrequest_watched_cameras(), 1U);
    }
    EXPECT_EQ(imgrequest_watched_cameras(), 0U);
    imgrequest_set_watch_hook(nullptr);
}

// Viewers come and go as they like while a codec works and sometimes fails.
TEST_F(Requests, NothingIsLeftBehindByManyUsers) {
    wisher asks;
    asks.wish.interval = 10;
    std::atomic<bool> stop{false};
    const auto view = [](void *of) {
        for (int visits = 0; visits < 50; ++visits) {
            user viewer(*static_cast<wisher *>(of), 3, ATTACH_DROP_AND_RESTART);
            kernel::thread_sleep(10 * (visits % 7));
            if (visits % 3 != 0) viewer.read();
        }
    };
    const auto compress = [](void *until) {
        codec works;
        for (int turn = 0; !*static_cast<std::atomic<bool> *>(until); ++turn) {
            if (works.take() > 0 && turn % 4 != 0) works.finish(turn % 5 == 0);
            if (works.taken.size() > 4) works.finish();
            kernel::thread_sleep(10);
        }
        while (!works.taken.empty()) works.finish();
    };
    std::vector<kernel::thread *> threads;
    for (int i = 0; i < 4; ++i) threads.push_back(kernel::thread_create("view", view, &asks, 0, 9));
    kernel::thread *const coder = kernel::thread_create("codec", compress, &stop, 0, 7);
    for (int i = 0; i < 300; ++i) kernel::advance(10);
    for (kernel::thread *each : threads) kernel::thread_join(each);
    stop = true;
    kernel::advance(20);
    kernel::thread_join(coder);

    std::uint32_t size = 0;
    std::uint32_t available = 0;
    heap_img_usage(&size, &available);
    EXPECT_EQ(available, size);
}

TEST_F(Requests, FindsCodecsAndResolutions) {
    hw_config.codecs = 3;
    imgrequest_assign_codecs(2, 4, 0x10005);
    EXPECT_EQ(imgrequest_default_codec_for_camera(1), 0);
    EXPECT_EQ(imgrequest_default_codec_for_camera(2), 2);
    EXPECT_EQ(imgrequest_analytics_codec_for_camera(3), 0);
    EXPECT_EQ(imgrequest_recoder_codec_for_camera(5), -1);
    imgrequest_assign_codecs(1, 4, 0x10000);
    EXPECT_EQ(imgrequest_default_codec_for_camera(2), 2) << "there is no codec 17";
    set_sysvar("rec_chan[1]", "0");
    EXPECT_EQ(imgrequest_default_codec_for_camera(2), -1) << "it is switched off";
    hw_config.codecs = 1;
    EXPECT_EQ(imgrequest_default_codec_for_camera(2), 0) << "which an only codec doesn't know";
    imgrequest_assign_codecs(1, 4, 1);

    EXPECT_EQ(imgrequest_resolution_code("cif", false, 1), 2);
    EXPECT_EQ(imgrequest_resolution_code("H10", false, 1), 16);
    EXPECT_EQ(imgrequest_resolution_name(13), "W288P");
}

} // namespace
