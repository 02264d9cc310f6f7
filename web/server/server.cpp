#include "web/server/server.h"

#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "board/systemstate/systemstate.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "web/realms/realms.h"
#include "web/seclog/seclog.h"
#include "web/server/internal.h"

#include <algorithm>

#include <sys/socket.h>

namespace {

std::int32_t max_get_request_length = longest_request;
std::int32_t max_post_request_length = longest_post;

enum class method { get, post, put, illegal };

method method_of(std::string_view word) {
    if (stricmp(word, "GET") == 0) return method::get;
    if (stricmp(word, "POST") == 0) return method::post;
    return stricmp(word, "PUT") == 0 ? method::put : method::illegal;
}

// False, since something of the request may be unread.
bool refuse(const web_request &request, http_status status) {
    static_cast<void>(http_send_response_code(request.socket, status));
    return false;
}

bool refuse_malformed(const web_request &request) {
    sec_log_access(request.peer, "GET malformed request");
    return refuse(request, HTTP_BAD_REQUEST);
}

// While the unit starts, only this machine may change something.
bool may_change(const web_request &request) {
    return request.is_local() || system_up_state() >= SYSTEM_UP;
}

// True when the whole request was read.
bool serve(web_request &request, request_reader &reader, std::string_view line) {
    const std::size_t space = std::min(line.find(' '), line.size());
    const method wanted = method_of(line.substr(0, space));
    const std::string_view rest = str_trim_left_set(line.substr(space), " ");
    if (wanted == method::illegal) {
        log_printf(LOG_DEBUG, "W_SERVER: illegal command\n");
        log_printf(LOG_DEBUG, "W_SERVER: Foreign IP %d.%d.%d.%d\n", request.peer[0],
                   request.peer[1], request.peer[2], request.peer[3]);
        return refuse(request, HTTP_NOT_IMPLEMENTED);
    }
    auto target = parse_target(rest.substr(0, rest.find(' ')));
    if (!target || !read_headers(reader, request)) return refuse_malformed(request);
    request.target = *std::move(target);
    if (wanted == method::get) {
        process_get_command(request);
        return true;
    }
    if (!may_change(request)) return refuse(request, HTTP_UNAVAILABLE);
    if (wanted == method::post) {
        execute_post_function(request, reader);
    } else if (hw_config.development_build) {
        process_put_command(request, reader);
    } else {
        log_printf(LOG_DEBUG, "W_SERVER: process PUT command: not authorised\n");
        refuse(request, HTTP_METHOD_NOT_ALLOWED);
    }
    return false; // some clients send a line end behind the body
}

} // namespace

std::string web_drive() {
    return eeprom_boot.webdrive;
}

int web_server_init() {
    const sv_definition table[] = {
        {"max_get_request_length", SV_SIGNED | SV_READ_ONLY | SV_NO_STORE, &max_get_request_length,
         4, 1, nullptr, "Longest request that the web server takes"},
        {"max_post_request_length", SV_SIGNED | SV_READ_ONLY | SV_NO_STORE,
         &max_post_request_length, 4, 1, nullptr, "Longest form that the web server takes"},
        {"web_enable_dir_listings", SV_UNSIGNED, &web_settings.enable_dir_listings, 4, 1, nullptr,
         "1: the web server lists every folder, not only those for users"},
        {"web_push_mode", SV_UNSIGNED, &web_settings.push_mode, 4, 1, nullptr,
         "0: a viewer who takes nothing for 2 seconds is given up; 1: web_push_timeout tells when"},
        {"web_push_timeout", SV_UNSIGNED, &web_settings.push_timeout, 4, 1, nullptr,
         "Seconds after which a viewer who takes nothing is given up, 1 to 600"},
    };
    if (sv_register(SV_NETWORK, table) != 0) return 5;
    // A unit whose realm file lies where older firmware looks for it, or whose web drive is another
    // one now, must not stay open.
    const std::string drive = hw_config.network_boot ? network_boot_drive : web_drive();
    for (const std::string &each : {drive, std::string("hdd0"), std::string(eeprom_boot.appdrive)})
        if (realm_read_file(("/" + each + "/etc/secwebuser").c_str())) break;
    return 0;
}

bool W_SERVER(int socket) {
    http_begin_request();
    web_request request;
    request.socket = socket;
    if (sock_getpeername(socket, &request.peer) != 0) {
        log_printf(LOG_DEBUG, "W_SERVER: getpeername returned error\n");
        return true;
    }
    request_reader reader(socket);
    std::string line;
    const auto outcome = reader.line(line);
    if (outcome == request_reader::outcome::ended) return true;
    log_printf(LOG_DEBUG, "W_SERVER: %s\n", loggable(line).c_str());
    if (outcome == request_reader::outcome::complete) return serve(request, reader, line);
    log_printf(LOG_DEBUG, "WEBAPI: Truncating request\n");
    refuse_malformed(request);
    return false;
}

void web_finish(int socket, bool has_read_all) {
    constexpr int patience_ms = 1000;
    std::array<char, 4096> rest{};
    if (has_read_all && recv(socket, rest.data(), 1, MSG_DONTWAIT | MSG_PEEK) <= 0) return;
    shutdown(socket, SHUT_WR);
    const std::int64_t until = kernel::now_ms() + patience_ms;
    for (std::int64_t left = patience_ms; left > 0; left = until - kernel::now_ms())
        if (sock_read(socket, rest.data(), rest.size(), static_cast<int>(left)) <= 0) break;
}

void www_server(int socket, const daemon_entry &) {
    web_finish(socket, W_SERVER(socket));
}
