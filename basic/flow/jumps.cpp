// GOTO, GOSUB and what leads to them; IF and EXEC, whose texts run in place of a line.
#include "basic/errors/errors.h"
#include "basic/flow/flow.h"
#include "basic/flow/words.h"
#include "basic/lines/scan.h"
#include "basic/processes/interpreter_state.h"
#include "basic/values/values.h"

#include <cstdlib>

namespace {

constexpr std::size_t most_gosubs = 35;
constexpr std::size_t most_execs = 64;

int jump_target(bas_statement_run &run) {
    if (!bas_has_more(run)) bas_error(BAS_NO_LINE_NUMBER);
    return bas_integer_argument(run);
}

// A part of an IF or EXEC, which has its line's number.
bool is_part(const bas_line &line) {
    return line.number > 0 && !line_is_numbered(line.text);
}

// RETURN comes back behind the statement, but from a part to the next line: nobody expects what
// stands behind `THEN GOSUB 100:` to run, for it never did.
bas_flow call(bas_statement_run &run, int line_number, bool goes_on) {
    std::vector<bas_place> &calls = run.process.gosubs;
    if (calls.size() == most_gosubs) bas_error("Maximum GOSUB levels exceeded.");
    const bas_flow flow = bas_jump(run.process, line_number);
    calls.push_back({run.line, goes_on && !is_part(*run.line) ? run.position : run.text.size()});
    return flow;
}

bas_flow run_part(bas_statement_run &run, std::string text) {
    auto part = std::make_shared<bas_line>();
    part->number = run.line->number;
    part->text = std::move(text);
    run.process.place = {std::move(part), 0};
    return bas_flow::inside;
}

// The line to which the battery's words and these variables belong: a program that comes back
// after an error finds there what happened.
bas_flow set_error_line(bas_statement_run &run) {
    if (str_upper(next_element(run.text, run.position)) != "GOSUB")
        bas_error("in bas_onerror(): GOSUB statement missing");
    bas_program.on_error = std::atoi(next_element(run.text, run.position).c_str());
    var_set_int("ERRLINE", 1);
    var_set_int("ERRNUM", 2);
    return bas_flow::next;
}

} // namespace

bas_flow bas_goto(bas_statement_run &run) {
    return bas_jump(run.process, jump_target(run));
}

bas_flow bas_gosub(bas_statement_run &run) {
    const int target = jump_target(run);
    return call(run, target, true);
}

bas_flow bas_return(bas_statement_run &run) {
    std::vector<bas_place> &calls = run.process.gosubs;
    if (calls.empty()) bas_error("in bas_return(): current_proc->bas_gssc <%d>", 0);
    run.process.place = std::move(calls.back());
    calls.pop_back();
    return bas_flow::jumped;
}

bas_flow bas_on(bas_statement_run &run) {
    constexpr std::size_t most_lines = 12;
    if (!bas_has_more(run)) bas_error(BAS_INCOMPLETE);
    std::size_t behind = run.position;
    if (str_upper(next_element(run.text, behind)).starts_with("ERROR")) {
        run.position = behind;
        return set_error_line(run);
    }
    const int choice = bas_integer_argument(run);
    const std::string keyword = str_upper(next_element(run.text, run.position));
    const bool calls = keyword.starts_with("GOSUB");
    if (!calls && !keyword.starts_with("GOTO")) bas_error("ON without GOTO or GOSUB");
    std::vector<int> lines;
    while (lines.size() < most_lines) {
        skip_separators(run.text, run.position);
        if (!bas_has_more(run)) break;
        lines.push_back(std::atoi(next_element(run.text, run.position).c_str()));
    }
    if (choice < 1 || static_cast<std::size_t>(choice) > lines.size()) bas_error(BAS_OUT_OF_RANGE);
    const int target = lines[static_cast<std::size_t>(choice) - 1];
    return calls ? call(run, target, false) : bas_jump(run.process, target);
}

// Both parts reach to the end of the line. An ELSE belongs to the nearest IF that has none, so that
// ELSE IF goes through one case after the other; where there are too few, the first IF has the
// last.
bas_flow bas_if(bas_statement_run &run) {
    const bool is_true = bas_integer(bas_exp(run.text, run.position)) != 0;
    std::size_t then_part = 0;
    std::size_t else_word = 0;
    int others = 0; // IFs of the THEN part that may still have an ELSE
    for (bas_words words(run.text, run.position); others >= 0 && words.next();) {
        if (words.is("THEN")) {
            if (then_part == 0)
                then_part = words.end();
            else
                ++others;
        } else if (then_part != 0 && words.is("ELSE")) {
            else_word = words.begin();
            --others;
        }
    }
    std::string_view part;
    if (is_true) {
        if (then_part == 0) bas_error("IF without THEN");
        part = run.text.substr(then_part, else_word != 0 ? else_word - then_part : run.text.npos);
    } else {
        if (else_word == 0) return bas_flow::skip;
        part = run.text.substr(else_word + std::string_view("ELSE").size());
    }
    return run_part(run, (line_is_numbered(part) ? "GOTO " : "") + std::string(part));
}

bas_flow bas_exec(bas_statement_run &run) {
    const std::string text = bas_text(bas_exp(run.text, run.position));
    if (run.process.execs.size() == most_execs) bas_error("Maximum EXEC levels exceeded.");
    run.process.execs.push_back({run.line, run.position});
    return run_part(run, text);
}
