// A script as the scanner leaves it: token code with the tables that it refers to. The cache and
// ".t" files hold it, and every run works on a copy of its own.
//
// The code is read one token at a time, again and again, and no tree is built. Numbers in it are
// little-endian and stand where they fall:
//
//   '#' file (1 byte), line (4)      a new line of the source
//   'I' 'J' value (4)                an int or long constant
//   'F' value (8)                    a double
//   'C' value (1)                    a character
//   'S' length (4), text, NUL        a string; the length counts itself, the text and the NUL
//   'Y' symbol (4)                   a name
//   'A' symbol (4)                   the name of a function that is first declared or defined here
//   'H' function (4)                 the name of a function that is in the table already
//   's'                              "..."
//   ' '                              nothing
//   'Z' NUL                          the end
//
// Keywords and operators are one character each (qnc/source/tokens.h); with bit 7 set an operator
// is followed by '='. The target of a "goto" leaves no tokens, only its row in `labels`.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

struct qnc_function {
    std::uint32_t symbol = 0;
    bool is_main = false;
    // What follows its name where its body is: the '(' of the parameters. 0 for a function that is
    // only declared.
    std::uint32_t code = 0;
    std::uint8_t file = 0;
    int line = 0;
    std::string name; // 31 characters
};

// The target of a "goto".
struct qnc_label {
    std::uint32_t symbol = 0;
    std::uint32_t function = 0; // in which function of the table
    std::uint32_t code = 0;     // what follows the ':'
};

// Every name of a script has a number, in the order of first appearance, from 1 on.
class qnc_names {
  public:
    // Adds a new name; throws QNC_SYMBOLS_FULL, without a place, at the 1025th.
    std::uint32_t number(std::string_view name);
    std::uint32_t find(std::string_view name) const;     // 0 for an unknown one
    const std::string &name(std::uint32_t number) const; // "" for an unknown one
    std::uint32_t size() const { return static_cast<std::uint32_t>(names_.size()); }

  private:
    std::vector<std::string> names_;
    std::vector<std::uint32_t> sorted_; // numbers, by name
};

struct qnc_program {
    std::vector<std::uint8_t> code;
    std::vector<qnc_function> functions; // 400 at most
    std::vector<qnc_label> labels;
    qnc_names names;
    std::vector<std::string> files; // by their numbers, for messages
};
