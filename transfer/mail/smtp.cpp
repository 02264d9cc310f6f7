// One session with the mail server for each recipient.
#include "transfer/mail/internal.h"

#include "net/hosts/hosts.h"
#include "net/modem/modem.h"
#include "net/sockets/sockets.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/release/release.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <vector>

#include <curl/curl.h>
#include <netdb.h>

namespace mail {

namespace {

constexpr std::size_t most_recipients = 20;
constexpr long reply_patience_s = 60;
constexpr std::int64_t session_ms = 300'000;
constexpr std::int64_t request_ms = 600'000; // of all its recipients: other mails wait

enum own_code : int {
    no_server = -500,
    bad_address = -501,
    unknown_host = -502,
    no_lookup = -503,
    no_dialout = -504,
};

// What fails when the server refuses, or doesn't answer, the last thing that was sent.
struct step {
    std::string_view sent;
    const char *fails;
};
constexpr std::array steps{
    step{"EHLO", "EHLO did not respond OK"},         step{"HELO", "HELO did not respond OK"},
    step{"STARTTLS", "STARTTLS did not respond OK"}, step{"AUTH", "AUTH LOGIN did not respond OK"},
    step{"MAIL", "MAIL FROM failed to return OK"},   step{"RCPT", "RCPT TO failed to return OK"},
    step{"DATA", "DATA failed to respond OK"},
};

class conversation {
  public:
    conversation(const message &mail_text, std::string &&text) : message_(mail_text) {
        rest_ = text_ = std::move(text);
    }
    void begin_anew() {
        rest_ = text_;
        failure_.clear();
        reply_.clear();
    }

    static int listen(CURL *, curl_infotype kind, char *data, std::size_t length, void *own) {
        auto &self = *static_cast<conversation *>(own);
        const std::string_view line = str_trim({data, length});
        if (kind == CURLINFO_HEADER_OUT) self.hear_sent(line);
        if (kind == CURLINFO_HEADER_IN) self.hear_reply(line);
        return 0;
    }

    static std::size_t give(char *buffer, std::size_t, std::size_t room, void *own) {
        auto &self = *static_cast<conversation *>(own);
        if (self.rest_.size() == self.text_.size()) log_session(self.message_.text);
        const std::size_t count = self.rest_.copy(buffer, room);
        self.rest_.remove_prefix(count);
        return count;
    }

    outcome result(CURLcode code) const {
        if (code == CURLE_OK) return {};
        const int reply = std::atoi(reply_.substr(0, 3).c_str());
        outcome failed{reply >= 400 ? -reply : -1, failure_};
        if (failure_.empty())
            failed.text = code == CURLE_COULDNT_CONNECT
                              ? str_printf("send_mail_message - failed to find host (%s)",
                                           curl_easy_strerror(code))
                              : "send_mail_message - failed to get 220 sign-on message";
        else if (rest_.size() < text_.size())
            failed.text = "no response to terminator";
        if (reply >= 400) failed.text += ": " + reply_;
        return failed;
    }

  private:
    void hear_sent(std::string_view line) {
        const auto known = std::ranges::find_if(
            steps, [&](const step &each) { return line.starts_with(each.sent); });
        const bool is_login = known == steps.end() && failure_.starts_with("AUTH");
        if (known != steps.end()) failure_ = known->fails;
        log_session(is_login ? "********" : line);
    }
    // The goodbye after a refusal doesn't take its place.
    void hear_reply(std::string_view line) {
        if (!line.starts_with("221")) reply_ = line;
        log_session(line);
    }

    const message &message_;
    std::string text_;
    std::string_view rest_;
    std::string failure_;
    std::string reply_;
};

// The session log is told the text without the picture.
outcome talk(const std::string &url, const std::string &from, const std::string &to,
             const message &text, std::int64_t longest_ms) {
    const std::unique_ptr<CURL, released_by<curl_easy_cleanup>> owned(curl_easy_init());
    const std::unique_ptr<curl_slist, released_by<curl_slist_free_all>> recipients(
        curl_slist_append(nullptr, ("<" + to + ">").c_str()));
    conversation own(text, text.text + text.attachment);
    const server_settings login = server();
    CURL *const curl = owned.get();
    curl_easy_setopt(curl, CURLOPT_URL, url.c_str());
    curl_easy_setopt(curl, CURLOPT_PROTOCOLS_STR, "smtp");
    curl_easy_setopt(curl, CURLOPT_PROXY, "");
    curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(curl, CURLOPT_SERVER_RESPONSE_TIMEOUT, reply_patience_s);
    curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT, reply_patience_s);
    curl_easy_setopt(curl, CURLOPT_TIMEOUT_MS, static_cast<long>(longest_ms));
    // Enciphered where the server can. Its certificate says little: servers of a site make their
    // own.
    curl_easy_setopt(curl, CURLOPT_USE_SSL, static_cast<long>(CURLUSESSL_TRY));
    curl_easy_setopt(curl, CURLOPT_SSL_VERIFYPEER, 0L);
    curl_easy_setopt(curl, CURLOPT_SSL_VERIFYHOST, 0L);
    if (!login.user.empty() && !login.password.empty()) {
        curl_easy_setopt(curl, CURLOPT_USERNAME, login.user.c_str());
        curl_easy_setopt(curl, CURLOPT_PASSWORD, login.password.c_str());
        curl_easy_setopt(curl, CURLOPT_LOGIN_OPTIONS, "AUTH=LOGIN");
    }
    curl_easy_setopt(curl, CURLOPT_MAIL_FROM, ("<" + from + ">").c_str());
    curl_easy_setopt(curl, CURLOPT_MAIL_RCPT, recipients.get());
    curl_easy_setopt(curl, CURLOPT_UPLOAD, 1L);
    curl_easy_setopt(curl, CURLOPT_READFUNCTION, conversation::give);
    curl_easy_setopt(curl, CURLOPT_READDATA, &own);
    curl_easy_setopt(curl, CURLOPT_VERBOSE, 1L);
    curl_easy_setopt(curl, CURLOPT_DEBUGFUNCTION, conversation::listen);
    curl_easy_setopt(curl, CURLOPT_DEBUGDATA, &own);
    const kernel::outside_kernel waiting;
    CURLcode code = curl_easy_perform(curl);
    if (code == CURLE_SSL_CONNECT_ERROR) { // an old server, whose ciphers nobody takes any more
        own.begin_anew();
        curl_easy_setopt(curl, CURLOPT_USE_SSL, static_cast<long>(CURLUSESSL_NONE));
        code = curl_easy_perform(curl);
    }
    return own.result(code);
}

outcome find_server(const std::string &name, ip_address *address) {
    if (name.empty()) return {no_server, "Error, mail server address not set"};
    const int error = net_resolve(name.c_str(), address);
    if (error == 0) return {};
    if (error == EAI_NONAME) return {unknown_host, "Host " + name + " not known"};
    return {no_lookup,
            str_printf("Error looking up host %s (%s)", name.c_str(), gai_strerror(error))};
}

outcome send_one(const sendmail_request &request, const std::string &recipient,
                 const std::string &name, std::int64_t longest_ms) {
    const sender_names own = own_names();
    const std::string to = address_of(recipient);
    if (to.empty()) return {bad_address, "No address: " + recipient};
    if (longest_ms <= 0) return {-1, "the server took too long for the others"};
    ip_address host{};
    if (const outcome found = find_server(request.mail_server, &host); found.code != 0)
        return found;
    log_printf(LOG_DEBUG, "SENDMAIL: Connect to %u.%u.%u.%u\n", host[0], host[1], host[2], host[3]);
    const std::string url = str_printf("smtp://%u.%u.%u.%u:%d/%s", host[0], host[1], host[2],
                                       host[3], server().port, own.host.c_str());
    return talk(url, sender_of(request, own), to, compose(request, to, name, own),
                std::min(longest_ms, session_ms));
}

// The line is up for all recipients.
class dialled_line {
  public:
    explicit dialled_line(const std::string &profile)
        : profile_(profile.empty() || strnicmp(profile, "ETHER", 5) == 0 ? "" : profile),
          is_up_(profile_.empty() || net_ppp_dialout(profile_) == 0) {}
    ~dialled_line() {
        if (is_up_ && !profile_.empty()) net_ppp_hangup_profile(profile_);
    }
    dialled_line(const dialled_line &) = delete;
    dialled_line &operator=(const dialled_line &) = delete;
    explicit operator bool() const { return is_up_; }

  private:
    std::string profile_;
    bool is_up_;
};

} // namespace

outcome send(const sendmail_request &request) {
    std::vector<std::string> recipients = str_split(request.recipient, ';');
    std::erase_if(recipients, [](const std::string &each) { return str_trim(each).empty(); });
    const std::vector<std::string> names = str_split(request.recipient_name, ';');
    if (recipients.empty()) return {-12, "nobody is named who gets the mail"};
    if (recipients.size() > most_recipients) {
        log_printf(LOG_DEBUG, "SENDMAIL: Maximum number of recipients exceeded\n");
        recipients.resize(most_recipients);
    }
    const dialled_line line(request.dial_profile);
    if (!line) return {no_dialout, "Dialout (" + request.dial_profile + ") failed"};
    const std::int64_t end = kernel::now_ms() + request_ms;
    outcome first;
    for (std::size_t i = 0; i < recipients.size(); ++i) {
        const outcome result = send_one(request, recipients[i], i < names.size() ? names[i] : "",
                                        end - kernel::now_ms());
        if (result.code == 0) continue;
        log_printf(LOG_DEBUG, "SENDMAIL: %s\r\n", result.text.c_str());
        log_session(str_printf("SMTP/socket error %d in send_mail", result.code));
        log_session(result.text);
        if (first.code == 0) first = result;
    }
    return first;
}

} // namespace mail
