// Inside the web server: a request on its way from one stage to the next.
#pragma once

#include "net/sockets/sockets.h"
#include "web/http/internal.h"
#include "web/server/reader.h"
#include "web/server/target.h"

#include <cstdint>
#include <optional>
#include <string>

inline constexpr std::size_t longest_post = 262144; // a function's name and the body

struct web_request {
    int socket = -1;
    ip_address peer{};
    const char *method = "GET";
    web_target target;

    // Of the header lines.
    std::string modified_since;
    std::optional<std::string> credentials; // what follows "Basic " or "Digest "
    std::string content_length;
    bool has_encoded_body = false;      // whose length nobody tells
    bool comes_from_other_site = false; // a page from elsewhere has the browser ask
    bool is_browser = false;

    std::string user = http_no_user; // once a realm has accepted him
    std::string realm;
    bool is_local() const { return peer == ip_address{127, 0, 0, 1}; }
};

// Reads up to the empty line. False when they are too long.
bool read_headers(request_reader &reader, web_request &request);

// Whether the access realms let the request through; if not it was answered. `attempt` names it in
// the security log.
bool check_access(web_request &request, const char *attempt);
// Answers 403 and remembers who tried.
void forbid(const web_request &request, const char *attempt);

// Each answers the request; true when it was served as asked for.
bool process_get_command(web_request &request);
bool execute_post_function(web_request &request, request_reader &reader);
bool process_put_command(web_request &request, request_reader &reader);
bool execute_form(const web_request &request);

// The query, in which only those cameras are left that the user may see.
std::string allowed_query(const cgi_entry &entry, std::string_view query,
                          const web_request &request);
// Calls a function with the arguments that the allowed query names; the others have their defaults.
void cgi_call(const cgi_entry &entry, std::string_view allowed, const web_request &request);

// The drive that serves the pages: "hdd0".
std::string web_drive();
