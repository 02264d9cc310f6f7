#include "cmd/filecmd/filecmd.h"

#include "runtime/terminal/terminal.h"

#include <algorithm>
#include <cstring>
#include <string_view>

namespace {

constexpr std::size_t longest_line = 127;
constexpr std::size_t most_words = 21;
constexpr std::string_view blanks = " \t\r\n\v\f";

} // namespace

std::vector<std::string> split_words(const char *line) {
    std::string_view text = std::string_view(line).substr(0, longest_line);
    std::vector<std::string> words;
    while (words.size() < most_words) {
        const std::size_t begin = text.find_first_not_of(blanks);
        if (begin == std::string_view::npos) break;
        text.remove_prefix(begin);
        const bool quoted = text.front() == '"';
        if (quoted) text.remove_prefix(1);
        const std::size_t end =
            std::min(quoted ? text.find('"') : text.find_first_of(blanks), text.size());
        words.emplace_back(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return words;
}

int tn_getopt(const std::vector<std::string> &words, const char *options, tn_getopt_state &state) {
    state.argument = nullptr;
    if (state.position == 0) {
        if (state.next >= words.size() || words[state.next].size() < 2 ||
            words[state.next][0] != '-')
            return -1;
        if (words[state.next] == "--") {
            ++state.next;
            return -1;
        }
        state.position = 1;
    }
    const std::string &word = words[state.next];
    state.option = static_cast<unsigned char>(word[state.position++]);
    const bool word_ends = state.position == word.size();
    const char *known = state.option == ':' ? nullptr : std::strchr(options, state.option);
    const bool prints = state.prints_errors && *options != ':';
    if (known == nullptr || known[1] != ':') {
        if (word_ends) {
            ++state.next;
            state.position = 0;
        }
        if (known != nullptr) return state.option;
        if (prints) tn_printf("illegal option -- %c\r\n", state.option);
        return '?';
    }
    // The rest of this word, or the next one.
    const std::size_t rest = state.position;
    ++state.next;
    state.position = 0;
    if (!word_ends) {
        state.argument = word.c_str() + rest;
    } else if (state.next < words.size()) {
        state.argument = words[state.next++].c_str();
    } else {
        if (prints) tn_printf("option requires an argument -- %c\r\n", state.option);
        return *options == ':' ? ':' : '?';
    }
    return state.option;
}
