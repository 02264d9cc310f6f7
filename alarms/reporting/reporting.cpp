/*
 * Answers the calls of the reporting interface with nothing behind them: what is noted is
 * discarded, no mode bit is set, and entry and exit times are 30 seconds.
 */
#include "alarms/reporting/reporting.h"

// Reporting is off.

void report_detector_repetitive(int) {}
void report_detector_stuck(int) {}
void report_detector_tamper(int, bool) {}
void report_zone(const zone_report &) {}
void report_state_change() {}
void report_startup(const std::string &) {}
void report_clear_confirmations() {}

std::uint32_t reporting_mode() {
    return 0;
}
std::uint32_t alarm_entry_time() {
    return 30;
}
std::uint32_t alarm_exit_time() {
    return 30;
}
int alarm_exit_relay() {
    return 0;
}
zone_response alarm_response(int) {
    return {};
}
