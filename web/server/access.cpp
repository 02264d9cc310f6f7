// Who may have what: the access realms, asked about a request.
#include "web/server/files.h"
#include "web/server/internal.h"

#include "runtime/encodings/encodings.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "web/http/http.h"
#include "web/realms/realms.h"
#include "web/seclog/seclog.h"
#include "web/users/users.h"

#include <algorithm>

namespace {

// What follows `prefix`, without regard to its case.
std::optional<std::string> behind(const std::string &line, std::string_view prefix) {
    if (strnicmp(line, prefix, prefix.size()) != 0) return std::nullopt;
    return std::string(str_trim(std::string_view(line).substr(prefix.size())));
}

// One header line at a time: the first name that fits ends the chain, and a line that fits none
// changes nothing. The length stays text here, since announced_length judges it later.
void take_header(web_request &request, const std::string &line) {
    constexpr std::size_t longest_date = 35;
    if (const auto date = behind(line, "If-Modified-Since:")) {
        // The first date counts and later ones are ignored. Without a semicolon find gives npos,
        // so the minimum cuts at longest_date. "Sat, 01 Jan 2000 00:00:00 GMT; length=12" keeps
        // its first 29 characters.
        if (request.modified_since.empty())
            request.modified_since = date->substr(0, std::min(date->find(';'), longest_date));
    } else if (const auto authorization = behind(line, "Authorization:")) {
        const bool is_second = request.credentials.has_value();
        for (const char *scheme : {"Basic ", "Digest "})
            if (auto credentials = behind(*authorization, scheme))
                request.credentials = std::move(credentials);
        // A second header doesn't clear the credentials but leaves an empty text. check_access
        // then still has a non-null pointer to pass on, and logs a failed login where the realm
        // asks for one.
        if (is_second) request.credentials = "";                        // nobody's
        const std::size_t scheme = authorization->find_first_of(" \t"); // what follows is secret
        if (!request.credentials && scheme != std::string::npos)
            log_printf(LOG_DEBUG, "WEBPROC: Unsupported authorisation method %s\n",
                       loggable(authorization->substr(0, scheme)).c_str());
    } else if (auto length = behind(line, "Content-length:")) {
        request.content_length = *std::move(length);
    } else if (behind(line, "Transfer-Encoding:")) {
        request.has_encoded_body = true;
    } else if (const auto site = behind(line, "Sec-Fetch-Site:")) {
        request.comes_from_other_site = stricmp(*site, "cross-site") == 0;
    } else if (const auto agent = behind(line, "User-Agent:")) {
        request.is_browser = agent->starts_with("Mozilla/");
    }
}

} // namespace

bool read_headers(request_reader &reader, web_request &request) {
    std::string line;
    // Lengths add up over all lines, so many short ones meet the same limit as a few long ones. An
    // empty line leaves the loop, so each further round adds at least one character.
    for (std::size_t total = 0; total < longest_request; total += line.size()) {
        const auto outcome = reader.line(line);
        if (outcome == request_reader::outcome::too_long) return false;
        // Old clients end without an empty line.
        if (outcome == request_reader::outcome::ended || line.empty()) {
            reader.begin_body();
            return true;
        }
        take_header(request, line);
    }
    return false;
}

void forbid(const web_request &request, const char *attempt) {
    sec_log_access(request.peer, attempt);
    static_cast<void>(http_send_response_code(request.socket, HTTP_FORBIDDEN));
}

// When this returns false, the request has been answered already and the caller just stops.
// Callers must not use request.user or request.realm before it has returned true, as both are
// filled in only then.
bool check_access(web_request &request, const char *attempt) {
    const char *credentials = request.credentials ? request.credentials->c_str() : nullptr;
    const realm_match match = realm_find(request.peer, readable_request(request.target).c_str(),
                                         credentials, request.method);
    const bool digest = match.auth == static_cast<int>(auth_type::digest);
    if (match.result == access_result::forbidden) {
        forbid(request, (std::string(attempt) + " Authentication forbidden").c_str());
        return false;
    }
    if (match.result == access_result::credentials_needed) {
        // Browsers usually ask without a login first, so only credentials that were sent and
        // didn't suffice are logged as a failure.
        if (credentials != nullptr)
            sec_log_access(request.peer, (std::string(attempt) + " Authentication fail").c_str());
        const std::string domain = "/" + http_url_encode(request.target.path);
        static_cast<void>(http_put_line(
            request.socket, digest ? http_digest_challenge(request.peer, match.realm.c_str(),
                                                           domain.c_str(), match.is_stale)
                                   : http_basic_challenge(match.realm.c_str())));
        return false;
    }
    request.user = match.user;
    request.realm = match.realm;
    // Requests from elsewhere leave the local cameras as they are, and so does a local one that
    // matched no named realm.
    if (request.is_local() && !match.realm.empty()) realm_set_local_cams(match.realm, match.user);
    return true;
}
