// Text messages: the unit sends them by a mobile modem on a serial port or to a server in the
// network, and obeys those that bring a password ("sms_..." are its settings).
//
// Whoever wants to send writes a line "destination,text" into "/tool/pipe/sms_msg". "SMS" keeps it
// until it's delivered, but not over a restart.
#pragma once

// Before the stored settings are read.
void sms_settings_init();
// Starts "SMS", once the serial ports are set.
void sms_driver_start(int priority);
