/*
 * Reads a statement's operands from its text: whatever is taken moves run.position on, so callers
 * must ask in the order in which the operands are written, and what doesn't fit raises an error.
 */
#include "basic/errors/errors.h"
#include "basic/lines/scan.h"
#include "basic/processes/statements.h"
#include "basic/values/values.h"

int bas_integer_argument(bas_statement_run &run) {
    if (!bas_has_more(run)) bas_error(BAS_SYNTAX);
    return bas_integer(bas_exp(run.text, run.position));
}

bas_line_ref bas_line_argument(bas_statement_run &run) {
    return line_find_or_fail(bas_integer_argument(run));
}

// Unlike the integer readers it has no check of its own for a missing argument: bas_exp meets the
// statement's end itself.
std::string bas_text_argument(bas_statement_run &run, const char *refusal) {
    const bas_value value = bas_exp(run.text, run.position);
    if (!value.is_text()) bas_error("%s", refusal);
    return value.text;
}

bool bas_comma(bas_statement_run &run) {
    skip_blanks(run.text, run.position);
    if (bas_at(run.text, run.position) != ',') return false;
    ++run.position;
    skip_blanks(run.text, run.position);
    return true;
}

void bas_comma_or_fail(bas_statement_run &run) {
    if (!bas_comma(run)) bas_error(BAS_SYNTAX);
}

bool bas_has_more(const bas_statement_run &run) {
    // A copy, so that asking moves nothing.
    std::size_t position = run.position;
    skip_blanks(run.text, position);
    return !bas_ends_statement(bas_at(run.text, position));
}
