#include "alarms/reporting/reporting.h"

#include "alarms/reporting/internal.h"
#include "alarms/testing/alarm_unit.h"

#include <gtest/gtest.h>

namespace {

using namespace testing_alarms;

// What is new for the centres.
std::string take_reports() {
    std::uint64_t next = 0;
    const auto due = reporting::lists_due(&next);
    std::string text;
    for (const reporting::waiting_report &each : due) text += each.text;
    reporting::lists_confirm(due);
    return text;
}

class Reports : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        home();
        test_clock::install();
        timer_init();
        timer_set_wall_seconds(sunday);
        core_variables_init();
        reporting_vars_create();
        set("alarm_reporting", "1");
    }
};

TEST_F(Reports, ACameraWithALooseCableIsReportedALimitedNumberOfTimes) {
    const auto fail = [] {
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
    EXPECT_EQ(report_silent_cameras(), 2U);
    fail();
    EXPECT_EQ(take_reports(), "");
    const std::uint64_t resume_at = reporting::resume_camera_reports();
    pass(static_cast<std::int64_t>(resume_at - timer_get_ticks64()) + 10);
    reporting::resume_camera_reports();
    EXPECT_EQ(report_silent_cameras(), 2U) << "three failures are still recent";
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
    entry.title = "Door\r\nAlarm-Log : forged";
    entry.is_entry_route = true;
    report_zone(entry);
    EXPECT_EQ(take_reports(), "");
    report_clear_confirmations();
    pass(31'000);
    EXPECT_EQ(take_reports(), "");

    report_zone(entry);
    report_motion(3);
    EXPECT_NE(take_reports().find("Alarm-Log : VMD alarm initiated : "), std::string::npos);
    pass(31'000);
    const std::string told = take_reports();
    EXPECT_NE(told.find("Entry route alarm initiated : Door  Alarm-Log : forged\r\n"),
              std::string::npos);
}

} // namespace
