/*
 * Draws letters, runs and lines into the plane in memory and reads its bytes back. Each test
 * starts on a cleared plane, but the graphics position, the halt and the callbacks outlive a test
 * and are therefore put back at its end. The helpers take the plane as 720 by 576 with two bytes a
 * pixel; the last test changes the output and works out its own offsets.
 */
#include "vout/osd/osd.h"

#include "runtime/bytes/bytes.h"
#include "vout/config/config.h"
#include "vout/port/port.h"
#include "vout/port/testing/output.h"

#include <algorithm>
#include <array>
#include <string>
#include <string_view>

#include <gtest/gtest.h>

namespace {

// Y 235 with Cb and Cr 128, for two pixels; black below has Y 16.
constexpr std::uint32_t white = 0xeb80eb80;
constexpr std::uint32_t black = 0x10801080;

class Osd : public testing::Test {
  protected:
    void SetUp() override {
        prepare_output();
        ASSERT_EQ(osd_initialise(0), 0);
        osd_clear(0);
    }
    // `x` has to be even to meet the start of a pair.
    static std::uint32_t pair(int x, int y) {
        return bytes::load_le32(osd_soft_buffer(0) + (y * 720 + x) * 2);
    }
    static bool is_empty() {
        const std::byte *const plane = osd_soft_buffer(0);
        return std::all_of(plane, plane + 720 * 576 * 2,
                           [](std::byte b) { return b == std::byte{}; });
    }
    static int draw(std::u32string_view letters, osd_text text) {
        text.text = letters.data();
        text.count = static_cast<std::uint16_t>(letters.size());
        return osd_draw_text(0, text);
    }
    // The letter's pairs in one cell: "#" is ink, "." ground, " " nothing.
    static std::string picture(int left, int top, int width, int height) {
        // One sign stands for two pixels, so a small cell of 12 gives six signs a line.
        std::string lines;
        for (int y = top; y < top + height; ++y, lines += '\n')
            for (int x = left; x < left + width; x += 2)
                lines += pair(x, y) == white ? '#' : pair(x, y) == black ? '.' : ' ';
        return lines;
    }
};

TEST_F(Osd, DrawsLetters) {
    EXPECT_EQ(draw(U"I", {.x = 2, .row = 3}), 0);
    EXPECT_EQ(picture(24, 48, 12, 8), "......\n"
                                      "......\n"
                                      ".###..\n"
                                      ".###..\n"
                                      "..#...\n"
                                      "..#...\n"
                                      "..#...\n"
                                      "..#...\n");
    EXPECT_EQ(draw(U"I", {.x = 10, .row = 3, .bg = OSD_TRANSPARENT, .font = 1}), 0);
    EXPECT_EQ(picture(120, 50, 24, 8), "            \n"
                                       "            \n"
                                       "  ######    \n"
                                       "  ######    \n"
                                       "  ######    \n"
                                       "  ######    \n"
                                       "    ##      \n"
                                       "    ##      \n");
}

TEST_F(Osd, LeavesOutWhatItCannotDraw) {
    // 0, as the last character decides the result.
    EXPECT_EQ(draw(U"\U0001f4f7I", {.row = 1}), 0); // the font lacks the first one
    EXPECT_EQ(pair(0, 20), 0U);
    // The letter keeps to the second cell: 12, plus glyph pixel 2 at twice the width, is 16.
    EXPECT_EQ(pair(16, 20), white);
    osd_clear(0);
    // On a plane of 576 lines row 36 begins at 576, and the large font in row 35 would end at 592;
    // column 60 begins at 720. Colour 9 and font 2 are one past the last.
    for (const osd_text &each : {osd_text{.row = -1}, osd_text{.row = 36}, osd_text{.x = 60},
                                 osd_text{.x = 65535}, osd_text{.row = 35, .font = 1},
                                 osd_text{.fg = 9}, osd_text{.bg = 9}, osd_text{.font = 2}})
        EXPECT_EQ(draw(U"I", each), -1);
    EXPECT_TRUE(is_empty());
}

TEST_F(Osd, GraphicsKeepWithinTheirLines) {
    constexpr std::uint32_t key = 0x12345678;
    osd_set_transparent(0, key, 0);
    // A run that is too long, a caller's 0, and what shall be transparent.
    const std::array<osd_run, 4> runs = {{{white, 1000}, {0, 1}, {key, 1}, {white, 1}}};
    const auto draw_runs = osd_get_ops().cwtext_draw_rl_graphic;
    osd_general_cmd(0, OSD_SCREEN_POSITION, 101, 50);
    // 101 is rounded down to 100. Six pixels are three pairs, so the first line takes three of the
    // thousand and the second line the other three runs.
    EXPECT_EQ(draw_runs(0, runs.data(), 0, 0, 6, 2), 0);
    EXPECT_EQ(pair(104, 50), white);
    EXPECT_EQ(pair(106, 50), 0U);
    EXPECT_EQ(pair(100, 51), 0x01000100U);
    EXPECT_EQ(pair(102, 51), 0U);
    EXPECT_EQ(pair(104, 51), white);
    osd_clear(0);
    // 616 + 100 + 6 passes 720, and 526 + 50 + 1 passes 576.
    EXPECT_EQ(draw_runs(0, runs.data(), 616, 0, 6, 1), -1);
    EXPECT_EQ(draw_runs(0, runs.data(), 0, 526, 6, 1), -1);
    osd_general_cmd(0, OSD_HALT, 1);
    EXPECT_EQ(draw_runs(0, runs.data(), 0, 0, 6, 1), 0);
    osd_general_cmd(0, OSD_HALT, 0);
    osd_general_cmd(0, OSD_SCREEN_POSITION, 0, 0);
    EXPECT_TRUE(is_empty());
}

TEST_F(Osd, LinesBehindOthersComeBack) {
    // The cell in column 5 of row 3, where the "a" of "Gate" and the "2" meet.
    const auto second = [] { return picture(12 * 5, 16 * 3, 12, 16); };
    osd_line name;
    osd_line other;
    name.show(OSD_NAMES, 4, 3, "Gate");
    const std::string a = second();
    other.show(OSD_TITLE, 5, 3, "2");
    const std::string two = second();
    EXPECT_NE(a, two);
    // A change behind the title must leave the title's cell alone.
    name.show(OSD_NAMES, 4, 3, "G");
    name.show(OSD_NAMES, 4, 3, "Gate");
    EXPECT_EQ(second(), two);
    other.show(OSD_TITLE, 5, 4, "2");
    EXPECT_EQ(second(), a);
    osd_clear(0); // as a new raster does
    // The same text again: it is drawn only because the clearing marked the lines as lost.
    name.show(OSD_NAMES, 4, 3, "Gate");
    EXPECT_EQ(second(), a);
    osd_hide_lines(true);
    EXPECT_TRUE(is_empty());
    osd_hide_lines(false);
    EXPECT_EQ(second(), a);
    other.hide();
    name.hide();
    EXPECT_TRUE(is_empty());
}

TEST_F(Osd, MessagesStandAboveTitleAndTimes) {
    osd_status_line_show(std::string(200, 'x').c_str());
    constexpr int row = 31; // the picture's last one is 33
    EXPECT_NE(pair(48, 16 * row), 0U);
    EXPECT_EQ(pair(48, 16 * row + 16), 0U);
    EXPECT_EQ(pair(696, 16 * row), 0U) << "it ends with the picture";
    osd_status_line_show("");
    EXPECT_TRUE(is_empty());
}

TEST_F(Osd, TellsTheDisplay) {
    // Static, because the callbacks are plain function pointers and their lambdas can't capture.
    static int refreshes;
    static disp_area zone;
    refreshes = 0;
    osd_set_display({.request_refresh = [] { ++refreshes; },
                     .set_privacy_zone = [](int, const disp_area &area) { zone = area; }});
    draw(U"two letters", {});
    EXPECT_EQ(refreshes, 1);
    osd_general_cmd(0, OSD_NO_FLUSH, 1);
    draw(U"I", {});
    EXPECT_EQ(refreshes, 1);
    osd_general_cmd(0, OSD_NO_FLUSH, 0);
    osd_general_cmd(0, OSD_PRIVACY_ZONE, 3, 16 << 16 | 8, 47 << 16 | 39);
    // Both corners belong to the zone: 47 - 16 + 1 and 39 - 8 + 1 are 32.
    EXPECT_EQ(zone, (disp_area{16, 8, 32, 32}));
    osd_set_display({});
}

TEST_F(Osd, DrawsInTheColoursOfTheOutput) {
    vo_register_ops(0, &vga_vo_ops);
    ASSERT_EQ(vo_initialise(0, VOUT_VGA_800), 0);
    EXPECT_EQ(draw(U"I", {.fg = OSD_RED}), 0);
    const std::byte *const plane = osd_soft_buffer(0);
    EXPECT_EQ(bytes::load_le32(plane), 0xff000000);
    EXPECT_EQ(bytes::load_le32(plane + (2 * 800 + 2) * 4), 0xff0000fe);
    EXPECT_EQ(bytes::load_le32(plane + 12 * 4), 0U);
}

} // namespace
