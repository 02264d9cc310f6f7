#include "alarms/reporting/internal.h"
#include "alarms/reporting/reporting.h"

void reporting::wake() {}

void alm_dial_init() {}
void report_detector_repetitive(int) {}
void report_detector_stuck(int) {}
void report_detector_tamper(int, bool) {}
void report_zone(const zone_report &) {}
void report_state_change() {}
void report_startup(const std::string &) {}
void report_clear_confirmations() {}
