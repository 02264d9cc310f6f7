// What the operator wrote in "snmpd.conf", and what the agent itself has to remember.
#include "net/snmp/agent.h"

#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <cctype>

namespace snmp {

namespace {

constexpr const char *files[] = {"/SAFE_UPD/appdrive/etc/snmp/snmpd.conf",
                                 "/SAFE_UPD/appdrive/share/snmp/snmpd.conf",
                                 "/SAFE_UPD/appdrive/lib/snmp/snmpd.conf"};
constexpr const char *state_file = "/SAFE_UPD/appdrive/var/ucd-snmp/snmpd.conf";

// Others reach for files, programs and ports of the machine below.
constexpr std::string_view known[] = {
    "access",      "authtrapenable", "com2sec",       "createuser", "group",      "informsink",
    "rocommunity", "rouser",         "rwcommunity",   "rwuser",     "syscontact", "syslocation",
    "sysservices", "trap2sink",      "trapcommunity", "trapsink",   "view",
};

std::string first_word(std::string_view line) {
    const auto *const end =
        std::ranges::find_if(line, [](unsigned char c) { return std::isspace(c) != 0; });
    return str_lower_copy(std::string(line.begin(), end));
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
            if (std::ranges::count(known, word) != 0)
                all.push_back(std::move(line));
            else // the rest may be a secret
                log_printf(LOG_ERROR, "SNMP: snmpd.conf: \"%.32s\" isn't known\n", word.c_str());
        }
    return all;
}

std::vector<std::string> read_state() {
    return lines_of(state_file);
}

bool store_state(const std::vector<std::string> &lines) {
    std::string text;
    for (const std::string &each : lines) text += each + "\n";
    build_tree_for_file(state_file);
    return fs_store_text(state_file, text) == 0;
}

} // namespace snmp
