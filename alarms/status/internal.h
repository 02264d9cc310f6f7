// What the parts of the status reports share.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace status {

// ---------------------------------------------------------------- packet.cpp

inline constexpr std::size_t longest_content = 511;

struct packet {
    std::string protocol;
    std::string version;
    std::string time;
    std::string type;
    std::string content; // "KEY=VALUE" pairs, each with a tab behind it
};
// What doesn't fit a field is cut.
std::string compile(const packet &sent);
// Null, or what is wrong with it.
const char *parse(std::string_view datagram, packet *received);

// ---------------------------------------------------------------- records.cpp

// What other systems may ask for: a packet for each device.
enum class message : int { system, unit, cameras, disks, status };
struct message_name {
    message what;
    const char *name;
};
inline constexpr message_name messages[] = {{message::system, "SYSTEM"},
                                            {message::unit, "UNIT"},
                                            {message::cameras, "CAMERAS"},
                                            {message::disks, "DISKS"},
                                            {message::status, "STATUS"}};
const message_name *find_message(std::string_view name);

std::vector<std::string> records(message what);

enum class fault { none, minor, major };
// Failing cameras are minor, drives major. Cameras get some time after the start.
fault worst_fault();

int device_id();           // as it is set
int seconds_for_cameras(); // the same

// ---------------------------------------------------------------- log.cpp

void log_packet(const std::string &text, std::uint32_t entries);

// ---------------------------------------------------------------- watchdog.cpp

void watchdog_settings_init();
void watchdog_start();

} // namespace status
