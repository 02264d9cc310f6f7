// Which cameras a user may see: those that he was given, of those that his realm shows.
#include "web/realms/realms.h"

#include "runtime/logger/logger.h"
#include "runtime/numbers/numbers.h"
#include "runtime/text/text.h"
#include "sysvars/registry/sysvars.h"
#include "web/realms/webrealms.h"
#include "web/server/target.h"
#include "web/users/users.h"

#include <cstdlib>
#include <utility>

namespace {

// Reaches beyond 64, because realm_filter_camera_params checks higher camera numbers against the
// list and not against a mask.
constexpr const char *all_cameras = "1-999";

sv_word local_live_cameras[2];
sv_word local_replay_cameras[2];
sv_word debug_matches;

// Splits the 64 cameras into two words: words[0] holds cameras 1 to 32, words[1] holds 33 to 64.
void store_mask(sv_word (&words)[2], const char *name, const std::string &cameras) {
    const std::uint64_t set = list_string_to_mask64(cameras.c_str());
    words[0] = static_cast<std::uint32_t>(set);
    words[1] = static_cast<std::uint32_t>(set >> 32);
    log_printf(LOG_DEBUG, "REALM: set %s cam sysvars: %X %X\n", name, words[1].load(),
               words[0].load());
}

// The record is reached through `held`, so callers keep that in scope for as long as they use the
// pointer. Null when either the realm or the user is missing.
const user_record *find(const accounts &held, const std::string &realm, const std::string &user) {
    user_realm *const found = user_realm_find(held, realm, false);
    return found != nullptr ? user_find(*found, user) : nullptr;
}

std::string cameras_of(const accounts &held, const std::string &realm, const std::string &user,
                       camera_kind kind) {
    const user_record *const record = find(held, realm, user);
    // Without an account, all cameras go to requests that carry no user and to the built-in login;
    // another name that isn't found gets an empty list, which means none.
    if (record == nullptr)
        return user == http_no_user || realm == built_in_login ? all_cameras : "";
    // Where only strangers are barred everybody saw all cameras before, and nobody was given any.
    const bool has_none = record->live_cameras.empty() && record->replay_cameras.empty();
    // The realm can't be null here, since the record was just found in it.
    if (has_none && user_realm_find(held, realm, false)->bars_strangers) return all_cameras;
    return kind == camera_kind::live ? record->live_cameras : record->replay_cameras;
}

// A realm that isn't found limits nothing, which leaves the user's own list as the limit.
std::string shown_by(const std::string &realm, camera_kind kind) {
    const web_realm *const found = find_web_realm(realm);
    return found != nullptr ? found->cameras(kind) : all_cameras;
}

} // namespace

bool realm_debug() {
    return debug_matches != 0;
}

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

std::string realm_user_cameras(const std::string &realm, const std::string &user,
                               camera_kind kind) {
    const accounts held;
    return cameras_of(held, realm, user, kind);
}

void realm_set_local_cams(const std::string &realm, const std::string &user) {
    store_mask(local_live_cameras, "live", realm_user_cameras(realm, user, camera_kind::live));
    store_mask(local_replay_cameras, "replay",
               realm_user_cameras(realm, user, camera_kind::replay));
}

// Remembers the hash that the account has at the start, for is_over to compare with.
realm_visit::realm_visit(std::string realm, std::string user)
    : realm_(std::move(realm)), user_(std::move(user)) {
    const accounts held;
    if (const user_record *const record = find(held, realm_, user_)) hash_ = record->hash;
}

// A visit ends when the account's hash changes, as with a new password, or when the account goes:
// a missing record compares as an empty hash.
bool realm_visit::is_over() const {
    const accounts held;
    const user_record *const record = find(held, realm_, user_);
    return (record != nullptr ? record->hash : "") != hash_;
}

// Both lists have to name a camera: a user with 1-8 in a realm that shows 5-12 gets 5 to 8. A
// visit that is over gets none.
std::uint64_t realm_visit::cameras(camera_kind kind) const {
    if (is_over()) return 0;
    const accounts held;
    return list_string_to_mask64(cameras_of(held, realm_, user_, kind)) &
           list_string_to_mask64(shown_by(realm_, kind));
}

// ---------------------------------------------------------------- cameras of a request

namespace {

struct camera_request {
    std::string others; // the remaining parameters, each with its '&'
    mask64 set = 0;
    int camera = 0;
    bool names_cameras = false;
};

// Takes the camera parameters out and keeps the rest in order. "fps=2&CAM=3&seq=0xF" gives others
// "fps=2&", camera 3 and the mask F. When a mask is named twice, as "seq" or "cammask", the last
// one holds.
camera_request split_parameters(std::string_view parameters) {
    camera_request request;
    for (const std::string &each : str_split(parameters, '&')) {
        if (strnicmp(each, "CAM=", 4) == 0) {
            request.camera = std::atoi(each.c_str() + 4);
            request.names_cameras = true;
        } else if (strnicmp(each, "SEQ=", 4) == 0 || strnicmp(each, "CAMMASK=", 8) == 0) {
            const std::string digits = each.substr(each.find('=') + 1);
            // The digits go to mask64_from_hex without their "0x".
            request.set =
                mask64_from_hex(strnicmp(digits, "0x", 2) == 0 ? digits.substr(2) : digits);
            request.names_cameras = true;
        } else if (!each.empty()) {
            request.others += each + "&";
        }
    }
    return request;
}

} // namespace

// Rewrites a request's parameters so that they name just the cameras that both realm and user
// allow. With 1-8 allowed, "fps=2&cam=3" becomes "fps=2&seq=4&cam=0": cameras up to 64 travel as a
// mask, higher ones by number.
std::string realm_filter_camera_params(const std::string &realm, std::string_view parameters,
                                       const std::string &user_cameras, camera_kind kind,
                                       std::string_view own) {
    log_printf(LOG_DEBUG, "REALM: starting parameter list %s\n",
               loggable("?" + std::string(parameters)).c_str());
    const std::string range = shown_by(realm, kind);
    camera_request wanted = split_parameters(parameters);
    // `own` stands in only when the request names no camera at all; a "cam=0" already counts as
    // naming.
    if (!wanted.names_cameras) wanted.set = mask64_from_hex(own);
    std::string result = wanted.others;
    if (realm.empty() && !wanted.names_cameras) {
        // Each kept parameter brought its '&', and here nothing follows the last one.
        if (!result.empty()) result.pop_back();
    } else if (wanted.camera <= 64) {
        // A single camera joins the mask as bit camera - 1. Zero and negative numbers add nothing,
        // and those above 64, which have no bit, take the other branch.
        if (wanted.camera > 0) mask64_set_bit(wanted.set, static_cast<unsigned>(wanted.camera - 1));
        const mask64 allowed = list_string_to_mask64(range) & list_string_to_mask64(user_cameras);
        result +=
            str_printf("seq=%llx&cam=0", static_cast<unsigned long long>(wanted.set & allowed));
    } else {
        // The realm's list is asked first, then the user's. A refusal leaves "cam=0" beside
        // "seq=0", so that the request names no camera; a mask that came with it is dropped in
        // either case.
        if (!list_string_contains(range, wanted.camera)) {
            log_printf(LOG_DEBUG, "REALM: Camera %d not allowed for realm (%s)\n", wanted.camera,
                       range.c_str());
            wanted.camera = 0;
        } else if (!list_string_contains(user_cameras, wanted.camera)) {
            log_printf(LOG_DEBUG, "REALM: Camera %d not allowed for user account (%s)\n",
                       wanted.camera, user_cameras.c_str());
            wanted.camera = 0;
        }
        result += "seq=0&cam=" + std::to_string(wanted.camera);
    }
    log_printf(LOG_DEBUG, "REALM: updated parameter list %s\n", loggable("?" + result).c_str());
    return result;
}
