// What expressions and statements do, as texts to compare.
#pragma once

#include "basic/errors/errors.h"
#include "basic/lines/scan.h"
#include "basic/processes/process.h"
#include "basic/processes/statements.h"
#include "basic/values/values.h"
#include "runtime/text/text.h"

#include <string>

// "5 %", "2.5 !", "HI $"
inline std::string shown(const bas_value &value) {
    switch (value.type) {
    case '$': return value.text + " $";
    case '%': return std::to_string(value.integer) + " %";
    default: return str_printf("%.*f %c", prn_precision(value), value.real, value.type);
    }
}

// The value, or the text of the error.
inline std::string evaluated(std::string_view text, bool assigns = false) {
    try {
        std::size_t position = 0;
        return shown(bas_exp(text, position, assigns));
    } catch (const bas_fault &fault) {
        return fault.text;
    }
}

// Runs a statement with its arguments, as in line 10. Empty, or the text of the error.
inline std::string after(bas_flow (*statement)(bas_statement_run &run), const char *arguments) {
    static bas_process process;
    const bas_line_ref line = std::make_shared<const bas_line>(10, arguments);
    std::size_t position = 0;
    bas_statement_run run{process, line, line->text, position};
    try {
        statement(run);
        return bas_has_more(run) ? "stopped at " + line->text.substr(position) : "";
    } catch (const bas_fault &fault) {
        return fault.text;
    }
}

struct example {
    const char *text;
    const char *result;
};
