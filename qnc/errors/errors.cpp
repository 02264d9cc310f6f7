#include "qnc/errors/errors.h"

#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "vout/statusline/statusline.h"

#include <algorithm>
#include <array>
#include <deque>

namespace {

constexpr std::array texts{
    "debug trap",
    "not a pointer",
    "not an address",
    "not a pointer or array",
    "not a struct pointer",
    "missing '}'",
    "unknown identifier",
    "file error",
    "missing '{'",
    "lexical error",
    "statement outside of function",
    "need an lvalue",
    "variable already declared",
    "stack underflow",
    "stack space exhausted",
    "missing ')' or ']'",
    "expression error",
    "syntax error",
    "expression nesting is too deep",
    "too many dimensions",
    "illegal pointer arithmetic",
    "invalid function call",
    "missing ';'",
    "not a struct or union",
    "not a struct or union element",
    "initialization error",
    "divide by 0",
    "size error",
    "break outside of loop",
    "continue outside of loop",
    "floating point error",
    "#defines nested too deeply",
    "#define error",
    "out of memory",
    "negative array dimension",
    "missing '('",
    "unexpected '(' or '['",
    "missing ':'",
    "missing while",
    "misplaced variable declaration",
    "misplaced comma",
    "enum error",
    "void functions may not return values",
    "argument mismatch error",
    "function should return something",
    "function redefinition error",
    "incompatible pointers",
    "unknown function",
    "missing identifer",
    "improper void * usage",
    "not a numeric type",
    "incompatible types",
    "unterminated comment",
    "type needed",
    "variable space exhausted",
    "function space exhausted",
    "data space exhausted",
    "longjmp without setjmp",
    "program interrupted",
    "line too long",
    "invalid preprocessor directive",
    "redefinition of macro",
    "#endif without #if",
    "#else without #if",
    "#elif without #if",
    "#include file not found",
    "#if, #ifdef, or #ifndef without #endif",
    "unterminated string literal",
    "unterminated character constant",
    "#if error",
    "mismatched macro arguments",
    "stdin redirection file error",
    "stdout redirection file error",
    "no main function",
    "symbol table full",
    "constant expression required",
    "unknown label",
    "else without if",
    "switch error",
    "default outside of switch",
    "case outside of switch",
    "too many defaults",
    "function name expected",
    "invalid typedef",
    "declaration error",
    "misplaced # in #define",
    "invalid pointer comparison",
    "integer type required",
    "math exception",
    "can't take address of register variable",
    "unresolved extern",
    "undefined function",
    "too many initializers",
    "const argument to non-const pointer",
    "#includes nested too deep",
    "#ifs nested too deep",
    "#error directive",
    "preproc buffer exhausted",
    "code space exhausted",
    "-----------------------------------------------------------------------",
};
static_assert(texts.size() == 100);

// What stands on the monitors, oldest first.
struct shown_error {
    std::string text;
    int message;
};
constexpr std::size_t most_shown = 16; // a broken script mustn't bury other messages

os_guarded<std::deque<shown_error>> &shown() {
    static os_guarded<std::deque<shown_error>> the_errors("script-errors");
    return the_errors;
}

void show(const std::string &text) {
    const auto errors = shown().lock();
    if (std::ranges::find(*errors, text, &shown_error::text) != errors->end()) return;
    if (errors->size() == most_shown) {
        status_line_remove_message(errors->front().message);
        errors->pop_front();
    }
    errors->push_back({text, status_line_add_message(text, -1)});
}

} // namespace

const char *qnc_error_text(int number) {
    return number >= 1 && number <= static_cast<int>(texts.size())
               ? texts[static_cast<std::size_t>(number - 1)]
               : "";
}

void qnc_report(const qnc_fault &fault, const std::vector<std::string> &files) {
    constexpr std::size_t longest = 132; // what a monitor shows
    const std::string file = fault.place.file < files.size() ? files[fault.place.file] : "";
    const std::string text =
        str_printf("error %d : %s (%s:%d)", fault.number, qnc_error_text(fault.number),
                   file.c_str(), fault.place.line);
    show(std::string(utf8_cut("Lumetra: " + text, longest)));
    log_printf(LOG_DEBUG, "QINTERP: %s\n", text.c_str());
}
