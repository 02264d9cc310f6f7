// Takes the text of a program line apart. Lines run from their text, and what a word means depends
// on what ran before it, so this happens again each time.
//
// All take the whole text and a position in it, which they move on. Texts end at their first line
// feed, carriage return or NUL.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

// The character there, 0 at the end.
char bas_at(std::string_view text, std::size_t position);
bool bas_ends_line(char character);      // end of the text, line feed, carriage return
bool bas_ends_statement(char character); // those and ':'

void skip_blanks(std::string_view text, std::size_t &position); // blanks and tabs
// Blanks, tabs and ';', and ',' too: true when a comma was passed, or when the statement ends here.
bool skip_separators(std::string_view text, std::size_t &position);
// Up to a blank, ',', ':', ';', '=' or the end of the line; those don't count between quotes, and a
// closing quote ends the element.
std::string next_element(std::string_view text, std::size_t &position);

std::string str_upper(std::string_view text);
bool all_digits(std::string_view text);
bool line_is_numbered(std::string_view text); // begins with a digit, after blanks
bool is_not_blank(std::string_view text);

// What names of statements and functions are compared with: the letters, '$', '@' and '_' that the
// text begins with, in capitals.
std::string first_word(std::string_view text);

// The number of a statement (basic/processes/statements.h) by the word at the beginning of the
// text, -1 for none.
int stmt_lookup(std::string_view text);

// One statement: the line's own number when the text begins with one, the statement, and where its
// arguments begin. A text that is over is REM; an '=' outside quotes makes a LET.
struct bas_scan {
    int number = -1;
    std::size_t start = 0;
    int statement = -1;
    std::size_t arguments = 0;
};
bas_scan line_scan(std::string_view text, std::size_t position = 0);

// "10-20" is {10, 20}; 0 stands for a missing one.
struct bas_range {
    int first = 0;
    int last = 0;
    bool is_empty = true;
};
bas_range parse_line_range(std::string_view text);

// The name of a variable: letters, digits, '.', '@', '_' and at most one type character at its end.
std::string var_scan_ident(std::string_view text, std::size_t &position);
