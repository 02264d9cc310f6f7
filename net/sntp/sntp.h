// What time it is (RFC 4330): asks a time server, and tells cameras and other units, as one.
#pragma once

#include "net/sockets/sockets.h"

#include <optional>

// For threads, which wait up to a few seconds. By how many seconds the server is ahead of the
// unit's clock; nothing when it doesn't say. Only an answer to this very question counts. clock_set
// (sysvars/clock) then moves the clock.
std::optional<double> sntp_time(const char *server);

// Another unit, with which this one speaks. Those of older versions take whatever time they are
// told, so that a wrong date here would be theirs, too: they get only that of a time server or
// satellites.
void sntp_note_unit(const ip_address &unit);

// Starts the thread that answers on UDP port 123.
void sntp_serve();
inline constexpr int sntp_port = 123;
