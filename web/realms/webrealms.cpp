// The web server's realms: which one covers a path, and which cameras it shows.
#include "web/realms/realms.h"

#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/registry/sysvars.h"
#include "web/users/users.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <optional>
#include <vector>

namespace {

struct web_realm {
    std::string name;
    bool covers_everything = false;
    bool covers_cgi = false;
    std::string live_cameras = "1-999";
    std::string replay_cameras = "1-999";
    std::vector<std::string> patterns;
};

// Filled while the web server starts and only read afterwards.
std::vector<web_realm> realms;

std::uint32_t local_live_cameras[2];
std::uint32_t local_replay_cameras[2];
std::uint32_t debug_matches;

constexpr std::size_t longest_pattern = 4095;
constexpr std::size_t longest_range = 255;

web_realm *find_web_realm(std::string_view name) {
    const auto found = std::find_if(realms.begin(), realms.end(), [&](const web_realm &each) {
        return stricmp(each.name, name) == 0;
    });
    return found == realms.end() ? nullptr : &*found;
}

web_realm &web_realm_or_new(const std::string &name) {
    web_realm *found = find_web_realm(name);
    if (found != nullptr) return *found;
    realms.emplace_back();
    realms.back().name = name;
    return realms.back();
}

// ---------------------------------------------------------------- patterns

struct piece_match {
    std::size_t end;
    int count; // literal characters
};

// Matches a piece without '*' at `at`: '?' any character, "\?" a question mark.
std::optional<piece_match> match_here(std::string_view piece, std::string_view path,
                                      std::size_t at) {
    int count = 0;
    for (std::size_t i = 0; i < piece.size(); ++i, ++at) {
        if (at >= path.size()) return std::nullopt;
        if (piece[i] == '?') continue;
        if (piece[i] == '\\' && i + 1 < piece.size() && piece[i + 1] == '?') ++i;
        if (piece[i] != path[at]) return std::nullopt;
        ++count;
    }
    return piece_match{at, count};
}

std::vector<std::string_view> split_stars(std::string_view pattern) {
    std::vector<std::string_view> pieces;
    for (;;) {
        const std::size_t star = pattern.find('*');
        pieces.push_back(pattern.substr(0, star));
        if (star == std::string_view::npos) return pieces;
        pattern.remove_prefix(std::min(pattern.find_first_not_of('*', star), pattern.size()));
    }
}

// How many literal characters matched; 0 for no match. Both texts are lower case.
int match_pattern(std::string_view pattern, std::string_view path) {
    if (pattern.find_first_of("*?") == std::string_view::npos)
        return path.find(pattern) == std::string_view::npos ? 0 : static_cast<int>(pattern.size());
    const auto pieces = split_stars(pattern);
    std::size_t from = 0;
    int count = 0;
    for (std::size_t i = 0; i < pieces.size(); ++i) {
        if (pieces[i].empty()) continue;
        const bool must_end = pieces.size() > 1 && i + 1 == pieces.size();
        std::optional<piece_match> found;
        for (; from <= path.size(); ++from) {
            found = match_here(pieces[i], path, from);
            if (found && (!must_end || found->end == path.size())) break;
            found.reset();
        }
        if (!found) return 0;
        from = found->end;
        count += found->count;
    }
    return count;
}

// A pattern also covers what lies below it or follows it as parameters.
int match_with_followers(const std::string &pattern, std::string_view path) {
    int count = match_pattern(pattern, path);
    if (count > 0 || match_pattern(pattern + "*", path) == 0) return count;
    for (const char *follower : {"\\*", "/*", "\\?*", "&*", "[*"}) {
        count = match_pattern(pattern + follower, path);
        if (count > 0) return count - 1;
    }
    return 0;
}

// ---------------------------------------------------------------- paths

// Resolves "." and ".." and doubled separators, in lower case, so that a spelling can't slip past a
// realm. What follows a "?" isn't resolved.
std::string resolved(std::string_view path) {
    const std::size_t colon = path.find(':');
    if (colon != std::string_view::npos && colon < path.find_first_of("/\\?"))
        path.remove_prefix(colon + 1);
    const std::size_t query = std::min(path.find('?'), path.size());
    std::vector<std::string_view> parts;
    for (std::size_t begin = 0; begin < query;) {
        const std::size_t end = std::min(path.find_first_of("/\\", begin), query);
        const std::string_view part = path.substr(begin, end - begin);
        if (part == "..") {
            if (!parts.empty()) parts.pop_back();
        } else if (!part.empty() && part != ".") {
            parts.push_back(part);
        }
        begin = end + 1;
    }
    std::string result;
    for (const std::string_view part : parts) {
        if (!result.empty()) result += '/';
        result += part;
    }
    if (query > 0 && (path[query - 1] == '/' || path[query - 1] == '\\') && !result.empty())
        result += '/';
    return str_lower_copy(result + std::string(path.substr(query)));
}

int coverage(const web_realm &realm, const std::string &path) {
    // Only the name counts: a ".cgi" among the parameters must not lead to another realm.
    const std::size_t cgi = path.substr(0, path.find('?')).find(".cgi");
    const bool is_cgi = cgi != std::string::npos;
    if (realm.covers_cgi && is_cgi) {
        const std::size_t slash = path.rfind('/', cgi);
        return static_cast<int>(cgi + 4 - (slash == std::string::npos ? 0 : slash));
    }
    if (realm.covers_everything) return static_cast<int>(is_cgi ? cgi + 4 : path.size());
    int best = 0;
    for (const std::string &pattern : realm.patterns)
        best = std::max(best, match_with_followers(str_lower_copy(pattern), path));
    return best;
}

camera_kind kind_of(const std::string &path) {
    const std::string name = path.substr(0, path.find('?'));
    if (name.find(".cgi") == std::string::npos && name.find(".asf") == std::string::npos)
        return camera_kind::neither;
    if (name.find("display_pic") != std::string::npos || name.find("vmd_pic") != std::string::npos)
        return camera_kind::live;
    return name.find("replay_pic") != std::string::npos ? camera_kind::replay
                                                        : camera_kind::neither;
}

std::string value_behind_equals(const std::string &line, std::size_t from) {
    const std::size_t equals = line.find('=', from);
    if (equals == std::string::npos) return {};
    const std::size_t begin = std::min(line.find_first_not_of(" \t", equals + 1), line.size());
    const std::size_t end = line.find_last_not_of(" \t\r\n");
    return end == std::string::npos || end < begin ? "" : line.substr(begin, end - begin + 1);
}

void store_mask(std::uint32_t (&words)[2], const char *name, const std::string &cameras) {
    const std::uint64_t set = list_string_to_mask64(cameras.c_str());
    words[0] = static_cast<std::uint32_t>(set);
    words[1] = static_cast<std::uint32_t>(set >> 32);
    log_printf(LOG_DEBUG, "REALM: set %s cam sysvars: %X %X\n", name, words[1], words[0]);
}

} // namespace

void realm_register_variables() {
    const sv_definition table[] = {
        {"loc_live_cams", SV_UNSIGNED | SV_NO_STORE | SV_INDEXED, local_live_cameras, 4, 2, nullptr,
         "live cameras of the user at this unit's own screen"},
        {"loc_replay_cams", SV_UNSIGNED | SV_NO_STORE | SV_INDEXED, local_replay_cameras, 4, 2,
         nullptr, "replay cameras of the user at this unit's own screen"},
        {"realm_idebug", SV_UNSIGNED | SV_NO_STORE, &debug_matches, 4, 1, nullptr,
         "nonzero: log which access realm matches a request"},
    };
    sv_register(SV_SYSTEM, table);
}

bool realm_read_file(const char *path) {
    const std::string ini = std::string(path) + ".ini";
    if (parse_realm_ini_file(ini.c_str(), parse_web_realm_access)) return true;
    log_printf(LOG_DEBUG, "REALM: Couldn't open realm database file %s\n", ini.c_str());
    log_printf(LOG_DEBUG, "REALM: Attempt to open old name format %s\n", path);
    if (parse_realm_ini_file(path, parse_web_realm_access)) return true;
    log_printf(LOG_DEBUG, "REALM: Couldn't open realm database file %s\n", path);
    return false;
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

realm_match realm_find(const ip_address &peer, const char *path, const char *credentials) {
    const std::string wanted = resolved(path);
    realm_match best;
    int best_count = 0;
    for (const web_realm &realm : realms) {
        const int count = coverage(realm, wanted);
        if (count == 0 || count <= best_count) continue;
        const auth_check check = check_auth(peer, realm.name.c_str(), credentials, kind_of(wanted));
        // Somebody from elsewhere isn't concerned by a realm for local clients, and the other way
        // round; a forbidden realm concerns everybody.
        if (check.result == access_result::forbidden &&
            check.auth != static_cast<int>(auth_type::forbidden))
            continue;
        best_count = count;
        best = {realm.name, check.result, check.auth, check.cameras};
        if (debug_matches != 0)
            log_printf(LOG_DEBUG, "REALM: best matching realm is now %s, with auth_type %d\n",
                       best.realm.c_str(), best.auth);
    }
    if (best.realm.empty()) log_printf(LOG_DEBUG, "REALM: object %s is not authenticated\n", path);
    return best;
}

void realm_set_local_cams(const ip_address &peer, const char *realm, const char *credentials) {
    store_mask(local_live_cameras, "live",
               check_auth(peer, realm, credentials, camera_kind::live).cameras);
    store_mask(local_replay_cameras, "replay",
               check_auth(peer, realm, credentials, camera_kind::replay).cameras);
}

// ---------------------------------------------------------------- cameras of a request

namespace {

struct camera_request {
    std::string others; // the remaining parameters, each with its '&'
    std::uint64_t set = 0;
    int camera = 0;
    bool names_cameras = false;
};

camera_request split_parameters(std::string_view parameters) {
    camera_request request;
    while (!parameters.empty()) {
        const std::size_t end = std::min(parameters.find('&'), parameters.size());
        const std::string each(parameters.substr(0, end));
        parameters.remove_prefix(std::min(end + 1, parameters.size()));
        if (strnicmp(each, "CAM=", 4) == 0) {
            request.camera = std::atoi(each.c_str() + 4);
            request.names_cameras = true;
        } else if (strnicmp(each, "SEQ=", 4) == 0) {
            request.set = std::strtoull(each.substr(4, 16).c_str(), nullptr, 16);
            request.names_cameras = true;
        } else if (!each.empty()) {
            request.others += each + "&";
        }
    }
    return request;
}

} // namespace

std::string realm_filter_camera_params(const char *realm_name, const std::string &request,
                                       const std::string &user_cameras) {
    const std::size_t query = std::min(request.find('?'), request.size());
    const web_realm *realm = realm_name != nullptr ? find_web_realm(realm_name) : nullptr;
    std::string range = "1-999";
    if (realm != nullptr) {
        const camera_kind kind = kind_of(str_lower_copy(request));
        if (kind == camera_kind::neither) return request;
        range = kind == camera_kind::live ? realm->live_cameras : realm->replay_cameras;
    }
    log_printf(LOG_DEBUG, "REALM: starting parameter list %s\n", request.c_str());
    camera_request wanted =
        split_parameters(std::string_view(request).substr(std::min(query + 1, request.size())));
    std::string result = request.substr(0, query) + "?" + wanted.others;
    if (realm == nullptr && !wanted.names_cameras) {
        result.pop_back();
    } else if (wanted.camera <= 64) {
        if (wanted.camera > 0) wanted.set |= std::uint64_t{1} << (wanted.camera - 1);
        wanted.set &= list_string_to_mask64(range.c_str());
        wanted.set &= list_string_to_mask64(user_cameras.c_str());
        char text[40];
        std::snprintf(text, sizeof text, "seq=%llx&cam=0",
                      static_cast<unsigned long long>(wanted.set));
        result += text;
    } else {
        if (!list_string_contains(range.c_str(), wanted.camera)) {
            log_printf(LOG_DEBUG, "REALM: Camera %d not allowed for realm (%s)\n", wanted.camera,
                       range.c_str());
            wanted.camera = 0;
        } else if (!list_string_contains(user_cameras.c_str(), wanted.camera)) {
            log_printf(LOG_DEBUG, "REALM: Camera %d not allowed for user account (%s)\n",
                       wanted.camera, user_cameras.c_str());
            wanted.camera = 0;
        }
        result += "cam=" + std::to_string(wanted.camera);
    }
    log_printf(LOG_DEBUG, "REALM: updated parameter list %s\n", result.c_str());
    return result;
}
