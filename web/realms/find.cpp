// Which realm decides about a request.
#include "web/realms/realms.h"

#include "fs/paths/paths.h"
#include "runtime/encodings/encodings.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "web/http/internal.h"
#include "web/realms/patterns.h"
#include "web/realms/webrealms.h"
#include "web/server/files.h"
#include "web/users/users.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

namespace {

// ---------------------------------------------------------------- what is asked for

// In all the ways in which a realm may name it. Realms that cover everything cover the first one.
using subject = std::vector<request_text>;

request_text plain_request(const std::string &name) {
    return {name, name.size()};
}

// The values that forms show and set.
bool is_form(const std::string &name) {
    return name.ends_with(".frm") || name.ends_with(".var");
}

bool is_function(const std::string &path) {
    const std::string name = path.substr(path.find_last_of("/\\", path.find('?')) + 1);
    const std::string called = name.substr(0, name.find('?'));
    const std::size_t dot = std::min(called.rfind('.'), called.size());
    return strnicmp(std::string_view(called).substr(dot), ".cgi", 4) == 0 ||
           cgi_find(called) != nullptr;
}

// Functions answer with "zr_" in front of their names, too, and some with another extension. Who
// names the ".cgi" means them all.
subject names_of_function(const request_text &request) {
    const std::string name = request.name();
    const std::size_t begin = name.rfind('/') + 1;
    std::string plain = name.substr(begin);
    if (plain.starts_with("zr_")) plain.erase(0, 3);
    plain = name.substr(0, begin) + plain.substr(0, plain.rfind('.')) + ".cgi";
    return {{plain + request.text.substr(request.query), plain.size()}, request};
}

// What a function or a form does depends on its name alone, and whoever asks chooses the folders in
// front of it: they open nothing.
request_text without_folders(const request_text &request) {
    const std::size_t begin = request.name().rfind('/') + 1;
    return {request.text.substr(begin), request.query - begin};
}

// "/mdd0/maps" for "maps", and where a drive has a letter also for "c/maps".
std::string path_on_drive(std::string_view path) {
    std::string found = drive_path(path);
    const std::string drive = found.substr(0, found.find('/', 1));
    for (const auto &[name, target] : fs_get_lognames())
        if (stricmp(name, drive) == 0) return found.replace(0, drive.size(), target);
    return found;
}

subject names_of_file(const request_text &request) {
    const std::string parameters = request.text.substr(request.query);
    const std::string path = path_on_drive(request.name());
    const std::string pages = path_on_drive("");
    subject names{resolved_request(path + parameters), request};
    if (strnicmp(path, pages, pages.size()) == 0)
        names.push_back(resolved_request(path.substr(pages.size()) + parameters));
    return names;
}

// What follows the folders.
std::string own_name(const std::string &name) {
    return name.substr(name.rfind('/') + 1);
}

// Whoever may not use the function that shows a file's contents may not fetch the file either.
std::optional<subject> function_showing(const std::string &name) {
    for (const auto &[ending, function] :
         {std::pair{".par", "replay_pic.cgi"}, std::pair{"seclog.log", "seclog.cgi"}})
        if (name.ends_with(ending)) return subject{plain_request(function)};
    for (const auto &[folder, function] :
         {std::pair{"/text/", "display_text.cgi"}, std::pair{"/sql/", "sqlite.cgi"}})
        if (name.find(folder) != std::string::npos) return subject{plain_request(function)};
    return std::nullopt;
}

// Nor does he get the same from a function that no realm names: copies of recordings, or pictures
// that are on their way to a group.
std::optional<subject> function_like(const std::string &name) {
    for (const auto &[function, known] : {std::pair{"manual_archive.cgi", "replay_pic.cgi"},
                                          std::pair{"mcastdisplaypic.cgi", "display_pic.cgi"}})
        if (own_name(name) == function) return subject{plain_request(known)};
    return std::nullopt;
}

// Lists of recordings are for viewers; the same function erases them, or takes their protection.
bool only_lists_recordings(const request_text &request) {
    const auto given = str_split(request.text.substr(request.query), '&');
    return std::ranges::all_of(given, [](std::string_view each) {
        if (each.starts_with('?')) each.remove_prefix(1);
        return !each.starts_with("mode=") || each == "mode=read";
    });
}

// Functions that change the unit, show its settings as forms do, or send its community to a machine
// that the browser names.
bool acts_as_form(const request_text &request) {
    constexpr std::string_view functions[] = {
        "aoe_mgr.cgi",  "aoe_super.cgi", "bitmap.cgi",    "eventadd.cgi",      "eventmod.cgi",
        "hmac_set.cgi", "mci.cgi",       "priv_mask.cgi", "snmp_get.cgi",      "snmp_walk.cgi",
        "sqlite.cgi",   "upgrade.cgi",   "variable.cgi",  "vidcfg_upgrade.cgi"};
    const std::string name = own_name(request.name());
    return std::ranges::find(functions, name) != std::end(functions) ||
           (name == "vparts.cgi" && !only_lists_recordings(request));
}

// ---------------------------------------------------------------- what a realm covers

int length(const request_text &request) {
    return static_cast<int>(request.query);
}

int coverage(const web_realm &realm, const subject &asked, match_in where) {
    const std::string name = asked.front().name();
    const std::size_t cgi = name.find(".cgi");
    const std::size_t end = cgi == std::string::npos ? name.size() : cgi + 4;
    if (realm.covers_cgi && cgi != std::string::npos) {
        const std::size_t slash = name.rfind('/', cgi);
        return static_cast<int>(end - (slash == std::string::npos ? 0 : slash));
    }
    if (realm.covers_everything) return static_cast<int>(end);
    // All forms do the same, whatever they are called: only who means forms opens them.
    const bool needs_form = where == match_in::path && is_form(name);
    int best = 0;
    for (const std::string &pattern : realm.patterns)
        if (!needs_form || stristr(pattern, name.substr(name.size() - 4)) != nullptr)
            for (const request_text &each : asked) {
                const int count = match_pattern(pattern, each, where);
                // Whoever covers the whole of one name covers the others.
                const bool is_whole = where == match_in::path && count > 0 && count >= length(each);
                best = std::max({best, count, is_whole ? static_cast<int>(end) : 0});
            }
    return best;
}

// All forms do the same, so who protects any form protects those that nobody names.
request_text any_form() {
    return resolved_request("a.frm?a=1");
}

int coverage_of_forms(const web_realm &realm) {
    const int by_cgi = realm.covers_cgi ? 1 : 0;
    if (realm.covers_everything) return by_cgi;
    return std::max(by_cgi, coverage(realm, {any_form()}, match_in::path));
}

// ---------------------------------------------------------------- the decision

// One request on its way through the realms.
class contest {
  public:
    contest(const ip_address &peer, const char *path, const char *credentials, const char *method,
            bool counts_all)
        : peer_(peer), path_(path), credentials_(credentials), method_(method),
          counts_all_(counts_all), request_(resolved_request(path)) {}

    realm_match decide() const {
        const bool calls_function = is_function(path_);
        if (!calls_function && !is_form(request_.name())) return decide(names_of_file(request_));
        const request_text own = without_folders(request_);
        realm_match match = decide(calls_function ? names_of_function(own) : subject{own});
        if (!match.realm.empty()) return match;
        return decide(calls_function ? names_of_function(request_) : subject{request_});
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

    realm_match decide(const subject &asked) const {
        best_match best;
        for (const web_realm &realm : web_realms())
            take(best, realm, coverage(realm, asked, match_in::path));
        const std::string name = asked.front().name();
        const bool is_general = best.count == 0 || best.covers_everything;
        const bool is_open = !best.needs_login();
        const bool is_as_form =
            is_general && is_open && (is_form(name) || acts_as_form(asked.front()));
        best_match closer;
        const auto look_for = [&](const subject &function) {
            for (const web_realm &realm : web_realms())
                take(closer, realm, coverage(realm, function, match_in::path));
        };
        if (const auto shown = function_showing(name); shown && (is_general || is_open))
            look_for(*shown);
        else if (is_open && name.find("/dbase/") != std::string::npos)
            look_for({plain_request("events.cgi")});
        else if (const auto like = function_like(name); like && is_general && is_open)
            look_for(*like);
        // Forms are as good as a CGI, also where all pages are open.
        else if (is_as_form)
            for (const web_realm &realm : web_realms())
                take(closer, realm, coverage_of_forms(realm));
        if (closer.count > 0) best = closer;
        if (best.match.result != access_result::allowed) return best.match;
        // A realm for certain parameters, or for "frm", may ask for its own login, but opens
        // nothing.
        subject named = asked;
        if (is_as_form) named.push_back(any_form());
        for (const web_realm &realm : web_realms()) {
            if (realm.covers_everything) continue;
            if (coverage(realm, named, match_in::anywhere) <= best.count) continue;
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
        const realm_match found =
            check_auth(peer_, realm.name.c_str(), credentials_, path_, method_);
        if (found.result == access_result::forbidden &&
            found.auth != static_cast<int>(auth_type::forbidden))
            return std::nullopt;
        if (found.bars_strangers && !counts_all_) return std::nullopt;
        if (realm_debug())
            log_printf(LOG_DEBUG, "REALM: best matching realm is now %s, with auth_type %d\n",
                       realm.name.c_str(), found.auth);
        return found;
    }

    const ip_address &peer_;
    const char *path_;
    const char *credentials_;
    const char *method_;
    const bool counts_all_; // also realms that only bar strangers
    const request_text request_;
};

realm_match check_built_in_login(const char *credentials) {
    realm_match match{built_in_login, access_result::credentials_needed,
                      static_cast<int>(auth_type::basic)};
    const std::string login = web_base64_decode(credentials != nullptr ? credentials : "");
    const std::size_t colon = login.find(':');
    if (colon == std::string::npos || !is_built_in_password(login.substr(colon + 1))) return match;
    match.result = access_result::allowed;
    match.user = login.substr(0, colon);
    return match;
}

} // namespace

realm_match realm_find(const ip_address &peer, const char *path, const char *credentials,
                       const char *method) {
    if (web_realms_are_lost()) return check_built_in_login(credentials);
    if (!realms_are_defined()) return {};
    realm_match best = contest(peer, path, credentials, method, false).decide();
    // Realms that only bar strangers take nothing from those who log in to another one.
    if (best.result == access_result::allowed && best.user == http_no_user)
        best = contest(peer, path, credentials, method, true).decide();
    if (best.realm.empty()) // its parameters may be secrets
        log_printf(LOG_DEBUG, "REALM: object %s is not authenticated\n",
                   resolved_request(path).name().c_str());
    return best;
}

bool realm_admits_unit(const ip_address &peer, const char *path) {
    const realm_match match = realm_find(peer, path, nullptr);
    return match.result == access_result::allowed || match.bars_strangers;
}
