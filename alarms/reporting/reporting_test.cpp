/*
 * Runs reporting on a simulated unit and checks what a centre would be told, and when. The first
 * tests raise alarms, move the clock on with pass and look at the text from take_reports; the last
 * one starts "ADIAL" and plays the centre on a local socket. The unit is started once for the
 * suite, so settings and system state carry over from one test to the next, which is why some are
 * put back at the end.
 */
#include "alarms/reporting/reporting.h"

#include "alarms/reporting/internal.h"
#include "alarms/testing/alarm_unit.h"
#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"
#include "net/interfaces/interfaces.h"
#include "runtime/interrupts/interrupts.h"
#include "tests/support/tcp_pair.h"

#include <gtest/gtest.h>

#include <array>

#include <poll.h>

namespace {

using namespace testing_alarms;

class Reports : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        start();
        set("alarm_reporting", "1");
    }
};

TEST_F(Reports, ACameraWithALooseCableIsReportedALimitedNumberOfTimes) {
    const auto fail = [] {
        // Fails and then recovers, so the camera works after each call and the next call is a new
        // failure.
        for (const bool failed : {true, false}) reporting::report_camera(2, failed);
    };
    set("cam_fail_report_limit", "3");
    fail();
    EXPECT_NE(take_reports().find("Camera 2 failed\r\n"), std::string::npos);
    pass(60'000);
    fail();
    EXPECT_NE(take_reports().find("Camera 2 restored\r\n"), std::string::npos);
    fail();
    EXPECT_NE(take_reports().find("Camera 2 failed, reporting suspended\r\n"), std::string::npos);
    // Bit 1 stands for camera 2, as cameras count from 1.
    EXPECT_EQ(report_silent_cameras(), 2U);
    fail();
    EXPECT_EQ(take_reports(), "");
    const std::uint64_t resume_at = reporting::resume_camera_reports();
    // resume_camera_reports returns a point on the kernel's clock, not a duration, hence the
    // subtraction; 10 ms more puts the clock just past it.
    pass(static_cast<std::int64_t>(resume_at - timer_get_ticks64()) + 10);
    reporting::resume_camera_reports();
    EXPECT_EQ(report_silent_cameras(), 2U) << "three failures are still recent";
    // One failure came at the start and three about a minute later. When the first no longer
    // counts, the other three still reach the limit of 3, so they need this further minute.
    pass(60'000);
    reporting::resume_camera_reports();
    EXPECT_NE(take_reports().find("Camera 2 restored\r\n"), std::string::npos);
    set("cam_fail_report[0]", "1");
    fail();
    EXPECT_EQ(take_reports(), "") << "nobody wants to know";
}

// Whoever comes in has time to unset the system; then nobody is told.
TEST_F(Reports, AnEntryWaitsForTheSystemToBeUnset) {
    zone_report entry;
    // The line break has to arrive as two spaces. Otherwise the title would start a line with
    // "Alarm-Log :", which a receiver takes for another alarm.
    entry.title = "Door\r\nAlarm-Log : forged";
    entry.is_entry_route = true;
    report_zone(entry);
    EXPECT_EQ(take_reports(), "");
    report_clear_confirmations();
    // Just beyond the 30 seconds of the entry time, so a report that was still held would have
    // come out by now.
    pass(31'000);
    EXPECT_EQ(take_reports(), "");

    set("timer_enable", "3");
    pass(1100);
    set("alarm_entry_time", "4"); // shorter than the time for leaving
    update_system_state(SET_IN_PROGRESS);
    report_zone(entry);
    // The entry time of 4 seconds is long over, so silence here shows that the report is held for
    // the time of leaving instead. Ten seconds later the system is set and the report is gone, not
    // merely late.
    pass(29'000);
    EXPECT_EQ(take_reports(), "");
    pass(10'000);
    EXPECT_EQ(system_state(), SET_STATE);
    EXPECT_EQ(take_reports(), "") << "somebody has left";
    set("alarm_entry_time", "30");
    set("timer_enable", "0");

    report_zone(entry);
    // Motion isn't held, so it is told at once while the entry before it still waits.
    report_motion(3);
    EXPECT_NE(take_reports().find("Alarm-Log : VMD alarm initiated : "), std::string::npos);
    pass(31'000);
    const std::string told = take_reports();
    EXPECT_NE(told.find("Entry route alarm initiated : Door  Alarm-Log : forged\r\n"),
              std::string::npos);
}

// The door is closed when the power is back, or its contact alarms anew.
TEST_F(Reports, APowerCutForgetsWhoLeaves) {
    EXPECT_TRUE(reporting::lists_load()); // the card comes later
    memfs::mount("/SAFE_UPD");
    fs_store_text("/SAFE_UPD/appdrive/etc/reports.dat", "REPORT 7 0\nwaiting");
    // Without a change lists_save would write nothing. It has to read the card's file first:
    // "waiting" is known only there and must still be in the file after the save.
    reporting::lists_store_anew();
    EXPECT_TRUE(reporting::lists_save());
    EXPECT_NE(fs_read_text("/SAFE_UPD/appdrive/etc/reports.dat")->find("waiting"),
              std::string::npos);
    zone_report door;
    door.is_entry_route = true;
    for (const auto &[state, title] : {std::pair{SET_STATE, "In"}, {SET_IN_PROGRESS, "Out"}}) {
        // Unsetting makes the unit forget the entry of the round before; if "In" were still held,
        // the second round would find "Entry route" in the file.
        update_system_state(UNSET_STATE);
        update_system_state(state);
        door.title = title;
        report_zone(door);
        EXPECT_TRUE(reporting::lists_save());
        const auto stored = fs_read_text("/SAFE_UPD/appdrive/etc/reports.dat").value_or("");
        EXPECT_EQ(stored.find("Entry route") != stored.npos, state == SET_STATE) << stored;
    }
    update_system_state(UNSET_STATE);
    // Frees the mount point, which mount_slow_card uses again.
    fs_umount("/SAFE_UPD");
}

// All that a centre is told until it has heard so many alarms.
std::string listen_for(const tcp_listener &centre, int alarms, bool only_once = false) {
    std::string told;
    const auto count = [&told] {
        int found = 0;
        for (std::size_t at = 0; (at = told.find("Alarm-Log", at)) != told.npos; ++at) ++found;
        return found;
    };
    do {
        kernel::settle();
        pollfd one{centre.socket, POLLIN, 0};
        if (poll(&one, 1, 10'000) <= 0) return told + "and no more";
        const int caller = accept(centre.socket, nullptr, nullptr);
        std::array<char, 4096> part{};
        for (ssize_t size = 0; (size = recv(caller, part.data(), part.size(), 0)) > 0;)
            told.append(part.data(), static_cast<std::size_t>(size));
        close(caller);
    } while (!only_once && count() < alarms);
    return told;
}

// A card that takes five seconds for each write.
void mount_slow_card() {
    fs_ops slow;
    // Every open fails, those for writing after the wait, so no list gets stored and delivery has
    // to work from memory.
    slow.open = [](mte &, const char *, int flags, std::uint32_t, fte &) {
        if (flags != posix::RDONLY) OS_SLEEP(5 * os_ticks_per_second());
        return -OS_ENOENT;
    };
    EXPECT_EQ(fs_filesys_register("SLOW_FS", {}, slow), 0);
    EXPECT_EQ(fs_mount("", "/SAFE_UPD", "SLOW_FS"), 0);
}

// Time goes on until it has noticed, since it dials and listens outside the kernel.
void expect_failures(const char *count, std::int64_t step_ms) {
    for (int i = 0; i < 200 && value("dial_retry_count") != count; ++i) {
        usleep(20'000);
        pass(step_ms);
    }
    // Reached after 200 rounds at the latest, about 4 seconds of real time; with steps of 500 ms
    // the unit's clock has then moved by up to 100 seconds.
    EXPECT_EQ(value("dial_retry_count"), count);
}

TEST_F(Reports, WhatIsNewGoesAtOnceHoweverManyWait) {
    mount_slow_card();
    hw_config.ethernet_ports = 0;
    netmgr_init(1);
    net_loopback_init();
    set("alarm_host0", "127.0.0.1");
    set("alarm_port0", std::to_string(free_port()));
    zone_report alarm;
    alarm.title = "Old";
    for (int i = 0; i < 70; ++i) report_zone(alarm);
    alm_dial_init();
    pass(1000);
    expect_failures("1", 10);
    const tcp_listener centre = listen_locally();
    set("alarm_port0", std::to_string(centre.port));
    alarm.title = "New";
    report_zone(alarm);
    EXPECT_NE(listen_for(centre, 1, true).find("initiated : New\r\n"), std::string::npos);
    // Of 71 reports the first batch took 32, the new one and 31 old ones, which leaves 39.
    const std::string others = listen_for(centre, 39);
    EXPECT_EQ(others.find("New"), std::string::npos);
    EXPECT_TRUE(others.ends_with("\r\n"));
    pass(1000);

    // The network comes back long before the next attempt.
    set("alarm_port0", std::to_string(free_port()));
    report_zone(alarm);
    pass(1000);
    expect_failures("1", 10);
    set("alarm_port0", std::to_string(centre.port));
    // The clock isn't moved on between this call and the delivery, so the test doesn't wait for
    // the next regular attempt.
    reporting::network_has_returned();
    EXPECT_TRUE(listen_for(centre, 1).ends_with("\r\n"));
    pass(1000);

    // From now on it closes no connection. At first that may be because it hangs.
    reporting::longest_hang_ms = 15'000;
    set("short_dial_retry_time", "5");
    report_zone(alarm);
    // Nobody accepts the connection any more. The first silence counts as a failure, because this
    // centre has closed connections before; after 15 seconds of hanging, silence is taken as an
    // answer and the count returns to 0.
    for (const char *const failures : {"1", "0"}) expect_failures(failures, 500);
    close(centre.socket);
}

} // namespace
