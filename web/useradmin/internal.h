// Inside web/useradmin.
#pragma once

#include "web/http/http.h"
#include "web/users/users.h"

#include <functional>
#include <string>

void useradmin_page(const http_request &request);
void pwdchange_page(const http_request &request);
void realmdetails_page(const http_request &request);
void userdetails_page(const http_request &request);

// The argument's text, without the double quotes in which some pages wrap it.
std::string argument(const http_request &request, std::string_view name);
// For its format: "html" pages, or text.
std::string answer_type(const std::string &format);
int send_message_page(int socket, const char *title, bool changed, const char *message);

enum class admin_error : int {
    none = 0,
    unknown_realm = 1,
    unknown_user = 2,
    bad_name = 3,
    bad_password = 5,
    wrong_password = 6,
    password_missing = 7,
    nobody_to_delete = 9,
    not_stored = 10,
    login_missing = 11,
};

// Lets `change` work on the realm's users and stores them. When anything fails they stay as they
// were, but for whoever was deleted.
using user_change = std::function<admin_error(user_realm &realm)>;
admin_error change_users(const std::string &realm, const user_change &change);

// What the store keeps for a password that came in a request, which is the digest itself where
// users log in by Digest.
std::string digest_of(const user_realm &realm, const std::string &password,
                      const std::string &salt);
inline constexpr std::size_t digest_length = 32;
