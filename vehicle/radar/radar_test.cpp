/*
 * Tests the message reader, the line in pictures and the speed watch on their own, then the whole
 * task with a far end on its serial port. In that last test time passes only as the kernel is
 * advanced, and its steps build on each other: a first overspeed, a clock set back while it lasts,
 * silence, then a shutdown.
 */
#include "vehicle/radar/internal.h"

#include "alarms/events/events.h"
#include "board/eeprom/eeprom.h"
#include "board/tooldev/tooldev.h"
#include "cameras/vidfncs/vidfncs.h"
#include "fs/testing/memfs.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/servant/servant.h"
#include "runtime/timers/timers.h"
#include "sysvars/clock/clock.h"
#include "sysvars/registry/sysvars.h"
#include "sysvars/serialset/serialset.h"
#include "tests/support/far_end.h"
#include "tests/support/home.h"

#include <cstring>
#include <string>

#include <gtest/gtest.h>

namespace {

using namespace radar;

// The patrol's speed comes before the target's on the line, though it is the last parameter. The
// locked speed is 4, which reads as 0, and the fastest is 90.
std::string message(int status, int target, int patrol = 0) {
    return {'\x02',
            static_cast<char>(status),
            static_cast<char>(patrol),
            static_cast<char>(target),
            '\x04',
            '\x5a',
            '\x03'};
}

// Joined in the middle of a message whose status looks like the beginning of one.
TEST(RadarMessages, AreFoundAmongOtherBytes) {
    // The reader starts at the first status, 0x02, and its seventh byte is the next STX instead of
    // an ETX. It drops six bytes, goes on from that STX and finds 81. The last target, 4, is below
    // the slowest speed and reads as 0.
    const std::string line = message(INTERFERENCE, 80).substr(1) + message(INTERFERENCE, 81) +
                             "\xff" + message(INTERFERENCE, 82) + message(FRONT_ANTENNA, 4);
    message_reader reader;
    std::string targets;
    for (const char each : line)
        if (const auto found = reader.take(static_cast<std::uint8_t>(each)))
            targets += std::to_string(found->target) + " ";
    EXPECT_EQ(targets, "81 82 0 ");
}

TEST(RadarMessages, MakeTheLineInPictures) {
    // In the order of the fields: status, patrol, target, locked, fastest.
    reading now{OPPOSITE | MOVING, 50, 131, 7, 90};
    EXPECT_EQ(line_of(now, "AB12", 60),
              "[O] T:131Kph L:007Kph F:090Kph P:050Kph  [AB12  ] SL:060Kph ");
    now.status = 0;
    EXPECT_EQ(line_of(now, "Officer", 0),
              "[S] T:131Kph L:007Kph F:090Kph P:---Kph  [Office] SL:---Kph ");
}

TEST(Overspeed, IsOneForAWhile) {
    speed_watch watch;
    const struct {
        int second, speed;
    } drive[] = {{0, 60}, {1, 61}, {2, 90}, {3, 50}, {12, 70}, {13, 50}, {22, 50}};
    // 60 isn't above the limit. At 12 s he has been slow for 9 s when 70 starts the wait anew, and
    // from 13 s to 22 s is exactly 9 s, which is not yet enough.
    for (const auto &[second, speed] : drive)
        EXPECT_FALSE(watch.take(speed, 60, static_cast<std::uint64_t>(second) * 1000)) << second;
    const auto ended = watch.take(50, 60, 22'100);
    ASSERT_TRUE(ended);
    EXPECT_EQ(ended->top, 90);
    EXPECT_EQ(ended->seconds, 21u);
    EXPECT_FALSE(watch.end(30'000)) << "it's told once";
    EXPECT_FALSE(watch.take(200, 0, 40'000)) << "there is no limit";
    EXPECT_FALSE(watch.is_active());
}

std::string shown() {
    std::uint32_t flags = 0;
    const std::string text = vidfncs_build_comment(1, &flags);
    const std::size_t begin = text.find("RADAR: ");
    return begin == text.npos ? "" : text.substr(begin, text.find('\n', begin) - begin);
}

TEST(Radar, StandsInPicturesWhileItSpeaks) {
    const test_home home;
    tool_mount();
    log_init("/tool/nil");
    memfs::mount("/hdd0");
    std::strcpy(eeprom_boot.dbasedrive, "hdd0");
    dbase_start();
    far_end &end = *start_serial_ports()[0];
    ser_init();
    // radar_start looks for a port once, so the usage has to be set before it.
    ASSERT_EQ(set_sysvar("port_type[0]", "12"), 0);
    radar_settings_init();
    set_sysvar("radar_speed_limit", "60");
    radar_start();
    kernel::settle();
    EXPECT_EQ(radar_command(RADAR_LOCK), -2);

    for (const int speed : {80, 100}) {
        end.give(message(FRONT_ANTENNA, speed));
        kernel::advance(100);
    }
    EXPECT_EQ(shown().substr(0, 21), "RADAR: [S] T:100Kph L");
    EXPECT_EQ(ssi_var_text("soft_speed_alarm"), "1");
    EXPECT_EQ(radar_command(RADAR_LOCK), 1);
    // One past RADAR_SECOND, which is 15. Nothing is written for it, so the far end gets just the
    // byte of RADAR_LOCK.
    EXPECT_EQ(radar_command(16), 0);
    kernel::settle();
    EXPECT_EQ(end.take(), "\x02");

    stored_event last;
    // Read while the overspeed still lasts: the event is there from the first message and was
    // changed when 100 came.
    dbase_read_event(~std::uint64_t{0}, &last, EVENT_BEFORE);
    EXPECT_EQ(last.event.name, "Speed 100 > 60") << "a power cut loses it";
    clock_set(timer_wall_seconds() - 3600);
    const std::uint32_t begun = timer_wall_seconds();
    for (const int speed : {105, 110}) {
        end.give(message(FRONT_ANTENNA, speed));
        kernel::advance(100);
    }
    // Longer than the 2000 ms of silence that end the overspeed.
    kernel::advance(3000);
    const auto events = dbase_read_events({.newest_first = true}, 3);
    ASSERT_EQ(events.size(), 3U);
    EXPECT_NE(events[2].event.type, EVENT_GPS) << "more than one by each time";
    last = events[0];
    EXPECT_EQ(last.event.name, "Speed 110 > 60");
    EXPECT_NEAR(last.event.time, begun, 1) << "where the pictures are since the clock was set";
    EXPECT_EQ(shown(), "");
    EXPECT_EQ(ssi_var_text("radar_target"), "0");
    EXPECT_EQ(ssi_var_text("soft_speed_alarm"), "0");
    EXPECT_EQ(radar_ready(), 0);

    // The first shutdown ends the overspeed at 90; after it 91 is shown but not watched. The flag
    // behind this is never set back, so this part has to stay last.
    for (const int speed : {90, 91}) {
        end.give(message(FRONT_ANTENNA, speed));
        kernel::advance(100);
        shutdown_hooks_run(0);
        kernel::settle();
    }
    ASSERT_NE(dbase_read_event(~std::uint64_t{0}, &last, EVENT_BEFORE), 0U);
    EXPECT_EQ(last.event.name, "Speed 90 > 60") << "one that drives on is two events";
    EXPECT_NE(last.event.status & EVENT_CLOSED, 0U);
}

} // namespace
