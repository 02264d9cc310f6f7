/*
 * Checks the modes from three sides: what the board's settings yield, what an ini text adds, and
 * how a stored choice reaches a framestore. The tests that vary the board write to the shared
 * `hw_config` and put a saved copy back at their end. Built-in modes and parsed text are checked
 * on plain vectors, without the public interface. The last test goes through that interface
 * instead: stored choices and ini file first, then `voutconfig_init`, then variables. As
 * `voutconfig_init` acts only once in a process, a second test can't start it with other files.
 */
#include "vout/config/config.h"

#include "board/hwconfig/hwconfig.h"
#include "fs/testing/memfs.h"
#include "platform/kernel/kernel.h"
#include "sysvars/registry/sysvars.h"
#include "vout/config/internal.h"

#include <gtest/gtest.h>

namespace {

using namespace voutconfig;

// Keeps the order of the modes, since a mode's place in the vector is its number.
std::vector<std::string> names(const std::vector<mode> &modes) {
    std::vector<std::string> found;
    for (const mode &each : modes) found.push_back(each.name);
    return found;
}

// First, as the driver that is installed then stays.
TEST(MonitorModes, KeepTheShapeOfAnImageSensor) {
    // Nothing below ends the test early, so the copy is put back even when the expectation fails.
    const hw_config_record board = hw_config;
    hw_config.image_sensors = true;
    hw_config.front_end = "mt9v136"; // 640 x 480
    // With a sensor there is no safe mode, so entry 0 is the first PAL or NTSC mode. Its 640
    // columns get 480 lines, and 640 x 3 = 480 x 4 = 1920.
    const vout_mode_geometry picture = built_in_modes()[0].geometry;
    EXPECT_EQ(picture.width * 3, picture.height * 4);
    hw_config = board;
}

TEST(MonitorModes, FollowTheBoard) {
    const hw_config_record board = hw_config;
    // The board of the tests is a PAL one with high definition: one safe mode, two PAL modes and
    // two of 1280 x 720.
    EXPECT_EQ(names(built_in_modes()),
              (std::vector<std::string>{"Safe mode", "PAL Default", "PAL Reduced", "HD Default",
                                        "HD 4x3"}));
    // Without high definition the safe mode goes as well, which leaves the two PAL modes.
    hw_config.display_type = 0;
    EXPECT_EQ(built_in_modes().size(), 2U);
    hw_config.ntsc = true;
    EXPECT_EQ(names(built_in_modes()),
              (std::vector<std::string>{"NTSC Standard1", "NTSC Reduced Width", "NTSC Standard2"}));

    hw_config.few_layouts = true;
    // One camera gets FULL alone; two to four add QUAD and PinP; five to nine add 6WAY, 7WAY and
    // 9WAY; more than nine add 10WAY, 13WAY and 16WAY. The pairs sit on both sides of these steps.
    constexpr struct {
        int cameras;
        std::size_t layouts;
    } cases[] = {{1, 1}, {2, 3}, {4, 3}, {5, 6}, {9, 6}, {16, 9}};
    for (const auto &each : cases) {
        hw_config.camera_inputs = each.cameras;
        EXPECT_EQ(built_in_modes()[0].layouts.size(), each.layouts) << each.cameras;
    }
    hw_config = board;
}

// Layouts that overlap, leave the picture or hide cameras are seen by every guard.
TEST(MonitorModes, SegmentsLieSideBySideWithinThePicture) {
    for (const mode &each : built_in_modes())
        for (const layout &place : each.layouts) {
            SCOPED_TRACE(each.name + " " + place.name);
            // One counter for each pixel of the active area, row after row.
            std::vector<int> covered(
                static_cast<std::size_t>(each.geometry.width * each.geometry.height));
            for (const vout_segment &segment : place.segments) {
                // These must be ASSERTs: a segment outside the picture would make the loops below
                // write outside `covered`.
                ASSERT_GE(segment.x, 0);
                ASSERT_GE(segment.y, 0);
                ASSERT_GT(segment.width, 0);
                ASSERT_GT(segment.height, 0);
                ASSERT_LE(segment.x + segment.width, each.geometry.width);
                ASSERT_LE(segment.y + segment.height, each.geometry.height);
                for (int y = segment.y; y < segment.y + segment.height; ++y)
                    for (int x = segment.x; x < segment.x + segment.width; ++x)
                        ++covered[static_cast<std::size_t>(y * each.geometry.width + x)];
            }
            // A pixel counted twice means an overlap, which only PinP may have, where the small
            // picture lies over the large one.
            const int most = *std::max_element(covered.begin(), covered.end());
            EXPECT_EQ(most, place.name == "PinP" ? 2 : 1);
        }
    // Mode 3 is "HD Default". Its QUAD cells are 1280 / 16 x 8 = 640 wide and 720 / 8 x 4 = 360
    // high. In 16WAY the last cell is in row 3, at 3 x 180 = 540, and its title starts 120 before
    // the right edge of 320, at 200.
    const mode wide = built_in_modes()[3];
    EXPECT_EQ(wide.layouts[1].segments[3].x, 640);
    EXPECT_EQ(wide.layouts[1].segments[3].height, 360);
    EXPECT_EQ(wide.layouts[3].segments[15].y, 540);
    EXPECT_EQ(wide.layouts[3].segments[15].title_x, 200);
}

TEST(MonitorModes, InstallersAddTheirOwn) {
    std::vector<mode> modes;
    // The first width stands before any section and makes no mode. The line of TWO goes on past a
    // comment, asks for 30 segments and gives values for two and a bit.
    parse_ini_file("width=1\n"
                   "# a comment\n"
                   "[Spot]\r\nwidth = 704\r\nheight = 99999\r\nvideo_mode = \"vga1024x768\"\r\n"
                   "interlaced=1\nstart_pixel=-4\n"
                   "layout = \"FULL\", 1, 0,0,704,576,584,0,\"any\",\"full\",0\n"
                   "layout = TWO,30, 0,0,352,288,1,2,odd,half,1,\\\n# between\n"
                   " 352,0,900,288,0,0,nlast,third,0, 7,7\n"
                   "layout = NONE,0\nlayout =\n"
                   "[Wide]\nwidth=1920\nheight=1080\nvideo_mode=hd1080i\n"
                   "[A name that is much longer than there is room for]\nvideo_mode=quadraphonic\n",
                   modes);
    ASSERT_EQ(modes.size(), 3U);
    const mode &spot = modes[0];
    EXPECT_EQ(spot.geometry.width, 704);
    EXPECT_EQ(spot.geometry.height, 1200);
    EXPECT_EQ(spot.geometry.start_pixel, 0);
    EXPECT_EQ(spot.geometry.standard, VOUT_VGA_1024);
    EXPECT_TRUE(spot.geometry.interlaced);
    // "NONE,0" and the empty layout are dropped, while the two good ones stay.
    ASSERT_EQ(spot.layouts.size(), 2U);
    EXPECT_EQ(spot.layouts[0].segments[0].title_x, 584);
    const layout &two = spot.layouts[1];
    ASSERT_EQ(two.segments.size(), 24U);
    EXPECT_EQ(two.segments[0].scale, 2);
    EXPECT_EQ(two.segments[1].field, 4);
    // 900 is cut to the 704 - 352 = 352 columns right of the segment's left edge.
    EXPECT_EQ(two.segments[1].width, 352) << "no wider than the picture";
    // Two values remain for the third segment, too few for nine, so it gets the defaults of
    // `vout_segment`. Those after it have no size.
    EXPECT_EQ(two.segments[2].width, 100);
    EXPECT_EQ(two.segments[3].width, 0);

    // hd1080i takes the seven wide layouts. The unknown word in the last section counts as PAL and
    // so takes the nine standard ones.
    EXPECT_EQ(modes[1].layouts.size(), 7U);
    EXPECT_EQ(modes[2].geometry.standard, VOUT_PAL);
    EXPECT_EQ(modes[2].layouts.size(), 9U);
    EXPECT_EQ(modes[2].name.size(), 23U);

    std::string many;
    // Three modes are there already, so nine of these twenty fit: "0" to "8".
    for (int i = 0; i < 20; ++i) many += "[" + std::to_string(i) + "]\n";
    parse_ini_file(many, modes);
    EXPECT_EQ(modes.size(), 12U);
    EXPECT_EQ(modes.back().name, "8");
}

std::string value_of(const char *name) {
    char text[100];
    find_sysvar_value(name, text, sizeof text, false);
    return text;
}

// Each framestore has four bytes in the file, lowest byte first, so framestore 3 begins at byte
// 12.
std::string stored(std::size_t framestore) {
    return memfs::the_volume().nodes["/etc/vo_conf.dat"]->data.substr(4 * framestore, 4);
}

TEST(MonitorModes, ASelectionHoldsFromTheNextStart) {
    memfs::mount("/appdrive");
    fs_mount("", "/SAFE_UPD/appdrive", "MEM_FS");
    auto &nodes = memfs::the_volume().nodes;
    const auto put = [&](const char *name, const std::string &text) {
        nodes[name] = std::make_shared<memfs::node>(memfs::node{text});
    };
    // 18 framestores of four bytes each make 72.
    std::string words(72, '\0');
    words[0] = 3;
    words[4] = 5;  // the installer's
    words[8] = 99; // there is none
    put("/etc/vo_conf.dat", words);
    put("/etc/voutconfig.ini", "[Mine]\nwidth=800\nheight=600\nvideo_mode=vga800x600\n");

    // Both files must be in place by now, as they are read on the way to the first answer.
    voutconfig_init("/appdrive/etc/voutconfig.ini");
    voutconfig_restrict_modes(false);
    EXPECT_EQ(voutconfig_mode_summary(0), "HD Default:1280x720:0x0:16x9");
    EXPECT_EQ(voutconfig_get_config(1).width, 800);
    EXPECT_EQ(voutconfig_get_active_mode(2), 2);
    EXPECT_EQ(voutconfig_get_active_mode(3), 0);
    EXPECT_EQ(voutconfig_get_layout_segments(0, 3), 16);
    // The wide layouts are numbered 0 to 6, so 7 is the first that is missing. In the same way
    // QUAD below has segments 0 to 3 and none with number 4.
    EXPECT_EQ(voutconfig_get_layout_segments(0, 7), -1);
    vout_segment segment;
    EXPECT_EQ(voutconfig_get_segment(3, 1, 4, &segment), -1);
    EXPECT_EQ(voutconfig_get_segment(3, 1, 3, &segment), 0);
    EXPECT_EQ(value_of("vo_layout_top_left_x[747]"), "640"); // 3 x 240 + 1 x 24 + 3
    EXPECT_EQ(value_of("vo_selected_config_str[1]"), "Mine");

    // A mode can be chosen by name or by number. 77 is no mode, and framestore 4 keeps its zero.
    set_sysvar("vo_selected_config_str[3]", "PAL Default");
    set_sysvar("vo_selected_config[4]", "77");
    set_sysvar("vo_selected_config[5]", "4");
    kernel::settle();
    // The choice is in the file by now, yet the running mode is still the one from the start.
    EXPECT_EQ(voutconfig_get_active_mode(3), 0);
    EXPECT_EQ(value_of("vo_selected_config_str[5]"), "HD 4x3");
    EXPECT_EQ(stored(1), std::string("\5\0\0\0", 4));
    EXPECT_EQ(stored(3), std::string("\1\0\0\0", 4));
    EXPECT_EQ(stored(4), std::string(4, '\0'));
    EXPECT_EQ(stored(5), std::string("\4\0\0\0", 4));

    // Safe mode changes what runs and not what was chosen: framestore 0 falls back to mode 0, but
    // its variable still tells 3.
    voutconfig_restrict_modes(true);
    EXPECT_EQ(voutconfig_get_active_mode(0), 0);
    EXPECT_EQ(voutconfig_get_active_mode(1), 5) << "every monitor of that kind shows it";
    kernel::settle();
    EXPECT_EQ(value_of("vo_selected_config[0]"), "3");
}

} // namespace
