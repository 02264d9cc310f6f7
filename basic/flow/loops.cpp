// FOR and WHILE. Loops that were left by GOTO stay open; NEXT takes the innermost of its variable.
#include "basic/errors/errors.h"
#include "basic/flow/flow.h"
#include "basic/flow/words.h"
#include "basic/lines/scan.h"
#include "basic/processes/processes.h"
#include "basic/values/values.h"

#include <algorithm>
#include <ranges>

namespace {

constexpr std::size_t most_fors = 35;
constexpr std::size_t most_whiles = 36;

void assign(const bas_element &variable, std::int32_t value) {
    if (variable.variable->type == '$') bas_error(BAS_TYPE_MISMATCH);
    variable.set(bas_value::of_integer(value));
}

// Where FOR's expressions stand: behind '=', TO and STEP.
struct for_parts {
    std::size_t to = 0, step = 0; // the words
    std::size_t end = 0;          // of the statement
};

for_parts find_parts(std::string_view text, std::size_t position) {
    for_parts found;
    found.end = position;
    for (bool is_quoted = false; !bas_ends_line(bas_at(text, found.end)); ++found.end) {
        if (text[found.end] == '"') is_quoted = !is_quoted;
        if (text[found.end] == ':' && !is_quoted) break;
    }
    for (bas_words words(text.substr(0, found.end), position); words.next();) {
        if (found.to == 0 && words.is("TO")) found.to = words.begin();
        if (found.to != 0 && words.is("STEP")) found.step = words.begin();
    }
    if (found.to == 0) bas_error("FOR statement without TO");
    return found;
}

std::int32_t integer_within(std::string_view text, std::size_t begin, std::size_t end) {
    return bas_integer(bas_exp(text.substr(0, end), begin));
}

// The line behind the WEND that belongs to a WHILE in this line.
bas_line_ref behind_wend(const bas_line &line) {
    static const int while_statement = stmt_lookup("WHILE");
    static const int wend_statement = stmt_lookup("WEND");
    int depth = 1;
    for (bas_line_ref each = line_after(line.number); each != nullptr;
         each = line_after(each->number)) {
        const int statement = line_scan(each->text).statement;
        if (statement == while_statement) ++depth;
        if (statement == wend_statement && --depth == 0) return line_after(each->number);
    }
    bas_error("WHILE without WEND");
}

} // namespace

bas_flow bas_for(bas_statement_run &run) {
    constexpr std::string_view to = "TO";
    constexpr std::string_view step = "STEP";
    skip_blanks(run.text, run.position);
    const std::string name = var_scan_ident(run.text, run.position);
    bas_loop loop{.start = {}, .variable = {var_find(name), 0}};
    if (run.process.fors.size() == most_fors) bas_error("Maximum FOR levels exceeded.");
    skip_blanks(run.text, run.position);
    if (bas_at(run.text, run.position) != '=')
        bas_error("in bas_for(): failed to find equals sign, buf <%s>",
                  std::string(run.text.substr(std::min(run.position, run.text.size()))).c_str());
    const std::size_t first = run.position + 1;
    const for_parts parts = find_parts(run.text, first);
    assign(loop.variable, integer_within(run.text, first, parts.to));
    loop.limit =
        integer_within(run.text, parts.to + to.size(), parts.step != 0 ? parts.step : parts.end);
    if (parts.step != 0) loop.step = integer_within(run.text, parts.step + step.size(), parts.end);
    run.position = parts.end;
    loop.start = {run.line, run.position};
    run.process.fors.push_back(std::move(loop));
    return bas_flow::next;
}

bas_flow bas_next(bas_statement_run &run) {
    std::vector<bas_loop> &loops = run.process.fors;
    if (loops.empty()) bas_error(BAS_NEXT_WITHOUT_FOR);
    if (!bas_has_more(run)) bas_error("at line %d: NEXT: no variable specified.", run.line->number);
    const std::string name = next_element(run.text, run.position);
    const auto found = std::find_if(loops.rbegin(), loops.rend(), [&](const bas_loop &each) {
        return each.variable.variable->name == name;
    });
    if (found == loops.rend()) bas_error("NEXT has invalid variable");
    const std::int64_t value = std::int64_t{bas_integer(found->variable.get())} + found->step;
    const bool is_over = found->step > 0 ? value > found->limit : value < found->limit;
    assign(found->variable, static_cast<std::int32_t>(value));
    if (is_over) {
        loops.erase(std::next(found).base());
        return bas_flow::next;
    }
    run.process.place = found->start;
    return found->start.line == run.line ? bas_flow::inside : bas_flow::jumped;
}

// Only 1 is true.
bas_flow bas_while(bas_statement_run &run) {
    const bas_line_ref behind = behind_wend(*run.line);
    if (bas_integer(bas_exp(run.text, run.position)) != 1) {
        run.process.place = {behind, 0};
        return bas_flow::jumped;
    }
    std::vector<bas_loop> &loops = run.process.whiles;
    if (loops.size() == most_whiles) bas_error("Maximum WHILE levels exceeded.");
    loops.push_back({.start = {run.line, 0}, .variable = {}});
    return bas_flow::next;
}

bas_flow bas_wend(bas_statement_run &run) {
    std::vector<bas_loop> &loops = run.process.whiles;
    if (loops.empty()) bas_error("in bas_wend(): WEND without WHILE");
    run.process.place = proc_beginning(loops.back().start.line);
    loops.pop_back();
    return bas_flow::jumped;
}
