/*
 * Records pictures for 105 seconds with sound only at both ends, plays the sound back second by
 * second through recorded_sound and compares the times heard with those written. The clock then
 * goes back an hour and the same writer and reader carry on, so the second part starts from where
 * the first leaves the reader. A reader of a channel without sound has to stay empty all through
 * the first part.
 */
#include "delivery/replay/sound.h"
#include "fs/testing/cut_disk.h"
#include "store/testing/recording.h"
#include "tests/support/in_task.h"

#include <gtest/gtest.h>

namespace {

using namespace testing_store;

// The header counts channels from 1, so this is what recorded_sound(1), which counts from 0, has
// to find.
record make_sound(std::uint32_t seconds, std::uint32_t milliseconds) {
    record made(aud_header_size + 100);
    aud_header_store(
        {.type = 5, .channel = 2, .length = 100, .seconds = seconds, .milliseconds = milliseconds},
        made.data());
    return made;
}

// Half a second each, in the first three seconds and from the hundredth on.
TEST(RecordedSound, GoesAlongWithPicturesAlsoBehindALongPartWithout) {
    static testing_fat::cut_disk disk(32 << 20);
    ASSERT_TRUE(start_new_store());
    fs_write_control *const writer = fs_open_write(true, REC_DOMAIN_PRIMARY);
    ASSERT_NE(writer, nullptr);
    std::vector<std::uint32_t> made, heard;
    for (std::uint32_t second = 0; second < 105; ++second) {
        ASSERT_EQ(fs_write_pic(writer, make_picture(second, start + second, 1, 1000)), FS_WRITTEN);
        for (const std::uint32_t half : {0U, 500U}) {
            // Leaves out seconds 3 to 99, so made gets 16 times: 0 to 2500 and 100000 to 104500.
            if (second >= 3 && second < 100) continue;
            ASSERT_EQ(fs_write_audio(writer, make_sound(start + second, half)), FS_WRITTEN);
            made.push_back(second * 1000 + half);
        }
    }
    fs_flush_write(writer);
    kernel::advance(1000);

    recorded_sound sound(1);
    recorded_sound other(2);
    for (std::uint32_t second = 0; second < 105; ++second) {
        EXPECT_TRUE(other.next(start + second, 0).empty());
        for (auto one = sound.next(start + second, 0); !one.empty();
             one = sound.next(start + second, 0)) {
            const aud_header header = aud_header_load(one.data());
            heard.push_back((header.seconds - start) * 1000 + header.milliseconds);
            // Sound may run at most a second ahead of the pictures: at second 2, 3000 still
            // passes.
            EXPECT_LE(heard.back(), second * 1000 + 1000) << "too early";
        }
    }
    // The one that begins with the first picture may be left out.
    if (heard.size() < made.size()) made.erase(made.begin());
    EXPECT_EQ(heard, made);

    // The clock is put right while somebody is a little behind the present.
    constexpr std::uint32_t right = start - 3600;
    constexpr std::uint32_t seconds = 5;
    const auto write_sound = [&](std::uint32_t second) {
        for (const std::uint32_t half : {0U, 500U})
            ASSERT_EQ(fs_write_audio(writer, make_sound(second, half)), FS_WRITTEN);
    };
    // Still unheard when the clock goes back, these two records must come before those with the
    // new times.
    write_sound(start + 105);
    set_clock(right);
    ASSERT_EQ(fs_move_to_next_write_partition(writer), 0);
    for (std::uint32_t second = 0; second < seconds; ++second) {
        ASSERT_EQ(fs_write_pic(writer, make_picture(106, right + second, 1, 1000)), FS_WRITTEN);
        write_sound(right + second);
    }
    fs_flush_write(writer);
    const auto hear = [&sound](std::uint32_t second) {
        // A record taken out doesn't come again, so a count holds only what came due since the
        // last call.
        int records = 0;
        while (!sound.next(second, 0).empty()) ++records;
        return records;
    };
    EXPECT_EQ(hear(start + 105), 2);
    EXPECT_EQ(hear(start + 106), 0);
    for (std::uint32_t second = 0; second < seconds; ++second)
        EXPECT_GE(hear(right + second), 1) << second;
}

} // namespace
