#include "basic/lines/scan.h"

#include "basic/errors/errors.h"
#include "basic/processes/statements.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <charconv>
#include <climits>
#include <unordered_map>

namespace {

bool is_blank(char character) {
    return character == ' ' || character == '\t';
}
bool is_digit(char character) {
    return character >= '0' && character <= '9';
}
bool is_letter(char character) {
    return (character >= 'A' && character <= 'Z') || (character >= 'a' && character <= 'z');
}

// Without LET: an '=' outside quotes stores something.
bool stores(std::string_view text, std::size_t position) {
    bool is_quoted = false;
    for (; !bas_ends_line(bas_at(text, position)); ++position) {
        if (text[position] == '"') is_quoted = !is_quoted;
        if (text[position] == '=' && !is_quoted) return true;
    }
    if (is_quoted) bas_error("Incomplete string constant");
    return false;
}

// Up to the first character that is none of a number; one that is too long is the highest.
int number_at(std::string_view text, std::size_t &position) {
    int number = 0;
    const char *const begin = text.data() + position;
    const auto [end, error] = std::from_chars(begin, text.data() + text.size(), number);
    position += static_cast<std::size_t>(end - begin);
    return error == std::errc::result_out_of_range ? INT_MAX : number;
}

} // namespace

char bas_at(std::string_view text, std::size_t position) {
    return position < text.size() ? text[position] : '\0';
}

bool bas_ends_line(char character) {
    return character == '\0' || character == '\n' || character == '\r';
}

bool bas_ends_statement(char character) {
    return bas_ends_line(character) || character == ':';
}

void skip_blanks(std::string_view text, std::size_t &position) {
    while (is_blank(bas_at(text, position))) ++position;
}

bool skip_separators(std::string_view text, std::size_t &position) {
    bool passed_comma = false;
    for (;; ++position) {
        const char character = bas_at(text, position);
        if (bas_ends_statement(character)) return true;
        if (character == ',')
            passed_comma = true;
        else if (!is_blank(character) && character != ';')
            return passed_comma;
    }
}

std::string next_element(std::string_view text, std::size_t &position) {
    skip_blanks(text, position);
    const std::size_t start = position;
    bool is_quoted = false;
    for (; !bas_ends_line(bas_at(text, position)); ++position) {
        const char character = text[position];
        if (character == '"') {
            if (is_quoted) {
                ++position;
                break;
            }
            is_quoted = true;
        } else if (!is_quoted && (is_blank(character) || character == ',' || character == ':' ||
                                  character == ';' || character == '=')) {
            break;
        }
    }
    return std::string(text.substr(std::min(start, text.size()), position - start));
}

std::string str_upper(std::string_view text) {
    return str_upper_copy(text);
}

bool all_digits(std::string_view text) {
    return !text.empty() && std::all_of(text.begin(), text.end(), is_digit);
}

bool line_is_numbered(std::string_view text) {
    std::size_t position = 0;
    skip_blanks(text, position);
    return is_digit(bas_at(text, position));
}

bool is_not_blank(std::string_view text) {
    return !std::all_of(text.begin(), text.end(), is_blank);
}

std::string first_word(std::string_view text) {
    const auto *const end = std::find_if_not(text.begin(), text.end(), [](char each) {
        return is_letter(each) || each == '$' || each == '@' || each == '_';
    });
    return str_upper(text.substr(0, static_cast<std::size_t>(end - text.begin())));
}

int stmt_lookup(std::string_view text) {
    // Expressions end at the name of a statement, so this is asked at each of their words.
    static const auto numbers = [] {
        std::unordered_map<std::string_view, int> by_name;
        int number = 0;
        for (const bas_statement &each : bas_statement_table())
            by_name.emplace(each.name, number++);
        return by_name;
    }();
    if (!is_letter(bas_at(text, 0))) return -1;
    const auto found = numbers.find(first_word(text));
    return found == numbers.end() ? -1 : found->second;
}

bas_scan line_scan(std::string_view text, std::size_t position) {
    static const int rem = stmt_lookup("REM");
    static const int let = stmt_lookup("LET");
    bas_scan scan;
    skip_blanks(text, position);
    if (std::size_t behind = position; all_digits(next_element(text, behind))) {
        scan.number = number_at(text, position);
        skip_blanks(text, position);
    }
    scan.start = scan.arguments = position;
    const char first = bas_at(text, position);
    if (bas_ends_line(first)) {
        scan.statement = rem;
    } else if (first != ':') {
        const std::string_view statement = text.substr(position);
        scan.statement = stmt_lookup(statement);
        if (scan.statement >= 0)
            scan.arguments += first_word(statement).size();
        else if (stores(text, position))
            scan.statement = let;
    }
    return scan;
}

bas_range parse_line_range(std::string_view text) {
    text = str_trim(text);
    bas_range range;
    bool is_last = false;
    for (std::size_t position = 0; !bas_ends_line(bas_at(text, position));) {
        const char character = text[position];
        if (is_digit(character)) {
            (is_last ? range.last : range.first) = number_at(text, position);
            range.is_empty = false;
        } else if (character == '-') {
            if (is_last) break;
            is_last = true;
            ++position;
        } else {
            bas_error("ERROR: character <%c> unexpected in numerical sequence", character);
        }
    }
    return range;
}

std::string var_scan_ident(std::string_view text, std::size_t &position) {
    std::string name;
    for (;; ++position) {
        const char character = bas_at(text, position);
        const bool is_type =
            character == '!' || character == '#' || character == '$' || character == '%';
        if (!is_letter(character) && !(is_digit(character) && !name.empty()) && character != '.' &&
            character != '@' && character != '_' && !is_type)
            return name;
        name += character;
        if (is_type) {
            ++position;
            return name;
        }
    }
}
