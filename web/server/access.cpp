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

void take_header(web_request &request, const std::string &line) {
    constexpr std::size_t longest_date = 35;
    if (const auto date = behind(line, "If-Modified-Since:")) {
        if (request.modified_since.empty())
            request.modified_since = date->substr(0, std::min(date->find(';'), longest_date));
    } else if (const auto authorization = behind(line, "Authorization:")) {
        for (const char *scheme : {"Basic ", "Digest "})
            if (auto credentials = behind(*authorization, scheme))
                request.credentials = std::move(credentials);
        if (!request.credentials)
            log_printf(LOG_DEBUG, "WEBPROC: Unsupported authorisation method %s\n",
                       loggable(authorization->substr(0, authorization->find(' '))).c_str());
    } else if (auto length = behind(line, "Content-length:")) {
        request.content_length = *std::move(length);
    }
}

std::string user_of(const std::string &credentials, bool digest) {
    if (!digest) {
        const std::string text = web_base64_decode(credentials);
        return text.substr(0, text.find(':'));
    }
    constexpr std::string_view key = "username=";
    const std::size_t at = credentials.find(key);
    if (at == std::string::npos) return {};
    const std::string value = credentials.substr(at + key.size());
    return value.starts_with('"') ? value.substr(1, value.find('"', 1) - 1)
                                  : value.substr(0, value.find_first_of(",&"));
}

realm_match find_realm(const web_request &request, const char *credentials) {
    const std::string wanted = readable_request(request.target);
    realm_match match = realm_find(request.peer, wanted.c_str(), credentials);
    if (!match.realm.empty() || !realms_are_defined()) return match;
    // A realm may name the file with its drive, and the request without.
    const std::string file = drive_path(request.target.path);
    return realm_find(request.peer, file.c_str(), credentials, wanted.c_str());
}

} // namespace

bool read_headers(request_reader &reader, web_request &request) {
    std::string line;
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

bool check_access(web_request &request, const char *method) {
    const char *credentials = request.credentials ? request.credentials->c_str() : nullptr;
    const realm_match match = find_realm(request, credentials);
    const bool digest = match.auth == static_cast<int>(auth_type::digest);
    if (match.result == access_result::forbidden) {
        forbid(request, (std::string(method) + " Authentication forbidden").c_str());
        return false;
    }
    if (match.result == access_result::credentials_needed) {
        if (credentials != nullptr)
            sec_log_access(request.peer, (std::string(method) + " Authentication fail").c_str());
        const std::string domain = "/" + http_url_encode(request.target.path);
        static_cast<void>(http_put_line(
            request.socket,
            digest ? http_digest_challenge(request.peer, match.realm.c_str(), domain.c_str())
                   : http_basic_challenge(match.realm.c_str())));
        return false;
    }
    if (credentials != nullptr && (digest || match.auth == static_cast<int>(auth_type::basic)))
        request.user = user_of(*request.credentials, digest);
    request.realm = match.realm;
    if (request.is_local() && !match.realm.empty())
        realm_set_local_cams(request.peer, match.realm.c_str(), credentials);
    return true;
}
