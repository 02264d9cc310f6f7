/*
 * Checks pointers from registration to the calibration file, on a file system mounted for the
 * tests where calibrations are kept. One test follows a touch through choosing a display,
 * calibrating and plugging in again, one compares the stored text line by line, and one tries the
 * limits of the solver. The driver in plug_in() reports a single touch while it is being enabled,
 * so every opened device has a known position to ask for.
 */
#include "usb/pointers/pointers.h"

#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"
#include "usb/pointers/internal.h"

#include <gtest/gtest.h>

namespace {

constexpr std::uint32_t get_position = 0x8008A302, choose_display = 0xC044A303,
                        calibrate = 0x4018A304;

// Must have the layout of the record that the ioctl call expects. The status starts at -1, so that
// a 0 can only come from the call.
struct display {
    char name[64] = {};
    std::int32_t status = -1;
};

// The slash in the maker would break the device key if it weren't replaced.
std::unique_ptr<usb_attachment> plug_in(const char *name, const char *model) {
    return usb_register_mouse({.kind = pointer_kind::touch_screen,
                               .name = name,
                               .maker = "Ma/ker",
                               .model = model,
                               .revision = "0100",
                               .serial = {}},
                              {.enable =
                                   [](pointer_device &pointer) {
                                       usb_mouse_event(pointer, POINTER_AT, 1000U << 16 | 1000);
                                       return 0;
                                   },
                               .disable = [] {}});
}

// Where a touch at 1000, 1000 is on the screen.
pointer_position seen_at(dte *device) {
    pointer_point now;
    EXPECT_EQ(fs_device_ioctl(device, get_position, &now), 0);
    return now.screen;
}

class Pointers : public testing::Test {
  protected:
    Pointers() { memfs::mount("/SAFE_UPD"); }
};

// The screen's x grows to the left, and it is twice as wide.
std::array<pointer_point, 3> points(std::int16_t width) {
    // The three pairs amount to x' = 2 * width - 2x and y' = y. With a width of 4000 a touch at
    // 1000 lands at 8000 - 2000 = 6000.
    const auto twice = static_cast<std::int16_t>(2 * width);
    return {{{{0, 0}, {twice, 0}}, {{width, 0}, {0, 0}}, {{0, width}, {twice, width}}}};
}

TEST_F(Pointers, ACalibrationHoldsForItsScreenAndDisplay) {
    auto own = plug_in("tscreen0", "Screen");
    fs_open_device device(fs_device_open("TSCREEN_tscreen0"));
    ASSERT_NE(device, nullptr);
    // Nothing is stored yet and no display chosen, so places pass unchanged.
    EXPECT_EQ(seen_at(device.get()).x, 1000);
    display left{"left one"};
    EXPECT_EQ(fs_device_ioctl(device.get(), choose_display, &left), 0);
    // 2 says that the device has no calibration file of its own yet.
    EXPECT_EQ(left.status, 2);
    EXPECT_EQ(seen_at(device.get()).x, 100); // what screens are like
    auto wanted = points(4000);
    EXPECT_EQ(fs_device_ioctl(device.get(), calibrate, wanted.data()), 0);
    EXPECT_EQ(seen_at(device.get()).x, 6000);
    // Closed first, then unplugged; the file is all that carries the calibration over.
    device.reset();
    own.reset();

    // Elsewhere it finds its calibration again, another screen doesn't.
    own = plug_in("tscreen1", "Screen");
    device.reset(fs_device_open("TSCREEN_tscreen1"));
    // TSCREEN_tscreen1 has no file, and no display was chosen on it. The last and loosest search
    // finds the line in the file of tscreen0, because maker, model and revision agree.
    EXPECT_EQ(seen_at(device.get()).x, 6000);
    device.reset();
    own = nullptr;
    own = plug_in("tscreen0", "Other");
    device.reset(fs_device_open("TSCREEN_tscreen0"));
    // Another model makes another device key, so the stored line doesn't count, although the file
    // has the right name.
    EXPECT_EQ(seen_at(device.get()).x, 1000);
}

TEST_F(Pointers, StoringKeepsTheOtherLines) {
    const std::string path = "/SAFE_UPD/APPDRIVE/SYS_DATA/DEV_CAL/TSCREEN_a.CAL";
    const calibration_key key{"TSCREEN_a", "0x31040803/m/s/1/", "left"};
    const std::string line = ">left/ +2.0000e+00, +0.0000e+00, +0.0000e+00, +1.0000e+00, "
                             "+0.0000e+00, +0.0000e+00\n";
    // In turn: no text yet; a foreign section with an unreadable line, which is kept; a line
    // replaced in its place while the same display under $b stays; Windows line ends, with the
    // line added before the next section; and a very long line that must survive whole.
    const struct {
        std::string before, after;
    } cases[] = {
        {"", "$0x31040803/m/s/1/\n" + line},
        {"$other/\n>left/1\n", "$other/\n>left/1\n$0x31040803/m/s/1/\n" + line},
        {"$0x31040803/m/s/1/\n>right/1\n>left/1\n$b/\n>left/2\n",
         "$0x31040803/m/s/1/\n>right/1\n" + line + "$b/\n>left/2\n"},
        {"$0x31040803/m/s/1/\r\n>right/1\r\n$b/\n",
         "$0x31040803/m/s/1/\n>right/1\n" + line + "$b/\n"},
        {"$b/\n" + std::string(70'000, 'x') + "\n",
         "$b/\n" + std::string(70'000, 'x') + "\n$0x31040803/m/s/1/\n" + line},
    };
    for (const auto &each : cases) {
        ASSERT_EQ(fs_store_text(path, each.before), 0);
        EXPECT_EQ(store_calibration(key, {{2, 0, 0, 1, 0, 0}}), 0);
        EXPECT_EQ(fs_read_text(path.c_str()), each.after);
    }
    int status = 0;
    // The first line isn't a number throughout, the second maps every y to 1. Neither is usable,
    // but the file exists, hence 200 and not 2.
    fs_store_text(path, "$0x31040803/m/s/1/\n>left/nan,1,1,1,1,1\n>left/1,0,0,0,1,1\n");
    EXPECT_FALSE(load_calibration(key, &status));
    EXPECT_EQ(status, 200);
}

TEST(PointerPoints, PointsThatTellNothingAreRefused) {
    // 100 is the smallest width that is accepted; 99 is already too close.
    EXPECT_TRUE(solve_calibration(points(100)));
    EXPECT_FALSE(solve_calibration(points(99)));
    auto line = points(1000);
    // One step off a horizontal line, and below one step off a diagonal, where x and y both differ
    // widely and only the angle gives it away.
    line[2].raw = {500, 1};
    EXPECT_FALSE(solve_calibration(line));
    line[0].raw = {0, 0}, line[1].raw = {1000, 1000}, line[2].raw = {500, 501};
    EXPECT_FALSE(solve_calibration(line));
}

} // namespace
