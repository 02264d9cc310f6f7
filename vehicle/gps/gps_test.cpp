#include "vehicle/gps/gps.h"

#include "cameras/vidfncs/vidfncs.h"
#include "fs/posix/posix.h"
#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"
#include "platform/kernel/kernel.h"
#include "runtime/servant/servant.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "sysvars/clock/clock.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/clock.h"
#include "tests/support/nmea.h"

#include <algorithm>

#include <gtest/gtest.h>

namespace {

constexpr std::uint32_t begin = 1'798'800'000; // in 2027

class Gps : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        for (const char *const drive : {"/appdrive", "/datadrive", "/logdrive"})
            memfs::mount(drive);
        test_clock::install();
        timer_init();
        gps_settings_init();
        gps_init("/tool/spipe/GPS");
        kernel::settle();
        pipe = posix::open("/tool/spipe/GPS", posix::WRONLY);
    }
    void SetUp() override {
        timer_set_wall_seconds(begin);
        real_ms = std::int64_t{begin} * 1000 - kernel::now_ms();
    }
    void TearDown() override {
        kernel::advance(8000);
        ASSERT_EQ(position(), "");
    }

    static void give(const std::string &text) {
        posix::write(pipe, text.data(), text.size());
        kernel::settle();
    }
    // A second of a receiver's life.
    static void drive(const std::string &status = "A", const std::string &talker = "GP") {
        const std::int64_t now = (kernel::now_ms() + real_ms) / 1000;
        give(with_checksum(talker + "RMC," + time_text(now, "%H%M%S") + "," + status +
                           ",4807.038,N,01131.000,W,022.4,084.4," + time_text(now, "%d%m%y") +
                           ",,") +
             "\r\n");
        kernel::advance(1000);
    }
    // What pictures show of it.
    static std::string position() {
        std::uint32_t flags = 0;
        std::string text = vidfncs_build_comment(1, &flags);
        const std::size_t end = text.rfind('\n');
        text = text.substr(text.find("\r\n") + 2, end - text.find("\r\n") - 1);
        std::ranges::replace(text, '\n', '|');
        gps_position asked;
        EXPECT_EQ(gps_present_position(asked), !text.empty());
        return text;
    }
    static std::string value(const char *name) {
        std::array<char, 100> text{};
        sv_sysvar_value(name, text.data(), text.size());
        return text.data();
    }
    static std::int64_t seconds_behind() {
        return (kernel::now_ms() + real_ms) / 1000 - std::int64_t{timer_wall_seconds()};
    }

    static inline int pipe = -1;
    static inline std::int64_t real_ms = 0; // that the true time is ahead of the kernel's clock
};

TEST_F(Gps, PicturesSayWhereTheyWereTaken) {
    for (const char *const talker : {"GP", "GN"}) {
        drive("A", talker);
        EXPECT_TRUE(position().starts_with("GPSTime: 01/01/27 10:40:0")) << position();
        EXPECT_TRUE(position().ends_with("|Lat: 48:07:02.29N|Long: 011:31:00.00W|Speed: 022.4|"
                                         "Course: 084.4 degrees|"))
            << position();
    }
    gps_position now;
    ASSERT_TRUE(gps_present_position(now));
    EXPECT_NEAR(now.longitude, -11.5167, 0.0001);
    give(with_checksum("GPVTG,084.4,T,,M,022.4,N,041.5,K") + "\r\n");
    EXPECT_NE(position().find("|Km/h: 041.5|"), std::string::npos);

    drive("V"); // a tunnel
    EXPECT_EQ(position(), "");
    EXPECT_EQ(value("gps_nav_warning_string"), "2:SAT FAILURE");
    EXPECT_EQ(value("gps_speed_kph"), "");
    drive();
    EXPECT_EQ(position().find("Km/h"), std::string::npos);

    set_sysvar("gps_simulation", "44716");
    drive("V");
    EXPECT_NE(position(), "");
    EXPECT_EQ(value("gps_nav_warning"), "2");
    set_sysvar("gps_simulation", "0");
}

// Whatever else comes, and whatever time somebody says it is.
TEST_F(Gps, OnlyWholeSentencesKeepAPosition) {
    const std::string whole =
        with_checksum("GPRMC,123519,A,4807.038,N,01131.000,E,022.4,084.4,010127,,");
    give(whole + "\r\n");
    const std::string before = value("gps_errors");
    for (int second = 0; second < 7; ++second) {
        EXPECT_NE(position(), "") << second;
        timer_set_wall_seconds(second % 2 == 0 ? begin - 5000 : begin + 5000);
        std::string damaged = whole;
        ++damaged[20];
        give(damaged + "\r\nnoise\r\n" + whole.substr(0, 30) + "\r\n" + whole.substr(30) + "\r\n");
        kernel::advance(1000);
    }
    EXPECT_EQ(position(), "");
    EXPECT_EQ(std::stoi(value("gps_errors")), std::stoi(before) + 14);
    kernel::advance(1000);
    EXPECT_EQ(value("gps_nav_warning_string"), "5:DATA TIMEOUT");
    EXPECT_EQ(value("gps_latitude[1]"), "Unknown");
    give("a\nb\nc\nd\n");
    EXPECT_EQ(value("gps_nav_warning_string"), "7:BAD INPUT DATA");
}

TEST_F(Gps, TheClockFollows) {
    set_sysvar("gps_sync_on_startup", "1");
    set_sysvar("gps_sync_on_startup_tout", "5000000"); // the kernel's clock begins late
    timer_set_wall_seconds(begin + 100);
    for (int second = 0; second < 5; ++second) drive();
    EXPECT_EQ(seconds_behind(), 0);

    set_sysvar("gps_update_frequency", "10");
    timer_set_wall_seconds(begin - 100);
    for (int second = 0; second < 15; ++second) drive();
    EXPECT_EQ(seconds_behind(), 0);
    for (int second = 0; second < 30; ++second) drive(); // and it isn't set twice
    EXPECT_EQ(seconds_behind(), 0);

    set_sysvar("gps_update_frequency", "1000"); // but for the next time
    timer_set_wall_seconds(timer_wall_seconds() - 100);
    for (int second = 0; second < 12; ++second) drive("V");
    EXPECT_EQ(seconds_behind(), 100);
    for (int second = 0; second < 5; ++second) drive();
    EXPECT_EQ(seconds_behind(), 0) << "it was due without a fix";
    set_sysvar("gps_update_frequency", "10");

    timer_set_wall_seconds(timer_wall_seconds() + 50);
    for (int second = 0; second < 15; ++second) drive();
    EXPECT_EQ(seconds_behind(), -50); // not back, unless it may
    set_sysvar("gps_update_frequency_syncback", "1");
    for (int second = 0; second < 15; ++second) drive();
    EXPECT_EQ(seconds_behind(), 0);
    set_sysvar("gps_update_frequency", "0");
}

// Else this unit would tell its own time to others, and they would go by it.
TEST_F(Gps, IsNoSourceOfAClockThatIsNotSetByIt) {
    constexpr std::uint32_t month = 30 * 86'400;
    for (const std::uint32_t ahead : {month, 0U}) {
        for (int second = 0; second < 3; ++second) drive();
        clock_set(timer_wall_seconds() + static_cast<std::uint32_t>(seconds_behind()) + ahead);
        for (int second = 0; second < 3; ++second) drive();
        EXPECT_EQ(clock_has_source(), ahead == 0);
    }
}

TEST_F(Gps, NoOddSentenceSetsTheClock) {
    const auto end_unit = [] { shutdown_hooks_run(0); };
    drive();
    const auto odd = [](const char *date) {
        give(with_checksum("GPRMC,123519,A,4807.038,N,01131.000,E,022.4,084.4," +
                           std::string(date) + ",,") +
             "\r\n");
    };
    odd("010125"); // a damaged one whose checksum fits by chance
    end_unit();
    EXPECT_EQ(seconds_behind(), 0);
    for (const char *const date : {"230394", "180507"}) {
        for (int n = 0; n < 3; ++n) odd(date);
        EXPECT_EQ(value("gps_clock_diff"), "0") << date;
        end_unit();
        EXPECT_EQ(seconds_behind(), 0) << date;
    }
    for (int n = 0; n < 3; ++n) odd("010179");
    EXPECT_NE(value("gps_clock_diff"), "0") << "units run for years";

    timer_set_wall_seconds(begin - 100);
    for (int n = 0; n < 3; ++n) drive();
    end_unit();
    EXPECT_EQ(seconds_behind(), 0);
}

TEST_F(Gps, TheLogKeepsTheLatestSentences) {
    const auto log = [] { return *fs_read_file("/logdrive/logs/gps.log"); };
    const auto line = [&log](std::size_t n) {
        return std::string(str_trim(log().substr(n * 256, 256)));
    };
    set_sysvar("gps_string_logging", "2");
    set_sysvar("gps_log_entries", "3");
    const auto satellites = [](int count) {
        give(with_checksum("GPGGA,,,,,,1," + std::to_string(count) + ",,,,,,,") + "\r\n");
        drive();
    };
    for (int n = 1; n <= 4; ++n) satellites(n);
    EXPECT_EQ(log().size(), 4U * 256);
    EXPECT_EQ(line(0), "1, 3");
    EXPECT_NE(line(1).find(",1,4,"), std::string::npos);
    EXPECT_NE(line(3).find(",1,3,"), std::string::npos);

    std::string broken = log();
    broken.replace(0, 9, "2000000,3");
    fs_store_text("/logdrive/logs/gps.log", broken);
    satellites(5);
    EXPECT_EQ(line(0), "1, 3");
    EXPECT_NE(line(1).find(",1,5,"), std::string::npos);
    EXPECT_NE(line(3).find(",1,3,"), std::string::npos);
    EXPECT_EQ(log().size(), 4U * 256);

    set_sysvar("gps_log_entries", "5");
    satellites(6);
    EXPECT_EQ(line(0), "1, 5");
    EXPECT_EQ(line(2), "");
    set_sysvar("gps_string_logging", "0");
    EXPECT_EQ(fs_read_file("/datadrive/rmc.dat")->size(), 44U);
}

} // namespace
