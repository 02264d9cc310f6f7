// Inside alarms/reporting: what the reports are set to.
#pragma once

#include <cstdint>
#include <string>

namespace reporting {

inline constexpr int centres = 2;

struct centre_settings {
    std::string host; // empty: there is none
    std::string profile;
    int port = 23;
};
centre_settings centre(int number); // 0 or 1

bool is_on();

// Seconds until the centres are tried again after so many failures in a row.
std::uint32_t retry_seconds(std::uint32_t failures);
std::uint32_t retry_limit();
void set_retry_count(std::uint32_t failures);

struct site_identity {
    std::string site, arc, nat_ip;
    int nat_port = 0;
    bool has_brosk_console = false; // at the centre
};
site_identity identity();

struct receiver_settings {
    bool is_on = false;
    int port = 0;
};
receiver_settings receiver();

// Where the setting was never made, the centres call the site as the start-up record says.
void take_recorded_arc_id();
// What callbacks of settings left to "ADIAL", since they mustn't wait.
void act_on_settings();

} // namespace reporting
