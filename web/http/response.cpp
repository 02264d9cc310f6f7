#include "web/http/internal.h"

#include "board/hwconfig/hwconfig.h"
#include "runtime/encodings/encodings.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <array>
#include <cstdarg>

namespace {

// A reader who takes nothing for so long has gone.
constexpr int patience_ms = 20'000;

constexpr std::array http_status_table{
    "HTTP/1.0 200 Document follows",
    "HTTP/1.0 304 Not Modified",
    "HTTP/1.0 400 Malformed Get request",
    "HTTP/1.0 401 Unauthorized access\r\nWWW-Authenticate: Basic realm=\"QVWorld\"",
    "HTTP/1.0 403 Forbidden",
    "HTTP/1.0 404 Not Found",
    "HTTP/1.0 405 Method Not Allowed",
    "HTTP/1.0 501 Not Implemented",
    "HTTP/1.0 503 Service Unavailable",
};

std::string not_found_page(std::string_view why) {
    return "<html><head><title>Not found</title>\r\n"
           "<meta http-equiv=\"refresh\" content=\"15; url=/index.html\"></head>\r\n"
           "<body><p>" +
           html_escape(why) +
           "</p>\r\n"
           "<p><a href=\"/index.html\">Back to the first page</a></p></body></html>\r\n";
}

// Of the page in which this thread's answer stands.
thread_local int page_socket = -1;
thread_local bool has_refused = false;

} // namespace

http_inside_page::http_inside_page(int socket) : before_(page_socket) {
    page_socket = socket;
}
http_inside_page::~http_inside_page() {
    page_socket = before_;
}

void http_begin_request() {
    has_refused = false;
}
bool http_has_refused() {
    return has_refused;
}

std::string http_format_header(const http_header &header) {
    std::string text = http_status_table[header.status];
    if (!header.file_created.empty()) text += "\r\nFile-created: " + header.file_created;
    text += "\r\nServer: ZRK-Web";
    if (!header.content_type.empty()) text += "\r\nContent-type: " + header.content_type;
    if (!header.last_modified.empty()) text += "\r\nLast-modified: " + header.last_modified;
    if (header.content_length >= 0)
        text +=
            str_printf("\r\nContent-length: %06lld", static_cast<long long>(header.content_length));
    return text + "\r\n\r\n";
}

int http_send_header(int socket, const http_header &header) {
    if (socket == page_socket) return 0;
    return http_put_line(socket, http_format_header(header));
}

std::string http_text_type(std::string_view type) {
    return std::string(type) + (hw_config.utf8 ? "; charset=utf-8" : "");
}

int http_respond(int socket, std::string_view content_type, std::string_view text) {
    if (socket == page_socket) return http_put_line(socket, text);
    const std::string header =
        http_format_header({.content_type = std::string(content_type),
                            .content_length = static_cast<std::int64_t>(text.size())});
    const sock_block blocks[] = {header, text};
    return sock_write(socket, blocks, patience_ms);
}

namespace {

int refuse(int socket, http_status status, const std::string &page) {
    log_printf(LOG_DEBUG, "WEBAPI: HTTP: %.*s\n", 40, http_status_table[status]);
    if (socket == page_socket) return 0;
    has_refused = true;
    std::string text = http_status_table[status];
    text += "\r\nContent-Type: text/html\r\nServer: ZRK-Web";
    if (status == HTTP_UNAVAILABLE) text += "\r\nRetry-after: 30";
    text += "\r\nContent-Length: " + std::to_string(page.size()) + "\r\n\r\n";
    text += page;
    return http_put_line(socket, text);
}

} // namespace

int http_send_response_code(int socket, http_status status) {
    return refuse(socket, status,
                  status == HTTP_NOT_FOUND ? not_found_page("This unit has no such page.") : "");
}

http_status http_send_not_found(int socket, std::string_view why) {
    refuse(socket, HTTP_NOT_FOUND, not_found_page(why));
    return HTTP_OK;
}

int http_put_line(int socket, std::string_view text) {
    const sock_block block = text;
    return sock_write(socket, {&block, 1}, patience_ms);
}

int http_printf(int socket, const char *format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    const std::string text = str_vprintf(format, arguments);
    va_end(arguments);
    return http_put_line(socket, text);
}
