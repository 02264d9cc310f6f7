// The web server's realms: which one covers a path, and which cameras it shows.
#include "web/realms/realms.h"

#include "board/bootwords/bootwords.h"
#include "runtime/encodings/encodings.h"
#include "runtime/logger/logger.h"
#include "runtime/numbers/numbers.h"
#include "runtime/text/text.h"
#include "sysvars/registry/sysvars.h"
#include "web/realms/patterns.h"
#include "web/server/target.h"
#include "web/users/users.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <utility>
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
// There were some, and their file can't be read. The built-in login stands for all of them.
bool realms_are_lost = false;

sv_word local_live_cameras[2];
sv_word local_replay_cameras[2];
sv_word debug_matches;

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

// ---------------------------------------------------------------- which realm

constexpr std::string_view moving_pictures = "display_pic.asf"; // made by a CGI, too

// Where the name of a CGI ends.
std::optional<std::size_t> end_of_cgi(const std::string &name) {
    if (const std::size_t at = name.find(".cgi"); at != std::string::npos) return at + 4;
    if (name.ends_with(moving_pictures)) return name.size();
    return std::nullopt;
}

// The values that forms show and set.
bool is_form(const std::string &name) {
    return name.ends_with(".frm") || name.ends_with(".var");
}

// Whoever may not use the function that shows a file's contents may not fetch the file either.
std::optional<request_text> function_showing(const std::string &name) {
    for (const auto &[ending, function] :
         {std::pair{".par", "replay_pic.cgi"}, std::pair{"seclog.log", "seclog.cgi"}})
        if (name.ends_with(ending)) return request_text{function, std::strlen(function)};
    return std::nullopt;
}

// What a function or a form does depends on its name alone, and whoever asks chooses the folders in
// front of it: they open nothing.
std::optional<request_text> called_function(const request_text &request) {
    const std::string name = request.name();
    const std::size_t begin = name.rfind('/') + 1;
    const std::size_t dot = std::min(name.rfind('.'), name.size());
    const bool is_function =
        name.compare(dot, 4, ".cgi") == 0 || name.ends_with(moving_pictures) || is_form(name);
    if (!is_function) return std::nullopt;
    return request_text{request.text.substr(begin), request.query - begin};
}

// Functions answer with "zr_" in front of their names, too. No realm covers more of them for it.
std::size_t length_of_alias(const std::string &name, std::size_t end_of_function) {
    constexpr std::string_view alias = "zr_";
    const std::size_t begin = name.rfind('/', end_of_function - 1) + 1;
    return name.compare(begin, alias.size(), alias) == 0 ? alias.size() : 0;
}

int coverage(const web_realm &realm, const request_text &request, match_in where) {
    const std::string name = request.name();
    const std::optional<std::size_t> cgi = end_of_cgi(name);
    const std::size_t alias = cgi ? length_of_alias(name, *cgi) : 0;
    if (realm.covers_cgi && cgi) {
        const std::size_t slash = name.rfind('/', *cgi - 1);
        return static_cast<int>(*cgi - alias - (slash == std::string::npos ? 0 : slash));
    }
    if (realm.covers_everything) return static_cast<int>(cgi.value_or(name.size()) - alias);
    // All forms do the same, whatever they are called: only who means forms opens them.
    const bool needs_form = where == match_in::path && is_form(name);
    int best = 0;
    for (const std::string &pattern : realm.patterns)
        if (!needs_form || stristr(pattern, name.substr(name.size() - 4)) != nullptr)
            best = std::max(best, match_pattern(pattern, request, where));
    if (!name.ends_with(moving_pictures)) return best;
    request_text function = request; // whose pictures they are
    function.text.replace(name.size() - 4, 4, ".cgi");
    return std::max(best, coverage(realm, function, where));
}

std::string value_behind_equals(const std::string &line, std::size_t from) {
    const std::size_t equals = line.find('=', from);
    if (equals == std::string::npos) return {};
    const std::size_t begin = std::min(line.find_first_not_of(" \t", equals + 1), line.size());
    const std::size_t end = line.find_last_not_of(" \t\r\n");
    return end == std::string::npos || end < begin ? "" : line.substr(begin, end - begin + 1);
}

void store_mask(sv_word (&words)[2], const char *name, const std::string &cameras) {
    const std::uint64_t set = list_string_to_mask64(cameras.c_str());
    words[0] = static_cast<std::uint32_t>(set);
    words[1] = static_cast<std::uint32_t>(set >> 32);
    log_printf(LOG_DEBUG, "REALM: set %s cam sysvars: %X %X\n", name, words[1].load(),
               words[0].load());
}

} // namespace

void realm_register_variables() {
    const sv_definition table[] = {
        {"loc_live_cams", SV_UNSIGNED | SV_NO_STORE | SV_INDEXED, local_live_cameras, 4, 2, nullptr,
         "Live cameras of the user at this unit's own screen"},
        {"loc_replay_cams", SV_UNSIGNED | SV_NO_STORE | SV_INDEXED, local_replay_cameras, 4, 2,
         nullptr, "Replay cameras of the user at this unit's own screen"},
        {"realm_idebug", SV_UNSIGNED | SV_NO_STORE, &debug_matches, 4, 1, nullptr,
         "Nonzero: log which access realm matches a request"},
    };
    sv_register(SV_SYSTEM, table);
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

namespace {

// One request on its way through the realms.
class contest {
  public:
    contest(const ip_address &peer, const char *path, const char *credentials,
            const char *requested)
        : peer_(peer), requested_(requested), credentials_(credentials),
          request_(resolved_request(path)) {}

    realm_match decide() const {
        if (const auto function = called_function(request_)) {
            realm_match match = decide(*function);
            if (!match.realm.empty()) return match;
        }
        return decide(request_);
    }

  private:
    struct best_match {
        int count = 0;
        realm_match match;
        bool covers_everything = false;
        bool needs_login() const {
            return count > 0 && match.auth != static_cast<int>(auth_type::none);
        }
    };

    realm_match decide(const request_text &request) const {
        best_match best;
        for (const web_realm &realm : realms)
            take(best, realm, coverage(realm, request, match_in::path));
        if (best.count == 0 || best.covers_everything) {
            best_match closer;
            if (const auto function = function_showing(request.name()))
                for (const web_realm &realm : realms)
                    take(closer, realm, coverage(realm, *function, match_in::path));
            // Forms are as good as a CGI, also where all pages are open.
            else if (is_form(request.name()) && !best.needs_login())
                for (const web_realm &realm : realms) take(closer, realm, realm.covers_cgi ? 1 : 0);
            if (closer.count > 0) best = closer;
        }
        if (best.match.result != access_result::allowed) return best.match;
        // A realm for certain parameters may ask for its own login, but opens nothing.
        for (const web_realm &realm : realms) {
            if (coverage(realm, request, match_in::anywhere) <= best.count) continue;
            const auto also = check(realm);
            if (also && also->result != access_result::allowed) return *also;
        }
        return best.match;
    }

    // The first of the realms with the highest count wins.
    void take(best_match &best, const web_realm &realm, int count) const {
        if (count <= best.count) return;
        if (const auto checked = check(realm)) best = {count, *checked, realm.covers_everything};
    }

    // Nothing when the realm doesn't concern this client: one for local clients isn't there for
    // somebody from elsewhere, and the other way round. A forbidden realm concerns everybody.
    std::optional<realm_match> check(const web_realm &realm) const {
        const auth_check found =
            check_auth(peer_, realm.name.c_str(), credentials_, camera_kind::neither, requested_);
        if (found.result == access_result::forbidden &&
            found.auth != static_cast<int>(auth_type::forbidden))
            return std::nullopt;
        if (debug_matches != 0)
            log_printf(LOG_DEBUG, "REALM: best matching realm is now %s, with auth_type %d\n",
                       realm.name.c_str(), found.auth);
        return realm_match{realm.name, found.result, found.auth};
    }

    const ip_address &peer_;
    const char *requested_;
    const char *credentials_;
    const request_text request_;
};

} // namespace

static realm_match check_built_in_login(const char *credentials) {
    realm_match match{"Built-in login", access_result::credentials_needed,
                      static_cast<int>(auth_type::basic)};
    const std::string login = web_base64_decode(credentials != nullptr ? credentials : "");
    const std::size_t colon = login.find(':');
    if (colon != std::string::npos && is_built_in_password(login.substr(colon + 1)))
        match.result = access_result::allowed;
    return match;
}

realm_match realm_find(const ip_address &peer, const char *path, const char *credentials,
                       const char *requested) {
    if (realms_are_lost) return check_built_in_login(credentials);
    const char *const asked_for = requested != nullptr ? requested : path;
    realm_match best = contest(peer, path, credentials, asked_for).decide();
    if (best.realm.empty()) // its parameters may be secrets
        log_printf(LOG_DEBUG, "REALM: object %s is not authenticated\n",
                   resolved_request(path).name().c_str());
    return best;
}

void realm_set_local_cams(const ip_address &peer, const char *realm, const char *credentials) {
    store_mask(local_live_cameras, "live",
               check_auth(peer, realm, credentials, camera_kind::live).cameras);
    store_mask(local_replay_cameras, "replay",
               check_auth(peer, realm, credentials, camera_kind::replay).cameras);
}

// ---------------------------------------------------------------- cameras of a request

std::uint64_t realm_cameras(camera_kind kind, const std::string &realm,
                            const std::string &user_cameras) {
    const web_realm *const found = find_web_realm(realm);
    const std::uint64_t of_user = list_string_to_mask64(user_cameras);
    if (found == nullptr) return of_user;
    return of_user & list_string_to_mask64(kind == camera_kind::live ? found->live_cameras
                                                                     : found->replay_cameras);
}

namespace {

struct camera_request {
    std::string others; // the remaining parameters, each with its '&'
    mask64 set = 0;
    int camera = 0;
    bool names_cameras = false;
};

camera_request split_parameters(std::string_view parameters) {
    camera_request request;
    for (const std::string &each : str_split(parameters, '&')) {
        if (strnicmp(each, "CAM=", 4) == 0) {
            request.camera = std::atoi(each.c_str() + 4);
            request.names_cameras = true;
        } else if (strnicmp(each, "SEQ=", 4) == 0 || strnicmp(each, "CAMMASK=", 8) == 0) {
            request.set = std::strtoull(each.substr(each.find('=') + 1, 16).c_str(), nullptr, 16);
            request.names_cameras = true;
        } else if (!each.empty()) {
            request.others += each + "&";
        }
    }
    return request;
}

} // namespace

std::string realm_filter_camera_params(const std::string &realm_name, std::string_view parameters,
                                       const std::string &user_cameras, camera_kind kind,
                                       std::string_view own) {
    log_printf(LOG_DEBUG, "REALM: starting parameter list %s\n",
               loggable("?" + std::string(parameters)).c_str());
    const web_realm *const realm = find_web_realm(realm_name);
    const std::string range = realm == nullptr            ? "1-999"
                              : kind == camera_kind::live ? realm->live_cameras
                                                          : realm->replay_cameras;
    camera_request wanted = split_parameters(parameters);
    if (!wanted.names_cameras) wanted.set = mask64_from_hex(own);
    std::string result = wanted.others;
    if (realm == nullptr && !wanted.names_cameras) {
        if (!result.empty()) result.pop_back();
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
    log_printf(LOG_DEBUG, "REALM: updated parameter list %s\n", loggable("?" + result).c_str());
    return result;
}
