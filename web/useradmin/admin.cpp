// Accounts are added, changed and deleted.
#include "web/server/target.h"
#include "web/useradmin/internal.h"

#include "runtime/logger/logger.h"
#include "runtime/numbers/numbers.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace {

constexpr std::size_t longest_name = 32;

enum class action : int { unchanged, password, details, added, deleted };

const char *text_of(action done) {
    switch (done) {
    case action::unchanged: return "Account details unchanged.";
    case action::password: return "The password has been changed.";
    case action::details: return "The account details have been changed.";
    case action::added: return "The account has been added.";
    case action::deleted: return "The account has been deleted.";
    }
    return "";
}

const char *text_of(admin_error error) {
    switch (error) {
    case admin_error::unknown_user: return "User not found.";
    case admin_error::bad_name: return "The new username is invalid.";
    case admin_error::bad_password: return "A valid password must be supplied.";
    case admin_error::password_missing:
        return "A password must be supplied when adding a user or changing a username.";
    case admin_error::login_missing:
        return "Accounts are changed by somebody who has logged in, or at the unit itself.";
    case admin_error::not_stored: return "Request submission failed.";
    default: return "Invalid submission.";
    }
}

struct wanted_account {
    std::string user; // empty: a new one
    std::string username;
    std::string password;
    std::string live_range;
    std::string live_mask;
    std::string replay_range;
    std::string replay_mask;
    bool remove;

    explicit wanted_account(const http_request &request)
        : user(argument(request, "user")), username(argument(request, "username")),
          password(argument(request, "password")), live_range(argument(request, "livecamrange")),
          live_mask(argument(request, "livecams")),
          replay_range(argument(request, "replaycamrange")),
          replay_mask(argument(request, "replaycams")),
          remove(std::atoi(argument(request, "delete").c_str()) != 0) {}
};

// The name stands in a line of the store and in logs.
bool is_name(const std::string &name) {
    return !name.empty() && name.size() <= longest_name &&
           std::ranges::none_of(name, [](char c) { return (c >= 0 && c < ' ') || c == 127; });
}

// A list ("1-4,7") wins over the older mask of hexadecimal digits. True when it changed.
bool take_cameras(std::string &cameras, const std::string &range, const std::string &mask,
                  const char *kind) {
    std::string list = cameras;
    if (range != "Undefined") {
        log_printf(LOG_DEBUG, "USERACC: useradmin.cgi client specified new-style %srange\n", kind);
        list = range;
        std::erase_if(list, [](char c) {
            return std::string_view("0123456789-, ").find(c) == std::string_view::npos;
        });
    } else if (!mask.empty()) {
        log_printf(LOG_DEBUG, "USERACC: useradmin.cgi client specified old-style %ss mask\n", kind);
        list = mask64_to_list_string(mask64_from_hex(mask));
    }
    return std::exchange(cameras, list) != list;
}

admin_error change_account(user_realm &realm, const wanted_account &wanted, action &done) {
    user_record *user = user_find(realm, wanted.user);
    if (user == nullptr) {
        log_printf(LOG_DEBUG, "USERACC: Unable to locate user - >%s<\n",
                   loggable(wanted.user).c_str());
        return admin_error::unknown_user;
    }
    if (wanted.remove) {
        realm.users.erase(realm.users.begin() + (user - realm.users.data()));
        done = action::deleted;
        return admin_error::none;
    }
    // The present password needs the present salt, also when that is none.
    if (!wanted.password.empty() && user->salt.empty() && realm.auth < auth_type::digest)
        user->salt = user_salt_new();
    const std::string digest = digest_of(realm, wanted.password, user->salt);
    if (!digest.empty() && digest.size() != digest_length) return admin_error::bad_password;
    if (!wanted.username.empty() && wanted.username != wanted.user) {
        if (!is_name(wanted.username) || user_find(realm, wanted.username) != nullptr)
            return admin_error::bad_name;
        if (digest.empty()) {
            log_printf(LOG_DEBUG, "USERACC: Cannot change username without password - >%s<\n",
                       loggable(wanted.user).c_str());
            return admin_error::password_missing;
        }
        user->name = wanted.username;
        done = action::details;
    }
    if (!digest.empty() && !same_digest(digest, user->hash)) {
        user->hash = digest;
        if (done == action::unchanged) done = action::password;
    }
    const bool live =
        take_cameras(user->live_cameras, wanted.live_range, wanted.live_mask, "livecam");
    const bool replay =
        take_cameras(user->replay_cameras, wanted.replay_range, wanted.replay_mask, "replaycam");
    if (live || replay) done = action::details;
    return admin_error::none;
}

admin_error add_account(user_realm &realm, const wanted_account &wanted, action &done) {
    if (!is_name(wanted.username)) {
        log_printf(LOG_DEBUG, "USERACC: Attempt to create user with invalid username\n");
        return admin_error::bad_name;
    }
    user_record user;
    user.name = wanted.username;
    if (realm.auth < auth_type::digest) user.salt = user_salt_new();
    user.hash = digest_of(realm, wanted.password, user.salt);
    if (user.hash.size() != digest_length) {
        log_printf(LOG_DEBUG, "USERACC: Attempt to create user with invalid password\n");
        return admin_error::password_missing;
    }
    if (wanted.remove) {
        log_printf(LOG_DEBUG, "USERACC: Attempt to delet no existant uesr\n");
        return admin_error::nobody_to_delete;
    }
    if (user_find(realm, user.name) != nullptr) {
        log_printf(LOG_DEBUG, "USERACC: Attempt to create user with existing name %s\n",
                   loggable(user.name).c_str());
        return admin_error::bad_name;
    }
    take_cameras(user.live_cameras, wanted.live_range, wanted.live_mask, "livecam");
    take_cameras(user.replay_cameras, wanted.replay_range, wanted.replay_mask, "replaycam");
    realm.users.push_back(std::move(user));
    done = action::added;
    return admin_error::none;
}

// A unit without access realms shows its pages to everybody. Consoles that ask for a login are safe
// from strangers all the same.
bool may_change(const http_request &request) {
    return request.user != http_no_user || request.peer == ip_address{127, 0, 0, 1};
}

} // namespace

void useradmin_page(const http_request &request) {
    const wanted_account wanted(request);
    action done = action::unchanged;
    const admin_error error = change_users(argument(request, "realm"), [&](user_realm &realm) {
        if (!realm.users.empty() && !may_change(request)) return admin_error::login_missing;
        return wanted.user.empty() ? add_account(realm, wanted, done)
                                   : change_account(realm, wanted, done);
    });
    const bool is_done = error == admin_error::none;
    if (argument(request, "format") == "csv")
        static_cast<void>(
            http_respond(request.socket, answer_type("csv"), is_done ? "OK" : "FAIL"));
    else
        static_cast<void>(send_message_page(request.socket, "User Admin", is_done,
                                            is_done ? text_of(done) : text_of(error)));
}
