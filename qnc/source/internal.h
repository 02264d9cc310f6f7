// What the preprocessor and the scanner share.
#pragma once

#include "qnc/errors/errors.h"
#include "qnc/program/program.h"

#include <cctype>
#include <cstdint>
#include <string>
#include <string_view>

// More than this is QNC_SOURCE_TOO_LONG behind the preprocessor, QNC_CODE_FULL behind the scanner.
inline constexpr std::size_t qnc_source_size = 0x3fffe;
inline constexpr std::size_t qnc_code_size = 0x3ffff;

inline bool is_name_start(char character) {
    return std::isalpha(static_cast<unsigned char>(character)) || character == '_';
}
inline bool is_digit(char character) {
    return character >= '0' && character <= '9';
}
inline bool is_name_character(char character) {
    return is_name_start(character) || is_digit(character);
}

struct qnc_constant {
    std::uint8_t token = 0; // TOKEN_INT_CONSTANT and its kin
    std::int32_t integer = 0;
    double real = 0;
};

// These take what they read off the text. A number begins with a digit, or with '.' and a digit; a
// character with its quote.
std::string_view qnc_take_name(std::string_view &text);
qnc_constant qnc_take_number(std::string_view &text);
qnc_constant qnc_take_character(std::string_view &text); // token 0: it has no end
char qnc_take_escaped(std::string_view &text);           // one character, or an escape sequence

// The text without comments, directives and macros. Before each line that holds any stands its
// place, "\n/*FILE:LINE*/". `files` names the script, and its include files afterwards.
std::string qnc_preprocess(std::vector<std::string> &files, std::string_view text);
