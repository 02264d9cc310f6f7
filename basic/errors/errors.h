// Errors of BASIC programs. Inside the interpreter an error is an exception that the main loop
// catches: it prints the text, stops the program and brings it back after 30 seconds.
#pragma once

#include <string>

// The error numbers of ERR, with the texts of bas_error_text.
enum bas_error_number : int {
    BAS_FILE_NOT_OPENED = 0, // "%s": the file
    BAS_NO_MEMORY = 1,
    BAS_NO_LINE_NUMBER = 2,
    BAS_NO_FILE_NAME = 3,
    BAS_LINE_NOT_FOUND = 4, // "%d": the line
    BAS_INCOMPLETE = 5,
    BAS_OUT_OF_RANGE = 6,
    BAS_SYNTAX = 7,
    BAS_DEVICE_NUMBER = 8,
    BAS_DEVICE = 9,
    BAS_SYSTEM_COMMAND = 10,
    BAS_STRING_EXPECTED = 11,
    BAS_DEFINITION = 12,
    BAS_TYPE_MISMATCH = 13,
    BAS_NOT_AN_ARRAY = 14,
    BAS_OUT_OF_DATA = 15,
    BAS_OVERFLOW = 16,
    BAS_NEXT_WITHOUT_FOR = 17,
    BAS_UNDEFINED_FUNCTION = 18,
    BAS_DIVIDE_BY_ZERO = 19,
    BAS_REDIMENSIONED = 20,
    BAS_OPTION_BASE = 21,
    BAS_UNKNOWN_COMMAND = 22,
    BAS_FORMATTED = 23, // any text that was made for the occasion
};

// As it stands in the table, or "" for numbers without a text.
const char *bas_error_text(int number);

struct bas_fault {
    int number = BAS_FORMATTED;
    std::string text;
};

// Thrown by END and SYSBOOT: the program stops without an error.
struct bas_program_end {};

[[noreturn]] void bas_error(bas_error_number number);
// Counts as BAS_FORMATTED, whatever the text.
[[noreturn]] void bas_error(const char *format, ...) __attribute__((format(printf, 1, 2)));
