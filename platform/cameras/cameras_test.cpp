/*
 * Opens cameras from a small machine file in a test home and judges them by the brightness in the
 * middle of the picture. The kernel's clock is moved on by hand, so films, changed files and the
 * daylight's interval are tested without waiting.
 */
#include "platform/cameras/cameras.h"

#include "platform/kernel/kernel.h"
#include "tests/support/home.h"

#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include <gtest/gtest.h>

namespace {

constexpr cameras::frame_size size = {64, 48};

// The luma of the picture's middle; -1 without signal.
int look_at(cameras::view &camera) {
    if (!camera.look(size, kernel::now_ms())) return -1;
    std::vector<std::byte> line(2 * size.width);
    camera.paint(size.height / 2, line);
    // A pixel takes two bytes, colour first, so byte 64 begins the middle pixel of 64 and byte 65
    // is its luma.
    return std::to_integer<int>(line[size.width + 1]);
}

// A film of 25 pictures a second, each ten steps brighter than the one before.
void write_film(const std::string &path, int pictures) {
    std::ofstream film(path, std::ios::binary);
    film << "YUV4MPEG2 W32 H32 F25:1 Ip A1:1 C420mpeg2\n";
    // Full luma comes first, then two quarter-size colour planes at 0x80, which is grey. Ten
    // pictures run from 30 to 120.
    for (int n = 0; n < pictures; ++n)
        film << "FRAME\n"
             << std::string(32 * 32, static_cast<char>(30 + 10 * n))
             << std::string(2 * 16 * 16, '\x80');
}

TEST(Cameras, AFilmRunsAtItsPaceAndBeginsAgain) {
    const test_home home("[cameras]\ncamera1 = video film.y4m\n");
    write_film(home.path() + "/film.y4m", 10);
    const auto camera = cameras::open(1);
    // Ten pictures of 40 ms last 400 ms, so the second round has to start at 30 again.
    for (int round = 0; round < 2; ++round)
        for (int n = 0; n < 10; ++n) {
            // Neighbouring pictures differ by 10, so 11 lets the film be one picture off, but not
            // two.
            EXPECT_NEAR(look_at(*camera), 30 + 10 * n, 11) << n;
            kernel::advance(40);
        }
    // Nobody looks: it stands still, and goes on from there.
    kernel::advance(60'000);
    const int stands_at = look_at(*camera);
    kernel::advance(40);
    EXPECT_NEAR(look_at(*camera), stands_at, 11);
}

TEST(Cameras, AFileThatIsMovedAwayIsALostSignal) {
    const test_home home("[cameras]\ncamera1 = picture dark.ppm\ncamera2 = none\n");
    const std::string path = home.path() + "/dark.ppm";
    const auto camera = cameras::open(1);
    // The file doesn't exist yet; the view has to find it when it appears later.
    EXPECT_EQ(look_at(*camera), -1);
    std::ofstream(path) << "P3 2 1 255  0 0 0  0 0 0\n";
    kernel::advance(300);
    // Black has luma 16 and white 235 in video range.
    EXPECT_NEAR(look_at(*camera), 16, 1);
    std::filesystem::remove(path);
    kernel::advance(300);
    EXPECT_EQ(look_at(*camera), -1);
    std::ofstream(path) << "no picture";
    kernel::advance(300);
    EXPECT_EQ(look_at(*camera), -1);
    // The rest of a file may follow so soon that its time stays.
    const auto written = std::filesystem::last_write_time(path);
    std::ofstream(path) << "P3 2 1 255  255 255 255  255 255 255\n";
    // With the old time restored, only the size and the contents show that the file has changed.
    std::filesystem::last_write_time(path, written);
    kernel::advance(300);
    EXPECT_NEAR(look_at(*camera), 235, 1);
    EXPECT_EQ(look_at(*cameras::open(2)), -1);
}

TEST(Cameras, TheLightFileHoldsInPlaceOfTheMachineFile) {
    const test_home home("[cameras]\nlight = 50\n");
    const auto light_with = [&](const char *text) {
        std::ofstream(home.path() + "/light") << text;
        kernel::advance(300);
        return cameras::daylight();
    };
    // The last value is kept between calls, so the clock must pass the interval before this home's
    // setting is read.
    kernel::advance(300);
    EXPECT_EQ(cameras::daylight(), 0.5);
    EXPECT_EQ(light_with("20\n"), 0.2);
    // No number in the file, so the machine file's 50 percent holds again.
    EXPECT_EQ(light_with("dark"), 0.5);
    EXPECT_GT(light_with("0"), 0);
}

} // namespace
