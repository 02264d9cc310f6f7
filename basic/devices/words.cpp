#include "basic/devices/words.h"

#include "basic/lines/scan.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <cctype>

namespace {

bool is_letter(char each) {
    return std::isalpha(static_cast<unsigned char>(each)) != 0;
}
bool is_in_name(char each) {
    return std::isalnum(static_cast<unsigned char>(each)) != 0 || each == '.' || each == '@' ||
           each == '_';
}

// Where the first of the words begins, outside quotes.
std::size_t find_word(const bas_statement_run &run, std::initializer_list<const char *> words) {
    bool is_quoted = false;
    std::size_t at = run.position;
    for (; !bas_ends_line(bas_at(run.text, at)); ++at) {
        const char each = run.text[at];
        if (each == '"') is_quoted = !is_quoted;
        if (is_quoted || !is_letter(each)) continue;
        if (at > run.position && is_in_name(run.text[at - 1])) continue;
        const std::string_view rest = run.text.substr(at);
        const auto stands_here = [&](std::string_view word) {
            return strnicmp(rest, word, word.size()) == 0 && !is_letter(bas_at(rest, word.size()));
        };
        if (std::ranges::any_of(words, stands_here)) return at;
    }
    return at;
}

} // namespace

bas_value value_before_word(bas_statement_run &run, std::initializer_list<const char *> words) {
    return bas_exp(run.text.substr(0, find_word(run, words)), run.position);
}

std::string take_word(bas_statement_run &run) {
    skip_blanks(run.text, run.position);
    const std::size_t begin = run.position;
    while (is_letter(bas_at(run.text, run.position))) ++run.position;
    std::string word = str_upper(run.text.substr(begin, run.position - begin));
    skip_blanks(run.text, run.position);
    return word;
}

void skip_hash(bas_statement_run &run) {
    skip_blanks(run.text, run.position);
    if (bas_at(run.text, run.position) == '#') ++run.position;
}
