// Inside the web server: what its folders share beyond web/http/http.h.
#pragma once

#include "sysvars/registry/sysvars.h"
#include "web/http/http.h"

// ---------------------------------------------------------------- the table of CGI functions

struct cgi_entry {
    const char *name = nullptr;
    camera_kind shows = camera_kind::neither;
    cgi_function function = nullptr;
    std::span<const cgi_argument> arguments;
};

// Null when there is none. The entry stays.
const cgi_entry *cgi_find(std::string_view name);

// ---------------------------------------------------------------- answers inside a page

// While one exists, what the calling thread answers on the socket belongs to a page that has begun
// already: its text is sent without a header.
class http_inside_page {
  public:
    explicit http_inside_page(int socket);
    ~http_inside_page();
    http_inside_page(const http_inside_page &) = delete;
    http_inside_page &operator=(const http_inside_page &) = delete;

  private:
    int before_;
};

// Whether this thread has refused the request that it began last.
void http_begin_request();
bool http_has_refused();

// ---------------------------------------------------------------- settings

struct web_settings_record {
    sv_word enable_dir_listings{0};
    sv_word push_mode{1};
    sv_word push_timeout{10}; // seconds
};
inline web_settings_record web_settings;
