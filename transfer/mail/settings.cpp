#include "transfer/mail/internal.h"

#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <array>

namespace {

std::array<char, 32> dial_profile;
std::array<char, 132> mail_server;
std::array<char, 80> recipient;
std::array<char, 80> recipient_name;
std::array<char, 80> sender;
std::array<char, 80> sender_name;
std::array<char, 80> reply_to;
std::array<char, 80> reply_to_name;
std::array<char, 256> username;
std::array<char, 256> password;
std::array<char, 256> last_error;

sv_word port{25};
sv_word is_enabled{0};
sv_word aspect{1};
sv_word attach_as_file{0};
sv_word keeps_log{1};
sv_word test{0};

void on_test(const sv_change &change) {
    constexpr std::uint32_t wanted = 123;
    const auto value = static_cast<std::uint32_t>(change.number);
    if ((value & 0xff) == wanted) mail::post_test(value);
}

template <std::size_t size>
sv_definition text(const char *name, std::array<char, size> &value, const char *help,
                   int flags = 0) {
    return {name, SV_STRING | flags, value.data(), static_cast<int>(size), 1, nullptr, help};
}
sv_definition number(const char *name, sv_word &value, const char *help) {
    return {name, SV_UNSIGNED, &value, 4, 1, nullptr, help};
}

} // namespace

void mail_create_sysvars() {
    log_printf(LOG_DEBUG, "MAILSRV: create system variables for email\n");
    static const sv_definition settings[] = {
        number("smtp_aspect", aspect, "1: pictures in mails are shown 4:3"),
        number("smtp_attachment", attach_as_file,
               "1: pictures are attached, not shown in the text"),
        text("smtp_dial_profile", dial_profile,
             "The connection that is dialled for mails; empty: the network"),
        number("smtp_enabled", is_enabled,
               "Without effect: alarm_mode and vmd_mode say which alarms are mailed"),
        text("smtp_error", last_error, "Why the last mail couldn't be sent; empty: it was",
             SV_READ_ONLY | SV_NO_STORE),
        number("smtp_logging", keeps_log, "1: sessions are written to logs/sendmail.txt"),
        text("smtp_mail_server", mail_server, "Name or address of the mail server"),
        number("smtp_mail_port", port, "Its port"),
        text("smtp_recipient", recipient, "Who gets mails that name nobody; several with \";\""),
        text("smtp_rcpt_name", recipient_name, "Their names, in the same order"),
        text("smtp_sender", sender, "Address of the unit's mails"),
        text("smtp_s_name", sender_name, "Name of the sender"),
        text("smtp_reply_to", reply_to, "Address for answers"),
        text("smtp_r_to_name", reply_to_name, "Its name"),
        text("smtp_username", username, "Login at the mail server, with smtp_password"),
        text("smtp_password", password, "Password of smtp_username", SV_NO_ECHO),
        {"smtp_test", SV_UNSIGNED | SV_NO_STORE, &test, 4, 1, on_test,
         "123 sends a test mail, 379 the page mail/body.html; afterwards 0, or 500 to 506 for an "
         "error"},
    };
    sv_register(SV_SMTP, settings);
}

sendmail_request sendmail_init_request() {
    const sv_guard held;
    sendmail_request request;
    request.dial_profile = dial_profile.data();
    request.mail_server = mail_server.data();
    request.sender = sender.data();
    request.sender_name = sender_name.data();
    request.recipient = recipient.data();
    request.recipient_name = recipient_name.data();
    request.reply_to = reply_to.data();
    request.reply_to_name = reply_to_name.data();
    request.attach_as_file = attach_as_file != 0;
    request.aspect = aspect != 0;
    request.logging = keeps_log != 0;
    return request;
}

namespace mail {

server_settings server() {
    const sv_guard held;
    return {static_cast<int>(port.load()), username.data(), password.data()};
}

void report(const outcome &result) {
    constexpr int first_own = 500;
    constexpr int last_own = 504;
    constexpr std::uint32_t other = 506;
    const bool is_own = -result.code >= first_own && -result.code <= last_own;
    const sv_guard held;
    test = result.code == 0 ? 0 : is_own ? static_cast<std::uint32_t>(-result.code) : other;
    strncpy_term(last_error, result.text.substr(0, result.text.find_first_of("\r\n'\"")));
    sv_mark_changed("smtp_test");
    sv_mark_changed("smtp_error");
}

} // namespace mail
