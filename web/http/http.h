// What answers requests: the table of CGI functions to which every module adds its own, answers
// with header and text, and the server push that carries live and replayed pictures.
//
// A function runs in its connection's task and writes the whole answer; the connection is closed
// when it returns. Every call serves HTTP and HTTPS alike. Results: 0, or -1 when the peer has gone
// or stopped reading.
#pragma once

#include "net/sockets/sockets.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// ---------------------------------------------------------------- CGI functions

struct cgi_argument {
    const char *name;
    const char *value = ""; // when the request doesn't name it
};

inline constexpr const char *http_no_user = "not authenticated";

struct http_request {
    int socket = -1;
    ip_address peer{};
    std::string user; // http_no_user when nobody had to log in
    std::span<const cgi_argument> arguments = {};
    std::vector<std::string> values = {}; // in the order of `arguments`; of a form: as they came
    std::string realm = {};               // that accepted the user, if any
    bool is_browser = false;              // who shows no other parts of a stream than JPEG

    const std::string &value(std::string_view name) const;
    int number(std::string_view name) const; // decimal, 0 for anything else
};

using cgi_function = void (*)(const http_request &request);

// Whose pictures, or what is known of them, a function shows. It is told only of those cameras that
// its user may see, now or in recordings: `seq` holds them as hexadecimal digits, and `cam` is 0
// (or a single camera above 64, which `seq` has no room for).
enum class camera_kind { neither = 0, live = 1, replay = 2 };

// Adds "name.cgi", "name.frm" or the like; name and arguments stay valid. "zr_" in front of the
// name reaches the function too. 0, or -1 when the table is full.
int cgi_add(const char *name, camera_kind shows, cgi_function function,
            std::span<const cgi_argument> arguments = {});

// ---------------------------------------------------------------- answers

enum http_status : int {
    HTTP_OK = 0,
    HTTP_NOT_MODIFIED = 1,
    HTTP_BAD_REQUEST = 2,
    HTTP_UNAUTHORIZED = 3,
    HTTP_FORBIDDEN = 4,
    HTTP_NOT_FOUND = 5,
    HTTP_METHOD_NOT_ALLOWED = 6,
    HTTP_NOT_IMPLEMENTED = 7,
    HTTP_UNAVAILABLE = 8,
};

struct http_header {
    http_status status = HTTP_OK;
    std::string content_type = {};
    std::int64_t content_length = -1; // -1: up to the connection's end
    std::string last_modified = {};
    std::string file_created = {};
};

std::string http_format_header(const http_header &header);
int http_send_header(int socket, const http_header &header);
// The type with the unit's character set.
std::string http_text_type(std::string_view type);

// A whole answer: header and text.
int http_respond(int socket, std::string_view content_type, std::string_view text);
// A whole answer that refuses.
int http_send_response_code(int socket, http_status status);
// HTTP_NOT_FOUND for arguments that lead nowhere, with a page that tells a person why. Returns
// HTTP_OK: nothing is left to be answered.
http_status http_send_not_found(int socket, std::string_view why);

// More of the answer, of any length.
int http_put_line(int socket, std::string_view text);
int http_printf(int socket, const char *format, ...) __attribute__((format(printf, 2, 3)));

// ---------------------------------------------------------------- server push
//
// A stream of parts, each with a boundary and a header in front, or over UDP. One picture serves
// many viewers: build its header once with http_part_header, and give header, picture and end mark
// to http_push_part of each viewer. They go out in one call and are never copied.

struct http_push;
struct http_push_end {
    void operator()(http_push *push) const; // sends the last boundary
};
using http_push_owner = std::unique_ptr<http_push, http_push_end>;

struct http_push_options {
    std::int64_t bit_rate = 0; // bits a second, 0 for as fast as it goes
    int packet_size = 0;       // of UDP packets, 0 for what fits an Ethernet frame
    // 0 is TCP. Otherwise packets go to this port of the viewer, or, when negative, to the port
    // from which he answers.
    int udp_port = 0;
    // No boundaries: the caller has sent a header and writes blocks, or pushes parts that are whole
    // answers.
    bool suppress_boundaries = false;
};

// Null when it can't begin.
http_push_owner http_begin_controlled_push(int socket, const http_push_options &options);

// `length` is that of all blocks of the part.
std::string http_part_header(std::string_view content_type, std::size_t length);
int http_push_part(http_push &push, std::string_view header, std::span<const sock_block> blocks);

// The same for a part that nobody else gets.
int http_push_blocks(http_push &push, std::string_view content_type,
                     std::span<const sock_block> blocks);

// Blocks without boundary and header, as the binary streams have them.
int http_write_blocks(http_push &push, std::span<const sock_block> blocks);
