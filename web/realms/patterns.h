// The paths of requests, and the patterns with which realms name them.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

// A request in lower case, and where its parameters begin.
struct request_text {
    std::string text;
    std::size_t query;

    std::string name() const { return text.substr(0, query); }
};

// "." and "..", doubled separators, capitals and what drives ignore at the end of a name are gone
// from the path, so that a spelling can't slip past a realm. The parameters stand as they are.
request_text resolved_request(std::string_view path);

// Whoever asks writes the parameters, so what they spell must not open anything.
enum class match_in {
    path,     // begins in the path, and no '*' leads from there into the parameters
    anywhere, // may also lie in the parameters alone
};

// How many literal characters of a realm's pattern the request holds; 0 for no match. A pattern
// also covers what lies below it or follows it as parameters.
int match_pattern(std::string_view pattern, const request_text &request, match_in where);
