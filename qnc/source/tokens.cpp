/*
 * Finds the token byte of a keyword or a two-character operator by binary search in constant
 * tables. qnc_keyword() and qnc_operator() differ only in the table they hand to look_up(), and
 * both answer 0 for text that isn't in it. No token has the value 0, so callers can test for it.
 */
#include "qnc/source/tokens.h"

#include <algorithm>
#include <array>

namespace {

struct name_token {
    std::string_view name;
    std::uint8_t token;
};

// Both tables are sorted, for a binary search.
constexpr std::array keywords = std::to_array<name_token>({
    {"auto", TOKEN_AUTO},         {"break", TOKEN_BREAK},
    {"case", TOKEN_CASE},         {"char", TOKEN_CHAR},
    {"const", TOKEN_CONST},       {"continue", TOKEN_CONTINUE},
    {"default", TOKEN_DEFAULT},   {"do", TOKEN_DO},
    {"double", TOKEN_DOUBLE},     {"else", TOKEN_ELSE},
    {"enum", TOKEN_ENUM},         {"extern", TOKEN_EXTERN},
    {"float", TOKEN_FLOAT},       {"for", TOKEN_FOR},
    {"goto", TOKEN_GOTO},         {"if", TOKEN_IF},
    {"int", TOKEN_INT},           {"long", TOKEN_LONG},
    {"register", TOKEN_REGISTER}, {"return", TOKEN_RETURN},
    {"short", TOKEN_SHORT},       {"sizeof", TOKEN_SIZEOF},
    {"static", TOKEN_STATIC},     {"struct", TOKEN_STRUCT},
    {"switch", TOKEN_SWITCH},     {"typedef", TOKEN_TYPEDEF},
    {"union", TOKEN_UNION},       {"unsigned", TOKEN_UNSIGNED},
    {"void", TOKEN_VOID},         {"volatile", TOKEN_VOLATILE},
    {"while", TOKEN_WHILE},
});

constexpr std::array operators = std::to_array<name_token>({
    {"!=", TOKEN_NOT_EQUAL},
    {"&&", TOKEN_AND},
    {"++", TOKEN_INCREMENT},
    {"--", TOKEN_DECREMENT},
    {"->", TOKEN_ARROW},
    {"<<", TOKEN_SHIFT_LEFT},
    {"<=", TOKEN_LESS_EQUAL},
    {"==", TOKEN_EQUAL},
    {">=", TOKEN_GREATER_EQUAL},
    {">>", TOKEN_SHIFT_RIGHT},
    {"||", TOKEN_OR},
});

// An entry out of order would make the search miss names, so it stops the build instead.
static_assert(std::ranges::is_sorted(keywords, {}, &name_token::name));
static_assert(std::ranges::is_sorted(operators, {}, &name_token::name));

template <std::size_t Size>
std::uint8_t look_up(const std::array<name_token, Size> &table, std::string_view name) {
    // Gives the first entry not below the name: for "doing" that is "double", hence the comparison
    // that follows. Behind "while" there is no entry at all.
    const auto found = std::ranges::lower_bound(table, name, {}, &name_token::name);
    return found != table.end() && found->name == name ? found->token : 0;
}

} // namespace

std::uint8_t qnc_keyword(std::string_view name) {
    return look_up(keywords, name);
}

// A single character, left at the end of a text, matches no entry and gives 0.
std::uint8_t qnc_operator(std::string_view pair) {
    return look_up(operators, pair);
}
