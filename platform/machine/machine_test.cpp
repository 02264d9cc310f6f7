/*
 * Tests the machine through its public functions, on real files in a home folder that test_home
 * provides. A test may give its own machine file, and reopen() stands for a new start of the unit
 * in the same folder. Where a process has to die or a second unit has to try the folder, a forked
 * child plays that part and the parent checks what is left. Failed starts are judged by the
 * message on standard error.
 */
#include "platform/machine/machine.h"

#include "tests/support/home.h"

#include <array>
#include <csignal>
#include <filesystem>
#include <string>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

namespace fs = std::filesystem;

// Takes the four bytes in the byte order of the processor, just as deliver_battery stores its
// mark.
std::uint32_t battery_word(std::uint32_t offset) {
    std::uint32_t word = 0;
    machine::battery_read(offset, &word, sizeof word);
    return word;
}

TEST(Machine, DefaultMachineHasWhatAUnitNeeds) {
    const test_home home;
    const auto drives = machine::drives();
    ASSERT_EQ(drives.size(), 2U);
    EXPECT_EQ(drives[0].name, "sd0");
    EXPECT_TRUE(drives[0].removable);
    EXPECT_EQ(fs::file_size(drives[1].path), drives[1].size);
    EXPECT_EQ(machine::serial(1).kind, machine::line_kind::standard);
    EXPECT_EQ(machine::serial(0).link, home.path() + "/com1");
    EXPECT_EQ(machine::number("board.cameras"), 4);
    // Byte 244, the last word but two, where deliver_battery puts its mark.
    EXPECT_EQ(battery_word(machine::battery_size - 12), 0x12345678U);
    // Passwords stand in them.
    fs::permissions(drives[1].path, fs::perms{0640}); // as older versions made it
    // Opening the image has to take the group's right to read away again, which the loop below
    // checks.
    ASSERT_TRUE(machine::image::open(drives[1].path));
    for (const char *name : {"/machine.ini", "/sd0.img", "/hdd0.img"})
        EXPECT_EQ(fs::status(home.path() + name).permissions(), fs::perms{0600}) << name;
}

TEST(Machine, ReadsWhatTheFileSays) {
    // The text mixes forms that the parser has to take: a "#" comment, a CR LF line end, and "="
    // without blanks.
    const test_home home(
        "# mine\n[serial]\r\ncom1 = tcp 3001\ncom2=none\ncom3 = modem\n"
        "bus = terminal\n[drives]\nusb0 = 64K\n[a]\nbig = 3G\nodd = 12 apples\n[battery]\n"
        "delivered = blank\n");
    EXPECT_EQ(machine::serial(0).port, 3001);
    EXPECT_EQ(machine::serial(1).kind, machine::line_kind::none);
    // A modem without a telephone number counts as no line.
    EXPECT_EQ(machine::serial(2).kind, machine::line_kind::none);
    EXPECT_EQ(machine::bus_line().link, home.path() + "/bus");
    ASSERT_EQ(machine::drives().size(), 1U);
    EXPECT_EQ(machine::drives()[0].size, 65536U);
    // 3 << 30 is 3221225472, too large for a 32-bit int, hence the LL.
    EXPECT_EQ(machine::number("a.big"), 3LL << 30);
    EXPECT_EQ(machine::number("a.odd", 7), 7);
    EXPECT_EQ(machine::number("a.missing", 8), 8);
    EXPECT_EQ(machine::flash_size("aux"), 4096) << "older files don't name it";
    EXPECT_EQ(battery_word(machine::battery_size - 12), 0U);
}

TEST(Machine, OnlyACardOfItsOwnIsNew) {
    const std::string with_slot = "[drives]\nsd0 = 64K\n";
    test_home home(with_slot);
    EXPECT_TRUE(machine::has_new_card());
    ASSERT_TRUE(home.reopen());
    EXPECT_TRUE(machine::has_new_card()); // the first start was cut short
    machine::card_is_ready();
    // The card was reported ready, so the one that takes its place is no longer the new machine's
    // own.
    fs::remove(home.path() + "/sd0.img");
    ASSERT_TRUE(home.reopen());
    EXPECT_FALSE(machine::has_new_card());

    // Without this file the machine counts as new again, but now a card file lies there already.
    fs::remove(home.path() + "/battery");
    ASSERT_TRUE(home.reopen()); // a new machine with somebody's card
    EXPECT_FALSE(machine::has_new_card());
}

TEST(Machine, KeepsFlashAndBatteryMemoryWhenItIsKilled) {
    test_home home;
    const std::array<char, 5> text{"kept"};
    const pid_t child = fork();
    if (child == 0) {
        machine::flash_write("calibration", 100, text.data(), text.size());
        machine::battery_write(8, text.data(), 4);
        // SIGKILL leaves no time for destructors or handlers, so the bytes have to be in the files
        // already.
        raise(SIGKILL);
    }
    waitpid(child, nullptr, 0);
    ASSERT_TRUE(home.reopen());
    std::array<char, 5> read{};
    EXPECT_EQ(machine::flash_read("calibration", 100, read.data(), read.size()), 5);
    EXPECT_EQ(read, text);
    EXPECT_EQ(battery_word(8), *reinterpret_cast<const std::uint32_t *>("kept"));
}

TEST(Machine, RefusesPlacesOutsideItsMemory) {
    const test_home home;
    std::array<char, 8> bytes{};
    const auto size = static_cast<std::uint32_t>(machine::flash_size("calibration"));
    EXPECT_EQ(machine::flash_size("boot"), -1);
    EXPECT_EQ(machine::flash_write("boot", 0, bytes.data(), 8), -1);
    // The last eight bytes just fit: 65536 - 8 = 65528. One place further the whole write is
    // refused, not shortened.
    EXPECT_EQ(machine::flash_write("calibration", size - 8, bytes.data(), 8), 8);
    EXPECT_EQ(machine::flash_write("calibration", size - 7, bytes.data(), 8), -1);
    EXPECT_EQ(machine::flash_read("calibration", ~0U, bytes.data(), 8), -1);
    // Battery memory cuts instead: of eight bytes from 252 on, the first four are stored and the
    // rest is dropped.
    machine::battery_write(machine::battery_size - 4, bytes.data(), 8);
    EXPECT_EQ(battery_word(~0U), 0U);
}

TEST(Machine, SaysWhyItCannotBeUsed) {
    // Each file has one mistake. 29 network cameras are one too many, as four inputs leave 28 of
    // 32.
    const struct {
        const char *file;
        const char *message;
    } cases[] = {
        {"cameras = 4\n", "line 1: expected"},
        {"[board]\ncameras\n", "line 2: expected"},
        {"[drives]\nsd0 = big\n", "drives.sd0 needs a size"},
        {"[flash]\ncalibration = 0\n", "flash.calibration needs a size"},
        {"[board]\nfront_end = eye\n", "unknown chip \"eye\""},
        {"[cameras]\ncamera2 = moon\n", "cameras.camera2: unknown view \"moon\""},
        {"[cameras]\ncamera5 = scene\n", "cameras.camera5: there is no such camera"},
        {"[cameras]\nnetwork = 29\n", "cameras.network: no number of cameras \"29\""},
        {"[cameras]\nlight = dim\n", "cameras.light: no number \"dim\""},
        {"[monitor]\ntransmitter = wire\n", "monitor.transmitter: unknown chip \"wire\""},
    };
    const test_home home;
    for (const auto &each : cases) {
        const std::string file = home.path() + "/broken.ini";
        // The temporary stream closes at the end of the statement, so the file is complete before
        // open reads it.
        std::ofstream(file) << each.file;
        testing::internal::CaptureStderr();
        EXPECT_FALSE(machine::open({home.path(), file, 0}));
        EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::HasSubstr(each.message));
    }
    // A machine file that was named but is missing is an error; no default is written in its
    // place.
    EXPECT_FALSE(machine::open({home.path(), home.path() + "/none.ini", 0}));
    EXPECT_FALSE(machine::open({home.path() + "/machine.ini/below", "", 0}));
}

TEST(Machine, OneUnitAFolder) {
    test_home home;
    const pid_t child = fork();
    if (child == 0) {
        // Keeps the expected complaint out of the test's output.
        std::fclose(stderr);
        bool opened = false;
        {
            const test_home other; // lets go of the lock that came with the fork
            opened = machine::open({home.path(), "", 0});
        }
        // Leaves without the destructor of the parent's home and without running further tests.
        // Status 0 means refused.
        _exit(opened ? 1 : 0);
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
}

} // namespace
