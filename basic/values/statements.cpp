// DIM and the other statements that make, clear and erase variables.
#include "basic/processes/statements.h"

#include "basic/errors/errors.h"
#include "basic/lines/scan.h"
#include "basic/values/store.h"

#include <algorithm>
#include <climits>
#include <utility>

namespace {

// Calls `take` at each name of a list.
template <typename Take> void for_names(bas_statement_run &run, Take take) {
    // `take` has to move the position behind its name. Anything but a comma there is a syntax
    // error, while an empty list does nothing.
    while (bas_has_more(run)) {
        skip_blanks(run.text, run.position);
        take();
        if (!bas_comma(run) && bas_has_more(run)) bas_error(BAS_SYNTAX);
    }
}

void dimension(const std::string &name, std::vector<int> sizes) {
    // The same DIM again is accepted and leaves the elements as they are. Another number of
    // subscripts or another size is an error.
    if (const bas_variable_ref known = var_known(name)) {
        if (known->sizes.size() != sizes.size())
            bas_error("in bas_dim(): variable <%s> cannot be re-dimensioned", name.c_str());
        // The counts are equal by now, so the known sizes cannot run out before the new ones. The
        // error names the first subscript that differs, counted from 0.
        const auto [changed, end] = std::mismatch(sizes.begin(), sizes.end(), known->sizes.begin());
        if (changed != sizes.end())
            bas_error("in bas_dim(): variable <%s> parameter <%td> cannot be resized", name.c_str(),
                      changed - sizes.begin());
        return;
    }
    // Only once there is room for it does anybody know the name.
    bas_variable made;
    // The whole variable is moved into its place below, and its name with it.
    made.name = name;
    var_shape(made, var_type_of(name), std::move(sizes));
    *var_find(name) = std::move(made);
}

// DEFINT A, X-Z
bas_flow define(bas_statement_run &run, char type) {
    const auto letter = [&] {
        skip_blanks(run.text, run.position);
        const char character = bas_at(run.text, run.position++);
        // Capitals serve the check alone; the letter is returned as it was typed.
        const char capital = str_upper({&character, 1})[0];
        if (capital < 'A' || capital > 'Z') bas_error(BAS_DEFINITION);
        return character;
    };
    for_names(run, [&] {
        const char first = letter();
        // Without a '-' the range is the one letter.
        char last = first;
        skip_blanks(run.text, run.position);
        if (bas_at(run.text, run.position) == '-') {
            ++run.position;
            last = letter();
        }
        // DEFINT A, X-Z makes the variables A, X, Y and Z integers. Longer names that begin with
        // these letters are not touched, and a range that runs backwards, such as Z-X, makes
        // nothing.
        for (char name = first; name <= last; ++name) var_make(*var_find({&name, 1}), type);
    });
    return bas_flow::next;
}

bas_variable_ref named_variable(bas_statement_run &run) {
    skip_blanks(run.text, run.position);
    const std::string name = var_scan_ident(run.text, run.position);
    // Fails before var_find is asked for a variable without a name.
    if (name.empty()) bas_error(BAS_SYNTAX);
    return var_find(name);
}

} // namespace

bas_flow bas_dim(bas_statement_run &run) {
    for_names(run, [&] {
        const std::string name = var_scan_ident(run.text, run.position);
        std::vector<int> sizes = scan_subscripts(run.text, run.position);
        // DIM A(10) has 11 elements from 0 on, or 10 from 1 on. This is counted in 64 bits, as the
        // greatest subscript plus 1 would overflow an int. A size that comes out negative becomes
        // 0, which var_shape refuses.
        for (int &size : sizes) {
            // The highest subscript; what no array can have is refused with the others' sizes.
            const std::int64_t elements = std::int64_t{size} - option_base.lowest + 1;
            size = static_cast<int>(std::clamp<std::int64_t>(elements, 0, INT_MAX));
        }
        // A name without subscripts is a single element. This has to follow the loop, which would
        // take the 1 for a highest subscript.
        if (sizes.empty()) sizes = {1};
        // From here on OPTION BASE is refused, even if the DIM itself fails, since sizes have been
        // counted from the lowest subscript.
        option_base.is_settled = true;
        dimension(name, std::move(sizes));
        skip_blanks(run.text, run.position);
        // Steps over a closing bracket that is left here, which for_names would refuse for want of
        // a comma.
        if (bas_at(run.text, run.position) == ')') ++run.position;
    });
    return bas_flow::next;
}

bas_flow bas_option(bas_statement_run &run) {
    const int line = run.line->number;
    if (option_base.is_settled)
        bas_error("at line %d: OPTION BASE must be called before DIM.", line);
    const std::string word = next_element(run.text, run.position);
    if (!str_upper(word).starts_with("BASE"))
        bas_error("at line %d: Unknown statement <%s> following OPTION.", line, word.c_str());
    const int lowest = bas_integer_argument(run);
    if (lowest != 0 && lowest != 1)
        bas_error("at line %d: value for OPTION BASE must be 1 or 0.", line);
    // This does not settle it, so a second OPTION BASE is still accepted as long as no DIM has
    // run.
    option_base.lowest = lowest;
    return bas_flow::next;
}

bas_flow bas_erase(bas_statement_run &run) {
    for_names(run, [&] { var_erase(named_variable(run)); });
    return bas_flow::next;
}

bas_flow bas_clear(bas_statement_run &) {
    for (const bas_variable_ref &each : var_visible()) var_clear(*each);
    return bas_flow::next;
}

// For programs that used to hand variables on to others.
bas_flow bas_common(bas_statement_run &run) {
    while (bas_has_more(run)) ++run.position;
    // The names have been passed over unread, which leaves the position at the end of the
    // statement.
    return bas_flow::next;
}

bas_flow bas_defint(bas_statement_run &run) {
    return define(run, '%');
}
bas_flow bas_defsng(bas_statement_run &run) {
    return define(run, '!');
}
bas_flow bas_defdbl(bas_statement_run &run) {
    return define(run, '#');
}
bas_flow bas_defstr(bas_statement_run &run) {
    return define(run, '$');
}

bas_flow bas_swap(bas_statement_run &run) {
    const bas_variable_ref first = named_variable(run);
    bas_comma_or_fail(run);
    const bas_variable_ref second = named_variable(run);
    // Checked before anything moves, so a mismatch leaves both variables as they were.
    if (first->type != second->type) bas_error(BAS_TYPE_MISMATCH);
    // Swaps everything the variables hold, sizes of arrays included. The names go along and are
    // then swapped back, or each variable would carry the name of the other.
    std::swap(*first, *second);
    std::swap(first->name, second->name);
    return bas_flow::next;
}
