// The program: numbered lines of text. A line never changes: whoever stands in one holds it, and
// goes on with the line whose number comes next, whatever has been typed, deleted or loaded
// meanwhile.
//
// The interpreter's lock guards it (basic/processes/interpreter.h).
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

struct bas_line {
    int number = 0;   // 1 to 199998; -1 for typed commands, which nothing follows
    std::string text; // as it was stored, with its number, and without its end
};
using bas_line_ref = std::shared_ptr<const bas_line>; // null is the end of the program

inline constexpr int bas_last_line = 199998;
inline constexpr std::size_t bas_longest_line = 1024;

// A place in the program: where a process stands, where RETURN and NEXT go back to.
struct bas_place {
    bas_line_ref line;
    std::size_t position = 0;
};

bas_line_ref line_find(int number);         // null when there is none
bas_line_ref line_after(int number);        // the one with the next higher number, or null
bas_line_ref line_find_or_fail(int number); // "Line number %d not found"

// Stores a numbered line; a number alone deletes it. Texts without a number, with one outside the
// range or beyond 1,024 characters are dropped. False for one that is too long.
bool line_add(std::string_view text);
void lines_delete(int first, int last);
void lines_clear();
std::vector<bas_line_ref> lines_all();
