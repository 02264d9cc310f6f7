// What a request asks for: a CGI function, a form or a file.
#include "web/server/files.h"
#include "web/server/internal.h"

#include "net/ipv4/ipv4.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/core/core.h"
#include "web/activity/activity.h"
#include "web/http/internal.h"
#include "web/realms/realms.h"
#include "web/seclog/seclog.h"

#include <algorithm>
#include <bit>

namespace {

// Also without the extension, as a live stream that has a player's. A form has no named arguments,
// so that nobody could take cameras out of it: what shows some is never one.
bool is_cgi(const web_target &target) {
    if (strnicmp(target.extension(), "cgi", 3) == 0) return true;
    const cgi_entry *const entry = cgi_find(target.name());
    return entry != nullptr && (entry->shows != camera_kind::neither || !target.is_form());
}

bool run_cgi(const web_request &request) {
    const web_target &target = request.target;
    const cgi_entry *const entry = cgi_find(target.name());
    const std::string query =
        entry != nullptr ? allowed_query(*entry, target.query, request) : target.query;
    if (!request.is_local())
        user_log_printf(USER_LOG_WEB, request.user.c_str(), "\"%s\" %s",
                        ip_text(request.peer).c_str(),
                        loggable(target.path + (query.empty() ? "" : "?" + query)).c_str());
    if (entry == nullptr) {
        log_printf(LOG_DEBUG, "WEBPROC: CGI function <%s> not found\n",
                   std::string(target.name()).c_str());
        sec_log_access(request.peer, "CGI does not exist");
        static_cast<void>(http_send_response_code(request.socket, HTTP_NOT_FOUND));
        return false;
    }
    cgi_call(*entry, query, request);
    return true;
}

// Somebody else's page can have a browser ask for anything, with the login of whoever looks at that
// page. It may show pictures, but neither change the unit nor look into it.
bool is_others_doing(const web_request &request) {
    constexpr std::string_view act_without_parameters[] = {"async_record.cgi", "eventadd.cgi",
                                                           "hmac_set.cgi", "upgrade.cgi"};
    if (!request.comes_from_other_site) return false;
    const web_target &target = request.target;
    const cgi_entry *const entry = cgi_find(target.name());
    if (entry != nullptr &&
        std::ranges::find(act_without_parameters, entry->name) != std::end(act_without_parameters))
        return true;
    if (!target.has_query) return false;
    if (entry == nullptr) return target.is_form();
    if (entry->shows == camera_kind::neither) return true;
    const auto given = parse_query(target.query); // it may name the guard's monitor
    return std::ranges::find(given, "slaveip", &web_parameter::name) != given.end();
}

// A file of recorded video holds the pictures of all cameras, one of captured text that of all
// their tills.
bool may_see_file(const web_request &request) {
    const std::string_view extension = request.target.extension();
    const bool is_text = (stricmp(extension, "dat") == 0 || stricmp(extension, "idx") == 0) &&
                         strnicmp(request.target.name(), "text", 4) == 0;
    if (stricmp(extension, "par") != 0 && !is_text) return true;
    const realm_visit visit(request.realm, request.user);
    return std::countr_one(visit.cameras(camera_kind::replay)) >= sys_camera_count();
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
    if (!check_access(request, "GET")) return false;
    if (is_others_doing(request)) {
        forbid(request, "GET by a page of another site");
        return false;
    }
    if (is_cgi(target)) return run_cgi(request);
    if (target.has_query && target.is_form()) {
        if (stricmp(target.extension(), "frm") == 0) log_form(request);
        return execute_form(request);
    }
    if (!may_see_file(request)) {
        forbid(request, "GET forbidden access");
        return false;
    }
    return execute_get_command(request);
}
