// Inside the web server: what a request names, taken apart once. Every check and every function
// behind it works with these pieces, so that no spelling gets past one of them.
#pragma once

#include "web/http/http.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

struct web_parameter {
    std::string name;
    std::string value;
};

struct web_target {
    std::string path;  // "webpages/a.html": decoded, without ".", ".." and what drives ignore
    std::string query; // what follows the first "?", as it was sent
    bool has_query = false;

    std::string_view name() const;      // what follows the last "/"
    std::string_view extension() const; // what follows the last "."; "" without one
    bool is_form() const;               // which shows and sets values
};

// `text` is the target of the request line. Nothing when it doesn't begin with "/" or no drive
// could have such a path. The first page is "index.html".
std::optional<web_target> parse_target(std::string_view text);

// What nobody gets over the web: folders called "etc", which hold accounts and keys, and the form
// files of "frm_data", which hold every setting in the clear. Nor may a parameter name the former.
bool is_protected(const web_target &target);

std::vector<web_parameter> parse_query(std::string_view query);
// In the order of the arguments; those that the query doesn't name have their defaults.
std::vector<std::string> argument_values(std::span<const cgi_argument> arguments,
                                         std::string_view query);
// The values of a form, each decoded as a whole. A "&" between double quotes belongs to its value.
std::vector<std::string> parse_form(std::string_view query);

// Path and parameters as text again, for whoever looks for words in it. A function takes the last
// value of a parameter that is given twice, so the others aren't there; a form takes them all.
std::string readable_request(const web_target &target);
// The same parameters in the one spelling that whoever takes them apart relies on.
std::string encoded_query(std::string_view query);

// For the log, which anybody may read: no secrets, no control characters.
std::string loggable(std::string_view request);
