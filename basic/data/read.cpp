// READ goes through the items of all DATA lines, and begins again behind the last one.
#include "basic/data/assign.h"
#include "basic/data/data.h"
#include "basic/errors/errors.h"
#include "basic/lines/scan.h"
#include "basic/processes/statements.h"

#include <optional>
#include <utility>

namespace {

bas_place next_item; // without a line: before the program's first

// Behind the keyword of a DATA line.
std::optional<std::size_t> items_of(const bas_line &line) {
    std::size_t position = 0;
    next_element(line.text, position); // its number
    skip_blanks(line.text, position);
    if (first_word(line.text.substr(position)) != "DATA") return {};
    return position + 4;
}

// The line may be gone by now: what follows its number counts.
void go_to_next_line() {
    bool began_anew = false;
    for (bas_line_ref line = next_item.line;;) {
        line = line_after(line ? line->number : 0);
        if (!line) {
            if (std::exchange(began_anew, true) || !line_after(0)) bas_error(BAS_OUT_OF_DATA);
        } else if (const std::optional<std::size_t> items = items_of(*line)) {
            next_item = {line, *items};
            return;
        }
    }
}

std::string quoted_item(std::string_view text, std::size_t &position) {
    const std::size_t begin = ++position;
    while (!bas_ends_line(bas_at(text, position)) && text[position] != '"') ++position;
    std::string item(text.substr(begin, position - begin));
    if (bas_at(text, position) == '"') ++position;
    return item;
}

std::string read_item() {
    if (next_item.line) skip_separators(next_item.line->text, next_item.position);
    if (!next_item.line || bas_ends_line(bas_at(next_item.line->text, next_item.position)))
        go_to_next_line();
    const std::string_view text = next_item.line->text;
    std::size_t &position = next_item.position;
    skip_blanks(text, position);
    if (bas_ends_line(bas_at(text, position))) bas_error(BAS_OUT_OF_DATA);
    if (text[position] == '"') return quoted_item(text, position);
    std::string item;
    for (char each; !bas_ends_line(each = bas_at(text, position)); ++position) {
        if (each == ' ' || each == '\t' || each == ',') break;
        if (each == '"') bas_error("Unexpected character in numerical constant.");
        item += each;
    }
    return item;
}

} // namespace

void data_rewind() {
    next_item = {};
}

void assign_item(const bas_element &to, std::string_view item) {
    switch (to.variable->type) {
    case '$': to.set(bas_value::of_text(item)); break;
    case '%': to.set(bas_value::of_integer(bas_integer_in(item))); break;
    default: to.set(bas_value::of_double(bas_number_in(item))); break;
    }
}

bas_flow bas_read(bas_statement_run &run) {
    while (skip_separators(run.text, run.position), bas_has_more(run)) {
        const bas_element variable = var_scan_element(run.text, run.position);
        assign_item(variable, read_item());
    }
    return bas_flow::next;
}

bas_flow bas_restore(bas_statement_run &run) {
    data_rewind();
    if (!bas_has_more(run)) return bas_flow::next;
    const int now = run.line->number;
    const int number = bas_integer_argument(run);
    const bas_line_ref line = line_find(number);
    if (!line) bas_error("at line %d: Can't find line number for RESTORE.", now);
    const std::optional<std::size_t> items = items_of(*line);
    if (!items) bas_error("at line %d: Line %d is not a DATA statement.", now, number);
    next_item = {line, *items};
    return bas_flow::next;
}
