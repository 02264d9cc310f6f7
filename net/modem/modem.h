// Modems on the serial ports, and the connections that they make: the unit phones others by the
// names in "etc/profiles" (net/hosts), and others phone it.
//
// A connection is a network interface of its port's name ("COM1") while it lasts. Functions return
// 0 or -1 with a line in the log. For threads.
#pragma once

#include <cstddef>
#include <cstdio>
#include <string>

// Dials until somebody answers, three times at most, which takes minutes; 0 at once while the
// profile is connected.
int net_ppp_dialout(const std::string &profile);
int net_ppp_hangup_profile(const std::string &profile);
int net_ppp_hangup(const std::string &port);

// Starts the manager of a port's modem; the settings of serial ports call it.
int net_ppp_start(const std::string &port);

// ---------------------------------------------------------------- speaking to a modem
//
// `line` is an open serial port.

int modem_initialise(int line, const std::string &code);
// Each character is followed by that pause.
int modem_send_string(int line, const std::string &text, int pause_ms);
int modem_wait_ok(int line);
// What comes up to so many line ends, 10 seconds long. The length, or -1.
int modem_wait_response(int line, char *buffer, std::size_t size, int lines);
// An initialisation that is sent once; a connection is ended for it when `hang_up` says so.
int net_mdm_control(const std::string &port, const std::string &text, bool hang_up);

void modem_table_print(std::FILE *stream);
