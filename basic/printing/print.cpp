#include "basic/errors/errors.h"
#include "basic/lines/scan.h"
#include "basic/printing/format.h"
#include "basic/printing/output.h"
#include "runtime/text/text.h"

namespace {

prn_format using_format(bas_statement_run &run) {
    skip_blanks(run.text, run.position);
    if (first_word(run.text.substr(run.position)) != "USING") return {};
    run.position += 5;
    const bas_value format = bas_exp(run.text, run.position);
    if (!format.is_text()) bas_error("Failed to find format string after PRINT USING");
    skip_blanks(run.text, run.position);
    if (bas_at(run.text, run.position) != ';')
        bas_error("Failed to find \";\" after format string in PRINT USING");
    ++run.position;
    return prn_format(format.text);
}

void print_items(bas_statement_run &run, prn_output &output) {
    prn_format format = using_format(run);
    bool ends_line = true; // unless a semicolon is last
    for (; bas_has_more(run); skip_blanks(run.text, run.position)) {
        skip_blanks(run.text, run.position);
        const char separator = bas_at(run.text, run.position);
        ends_line = separator != ';';
        if (separator == ',') output.text += output.line.laid_out("\t");
        if (separator == ',' || separator == ';')
            ++run.position;
        else
            output.text += output.line.laid_out(format.of(bas_exp(run.text, run.position)));
    }
    if (ends_line) output.text += output.line.laid_out("\n");
}

// As INPUT reads it again: nothing is wrapped or replaced.
void write_items(bas_statement_run &run, prn_output &output) {
    while (bas_has_more(run)) {
        const bas_value value = bas_exp(run.text, run.position);
        output.text += value.is_text()     ? '"' + value.text + '"'
                       : value.type == '%' ? str_printf(" %d", value.integer)
                                           : str_printf(" %.*f", prn_precision(value), value.real);
        if (bas_comma(run))
            output.text += ',';
        else if (bas_has_more(run))
            bas_error(BAS_SYNTAX);
    }
    output.text += '\n';
    output.line.column = 1;
}

} // namespace

bas_flow bas_print(bas_statement_run &run) {
    return prn_to_output(run, "bas_print", [&](prn_output &output) { print_items(run, output); });
}

bas_flow bas_write(bas_statement_run &run) {
    return prn_to_output(run, "bas_write", [&](prn_output &output) { write_items(run, output); });
}

bas_flow bas_width(bas_statement_run &run) {
    const std::optional<int> number = bas_device_argument(run, "bas_width");
    bas_device *const device = number ? bas_device_find(*number) : nullptr;
    if (number && device == nullptr)
        bas_error("in bas_width(): Requested device number is out of range.");
    const int width = bas_integer_argument(run);
    if (width < 1 || width > 255)
        bas_error("in bas_width(): Requested width is out of range (1-255)");
    (device != nullptr ? device->line : prn_console()).width = width;
    return bas_flow::next;
}
