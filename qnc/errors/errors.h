// What can go wrong in a script. Inside the script modules a fault is an exception, which ends the
// run; whoever started the run reports it once: on the monitors' status line, in the log and to
// whoever waits for the script.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

// Numbers that scripts' authors know, with the texts of qnc_error_text.
enum qnc_error_number : int {
    QNC_NOT_A_POINTER = 2,
    QNC_NOT_AN_ADDRESS = 3, // also an access outside the script's own memory
    QNC_NOT_AN_ARRAY = 4,
    QNC_NOT_A_STRUCT_POINTER = 5,
    QNC_MISSING_BRACE = 6,
    QNC_UNKNOWN_IDENTIFIER = 7,
    QNC_FILE = 8,
    QNC_MISSING_OPEN_BRACE = 9,
    QNC_LEXICAL = 10,
    QNC_NEED_LVALUE = 12,
    QNC_ALREADY_DECLARED = 13,
    QNC_STACK_UNDERFLOW = 14,
    QNC_STACK_FULL = 15,
    QNC_MISSING_BRACKET = 16,
    QNC_EXPRESSION = 17,
    QNC_SYNTAX = 18,
    QNC_NESTED_TOO_DEEP = 19,
    QNC_TOO_MANY_DIMENSIONS = 20,
    QNC_POINTER_ARITHMETIC = 21,
    QNC_INVALID_CALL = 22,
    QNC_MISSING_SEMICOLON = 23,
    QNC_NOT_A_STRUCT = 24,
    QNC_NOT_A_MEMBER = 25,
    QNC_INITIALIZATION = 26,
    QNC_DIVIDE_BY_0 = 27,
    QNC_BREAK_OUTSIDE = 29,
    QNC_CONTINUE_OUTSIDE = 30,
    QNC_DEFINES_TOO_DEEP = 32,
    QNC_DEFINE = 33,
    QNC_OUT_OF_MEMORY = 34,
    QNC_NEGATIVE_DIMENSION = 35,
    QNC_MISSING_PARENTHESIS = 36,
    QNC_MISSING_COLON = 38,
    QNC_MISSING_WHILE = 39,
    QNC_MISPLACED_DECLARATION = 40,
    QNC_MISPLACED_COMMA = 41,
    QNC_ENUM = 42,
    QNC_VOID_RETURNS = 43,
    QNC_ARGUMENT_MISMATCH = 44,
    QNC_SHOULD_RETURN = 45,
    QNC_FUNCTION_REDEFINED = 46,
    QNC_INCOMPATIBLE_POINTERS = 47,
    QNC_UNKNOWN_FUNCTION = 48,
    QNC_MISSING_IDENTIFIER = 49,
    QNC_VOID_POINTER = 50,
    QNC_NOT_NUMERIC = 51,
    QNC_INCOMPATIBLE_TYPES = 52,
    QNC_UNTERMINATED_COMMENT = 53,
    QNC_TYPE_NEEDED = 54,
    QNC_VARIABLES_FULL = 55,
    QNC_FUNCTIONS_FULL = 56,
    QNC_DATA_FULL = 57,
    QNC_LONGJMP = 58,
    QNC_INTERRUPTED = 59,
    QNC_LINE_TOO_LONG = 60,
    QNC_DIRECTIVE = 61,
    QNC_MACRO_REDEFINED = 62,
    QNC_ENDIF_WITHOUT_IF = 63,
    QNC_ELSE_WITHOUT_IF = 64,
    QNC_ELIF_WITHOUT_IF = 65,
    QNC_INCLUDE_NOT_FOUND = 66,
    QNC_IF_WITHOUT_ENDIF = 67,
    QNC_UNTERMINATED_STRING = 68,
    QNC_UNTERMINATED_CHARACTER = 69,
    QNC_IF = 70,
    QNC_MACRO_ARGUMENTS = 71,
    QNC_NO_MAIN = 74,
    QNC_SYMBOLS_FULL = 75,
    QNC_CONSTANT_REQUIRED = 76,
    QNC_UNKNOWN_LABEL = 77,
    QNC_ELSE_ALONE = 78,
    QNC_DEFAULT_OUTSIDE = 80,
    QNC_CASE_OUTSIDE = 81,
    QNC_FUNCTION_NAME_EXPECTED = 83,
    QNC_TYPEDEF = 84,
    QNC_DECLARATION = 85,
    QNC_MISPLACED_HASH = 86,
    QNC_POINTER_COMPARISON = 87,
    QNC_INTEGER_REQUIRED = 88,
    QNC_REGISTER_ADDRESS = 90,
    QNC_UNRESOLVED_EXTERN = 91,
    QNC_UNDEFINED_FUNCTION = 92,
    QNC_TOO_MANY_INITIALIZERS = 93,
    QNC_CONST_ARGUMENT = 94,
    QNC_INCLUDES_TOO_DEEP = 95,
    QNC_IFS_TOO_DEEP = 96,
    QNC_ERROR_DIRECTIVE = 97,
    QNC_SOURCE_TOO_LONG = 98,
    QNC_CODE_FULL = 99,
};

const char *qnc_error_text(int number); // "" for a number that has none

// A place in a script: file 0 is the script itself, the others are its include files in the order
// in which they came.
struct qnc_place {
    std::uint8_t file = 0;
    int line = 0;
};

// Thrown inside the script modules; never passes their borders.
struct qnc_fault {
    int number = 0;
    qnc_place place;
    std::string text = {}; // what the console says before it: that of "#error", or a hint
};

// On the status line, where the same text stands once, and in the log. `files` are the names of the
// script's files by their numbers.
void qnc_report(const qnc_fault &fault, const std::vector<std::string> &files);
