#include "store/search/search.h"

#include "fs/testing/cut_disk.h"
#include "store/index/index.h"
#include "store/testing/recording.h"

#include <algorithm>
#include <array>
#include <random>

#include <gtest/gtest.h>

namespace {

using namespace testing_store;

// Each partition covers 50 seconds, with a pause of 50 behind it.
constexpr std::uint32_t span = 50;

class Search : public testing::Test {
  protected:
    void SetUp() override {
        ASSERT_TRUE(start_new_store());
        wc_ = fs_open_write(true, REC_DOMAIN_PRIMARY);
        ctl_ = fs_open_read();
    }
    void TearDown() override {
        fs_close_read(ctl_);
        fs_close_write(wc_);
        fs_umount("/HDD0");
    }

    void write(std::uint32_t number, std::uint32_t seconds, int camera = 1, std::uint32_t flags = 0,
               std::int32_t format = 0) {
        record picture = make_picture(number, seconds, camera, 2000);
        pic_struct header =
            pic_header_load(std::span<const std::uint8_t>(picture).first<pic_header_size>());
        header.flags = flags;
        header.vid_format = format;
        pic_header_store(std::span<std::uint8_t>(picture).first<pic_header_size>(), header);
        EXPECT_EQ(fs_write_pic(wc_, picture), FS_WRITTEN);
    }
    // Pictures 0, 1, ... of cameras 1 and 2 in turn.
    void fill(int partitions_wanted) {
        for (int partition = 0; partition < partitions_wanted; ++partition) {
            const std::uint32_t begin = start + static_cast<std::uint32_t>(partition) * 2 * span;
            for (std::uint32_t second = 0; second <= span; second += 10, ++next_)
                write(next_, begin + second, next_ % 2 == 0 ? 2 : 1);
            if (partition + 1 < partitions_wanted) move_on();
        }
        store();
    }
    // Pictures 0, 1, ... while the clock shows each time; at one of them a new partition begins.
    void write_by_clock(std::initializer_list<std::uint32_t> times, std::uint32_t new_partition) {
        for (const std::uint32_t time : times) {
            set_clock(start + time);
            if (time == new_partition) move_on();
            write(next_++, start + time);
        }
        store();
    }
    void move_on() { EXPECT_EQ(fs_move_to_next_write_partition(wc_), 0); }
    void store() { EXPECT_EQ(fs_flush_write(wc_), 0); }

    int read(mask64 cameras = 0, int direction = 1, const fs_read_limits &limits = {}) {
        buffer_.resize(64 * 1024);
        const int status = fs_read_pic(ctl_, buffer_, cameras, direction, limits);
        return status == FS_READ_OK ? number_of(buffer_) : status;
    }

    testing_fat::cut_disk disk_{8 << 20};
    fs_write_control *wc_ = nullptr;
    fs_read_control *ctl_ = nullptr;
    std::uint32_t next_ = 0;
    record buffer_;
};

TEST_F(Search, FindsThePartitionOfATime) {
    fill(3);
    struct search {
        const char *what;
        std::uint32_t time;
        bool no_gap_step;
        int result, file;
    };
    constexpr search searches[]{
        {"before everything", start - 1, true, -1, 0},
        {"inside", start + 20, true, 0, 0},
        {"at its end", start + span, false, 0, 0},
        {"in a gap", start + span + 10, false, 0, 1},
        {"in a gap, from the partition before it", start + span + 10, true, 0, 0},
        {"in the newest", start + 4 * span + 5, true, 1, 2},
        {"after everything", start + 1000, true, 1, 2},
    };
    for (const search &each : searches) {
        SCOPED_TRACE(each.what);
        rec_domain domain = REC_DOMAIN_ALL;
        int realm = -1;
        int file = -1;
        EXPECT_EQ(fs_find_by_sorted_time_and_camera(0, &domain, each.time, &realm, &file, nullptr,
                                                    true, each.no_gap_step),
                  each.result);
        EXPECT_EQ(file, each.file);
        EXPECT_EQ(fs_find_by_sorted_time_and_camera(3, &domain, each.time, &realm, &file, nullptr,
                                                    true, each.no_gap_step),
                  FS_READ_NOTHING);
    }
}

// Some of what was recorded last isn't on the drive yet.
TEST_F(Search, FindsThePresentInANewPartition) {
    fill(2);
    move_on();
    write(next_, start + 200, 1);
    for (const int camera : {0, 1, 2}) {
        ASSERT_GT(fs_find_pic(ctl_, start + 200, 0, camera, nullptr), 0) << camera;
        EXPECT_EQ(read(0, 0), camera == 2 ? 10 : 11);
    }
    store();
    ASSERT_GT(fs_find_pic(ctl_, start + 200, 0, 1, nullptr), 0);
    EXPECT_EQ(read(0, 0), 12);
}

// Whoever fetches the latest seconds one by one misses nothing where partitions change.
TEST_F(Search, FindsAllOfASecondInWhichANewPartitionBegan) {
    write(0, start);
    write(1, start + 10);
    move_on();
    write(2, start + 10);
    write(3, start + 11);
    store();
    ASSERT_GT(fs_find_pic(ctl_, start + 10, 0, 1, nullptr), 0);
    EXPECT_EQ(read(0, 0), 1);
    for (const int number : {2, 3}) EXPECT_EQ(read(), number);
}

TEST_F(Search, StepsThroughPartitionsBothWays) {
    fill(3);
    ASSERT_GT(fs_find_pic(ctl_, start + 2 * span, 0, 0, nullptr), 0);
    EXPECT_EQ(read(0, 0), 6);
    EXPECT_EQ(read(), 7);
    EXPECT_EQ(read(0, -1), 6);
    EXPECT_EQ(read(0, -1), 5);
    EXPECT_EQ(read(2), 6); // of camera 2: its pictures have even numbers here
    EXPECT_EQ(read(2), 8);
    EXPECT_EQ(read(2, 1, {.end_time = start + 2 * span + 30}), FS_READ_END);
    // A place is kept, and is the record's own.
    int realm = 0;
    int file = 0;
    int place = 0;
    fs_get_read_pos(ctl_, &realm, &file, &place);
    fs_set_read_pos(ctl_, 0, 0, 0);
    EXPECT_EQ(read(), 0);
    fs_set_read_pos(ctl_, realm, file, place);
    EXPECT_EQ(read(0, 0), 8);
}

// Somebody sets the clock back by mistake, and right again: one partition has pictures from before
// and after those of others.
class MistypedTime : public Search, public testing::WithParamInterface<std::uint32_t> {};
TEST_P(MistypedTime, HidesNothing) {
    const std::uint32_t unit = GetParam(); // in seconds
    const auto after = [unit](int units) {
        return start + static_cast<std::uint32_t>(units) * unit;
    };
    for (next_ = 0; next_ < 3; ++next_) { // pictures 0 to 2
        set_clock(after(static_cast<int>(next_ * 10)));
        write(next_, after(static_cast<int>(next_ * 10)));
        if (next_ < 2) move_on();
    }
    set_clock(after(-79));
    write(3, after(-79));
    set_clock(after(22));
    write(4, after(22));
    write(5, after(23), 2);
    const auto look = [&] {
        for (const std::uint32_t camera : {0U, 1U}) {
            SCOPED_TRACE(camera);
            ASSERT_GT(fs_find_pic(ctl_, after(22), 0, static_cast<int>(camera), nullptr), 0);
            EXPECT_EQ(read(camera, 0), 4);
            ASSERT_GT(fs_find_pic(ctl_, after(10), 0, static_cast<int>(camera), nullptr), 0);
            EXPECT_EQ(read(camera, 0), 1);
        }
    };
    store();
    look();
    move_on();
    set_clock(after(30));
    write(6, after(30));
    store();
    look();
    // Who plays on from before the mistake misses nothing after it.
    ASSERT_GT(fs_find_pic(ctl_, after(10), 0, 0, nullptr), 0);
    for (const int number : {2, 4, 5, 6, int{FS_READ_END}}) EXPECT_EQ(read(), number);
    // On the way on, nothing from before comes again.
    ASSERT_GT(fs_find_pic(ctl_, after(22), 0, 0, nullptr), 0);
    for (const int number : {5, 6, int{FS_READ_END}}) EXPECT_EQ(read(), number);
    // Who goes back and on again sees what was recorded, in that order.
    for (int number = 5; number >= 0; --number) EXPECT_EQ(read(0, -1), number);
    for (int number = 1; number <= 6; ++number) EXPECT_EQ(read(), number);
}
INSTANTIATE_TEST_SUITE_P(InMinutesAndHours, MistypedTime, testing::Values(10, 100));

// It goes back to a little before the partition that is being written began, which hides nothing of
// what follows.
TEST_F(Search, FindsWhatFollowsWhenTheClockIsSetBackByMinutes) {
    write_by_clock({130U, 210U, 80U, 300U, 700U}, 700);
    ASSERT_GT(fs_find_pic(ctl_, start + 300, 0, 0, nullptr), 0);
    EXPECT_EQ(read(0, 0), 3);
}

// A time server corrects it soon after a partition began, while a picture is on its way.
TEST_F(Search, FindsWhatFollowsWhenTheClockIsSetBackSoonAfterAPartitionBegan) {
    for (const std::uint32_t step : {50U, 2000U}) {
        SCOPED_TRACE(step);
        const int first = static_cast<int>(next_);
        const std::uint32_t now = step * 10;
        write_by_clock({now - 3 * step, now, now + 20}, now);
        set_clock(start + now + 21 - step);
        write(next_++, start + now + 21);
        write_by_clock({now + 21 - step, now + 30 - step}, 0);
        kernel::settle();
        const std::uint32_t times[] = {now, now + 20, now + 21, now + 21 - step, now + 30 - step};
        for (int number = first + 1; const std::uint32_t time : times) {
            ASSERT_GT(fs_find_pic(ctl_, start + time, 0, 0, nullptr), 0);
            EXPECT_EQ(read(0, 0), number++);
        }
    }
}

// Then the same time comes again: who asks for a minute ago doesn't mean what was recorded before.
TEST_F(Search, FindsTheLastMinutesAlsoWhenTheirTimeWasThereBefore) {
    write_by_clock({300U, 400U, 420U, 250U, 420U}, 400);
    kernel::settle(); // the partition that was left is closed
    for (const std::uint32_t time : {420U, 419U}) {
        ASSERT_GT(fs_find_pic(ctl_, start + time, 0, 0, nullptr), 0);
        EXPECT_EQ(read(0, 0), 4);
    }
}

// A moment behind the last picture from while the clock was ahead isn't the present.
TEST_F(Search, FindsWhatWasRecordedWhileTheClockWasAhead) {
    write_by_clock({0U, 4000U, 4010U, 20U, 30U}, 4000);
    kernel::settle();
    ASSERT_GT(fs_find_pic(ctl_, start + 4012, 0, 0, nullptr), 0);
    EXPECT_EQ(read(0, 0), 2);
}

// The clock is put right while somebody watches the present: he neither waits until it is as late
// again, nor gets pictures that seem to be of the future.
TEST_F(Search, FollowsTheRecordingWhenTheClockIsPutRight) {
    constexpr std::uint32_t ahead = 3600;
    write(0, start);
    store();
    ASSERT_GT(fs_find_pic(ctl_, start, 0, 0, nullptr), 0);
    const auto goes_on_with = [this](std::uint32_t number) {
        store();
        EXPECT_EQ(read(), static_cast<int>(number));
        EXPECT_EQ(read(), FS_READ_END);
    };
    const std::uint32_t times[] = {ahead + 10, ahead + 200, 220, 400, 600};
    for (std::uint32_t number = 1; const std::uint32_t time : times) {
        SCOPED_TRACE(number);
        set_clock(start + time);
        move_on();
        write(number, start + time);
        if (time == 600) write(99, start + ahead + 211); // it came late
        goes_on_with(number++);
        write(number, start + time + 10);
        goes_on_with(number++);
    }
    // Who left at the future's end is there again, too.
    ASSERT_GT(fs_find_pic(ctl_, start + ahead + 210, 0, 0, nullptr), 0);
    EXPECT_EQ(read(), 5);
}

// Whatever happens to the clock: each picture is found at its time, replay from there comes to an
// end without showing any twice, and who goes back and on again sees the same.
class AnyClock : public Search, public testing::WithParamInterface<std::uint32_t> {};
TEST_P(AnyClock, ShowsEachPictureOnce) {
    const std::uint32_t set_back = GetParam();
    std::minstd_rand random(1);
    const auto below = [&](std::uint32_t limit) {
        return static_cast<std::uint32_t>(random()) % limit;
    };
    std::vector<std::uint32_t> times;
    for (std::uint32_t now = start; times.size() < 400;) {
        now += 2 + below(below(10) == 0 ? 1000 : 10);
        if (set_back != 0 && below(30) == 0) now -= set_back + below(set_back);
        set_clock(now);
        write(static_cast<std::uint32_t>(times.size()), now);
        times.push_back(now);
        if (below(12) == 0) move_on();
        if (below(10) != 0) continue;
        store();
        kernel::settle();
        const std::vector<int> held = read_all();
        const int number = held[below(static_cast<std::uint32_t>(held.size()))];
        SCOPED_TRACE(testing::Message() << "picture " << number << " of " << times.size());
        ASSERT_GT(fs_find_pic(ctl_, times[static_cast<std::size_t>(number)], 0, 0, nullptr), 0);
        std::vector<int> way{read(0, 0)};
        ASSERT_EQ(way[0], number);
        const auto next = [this](int direction) {
            int status = FS_READ_LIMIT;
            while (status == FS_READ_LIMIT) status = read(0, direction);
            return status;
        };
        for (int shown = next(1); shown != FS_READ_END; shown = next(1)) {
            ASSERT_EQ(std::ranges::count(way, shown), 0) << shown;
            way.push_back(shown);
        }
        way = {read(0, 0)};
        for (int i = 0; i < 10 && way.back() != held.front(); ++i) way.push_back(next(-1));
        for (std::size_t i = way.size() - 1; i-- > 0 && way[i + 1] >= 0;)
            ASSERT_EQ(next(1), way[i]);
    }
}
INSTANTIATE_TEST_SUITE_P(SetBackBy, AnyClock, testing::Values(0, 30 * 86'400));

// Only events are recorded, and the clock is set back between two of them.
TEST_F(Search, PlaysAnEventFromBeforeTheClockWasPutRight) {
    for (std::uint32_t number = 0; const std::uint32_t time : {4000U, 10U, 8000U}) {
        set_clock(start + time);
        for (std::uint32_t i = 0; i < 3; ++i) write(number++, start + time + i);
    }
    store();
    set_clock(start + 4100);
    ASSERT_GT(fs_find_pic(ctl_, start + 8000, 0, 0, nullptr), 0);
    EXPECT_EQ(read(0, 0), 6);
    EXPECT_EQ(read(), 7);
    EXPECT_EQ(read(), 8);
}

// Its time comes again, and what was recorded then has other events of the camera, hours later.
TEST_F(Search, FindsAnEventAlsoWhenItsTimeCameAgain) {
    for (std::uint32_t number = 0; const std::uint32_t time : {10U, 8000U, 8010U, 5000U, 15'000U}) {
        set_clock(start + time);
        write(number++, start + time);
    }
    store();
    kernel::settle();
    for (const std::uint32_t now : {15'000U, 90'000U}) {
        set_clock(start + now);
        for (int number = 0; const std::uint32_t time : {10U, 8000U, 8010U, 5000U, 15'000U}) {
            ASSERT_GT(fs_find_pic(ctl_, start + time, 0, 1, nullptr), 0);
            EXPECT_EQ(read(1, 0), number++) << time;
        }
    }
    EXPECT_EQ(read(), FS_READ_END);
    ASSERT_GT(fs_find_pic(ctl_, start + 8030, 0, 1, nullptr), 0);
    EXPECT_EQ(read(1, 0), 2) << "it has just ended";
    ASSERT_GT(fs_find_pic(ctl_, start + 8000, 0, 1, nullptr), 0);
    for (const int number : {2, 3, 4, int{FS_READ_END}}) EXPECT_EQ(read(), number);
}

// Alarms bring so many pictures that a partition lasts for seconds, and some from before them.
TEST_F(Search, GoesOnInAPartitionThatBeginsWithALatePicture) {
    const auto expect_at = [this](std::uint32_t time, int number) {
        ASSERT_GT(fs_find_pic(ctl_, start + time, 0, 0, nullptr), 0);
        EXPECT_EQ(read(0, 0), number);
    };
    write(0, start + 100);
    write(1, start + 102);
    store();
    expect_at(102, 1);
    move_on();
    write(2, start + 98);
    write(3, start + 300);
    store();
    for (const int number : {3, int{FS_READ_END}}) EXPECT_EQ(read(), number);
    expect_at(300, 3);
    write(4, start + 400);
    move_on();
    write(5, start + 500);
    store();
    expect_at(300, 3);
}

TEST_F(Search, FollowsARecordingThatGoesOn) {
    fill(1);
    ASSERT_GT(fs_find_pic(ctl_, start + span, 0, 0, nullptr), 0);
    EXPECT_EQ(read(), FS_READ_END);
    write(6, start + 60);
    EXPECT_EQ(read(), FS_READ_END); // its data isn't on the drive yet
    kernel::advance(500);
    EXPECT_EQ(read(), 6);
    write(7, start + 55); // late
    move_on();
    write(8, start + 70);
    store();
    EXPECT_EQ(read(), 8);
    EXPECT_EQ(read(0, -1), 6);
    EXPECT_EQ(read(0, -1), 7);
}

// Recording leaves a partition of which the drive has taken nothing, and so does the reader.
TEST_F(Search, GoesOnWhenTheDriveDoes) {
    fill(1);
    ASSERT_GT(fs_find_pic(ctl_, start + span, 0, 0, nullptr), 0);
    move_on();
    disk_.writes_left = 0;
    write(6, start + 60);
    EXPECT_EQ(read(), FS_READ_END);
    EXPECT_EQ(fs_move_to_next_write_partition(wc_), -1);
    disk_.writes_left = -1;
    write(7, start + 70);
    store();
    EXPECT_EQ(read(), 7);
}

TEST_F(Search, SkipsWhatWasOverwrittenUnderTheReader) {
    fill(1);
    fs_set_read_pos(ctl_, 0, 0, 0);
    EXPECT_EQ(read(), 0);
    move_on();
    for (int more = 1; more <= partitions; ++more) { // round once
        write(100 + static_cast<std::uint32_t>(more), start + 1000 * static_cast<unsigned>(more));
        if (more < partitions) move_on();
    }
    store();
    EXPECT_EQ(read(), 101);
}

TEST_F(Search, PicksTheFramesThatTheReadModeWants) {
    constexpr std::array<std::int32_t, 4> formats{PIC_MODE_H264_I, PIC_MODE_H264_P,
                                                  PIC_MODE_JPEG_411, PIC_MODE_MPEG4_P};
    for (const std::int32_t format : formats) {
        write(next_, start + next_, 1, 0, format);
        ++next_;
    }
    store();
    const std::array<std::vector<int>, 4> wanted{{{0, 2}, {0}, {0, 1, 3}, {0, 1}}};
    for (int mode = 0; mode < 4; ++mode) {
        SCOPED_TRACE(mode);
        fs_set_read_pos(ctl_, 0, 0, 0);
        fs_set_cam_read_mode(ctl_, 0, mode);
        EXPECT_EQ(fs_get_cam_read_mode(ctl_, 0), mode);
        std::vector<int> found;
        for (int number = read(); number >= 0; number = read()) found.push_back(number);
        EXPECT_EQ(found, wanted[static_cast<std::size_t>(mode)]);
    }
}

// Pictures from before an event replace the normal ones of their time.
TEST_F(Search, PlaysARunFromBeforeAnEvent) {
    constexpr std::uint32_t pretrig = 2 << 5;
    constexpr std::uint32_t first_of_run = pretrig | 1 << 8;
    constexpr std::uint32_t behind_run = 1 << 5 | 2 << 8;
    write(0, start);
    write(1, start + 1, 1, first_of_run);
    write(2, start + 2);
    write(3, start + 3, 1, pretrig);
    write(4, start + 4, 1, behind_run);
    write(5, start + 5);
    store();
    fs_set_read_pos(ctl_, 0, 0, 0);
    for (const int number : {0, 1, 3, 4, 5, int{FS_READ_END}}) EXPECT_EQ(read(), number);
    for (const int number : {4, 3, 1, 0}) EXPECT_EQ(read(0, -1), number);

    // Who is placed into it by a time, too.
    ASSERT_GT(fs_find_pic(ctl_, start + 1, 0, 0, nullptr), 0);
    for (const int number : {3, 4, 5}) EXPECT_EQ(read(), number);
    ASSERT_GT(fs_find_pic(ctl_, start + 3, 0, 0, nullptr), 0);
    for (const int number : {1, 0}) EXPECT_EQ(read(0, -1), number);
    ASSERT_GT(fs_find_pic(ctl_, start + 2, 0, 0, nullptr), 0); // a normal one of its time
    for (const int number : {3, 4, 5}) EXPECT_EQ(read(), number);
}

// The camera is still recorded for the first one when the second one's run begins.
TEST_F(Search, PlaysWhatLiesBetweenTwoAlarms) {
    constexpr std::uint32_t alarm = 1 << 5;
    constexpr std::uint32_t pretrig = 2 << 5;
    int number = 0;
    for (const std::uint32_t flags :
         {alarm, pretrig | 1 << 8, alarm, pretrig, pretrig, alarm | 2 << 8, alarm}) {
        write(number, start + static_cast<std::uint32_t>(number), 1, flags);
        ++number;
    }
    store();
    fs_set_read_pos(ctl_, 0, 0, 0);
    for (int each = 0; each < number; ++each) EXPECT_EQ(read(), each);
    for (int each = number - 2; each >= 0; --each) EXPECT_EQ(read(0, -1), each);
}

TEST_F(Search, TellsTheSizeThatABufferNeeds) {
    write(0, start);
    store();
    fs_set_read_pos(ctl_, 0, 0, 0);
    record head(pic_header_size);
    EXPECT_EQ(fs_read_pic(ctl_, head, 0, 0), FS_READ_TRUNCATED);
    EXPECT_EQ(pic_header_load(std::span<const std::uint8_t>(head).first<pic_header_size>()).size,
              2000);
}

TEST_F(Search, HandsOverTheRecordsOfATime) {
    fill(2);
    std::vector<int> found;
    buffer_.resize(64 * 1024);
    const auto take = [](void *context, const fs_record_info &, std::span<std::uint8_t> bytes) {
        static_cast<std::vector<int> *>(context)->push_back(number_of(bytes));
        return 0;
    };
    EXPECT_EQ(fs_find_selected_cams(start + 20, start + 2 * span + 10, 0, buffer_, &found, take),
              FS_READ_OK);
    EXPECT_EQ(found, numbers(2, 7));

    // A camera of the network sends a whole picture now and then: the others need it.
    move_on();
    const std::uint32_t begin = start + 4 * span;
    for (std::uint32_t second = 0; second < 8; ++second) {
        write(20 + second, begin + second, 3, 0,
              second % 6 == 1 ? PIC_MODE_H264_I : PIC_MODE_H264_P);
        write(30 + second, begin + second, 4);
    }
    store();
    found.clear();
    EXPECT_EQ(fs_find_selected_cams(begin + 4, begin + 5, 0, buffer_, &found, take), FS_READ_OK);
    EXPECT_EQ(found, (std::vector<int>{21, 22, 23, 24, 34, 25, 35}));
    found.clear(); // but not where nothing was recorded
    EXPECT_EQ(fs_find_selected_cams(begin + 20, begin + 25, 0, buffer_, &found, take), FS_READ_OK);
    EXPECT_EQ(found, std::vector<int>{});

    // One that is recorded slowly: its whole picture is hours old, in the same partition.
    for (std::uint32_t i = 0; i < 4; ++i)
        write(40 + i, begin + 100 + i * 1800, 5, 0, i == 0 ? PIC_MODE_H264_I : PIC_MODE_H264_P);
    store();
    EXPECT_EQ(fs_find_selected_cams(begin + 5000, begin + 6000, 0, buffer_, &found, take),
              FS_READ_OK);
    EXPECT_EQ(found, numbers(40, 43));
}

// A network camera's last whole picture may lie partitions before the time, and each camera has its
// sound from then on.
TEST_F(Search, HandsOverWhatCanBeSeenAndHeard) {
    for (std::uint32_t second = 0; second < 12; ++second) {
        if (second != 0 && second % 4 == 0) move_on();
        write(second, start + second, 1, 0, second % 11 == 1 ? PIC_MODE_H264_I : PIC_MODE_H264_P);
        write(20 + second, start + second, 2);
        for (const std::uint32_t channel : {1U, 2U, 33U}) {
            record audio(aud_header_size + 4);
            aud_header_store(
                {.type = 100, .channel = channel, .length = 4, .seconds = start + second},
                audio.data());
            EXPECT_EQ(fs_write_audio(wc_, audio), FS_WRITTEN);
        }
    }
    store();
    const auto found = [](std::uint32_t from, std::uint32_t to, mask64 cameras) {
        std::string text;
        const auto take = [](void *context, const fs_record_info &info, std::span<std::uint8_t>) {
            *static_cast<std::string *>(context) += std::to_string(info.seconds - start) +
                                                    ((info.flags & IDX_AUDIO) != 0 ? "s" : "p") +
                                                    std::to_string(info.camera + 1) + ' ';
            return 0;
        };
        EXPECT_EQ(fs_find_selected_cams(start + from, start + to, cameras, {}, &text, take),
                  FS_READ_OK);
        return text;
    };
    EXPECT_EQ(found(9, 10, 1), "1p1 2p1 3p1 4p1 5p1 6p1 7p1 8p1 9p1 9s1 10p1 10s1 ");
    EXPECT_EQ(found(9, 9, 3), "1p1 2p1 3p1 4p1 5p1 6p1 7p1 8p1 9p1 9p2 9s1 9s2 ");
    EXPECT_EQ(found(7, 8, 2), "7p2 7s2 8p2 8s2 ");
    EXPECT_EQ(fs_find_lead(REC_DOMAIN_PRIMARY, start + 9, start + 10),
              (std::vector<fs_partition_id>{{0, 0}, {0, 1}}));
    EXPECT_EQ(fs_find_lead(REC_DOMAIN_PRIMARY, start + 2, start + 10).size(), 0U);
    EXPECT_EQ(fs_find_lead(REC_DOMAIN_PRIMARY, start + 12, start + 20).size(), 0U);
    fs_erase_partition({0, 0}, true); // the whole one is gone
    EXPECT_EQ(found(9, 9, 1), "9p1 9s1 ");
    EXPECT_EQ(fs_find_lead(REC_DOMAIN_PRIMARY, start + 9, start + 10).size(), 0U);
}

// Also what stands beside the partition in which recording went on when the clock had been set
// back.
TEST_F(Search, HandsOverAllOfATimeThatWasThereTwice) {
    write_by_clock({300U, 360U, 400U, 330U, 1200U}, 400);
    kernel::settle(); // the partition that was left is closed
    std::vector<int> found;
    const auto take = [](void *context, const fs_record_info &info, std::span<std::uint8_t>) {
        static_cast<std::vector<int> *>(context)->push_back(static_cast<int>(info.seconds - start));
        return 0;
    };
    EXPECT_EQ(fs_find_selected_cams(start + 360, start + 500, 0, {}, &found, take), FS_READ_OK);
    EXPECT_EQ(found, (std::vector<int>{360, 400}));
}

// Audio and layouts stand between the pictures, and each partition begins with the layouts.
TEST_F(Search, ReadsAudioAndLayouts) {
    record audio(aud_header_size + 256, 7);
    aud_header_store({.type = 100, .channel = 2, .length = 256, .seconds = start + 1},
                     audio.data());
    record layout(layout_header_size + 40, 9);
    layout_header_store({.monitor = 3, .size = 40, .seconds = start}, layout.data());
    EXPECT_EQ(fs_write_layout(wc_, layout), FS_WRITTEN);
    EXPECT_EQ(fs_write_audio(wc_, audio), FS_WRITTEN);
    write(0, start + 2);
    move_on();
    write(1, start + 10);
    store();

    fs_set_read_pos(ctl_, 0, 0, 0);
    EXPECT_EQ(read(), 0);
    EXPECT_EQ(fs_take_replay_layouts(ctl_), 1U << 2);
    EXPECT_EQ(fs_replay_layout(ctl_, 3).size(), layout.size());
    EXPECT_EQ(read(), 1);
    EXPECT_EQ(fs_take_replay_layouts(ctl_), 1U << 2);
    fs_set_read_pos(ctl_, 0, 0, 0);
    buffer_.assign(1000, 0);
    EXPECT_EQ(fs_read_aud(ctl_, buffer_, 2, 1, 0), FS_READ_OK);
    EXPECT_EQ(aud_header_load(buffer_.data()).length, 256U);
    EXPECT_EQ(fs_read_aud(ctl_, buffer_, 1, 1, 0), FS_READ_END);
}

} // namespace
