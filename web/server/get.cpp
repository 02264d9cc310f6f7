// What a request asks for: a CGI function, a form or a file.
#include "web/server/files.h"
#include "web/server/internal.h"

#include "board/hwconfig/hwconfig.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "web/activity/activity.h"
#include "web/http/internal.h"
#include "web/realms/realms.h"
#include "web/seclog/seclog.h"

#include <algorithm>
#include <bit>

namespace {

bool is_cgi(const web_target &target) {
    const std::string_view extension = target.extension();
    if (strnicmp(extension, "cgi", 3) == 0) return true;
    // A live stream has a player's extension.
    return stricmp(extension, "asf") == 0 && cgi_find(target.name()) != nullptr;
}

// The request with the cameras that realm and user may see.
std::string with_allowed_cameras(const web_target &target, const web_access &access) {
    std::string request = encoded_request(target);
    const bool has_cameras =
        !access.realm.empty() || target.name().find("_pic") != target.name().npos;
    if (!has_cameras || target.path.starts_with("sqlite.cgi")) return request;
    return realm_filter_camera_params(access.realm.empty() ? nullptr : access.realm.c_str(),
                                      request, access.cameras);
}

bool run_cgi(const web_request &request, const web_access &access) {
    const std::string text = with_allowed_cameras(request.target, access);
    if (!request.is_local())
        user_log_printf(USER_LOG_WEB, request.user.c_str(), "%s", loggable(text).c_str());
    const cgi_entry *entry = cgi_find(request.target.name());
    if (entry == nullptr) {
        log_printf(LOG_DEBUG, "WEBPROC: CGI function <%s> not found\n",
                   std::string(request.target.name()).c_str());
        sec_log_access(request.peer, "CGI does not exist");
        static_cast<void>(http_send_response_code(request.socket, HTTP_NOT_FOUND));
        return false;
    }
    const std::size_t query = std::min(text.find('?'), text.size() - 1) + 1;
    cgi_call(*entry, std::string_view(text).substr(query), request);
    return true;
}

// A file of recorded video holds the pictures of all cameras.
bool may_see_file(const web_target &target, const web_access &access) {
    if (stricmp(target.extension(), "par") != 0) return true;
    const std::uint64_t seen = realm_cameras(camera_kind::replay, access.realm, access.cameras);
    return std::countr_one(seen) >= get_num_cameras();
}

// What was set at the unit, in pieces that fit a line of the log.
void log_form(const web_request &request) {
    constexpr std::size_t piece_size = 100;
    const std::string text = loggable(request.target.path + "?" + request.target.query);
    const std::size_t pieces = text.size() / piece_size + 1;
    const char *user = request.is_local() ? "" : request.user.c_str();
    const ip_address &peer = request.peer;
    for (std::size_t i = 0; i < pieces; ++i) {
        const std::string piece = text.substr(i * piece_size, piece_size);
        if (i == 0)
            user_log_printf(USER_LOG_FORMS, user, "(1 of %zu) \"%d.%d.%d.%d\" %s", pieces, peer[0],
                            peer[1], peer[2], peer[3], piece.c_str());
        else
            user_log_printf(USER_LOG_FORMS, user, "(%zu of %zu) %s", i + 1, pieces, piece.c_str());
    }
}

} // namespace

bool process_get_command(web_request &request) {
    const web_target &target = request.target;
    if (is_protected(target)) {
        log_printf(LOG_DEBUG, "WEBPROC: process_get_command - forbidden access to file = %s\n",
                   loggable(target.path).c_str());
        forbid(request, "GET forbidden access");
        return false;
    }
    const web_access access = check_access(request, "GET");
    if (!access.allowed) return false;
    if (is_cgi(target)) return run_cgi(request, access);
    const bool is_form = stricmp(target.extension(), "frm") == 0;
    if (target.has_query && (is_form || stricmp(target.extension(), "var") == 0)) {
        if (is_form) log_form(request);
        return execute_form(request);
    }
    if (!may_see_file(target, access)) {
        forbid(request, "GET forbidden access");
        return false;
    }
    return execute_get_command(request);
}
