// Modems on the serial ports, and the connections that they make: the unit phones others by the
// names in "etc/profiles" (net/hosts), and others phone it. A cable in a modem's place does, too.
//
// A connection is a network interface of its port's name ("COM1") while it lasts. Functions return
// 0 or -1 with a line in the log. For threads.
#pragma once

#include <cstddef>
#include <cstdio>
#include <string>

// Dials until somebody answers, three times at most, which takes minutes; 0 at once while the
// profile is connected. Whoever dialled hangs up the profile when he is done: the connection ends
// with the last of them. Alarms keep it for the next ones though others wait for the line.
int net_ppp_dialout(const std::string &profile, bool is_alarm = false);
int net_ppp_hangup_profile(const std::string &profile);
// Whether another call has the line just now, also one that somebody else has made.
bool net_ppp_must_wait(const std::string &profile);
// The same for a person: the connection stays until somebody ends it or it's lost.
int net_ppp_dial_by_hand(const std::string &profile);
// Ends the connection whoever uses it.
int net_ppp_hangup(const std::string &port);

// 1 when the port's modem is set up or has a connection, 0 when it isn't, -1 when no modem is
// there; as net_device_ready for other interfaces.
int net_mdm_ready(const std::string &port);

// Starts the manager of a port's modem, which runs as long as the port is meant for one.
int net_ppp_start(const std::string &port);

// ---------------------------------------------------------------- speaking to a modem
//
// `line` is an open serial port whose reads return at once, as after opening.

int modem_initialise(int line, const std::string &code);
// Each character is followed by that pause.
int modem_send_string(int line, const std::string &text, int pause_ms);
int modem_wait_ok(int line);
// What comes up to so many line ends, 10 seconds long, without those before it and the last one.
// The length, or -1.
int modem_wait_response(int line, char *buffer, std::size_t size, int lines);
// An initialisation that is sent once; a connection is ended for it when `hang_up` says so.
int net_mdm_control(const std::string &port, const std::string &text, bool hang_up);

void modem_table_print(std::FILE *stream);
// Of the known type whose code the text begins with; "" when there is none.
std::string modem_type_name(const std::string &code);

// ---------------------------------------------------------------- start

// Reads the types of modems and creates the settings, while the network comes up.
void modem_settings_init();
// Starts the managers, once the settings hold, and those of ports that are given a modem later.
void modem_start();
