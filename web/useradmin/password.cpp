// Users change their own passwords.
#include "web/server/target.h"
#include "web/useradmin/internal.h"

#include "runtime/logger/logger.h"

namespace {

const char *text_of(admin_error error) {
    switch (error) {
    case admin_error::unknown_user: return "A user name must be supplied.";
    case admin_error::bad_password: return "The new password is invalid.";
    case admin_error::wrong_password:
        return "The supplied username/password combination was invalid.";
    case admin_error::not_stored: return "Request submission failed.";
    default: return "Invalid submission.";
    }
}

admin_error change_password(user_realm &realm, const std::string &name,
                            const std::string &old_password, const std::string &new_password,
                            bool &is_changed) {
    if (name.empty()) return admin_error::unknown_user;
    user_record *user = user_find(realm, name);
    if (user == nullptr) {
        log_printf(LOG_DEBUG, "USERACC: Unable to locate user - >%s<\n", loggable(name).c_str());
        return admin_error::wrong_password;
    }
    const std::string digest = digest_of(realm, new_password, user->salt);
    if (digest.size() != digest_length) {
        log_printf(LOG_DEBUG, "USERACC: New password incorrect length - >%s<\n",
                   loggable(name).c_str());
        return admin_error::bad_password;
    }
    if (!same_digest(digest_of(realm, old_password, user->salt), user->hash)) {
        log_printf(LOG_DEBUG, "USERACC: Username/Password unknown - >%s<\n",
                   loggable(name).c_str());
        return admin_error::wrong_password;
    }
    is_changed = !same_digest(digest, user->hash);
    user->hash = digest;
    return admin_error::none;
}

} // namespace

void pwdchange_page(const http_request &request) {
    bool is_changed = false;
    const admin_error error = change_users(argument(request, "realm"), [&](user_realm &realm) {
        return change_password(realm, argument(request, "user"), argument(request, "oldpassword"),
                               argument(request, "newpassword"), is_changed);
    });
    if (argument(request, "format") == "csv") {
        static_cast<void>(http_respond(request.socket, answer_type("csv"), ""));
        return;
    }
    const char *message = error != admin_error::none ? text_of(error)
                          : is_changed               ? "The password has been changed."
                                                     : "Account details unchanged.";
    static_cast<void>(
        send_message_page(request.socket, "Password Change", error == admin_error::none, message));
}
