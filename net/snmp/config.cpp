// What the operator wrote in "snmpd.conf", and what the agent itself has to remember.
#include "net/snmp/agent.h"
#include "net/snmp/library.h"

#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/forms/forms.h"

#include <cctype>

namespace snmp {

namespace {

constexpr const char *files[] = {"/SAFE_UPD/appdrive/etc/snmp/snmpd.conf",
                                 "/SAFE_UPD/appdrive/share/snmp/snmpd.conf",
                                 "/SAFE_UPD/appdrive/lib/snmp/snmpd.conf"};

// What the application drive of a unit that boots over the network holds is lost in a power cut.
std::string state_file() {
    if (!hw_config.network_boot) return "/SAFE_UPD/appdrive/var/ucd-snmp/snmpd.conf";
    return "/SAFE_UPD/" + std::string(eeprom_boot.nvrdrive) + "/etc/snmpd.conf";
}

// The agent's own file was read, or there is none. What couldn't be read may hold users.
bool may_replace_state = false;

// Others reach for files, programs and ports of the machine below.
constexpr std::string_view known[] = {
    "access",      "authtrapenable", "com2sec",       "createuser", "group",      "informsink",
    "rocommunity", "rouser",         "rwcommunity",   "rwuser",     "syscontact", "syslocation",
    "sysservices", "trap2sink",      "trapcommunity", "trapsink",   "view",
};

// Without what follows a "=", which may be a secret.
std::string first_word(std::string_view line) {
    const auto *const end =
        std::ranges::find_if(line, [](unsigned char c) { return std::isalnum(c) == 0; });
    return str_lower_copy(std::string(line.begin(), end));
}

// The library would read on behind the end of lines that lack something.
bool is_usable(const std::string &word, const std::string &line) {
    if (line.size() > word.size() &&
        std::isspace(static_cast<unsigned char>(line[word.size()])) == 0)
        return false;
    std::vector<std::string> arguments;
    std::array<char, 256> each{};
    for (const char *rest = skip_white_const(line.c_str() + word.size()); rest != nullptr;) {
        rest = copy_nword_const(rest, each.data(), each.size());
        arguments.emplace_back(each.data());
    }
    if (word.ends_with("sink")) return !arguments.empty() && !arguments[0].starts_with('-');
    if (word != "createuser") return true;
    const bool names_engine = !arguments.empty() && arguments[0].starts_with("-e");
    return arguments.size() != (names_engine ? 4 : 2); // with a kind of password, but none
}

std::vector<std::string> lines_of(const char *path) {
    std::vector<std::string> lines;
    const auto text = fs_read_text(path);
    for (std::string_view rest = text ? *text : std::string_view(); !rest.empty();) {
        const std::size_t end = std::min(rest.find('\n'), rest.size());
        const std::string_view line = str_trim(rest.substr(0, end));
        if (!line.empty() && line.front() != '#') lines.emplace_back(line);
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
    return lines;
}

} // namespace

std::vector<std::string> read_configuration() {
    std::vector<std::string> all;
    for (const char *const path : files)
        for (std::string &line : lines_of(path)) {
            const std::string word = first_word(line);
            const bool is_known = std::ranges::count(known, word) != 0;
            if (is_known && is_usable(word, line))
                all.push_back(std::move(line));
            else // the rest may be a secret
                log_printf(LOG_ERROR, "SNMP: snmpd.conf: \"%.32s\" %s\n", word.c_str(),
                           is_known ? "can't be used as it stands there" : "isn't known");
        }
    return all;
}

bool has_drive() {
    posix::stat_record found;
    return posix::stat("/appdrive", &found) == 0;
}

bool names_station(const std::string &line) {
    return first_word(line).ends_with("sink");
}

bool is_for_stations(const std::string &line) {
    return names_station(line) || first_word(line) == "trapcommunity";
}

std::vector<std::string> read_state() {
    const std::string path = state_file();
    may_replace_state = fs_read_text(path.c_str()) || (fs_is_missing(path.c_str()) && has_drive());
    if (!may_replace_state)
        log_printf(LOG_ERROR, "SNMP: %s can't be read, so it isn't replaced\n", path.c_str());
    return lines_of(path.c_str());
}

bool store_state(const std::vector<std::string> &lines) {
    if (!may_replace_state) return true;
    if (!sv_owns_drive()) return false; // another unit's stations have theirs there
    std::string text;
    for (const std::string &each : lines) text += each + "\n";
    const std::string path = state_file();
    build_tree_for_file(path.c_str());
    return fs_store_text(path, text) == 0;
}

} // namespace snmp
