// Inside net/snmp: the agent, as its objects see it.
#pragma once

#include "net/snmp/mib.h"
#include "runtime/sync/sync.h"

#include <span>
#include <string>
#include <vector>

namespace snmp {

// Hundredths of a second since it began.
std::int64_t agent_uptime();

// Makes the objects of a group known to the library.
void register_group(const group &own);

// A line of "snmpd.conf" that the unit itself reads.
struct config_token {
    const char *name;
    void (*parse)(const char *token, char *argument);
    const char *help = nullptr;
};
std::span<const config_token> system_tokens();
void system_take_name(); // before the lines are read
// Lines that bring back what stations have set.
std::vector<std::string> system_state();

// What stations set must still hold after a power cut.
void state_has_changed();

// ---------------------------------------------------------------- stored lines

// Whether the application drive is there, on which they lie.
bool has_drive();
// Those of the operator's files, as far as they may count here.
std::vector<std::string> read_configuration();
// Whether a line of them names a station that is told of starts ("trap2sink").
bool names_station(const std::string &line);
// Or is the community of those that follow.
bool is_for_stations(const std::string &line);
// The agent's own: users with their keys, and how often it began.
std::vector<std::string> read_state();
bool store_state(const std::vector<std::string> &lines);

// Tells the stations of these lines of the start, each as soon as something leads there.
void tell_stations(const std::vector<std::string> &lines);

// The library is set up, so that questions may be asked.
bool is_ready();

// The library has no locks of its own. Whoever calls it holds this one, and lets go while he waits
// for the network: the unit may ask itself.
extern os_mutex library_lock;

} // namespace snmp
