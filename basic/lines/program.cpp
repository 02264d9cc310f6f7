/*
 * Stores the program's lines by number and finds, adds, replaces and deletes them. Lines are
 * handed out as shared pointers to constant objects: a change puts a new object in the map and
 * leaves the old one to whoever still holds it. Running on from a deleted line therefore works by
 * its number, through line_after().
 */
#include "basic/lines/program.h"

#include "basic/errors/errors.h"
#include "basic/lines/scan.h"

#include <algorithm>
#include <map>

namespace {

std::map<int, bas_line_ref> lines; // by number

} // namespace

bas_line_ref line_find(int number) {
    const auto found = lines.find(number);
    return found == lines.end() ? nullptr : found->second;
}

bas_line_ref line_after(int number) {
    // Finds the first number above the given one, which need not be in the program itself.
    const auto next = lines.upper_bound(number);
    return next == lines.end() ? nullptr : next->second;
}

bas_line_ref line_find_or_fail(int number) {
    bas_line_ref line = line_find(number);
    if (!line) bas_error(bas_error_text(BAS_LINE_NOT_FOUND), number);
    return line;
}

bool line_add(std::string_view text) {
    text = text.substr(0, std::find_if(text.begin(), text.end(), bas_ends_line) - text.begin());
    if (!line_is_numbered(text)) return true;
    // This is the only refusal; texts without a usable number are ignored and still return true.
    if (text.size() > bas_longest_line) return false;
    std::size_t position = 0;
    const std::string first = next_element(text, position);
    // Longer ones are beyond the range anyway.
    if (!all_digits(first) || first.size() > 9) return true;
    // At most nine digits are left here, and 999999999 fits an int, so stoi() cannot overflow.
    const int number = std::stoi(first);
    if (number < 1 || number > bas_last_line) return true;
    // Nothing behind the number means that the line is to go; a number that is not stored does no
    // harm.
    if (position == text.size())
        lines.erase(number);
    else
        lines[number] = std::make_shared<const bas_line>(number, std::string(text));
    return true;
}

void lines_delete(int first, int last) {
    // With the ends reversed, the first iterator could lie behind the second, which erase() does
    // not allow.
    if (first > last) return;
    lines.erase(lines.lower_bound(first), lines.upper_bound(last));
}

void lines_clear() {
    lines.clear();
}

std::vector<bas_line_ref> lines_all() {
    std::vector<bas_line_ref> all;
    // Copies the pointers, so the list stays whole while the program is changed.
    for (const auto &[number, line] : lines) all.push_back(line);
    return all;
}
