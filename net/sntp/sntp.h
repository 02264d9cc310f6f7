// Asks a time server what time it is (RFC 4330). For threads, which wait up to a few seconds.
#pragma once

#include <optional>

// By how many seconds the server is ahead of the unit's clock; nothing when it doesn't say. Only an
// answer to this very question counts. clock_set (sysvars/clock) then moves the clock.
std::optional<double> sntp_time(const char *server);
