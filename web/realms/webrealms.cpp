// The web server's realm file.
#include "web/realms/webrealms.h"

#include "board/bootwords/bootwords.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "web/realms/realms.h"
#include "web/users/users.h"

#include <algorithm>

namespace {

std::vector<web_realm> realms;
bool realms_are_lost = false;

constexpr std::size_t longest_pattern = 4095;
constexpr std::size_t longest_range = 255;

web_realm &web_realm_or_new(const std::string &name) {
    const auto found = std::ranges::find_if(
        realms, [&](const web_realm &each) { return stricmp(each.name, name) == 0; });
    if (found != realms.end()) return *found;
    realms.emplace_back();
    realms.back().name = name;
    return realms.back();
}

std::string value_behind_equals(const std::string &line, std::size_t from) {
    const std::size_t equals = line.find('=', from);
    if (equals == std::string::npos) return {};
    const std::size_t begin = std::min(line.find_first_not_of(" \t", equals + 1), line.size());
    const std::size_t end = line.find_last_not_of(" \t\r\n");
    return end == std::string::npos || end < begin ? "" : line.substr(begin, end - begin + 1);
}

} // namespace

const std::vector<web_realm> &web_realms() {
    return realms;
}

const web_realm *find_web_realm(std::string_view name) {
    const auto found = std::ranges::find_if(
        realms, [&](const web_realm &each) { return stricmp(each.name, name) == 0; });
    return found == realms.end() ? nullptr : &*found;
}

bool web_realms_are_lost() {
    return realms_are_lost;
}

bool realm_read_file(const char *path) {
    const std::string ini = std::string(path) + ".ini";
    bool found = parse_realm_ini_file(ini.c_str(), parse_web_realm_access);
    if (!found) {
        log_printf(LOG_DEBUG, "REALM: Couldn't open realm database file %s\n", ini.c_str());
        log_printf(LOG_DEBUG, "REALM: Attempt to open old name format %s\n", path);
        found = parse_realm_ini_file(path, parse_web_realm_access);
    }
    if (found)
        boot_flag_set(BOOT_FLAG_WEB_REALMS, !realms.empty());
    else
        log_printf(LOG_DEBUG, "REALM: Couldn't open realm database file %s\n", path);
    realms_are_lost = !found && boot_flag_is_set(BOOT_FLAG_WEB_REALMS);
    return found;
}

bool realms_are_defined() {
    return !realms.empty();
}

bool parse_web_realm_access(const std::string &realm_name, const std::string &line) {
    if (realm_name.empty() || line.find('=') == std::string::npos) return false;
    if (const std::size_t object = line.find("object"); object != std::string::npos) {
        web_realm &realm = web_realm_or_new(realm_name);
        std::string value = value_behind_equals(line, object);
        if (value == "cgi") {
            realm.covers_cgi = true;
        } else if (value == "root") {
            realm.covers_everything = true;
        } else if (!value.empty()) {
            if (value.front() == '/' || value.front() == '\\') value.erase(0, 1);
            realm.patterns.push_back(value.substr(0, longest_pattern));
        }
        return true;
    }
    const std::size_t live = line.find("live_cams");
    const std::size_t replay = line.find("replay_cams");
    if (live == std::string::npos && replay == std::string::npos) return false;
    web_realm &realm = web_realm_or_new(realm_name);
    (live != std::string::npos ? realm.live_cameras : realm.replay_cameras) =
        value_behind_equals(line, std::min(live, replay)).substr(0, longest_range);
    return true;
}
