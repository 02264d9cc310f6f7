#include "web/realms/patterns.h"

#include "runtime/text/text.h"

#include <algorithm>
#include <optional>
#include <vector>

namespace {

struct piece_match {
    std::size_t end;
    int count; // literal characters
};

// Matches a piece without '*' at `at`: '?' any character, "\?" a question mark.
std::optional<piece_match> match_here(std::string_view piece, std::string_view path,
                                      std::size_t at) {
    int count = 0;
    for (std::size_t i = 0; i < piece.size(); ++i, ++at) {
        if (at >= path.size()) return std::nullopt;
        if (piece[i] == '?') continue;
        if (piece[i] == '\\' && i + 1 < piece.size() && piece[i + 1] == '?') ++i;
        if (piece[i] != path[at]) return std::nullopt;
        ++count;
    }
    return piece_match{at, count};
}

std::vector<std::string_view> split_stars(std::string_view pattern) {
    std::vector<std::string_view> pieces;
    for (;;) {
        const std::size_t star = pattern.find('*');
        pieces.push_back(pattern.substr(0, star));
        if (star == std::string_view::npos) return pieces;
        pattern.remove_prefix(std::min(pattern.find_first_not_of('*', star), pattern.size()));
    }
}

// How many literal characters matched; 0 for no match. Both texts are lower case.
int match_whole(std::string_view pattern, const request_text &request, match_in where) {
    const std::string_view text = request.text;
    const auto pieces = split_stars(pattern);
    std::size_t from = 0;
    int count = 0;
    for (std::size_t i = 0; i < pieces.size(); ++i) {
        if (pieces[i].empty()) continue;
        const bool must_end = pieces.size() > 1 && i + 1 == pieces.size();
        std::size_t limit = text.size() + 1;
        if (where == match_in::path && from <= request.query)
            limit = count == 0 ? request.query : request.query + 1;
        std::optional<piece_match> found;
        for (; from < limit; ++from) {
            found = match_here(pieces[i], text, from);
            if (found && (!must_end || found->end == text.size())) break;
            found.reset();
        }
        if (!found) return 0;
        from = found->end;
        count += found->count;
    }
    return count;
}

} // namespace

int match_pattern(std::string_view plain, const request_text &request, match_in where) {
    const std::string pattern = str_lower_copy(plain);
    // What covers all that lies in a folder covers its list.
    if ((pattern.ends_with('/') || pattern.ends_with("/*")) && !request.name().ends_with('/')) {
        request_text folder = request;
        folder.text.insert(folder.query++, 1, '/');
        if (const int count = match_whole(pattern, folder, where); count > 0) return count;
    }
    int count = match_whole(pattern, request, where);
    if (count > 0 || match_whole(pattern + "*", request, where) == 0) return count;
    for (const char *follower : {"\\*", "/*", "\\?*", "&*", "[*"}) {
        count = match_whole(pattern + follower, request, where);
        if (count > 0) return count - 1;
    }
    return 0;
}

request_text resolved_request(std::string_view path) {
    const std::size_t colon = path.find(':');
    if (colon != std::string_view::npos && colon < path.find_first_of("/\\?"))
        path.remove_prefix(colon + 1);
    const std::size_t query = std::min(path.find('?'), path.size());
    std::vector<std::string_view> parts;
    for (std::size_t begin = 0; begin < query;) {
        const std::size_t end = std::min(path.find_first_of("/\\", begin), query);
        const std::string_view part = str_trim_right_set(path.substr(begin, end - begin), " ");
        const std::string_view name = str_trim_right_set(part, " ."); // as drives read it
        if (!name.empty())
            parts.push_back(name);
        else if (part == ".." && !parts.empty())
            parts.pop_back();
        begin = end + 1;
    }
    std::string result;
    for (const std::string_view part : parts) {
        if (!result.empty()) result += '/';
        result += part;
    }
    if (query > 0 && (path[query - 1] == '/' || path[query - 1] == '\\') && !result.empty())
        result += '/';
    return {str_lower_copy(result + std::string(path.substr(query))), result.size()};
}
