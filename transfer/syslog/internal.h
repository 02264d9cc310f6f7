// What the files of this module share.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace syslogd {

inline constexpr std::size_t severities = 8;
inline constexpr std::size_t most_triggers = 256;

struct message {
    std::string sender; // its address
    int priority = 0;   // 8 times the facility plus the severity
    std::string text;   // with its priority, without control characters
    std::size_t severity() const { return static_cast<std::size_t>(priority) % severities; }
    int facility() const { return priority / static_cast<int>(severities); }
};
// False when it has no priority.
bool read_message(std::string_view datagram, message *found);

// ---------------------------------------------------------------- settings

struct trigger {
    int zone = 0;
    bool is_event = false;
    unsigned mail = 0;   // bit 0: the first group, bit 1: the second
    unsigned report = 0; // likewise of responders
};
// Whether an entry's code means the message: its priority, or "?" and its severity.
bool matches(std::string_view code, int priority);
bool get_trigger(std::size_t number, const message &of, trigger *found);

bool is_collecting();
void wait_until_collecting();
bool is_active(std::size_t severity, int set_state); // 0 unset, 1 set, 2 override
std::string level_of(std::size_t severity);
std::string mail_group(std::size_t group);
std::uint32_t zone_seconds();

struct responder {
    std::string host;
    int port = 0;
    int retries = 0;
};
responder get_responder(std::size_t number);

// ---------------------------------------------------------------- reports

struct remote_report {
    std::string status, channel, detector, area, level;
    std::int64_t time = 0; // local
};
// Returns at once; "SYSLOG_REP" delivers it.
void report_send(std::size_t responder, const remote_report &report);
std::string report_text(const remote_report &report);
void start_reports();

} // namespace syslogd
