// The security log: who tried what he may not, and what else somebody responsible should know. A
// ring of records in a file of its own on the data drive (docs/formats/security-log.md).
//
// Any thread may call. Never pass a secret.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

// Creates the file where it is missing, the console command and the page. The data drive may come
// later: the log begins then.
void sec_log_init();

void sec_log_printf(const char *format, ...) __attribute__((format(printf, 1, 2)));
// Somebody who was refused over the network.
void sec_log_access(const std::array<std::uint8_t, 4> &peer, const char *attempt);

// Closes the file for half a minute, so that it can be deleted; the next entry begins another one.
void sec_log_let_go();

enum sec_event_flag : int {
    SEC_EVENT_DATABASE = 1, // `entry` becomes an event of the database
    SEC_EVENT_ZONE = 2,     // zones see a short event
    SEC_EVENT_LOG = 4,
};
// `camera` counts from 1; 0 is none.
void eh_sec_log_event(int flags, int camera, const char *entry, const char *format, ...)
    __attribute__((format(printf, 4, 5)));

// What events and zones do for this module. Their service sets a record that stays.
struct sec_log_calls {
    void (*add_database_entry)(int camera, const char *entry) = [](int, const char *) {};
    void (*zone_event)(bool begins) = [](bool) {};
};
void sec_log_set_calls(const sec_log_calls *calls);

// ---------------------------------------------------------------- reading

struct sec_log_record {
    std::uint32_t time = 0; // seconds since 1970
    std::string text;
};
// The newest first, at most `most`. Two equal times are one bound: from there to now, or everything
// with 0.
std::vector<sec_log_record> sec_log_read(std::uint32_t start, std::uint32_t end, int most);
int sec_log_size(); // in records
