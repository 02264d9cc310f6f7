/*
 * Records small pictures with known activity, asks "activity.cgi" about them and compares the
 * answers word for word. The single test goes through directions, filters, a clock that jumps and
 * a second record domain. Its steps build on each other: later questions also meet the pictures of
 * earlier steps, so their order matters.
 */
#include "web/motion/motion.h"

#include "fs/testing/cut_disk.h"
#include "store/testing/recording.h"
#include "tests/support/cgi.h"
#include "web/motion/periods.h"

#include <gtest/gtest.h>

namespace {

using namespace testing_store;
// A picture whose text tells that something moves in the first row, or nowhere.
record picture(std::uint32_t seconds, int camera, bool moves) {
    // The first row stands here and the loop adds the other 15, the last one with a line end in
    // place of the comma.
    std::string text = moves ? "Actmask:0x0001," : "Actmask:0x0000,";
    for (int row = 1; row < 16; ++row) text += row < 15 ? "0x0000," : "0x0000\n";
    record made = make_picture(1, start + seconds, camera, 1000);
    pic_struct header = pic_header_load(std::span(made).first<pic_header_size>());
    // The header has to tell the length of the text, which is then put between the header and the
    // picture's data.
    header.comment_length = static_cast<std::int32_t>(text.size());
    header.utc_offset = 60;
    pic_header_store(std::span(made).first<pic_header_size>(), header);
    made.insert(made.begin() + pic_header_size, text.begin(), text.end());
    return made;
}

std::string ask(const std::vector<std::pair<std::string, std::string>> &given) {
    return ask_cgi("activity.cgi", given);
}

TEST(Activity, ListsWhenSomethingMoved) {
    const testing_fat::cut_disk disk(8 << 20);
    ASSERT_TRUE(start_new_store());
    fs_write_control *const store = fs_open_write(true, REC_DOMAIN_PRIMARY);
    for (std::uint32_t second = 0; second < 60; ++second) {
        // Camera 1 moves in the seconds 10 to 19, 30 to 39 and 50 to 59, camera 2 in second 33
        // alone.
        EXPECT_EQ(fs_write_pic(store, picture(second, 1, second / 10 % 2 == 1)), FS_WRITTEN);
        EXPECT_EQ(fs_write_pic(store, picture(second, 2, second == 33)), FS_WRITTEN);
    }
    fs_close_write(store);
    activity_cgi_add();

    const std::string begin = std::to_string(start);
    const auto at = [](int second) {
        return std::to_string(start + static_cast<unsigned>(second));
    };
    // An end is noticed later than it is dated. Camera 2 is found still at 39, as 39 - 33 = 6 is
    // more than the dwell of 5, and camera 1 is closed only when the range ends after 40; so the
    // row for 33 comes before that for 39.
    EXPECT_EQ(ask({{"time", begin}, {"format", "csv"}, {"state", "both"}, {"range", "40"}}),
              "0, 1, Act_ON, " + at(10) + ", 3600\n1, 1, Act_OFF, " + at(19) +
                  ", 3600\n2, 1, Act_ON, " + at(30) + ", 3600\n3, 2, Act_ON, " + at(33) +
                  ", 3600\n4, 2, Act_OFF, " + at(33) + ", 3600\n5, 1, Act_OFF, " + at(39) +
                  ", 3600\n");
    // Backwards a period begins with its latest picture. Second 19 has the distance 40 and is just
    // within the range.
    EXPECT_EQ(ask({{"time", at(59)}, {"format", "csv"}, {"range", "-40"}, {"cammask", "1"}}),
              "0, 1, Act_ON, " + at(59) + ", 3600\n1, 1, Act_ON, " + at(39) +
                  ", 3600\n2, 1, Act_ON, " + at(19) + ", 3600\n");
    EXPECT_EQ(ask({{"time", at(10)}, {"format", "csv"}, {"range", "5"}, {"cammask", "2"}}),
              "0, 0, ACT_NONE, 0, 0\n");
    // Camera 1 counts only bit 1 of the first row, where the pictures set bit 0, and camera 2
    // counts nothing.
    const std::string none = ask({{"time", begin}, {"actmask", "cam1,0002,\ncam2,0000"}});
    EXPECT_NE(none.find("\tthis[0] = new activity_event(0, ACT_NONE, 0, 0)\n"), std::string::npos);
    EXPECT_EQ(ask({{"time", begin}, {"format", "csv"}, {"listlength", "1"}}),
              "0, 1, Act_ON, " + at(10) + ", 3600\n");

    constexpr std::uint32_t year_2042 = 2'300'000'000;
    set_clock(year_2042);
    fs_write_control *const later = fs_open_write(true, REC_DOMAIN_PRIMARY);
    EXPECT_EQ(fs_write_pic(later, picture(year_2042 - start, 1, true)), FS_WRITTEN);
    fs_close_write(later);
    // Neither time nor range is given: the search starts at 0 and gets past 2147483647.
    EXPECT_NE(ask({{"format", "csv"}}).find("Act_ON, 2300000000, "), std::string::npos);

    // The clock is right again, and recording goes on before those pictures.
    set_clock(start + 100);
    fs_write_control *const now = fs_open_write(true, REC_DOMAIN_PRIMARY);
    EXPECT_EQ(fs_write_pic(now, picture(100, 1, true)), FS_WRITTEN);
    // Asked while the writer is still open.
    EXPECT_NE(ask({{"format", "csv"}}).find("Act_ON, 2300000000, "), std::string::npos);
    fs_close_write(now);

    // The second record domain has a camera of its own.
    const testing_fat::cut_disk other(64 << 20, "DC1");
    ASSERT_EQ(fs_format("DC1", "FAT", ""), 0);
    ASSERT_EQ(fs_mount("DC1", "/HDD1", "FAT"), 0);
    ASSERT_TRUE(fs_add_realm("/hdd1/video", REC_DOMAIN_SECONDARY));
    fs_write_control *const second = fs_open_write(true, REC_DOMAIN_SECONDARY);
    EXPECT_EQ(fs_write_pic(second, picture(100, 3, true)), FS_WRITTEN);
    fs_close_write(second);
    // Mask 4 is bit 2, camera 3, which only the second domain has recorded.
    EXPECT_EQ(ask({{"time", at(100)}, {"format", "csv"}, {"range", "9"}, {"cammask", "4"}}),
              "0, 3, Act_ON, " + at(100) + ", 3600\n");
    fs_umount("/HDD1");
}

} // namespace
