// Pages with directives: <!--#exec cgi="/name?query"-->, <!--#echo var="name"-->,
// <!--#include file="path"-->. A line has one at most.
#include "web/server/files.h"

#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/registry/sysvars.h"
#include "web/realms/realms.h"
#include "web/seclog/seclog.h"

#include <algorithm>

namespace {

constexpr int most_nested = 8;

struct directive {
    std::string_view command; // "exec cgi"
    std::string_view argument;
};

// `text` is what stands between "<!--" and ">".
directive parse(std::string_view text) {
    const std::size_t equals = std::min(text.find('='), text.size());
    std::string_view argument = text.substr(std::min(equals + 1, text.size()));
    argument = str_trim_right_set(argument, "-");
    return {str_trim(str_trim_left_set(text.substr(0, equals), "#")),
            str_strip_chars(str_trim(argument), "\"")};
}

// A page that everybody may see doesn't show strangers what they would have to log in for.
bool may_call(const web_request &request, std::string_view function) {
    const realm_match match = realm_find(request.peer, std::string(function).c_str(), nullptr);
    return match.result == access_result::allowed ||
           (match.result == access_result::credentials_needed && request.user != http_no_user);
}

int run(const web_request &request, std::string_view call) {
    const std::size_t query = std::min(call.find('?'), call.size());
    const std::string_view path = call.substr(0, query);
    const std::string_view name = path.substr(path.rfind('/') + 1);
    const cgi_entry *entry = cgi_find(name);
    if (entry == nullptr) {
        log_printf(LOG_DEBUG, "WEBPROC: SSI function <%s>not found\n", std::string(name).c_str());
        sec_log_access(request.peer, "SSI does not exist");
        return 0;
    }
    if (!may_call(request, name)) {
        sec_log_access(request.peer, "SSI forbidden access");
        return 0;
    }
    const http_inside_page inside(request.socket);
    const std::string_view parameters = call.substr(std::min(query + 1, call.size()));
    cgi_call(*entry, allowed_query(*entry, parameters, request), request);
    return 0;
}

int include(const web_request &request, const std::string &path, int depth) {
    log_printf(LOG_DEBUG, "WEBPROC: include file %s\n", path.c_str());
    const auto target = parse_target(path.starts_with('/') ? path : "/" + path);
    const bool may_open = depth < most_nested && target && !is_protected(*target) &&
                          !uses_second_name(drive_path(target->path));
    const auto text = may_open ? fs_read_text(drive_path(target->path).c_str()) : std::nullopt;
    if (!text) {
        log_printf(LOG_DEBUG, "WEBPROC: failed to open <%s>\n", path.c_str());
        return 0;
    }
    if (strnicmp(target->extension(), "sht", 3) != 0) return http_put_line(request.socket, *text);
    return send_with_includes(request, *text, depth + 1);
}

int execute(const web_request &request, const directive &wanted, int depth) {
    const std::string argument(wanted.argument);
    if (wanted.command == "exec cgi") return run(request, argument);
    if (wanted.command == "echo var")
        return http_put_line(request.socket, ssi_var_text(argument.c_str()));
    if (wanted.command == "include file") return include(request, argument, depth);
    return 0;
}

} // namespace

int send_with_includes(const web_request &request, const std::string &text, int depth) {
    constexpr std::string_view opening = "<!--#";
    std::string_view rest = text;
    std::size_t plain = 0; // up to here the text has no directive
    while (plain < rest.size()) {
        const std::size_t at = rest.find(opening, plain);
        if (at == std::string_view::npos) break;
        const std::size_t line_end = std::min(rest.find('\n', at), rest.size());
        const std::size_t closing = rest.substr(0, line_end).find('>', at);
        if (closing == std::string_view::npos) {
            log_printf(LOG_DEBUG, "WEBPROC: Error: include format missing trailing >\n");
            plain = line_end;
            continue;
        }
        const std::string_view inside =
            rest.substr(at + opening.size(), closing - at - opening.size());
        if (http_put_line(request.socket, rest.substr(0, at)) != 0 ||
            execute(request, parse(inside), depth) != 0)
            return -1;
        rest.remove_prefix(closing + 1);
        plain = line_end - (closing + 1);
    }
    return http_put_line(request.socket, rest);
}
