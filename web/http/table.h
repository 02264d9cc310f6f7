// Inside the web server: the table of CGI functions.
#pragma once

#include "web/http/http.h"

struct cgi_entry {
    const char *name = nullptr;
    cgi_function function = nullptr;
    std::span<const cgi_argument> arguments;
};

// Null when there is none. The entry stays.
const cgi_entry *cgi_find(std::string_view name);
