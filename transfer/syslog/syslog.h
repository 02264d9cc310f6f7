// What other devices report by syslog, UDP port 514: the settings "syslog_trig_..." say which
// messages raise zones, become events, or are passed on by mail and to centres.
#pragma once

void syslog_settings_init();
// Starts "SYSLOG_RX", and the unit's own reports.
void syslog_init();
