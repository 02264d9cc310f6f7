// What the files of this module share.
#pragma once

#include "transfer/mail/mail.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace mail {

struct sender_names {
    std::string system; // "cam-12"
    std::string host;
};
sender_names own_names();

// ---------------------------------------------------------------- the text of a mail

// An address as SMTP takes it; "" when it can't be one. Without an "@" it is one of the server's.
std::string address_of(std::string_view text);
// Without an "@" it is one of this host's.
std::string sender_of(const sendmail_request &request, const sender_names &own);

struct message {
    std::string text;       // head and HTML
    std::string attachment; // its part, up to the end of the mail
};
message compose(const sendmail_request &request, const std::string &recipient,
                const std::string &name, const sender_names &own);

// ---------------------------------------------------------------- sending

struct outcome {
    int code = 0; // negative: that of the server's reply, or one of ours
    std::string text;
};
// To each recipient; the first failure counts.
outcome send(const sendmail_request &request);

// What the session log is told; nothing without one.
void log_session(std::string_view text);

// ---------------------------------------------------------------- settings

struct server_settings {
    int port = 25;
    std::string user;
    std::string password;
};
server_settings server();
// What "smtp_error" and "smtp_test" say.
void report(const outcome &result);
// "smtp_test" was set: 123, with anything above its low byte for the report that people wrote.
void post_test(std::uint32_t value);

} // namespace mail
