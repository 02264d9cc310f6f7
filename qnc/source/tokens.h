// The characters that stand for keywords and operators in token code. Other operators stand for
// themselves: '+', '(', '{'.
#pragma once

#include <cstdint>
#include <string_view>

enum qnc_token : std::uint8_t {
    // The script's own names, constants and places (qnc/program/program.h).
    TOKEN_LINE = '#',
    TOKEN_INT_CONSTANT = 'I',
    TOKEN_LONG_CONSTANT = 'J',
    TOKEN_DOUBLE_CONSTANT = 'F',
    TOKEN_CHARACTER = 'C',
    TOKEN_STRING = 'S',
    TOKEN_NAME = 'Y',
    TOKEN_DEFINED_FUNCTION = 'A',
    TOKEN_KNOWN_FUNCTION = 'H',
    TOKEN_ELLIPSIS = 's',
    TOKEN_END = 'Z',

    TOKEN_AUTO = '5',
    TOKEN_BREAK = 'b',
    TOKEN_CASE = 'c',
    TOKEN_CHAR = '1',
    TOKEN_CONST = 'N',
    TOKEN_CONTINUE = 'x',
    TOKEN_DEFAULT = 'd',
    TOKEN_DO = 'W',
    TOKEN_DOUBLE = '9',
    TOKEN_ELSE = 'e',
    TOKEN_ENUM = 'E',
    TOKEN_EXTERN = '6',
    TOKEN_FLOAT = '8',
    TOKEN_FOR = 'f',
    TOKEN_GOTO = 'G',
    TOKEN_IF = 'i',
    TOKEN_INT = '2',
    TOKEN_LONG = '4',
    TOKEN_REGISTER = '7',
    TOKEN_RETURN = 'r',
    TOKEN_SHORT = 'T',
    TOKEN_SIZEOF = 'z',
    TOKEN_STATIC = '3',
    TOKEN_STRUCT = 'v',
    TOKEN_SWITCH = 'h',
    TOKEN_TYPEDEF = 't',
    TOKEN_UNION = 'u',
    TOKEN_UNSIGNED = 'j',
    TOKEN_VOID = 'V',
    TOKEN_VOLATILE = 'B',
    TOKEN_WHILE = 'w',

    TOKEN_NOT_EQUAL = 'n',
    TOKEN_AND = 'a',
    TOKEN_INCREMENT = 'p',
    TOKEN_DECREMENT = 'm',
    TOKEN_ARROW = '_',
    TOKEN_SHIFT_LEFT = 'L',
    TOKEN_LESS_EQUAL = 'l',
    TOKEN_EQUAL = 'q',
    TOKEN_GREATER_EQUAL = 'g',
    TOKEN_SHIFT_RIGHT = 'R',
    TOKEN_OR = 'o',
};

// Set in an operator that is followed by '=': "+=", "<<=".
inline constexpr std::uint8_t TOKEN_ASSIGNS = 0x80;

// 0 for a name that is no keyword.
std::uint8_t qnc_keyword(std::string_view name);

// Of two characters; 0 when they are no operator together.
std::uint8_t qnc_operator(std::string_view pair);
