// The security log: who tried what he may not. A ring of records in a file of its own on the data
// drive, whatever else happens to that.
//
// Any thread may call.
#pragma once

#include <array>
#include <cstdint>

void sec_log_printf(const char *format, ...) __attribute__((format(printf, 1, 2)));

// Somebody who was refused over the network.
void sec_log_access(const std::array<std::uint8_t, 4> &peer, const char *attempt);
