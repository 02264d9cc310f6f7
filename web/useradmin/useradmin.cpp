#include "web/useradmin/useradmin.h"

#include "net/netboot/netboot.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "runtime/text/text.h"
#include "web/server/target.h"
#include "web/useradmin/internal.h"

namespace {

constexpr cgi_argument admin_arguments[] = {
    {"realm"},
    {"user"},
    {"username"},
    {"password"},
    {"format", "html"},
    {"livecams"},
    {"replaycams"},
    {"delete", "0"},
    {"livecamrange", "Undefined"},
    {"replaycamrange", "Undefined"},
};
constexpr cgi_argument password_arguments[] = {
    {"realm"}, {"user"}, {"oldpassword"}, {"newpassword"}, {"format", "html"}};
constexpr cgi_argument realm_arguments[] = {{"listlength", "0"}, {"format", "csv"}};
constexpr cgi_argument user_arguments[] = {
    {"realm"}, {"listlength", "0"}, {"format", "csv"}, {"rangeformat", "mask"}};

} // namespace

void useradmin_init() {
    cgi_add("useradmin.cgi", camera_kind::neither, useradmin_page, admin_arguments);
    cgi_add("pwdchange.cgi", camera_kind::neither, pwdchange_page, password_arguments);
    cgi_add("realmdetails.cgi", camera_kind::neither, realmdetails_page, realm_arguments);
    cgi_add("userdetails.cgi", camera_kind::neither, userdetails_page, user_arguments);
}

std::string argument(const http_request &request, std::string_view name) {
    const std::string &text = request.value(name);
    const std::size_t opening = text.find('"');
    const std::size_t closing =
        opening == std::string::npos ? opening : text.find('"', opening + 1);
    return closing == std::string::npos ? text : text.substr(opening + 1, closing - opening - 1);
}

std::string answer_type(const std::string &format) {
    return http_text_type(format == "html" ? "text/html" : "text/plain");
}

int send_message_page(int socket, const char *title, bool changed, const char *message) {
    const std::string page = "<html><head><title>" + std::string(title) +
                             "</title>\n<style>body { font-family: sans-serif; }</style>\n"
                             "<script>var AdminChanged=" +
                             (changed ? "false" : "true") + "</script></head>\n<body><p>" +
                             message + "</p></body></html>\n";
    return http_respond(socket, answer_type("html"), page);
}

// Realm files are read at every start, and nobody comes back through them.
static void remember_deleted(user_realm &realm, const user_realm &before) {
    for (const user_record &each : before.users)
        if (each.in_file && user_find(realm, each.name) == nullptr)
            realm.deleted.push_back(each.name);
    std::erase_if(realm.deleted,
                  [&](const std::string &name) { return user_find(realm, name) != nullptr; });
}

admin_error change_users(const std::string &realm_name, const user_change &change) {
    // Who undoes a change that can't be stored must not undo another one with it.
    static os_mutex changing("useradmin");
    const os_mutex_guard alone(changing);
    user_realm before;
    {
        const accounts held;
        if (!held.loaded()) return admin_error::not_stored;
        user_realm *realm = user_realm_find(held, realm_name, false);
        if (realm == nullptr) {
            log_printf(LOG_DEBUG, "USERACC: Realm unknown - >%s<\n", loggable(realm_name).c_str());
            return admin_error::unknown_realm;
        }
        before = *realm;
        if (const admin_error error = change(*realm); error != admin_error::none) {
            *realm = std::move(before);
            return error;
        }
        remember_deleted(*realm, before);
        for (user_record &each : realm->users) {
            const user_record *const old = user_find(before, each.name);
            if (old == nullptr || *old != each) each.is_as_in_file = false;
        }
    }
    write_users();
    if (users_are_stored()) {
        netboot_take_along("etc/USER.DB", users_changed_here());
        return admin_error::none;
    }
    const accounts held;
    user_realm &realm = *user_realm_find(held, realm_name, true);
    // Who was deleted is shut out all the same, and stays so once the unit's own card is back. But
    // a realm without users lets others in.
    if (realm.users.empty() || realm.users.size() >= before.users.size()) realm = std::move(before);
    return admin_error::not_stored;
}

std::string digest_of(const user_realm &realm, const std::string &password,
                      const std::string &salt) {
    if (password.empty()) return {};
    return realm.auth < auth_type::digest ? user_hash_salted(password, salt)
                                          : str_lower_copy(password);
}
