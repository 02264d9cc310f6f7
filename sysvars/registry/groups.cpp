/*
 * Keeps the table of variable groups, in which a group's number is its position. Groups are
 * appended and not removed or moved, so a number handed out once keeps its meaning. Registration
 * puts a variable into a group by number and counts it there; the listings turn numbers back into
 * names. The table is shared, so it is read and written under the registry's lock.
 */
#include "sysvars/registry/internal.h"

#include "runtime/logger/logger.h"

#include <deque>

namespace {

constexpr std::size_t most_groups = 2048;

struct group {
    std::string name;
    int variables = 0;
};

// A deque, so that the names stay where they are.
std::deque<group> &groups() {
    static std::deque<group> all = {
        {"SV_NONE"},       {"SV_SYSTEM"},        {"SV_ALARMS"},     {"SV_CONFIG"},
        {"SV_DISK"},       {"SV_IMAGE"},         {"SV_IPCAM"},      {"SV_NETWORK"},
        {"SV_PROFILE"},    {"SV_SMTP"},          {"SV_TEXT"},       {"SV_TELEM"},
        {"SV_VIDOUT"},     {"SV_VIEWERS"},       {"SV_VMD"},        {"SV_ZONES"},
        {"SV_AUDIO"},      {"SV_SERIAL"},        {"SV_VOUTCONFIG"}, {"SV_DOME"},
        {"SV_INST"},       {"SV_DBASE"},         {"SV_FEATURES"},   {"SV_CONSOLE"},
        {"SV_UDP_STATUS"}, {"SV_REMOTE_CAMERA"}, {"SV_ANALYTICS"},  {"SV_WDOG"},
        {"SV_SYSLOG"},     {"SV_ANPR"},          {"SV_GPS"},        {"SV_CANBUS"},
    };
    return all;
}

int refuse_group(const char *name, const char *reason) {
    log_printf(LOG_ERROR, "SYS_VARS: failed to create_sysvar_group %s (%s) - %s\n",
               name != nullptr ? name : "", name != nullptr ? name : "", reason);
    return -1;
}

} // namespace

namespace sysvars {

// Takes no lock itself, so the caller must hold it.
bool is_group(int group) {
    return group >= 0 && static_cast<std::size_t>(group) < groups().size();
}

// Doesn't check the number: it has to be one that is_group accepts.
void count_in_group(int group) {
    ++groups()[static_cast<std::size_t>(group)].variables;
}

} // namespace sysvars

// Returns the number of an existing group when the name is known already, so several modules can
// ask for the same one. Names must match in case too. The first new name gets 32, behind the
// built-in groups 0 to 31.
int create_sysvar_group(const char *name) {
    if (name == nullptr || *name == '\0') return refuse_group(name, "illegal name");
    sv_guard guard;
    std::deque<group> &all = groups();
    for (std::size_t i = 0; i < all.size(); ++i)
        if (all[i].name == name) return static_cast<int>(i);
    if (all.size() >= most_groups) return refuse_group(name, "too many groups");
    all.push_back({name});
    return static_cast<int>(all.size()) - 1;
}

// Finds the first group whose name contains the text, in the order of numbers: "CONFIG" gives
// SV_CONFIG (3), not SV_VOUTCONFIG (18). Case counts.
int find_sysvar_group(const char *part_of_name) {
    sv_guard guard;
    const std::deque<group> &all = groups();
    for (std::size_t i = 0; i < all.size(); ++i) {
        if (all[i].name.find(part_of_name) == std::string::npos) continue;
        log_printf(LOG_DEBUG, "SYS_VARS: requested %s, found %s, %d\n", part_of_name,
                   all[i].name.c_str(), static_cast<int>(i));
        return static_cast<int>(i);
    }
    return -1;
}

// The pointer outlives the lock, since appending to a deque leaves its elements in place. A number
// without a group gives an empty text, which sv_write_reference takes as the end of the groups.
const char *sysvar_group_name(int group) {
    sv_guard guard;
    return sysvars::is_group(group) ? groups()[static_cast<std::size_t>(group)].name.c_str() : "";
}

std::vector<sysvar_entry *> build_group_svar_list(int group) {
    sv_guard guard;
    std::vector<sysvar_entry *> members;
    for (sysvars::record *each : sysvars::by_name())
        if (each->group == group) members.push_back(each);
    if (members.empty())
        log_printf(LOG_DEBUG, "SYS_VARS: build_group_svar_list: %s group has no members\n",
                   sysvar_group_name(group));
    return members;
}

void sv_list_groups(std::FILE *stream) {
    for (int i = 0; i < SV_BUILT_IN_GROUPS; ++i) {
        int variables = 0;
        {
            // Held just for reading the count, so that a slow stream doesn't keep others from the
            // variables.
            sv_guard guard;
            variables = groups()[static_cast<std::size_t>(i)].variables;
        }
        std::fprintf(stream, "Group %-15s, contains %d system variables\r\n", sysvar_group_name(i),
                     variables);
    }
}
