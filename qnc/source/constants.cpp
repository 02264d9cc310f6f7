/*
 * Reads names, numbers and character constants from the front of a text. Each function gets the
 * caller's view by reference and moves it past what it has taken, so calls can follow one another.
 * Numbers are first tried as whole ones and read again from their start if a point or an exponent
 * turns up. Character constants are made of the same escapes that qnc_take_escaped() offers on its
 * own.
 */
#include "qnc/source/internal.h"
#include "qnc/source/tokens.h"

#include <algorithm>
#include <cstdlib>

namespace {

template <typename Belongs> std::string_view take_while(std::string_view &text, Belongs belongs) {
    const auto end = std::ranges::find_if_not(text, belongs);
    const auto length = static_cast<std::size_t>(end - text.begin());
    const std::string_view taken = text.substr(0, length);
    text.remove_prefix(length);
    return taken;
}

std::uint32_t digit_value(char digit) {
    // The bit 0x20 turns capitals into small letters: 'F' becomes 'f', which gives 15. Only for
    // characters already known to be digits of the base.
    return static_cast<std::uint32_t>(is_digit(digit) ? digit - '0' : (digit | 0x20) - 'a' + 10);
}

bool is_hex_digit(char character) {
    // The cast matters: isxdigit() is undefined for negative values, which a plain char can have.
    return std::isxdigit(static_cast<unsigned char>(character));
}

// What is too large wraps, and in an octal number 8 and 9 keep their value: "08" is 8.
std::uint32_t value_of(std::string_view digits, std::uint32_t base) {
    std::uint32_t value = 0;
    for (const char digit : digits) value = value * base + digit_value(digit);
    return value;
}

bool has(std::string_view text, std::size_t index, std::string_view characters) {
    return index < text.size() && characters.find(text[index]) != std::string_view::npos;
}

double take_double(std::string_view &text) {
    // Finds the end on a copy, so that the length of the number can be told from what is left.
    std::string_view rest = text;
    take_while(rest, is_digit);
    if (has(rest, 0, ".")) rest.remove_prefix(1);
    take_while(rest, is_digit);
    if (has(rest, 0, "eE")) {
        rest.remove_prefix(has(rest, 1, "+-") ? 2 : 1);
        take_while(rest, is_digit);
    }
    // strtod() needs a NUL at the end, which a view doesn't have.
    const std::string number(text.substr(0, text.size() - rest.size()));
    text = rest;
    return std::strtod(number.c_str(), nullptr);
}

} // namespace

std::string_view qnc_take_name(std::string_view &text) {
    return take_while(text, is_name_character);
}

qnc_constant qnc_take_number(std::string_view &text) {
    qnc_constant found{TOKEN_INT_CONSTANT};
    // Must come before the test for an exponent, or the 'e' in "0x1e3" would be taken for one.
    if (has(text, 0, "0") && has(text, 1, "xX")) {
        text.remove_prefix(2);
        found.integer = static_cast<std::int32_t>(value_of(take_while(text, is_hex_digit), 16));
    } else {
        const std::string_view whole = text;
        const std::string_view digits = take_while(text, is_digit);
        if (has(text, 0, ".eE")) {
            text = whole;
            const double real = take_double(text);
            if (has(text, 0, "fFlL")) text.remove_prefix(1);
            return {TOKEN_DOUBLE_CONSTANT, 0, real};
        }
        // digits can't be empty here if the text began with a digit or a point, as callers must
        // ensure: a leading point has gone the other way. "010" is 8.
        found.integer = static_cast<std::int32_t>(value_of(digits, digits.front() == '0' ? 8 : 10));
    }
    while (has(text, 0, "uUlL")) {
        // One 'l' anywhere in the suffix makes it long; 'u' is dropped without effect.
        if (has(text, 0, "lL")) found.token = TOKEN_LONG_CONSTANT;
        text.remove_prefix(1);
    }
    return found;
}

char qnc_take_escaped(std::string_view &text) {
    // The text must not be empty.
    const char first = text.front();
    text.remove_prefix(1);
    // A backslash with nothing behind it stands for itself.
    if (first != '\\' || text.empty()) return first;
    if (has(text, 0, "01234567")) {
        std::uint32_t value = 0;
        // Three digits at most: "\1234" gives 83 and leaves the '4' in the text.
        for (int i = 0; i < 3 && has(text, 0, "01234567"); ++i, text.remove_prefix(1))
            value = value * 8 + digit_value(text.front());
        return static_cast<char>(value);
    }
    const char letter = text.front();
    text.remove_prefix(1);
    // Takes all the hex digits that follow, and the cast keeps the low 8 bits: "\x141" is 0x41.
    if (letter == 'x') return static_cast<char>(value_of(take_while(text, is_hex_digit), 16));
    constexpr std::string_view letters = "abfnrtv";
    const std::size_t known = letters.find(letter);
    // Both strings have the same order. Any other letter, such as a quote or a backslash, means
    // itself.
    return known != std::string_view::npos ? "\a\b\f\n\r\t\v"[known] : letter;
}

qnc_constant qnc_take_character(std::string_view &text) {
    text.remove_prefix(1);
    // The empty result has token 0, by which qnc_condition() knows a bad constant.
    if (text.empty() || text.front() == '\'') return {};
    // Only the first character counts, so 'ab' is 'a'; the rest is read as escapes too, lest the
    // quote in \' end it early.
    const char value = qnc_take_escaped(text);
    while (!text.empty() && text.front() != '\'') qnc_take_escaped(text);
    if (text.empty()) return {};
    text.remove_prefix(1);
    return {TOKEN_CHARACTER, value};
}
