#include "qnc/library/match.h"

#include "runtime/turn/turn.h"

namespace qnc {

namespace {

// Whether the pattern's first element takes the character; `size` is the element's.
bool takes(std::string_view pattern, char character, std::size_t &size) {
    const bool is_escaped = pattern.front() == '\\' && pattern.size() > 1;
    size = is_escaped ? 2 : 1;
    if (is_escaped) return pattern[1] == character;
    return pattern.front() == '?' || pattern.front() == '%' || pattern.front() == character;
}

} // namespace

// Only the last '*' is ever tried again, so no pattern takes for ever.
bool matches(std::string_view text, std::string_view pattern) {
    std::string_view behind_star;
    std::string_view retry;
    bool has_star = false;
    while (!text.empty()) {
        std::size_t size = 0;
        if (!pattern.empty() && pattern.front() == '*') {
            has_star = true;
            pattern.remove_prefix(1);
            behind_star = pattern;
            retry = text;
        } else if (!pattern.empty() && takes(pattern, text.front(), size)) {
            pattern.remove_prefix(size);
            text.remove_prefix(1);
        } else if (has_star) {
            turn_share(); // a long text may take a while
            retry.remove_prefix(1);
            text = retry;
            pattern = behind_star;
        } else {
            return false;
        }
    }
    return pattern.find_first_not_of('*') == std::string_view::npos;
}

bool contains_match(std::string_view text, std::string_view pattern) {
    if (pattern.empty() || pattern.front() == '*' || pattern.front() == '?' ||
        pattern.front() == '%')
        return matches(text, pattern);
    const char first = pattern.front() == '\\' && pattern.size() > 1 ? pattern[1] : pattern.front();
    for (std::size_t at = text.find(first); at != std::string_view::npos;
         at = text.find(first, at + 1))
        if (matches(text.substr(at), pattern)) return true;
    return false;
}

} // namespace qnc
