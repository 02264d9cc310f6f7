// Widths and columns.
#include "basic/printing/printing.h"
#include "basic/processes/interpreter.h"

#include <algorithm>

namespace {

constexpr char tab_mark = 2; // its column follows
constexpr int zone = 14;     // what a comma leads to

struct writer {
    prn_line &line;
    std::string text;

    void put(char character) {
        if (line.column >= line.width) {
            text += '\n';
            line.column = 1;
        }
        line.column = character == '\n' ? 1 : line.column + 1;
        text += character;
    }
    // Columns beyond the width are never reached: the next character begins a line.
    void blanks_until(int column) {
        while (line.column < std::min(column, line.width)) put(' ');
    }
    // Where a line has no more of them, the first one of the next line.
    void next_zone() {
        if (line.width < zone) return blanks_until(line.width);
        while (line.column % zone != 0) put(' ');
    }
    void target(int column) {
        if (column < line.column) put('\n');
        blanks_until(column);
    }
};

} // namespace

std::string prn_line::laid_out(std::string_view output) {
    writer to{*this, {}};
    for (const char each : output) {
        if (wants_target) {
            wants_target = false;
            to.target(static_cast<unsigned char>(each));
        } else if (each == tab_mark) {
            wants_target = true;
        } else if (each == '\t') {
            to.next_zone();
        } else {
            to.put(each == '\'' ? '"' : each);
        }
    }
    return std::move(to.text);
}

prn_line &prn_console() {
    static prn_line console;
    return console;
}

void prn_puts(std::string_view text) {
    const std::string out = prn_console().laid_out(text);
    std::fwrite(out.data(), 1, out.size(), bas_output());
    std::fflush(bas_output());
}

bas_value fnc_tab(bas_arguments arguments) {
    fnc_check_count(arguments, 1, 1, "TAB");
    return bas_value::of_text(std::string{tab_mark, static_cast<char>(bas_integer(arguments[0]))});
}

bas_value fnc_space(bas_arguments arguments) {
    fnc_check_count(arguments, 1, 1, "SPACE$");
    return bas_value::of_text(
        std::string(static_cast<std::size_t>(std::clamp(bas_integer(arguments[0]), 0, 255)), ' '));
}

bas_value fnc_pos(bas_arguments) {
    return bas_value::of_integer(1);
}
