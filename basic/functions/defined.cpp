/*
 * Keeps the functions that a program defines and works out calls to them. A definition is stored
 * with its body as plain text; only a call puts marks in place of the parameters and hands the
 * marked body, with the arguments, to the expression evaluator. The result is then fitted to the
 * type that the function's name tells. All definitions share one list, in which the first of a
 * name stays until fnc_forget() empties it.
 */
#include "basic/functions/defined.h"

#include "basic/errors/errors.h"
#include "basic/lines/scan.h"
#include "basic/processes/interpreter.h"
#include "basic/processes/statements.h"

#include <algorithm>
#include <utility>

namespace {

constexpr std::size_t most_parameters = 4;

// No name occurs twice, since bas_def() adds only what find() does not know yet.
std::vector<defined_function> functions;

const defined_function *find(std::string_view name) {
    const auto found =
        std::find_if(functions.begin(), functions.end(),
                     [&](const defined_function &each) { return each.name == name; });
    // The pointer leads into the vector: it must not be kept across a bas_def() that adds a
    // function or across fnc_forget().
    return found == functions.end() ? nullptr : &*found;
}

char type_of(std::string_view name) {
    // The name must not be empty; bas_def() makes sure of that by asking for FN first.
    const char last = name.back();
    return last == '#' || last == '$' || last == '%' ? last : '!';
}

// The longest parameter that begins there, counted from 1; 0 for none.
std::size_t parameter_at(const defined_function &function, std::string_view text) {
    // With the parameters A and A$, the text "A$+1" matches both, and the longer A$ wins. Counting
    // from 1 leaves 0 free for no match.
    std::size_t best = 0;
    for (std::size_t each = 1; each <= function.parameters.size(); ++each)
        if (text.starts_with(function.parameters[each - 1]) &&
            (best == 0 ||
             function.parameters[each - 1].size() > function.parameters[best - 1].size()))
            best = each;
    return best;
}

// The body with marks in place of its parameters, wherever their letters stand: XAND7 is X AND 7.
// Only texts in quotes and names of functions are spared, so that X may be used beside EXP.
std::string with_marks(const defined_function &function) {
    const std::string_view body = function.body;
    std::string marked;
    bool is_quoted = false;
    for (std::size_t position = 0; position < body.size();) {
        // A doubled quote inside a text switches twice, so the scan is still within the text
        // behind it.
        if (body[position] == '"') is_quoted = !is_quoted;
        std::size_t behind = position;
        const std::string name = is_quoted ? "" : var_scan_ident(body, behind);
        const std::size_t parameter = is_quoted ? 0 : parameter_at(function, body.substr(position));
        // A parameter that makes up the whole name goes before a function of that name: with a
        // parameter LEN, the body LEN+1 means the parameter.
        const bool is_whole = parameter != 0 && function.parameters[parameter - 1] == name;
        if (!name.empty() && !is_whole && fnc_is_known(name)) {
            // The name is copied in one piece and stepped over, so the X in EXP is never looked at
            // as a parameter.
            marked += name;
            position = behind;
        } else if (parameter != 0) {
            // A mark is the byte 1 and the parameter's number. With the parameters A$ and A, the A
            // in STR$(A) becomes the bytes 1 and 2. Values are thus passed beside the body and
            // cannot change how it is read.
            marked += {'\1', static_cast<char>(parameter)};
            position += function.parameters[parameter - 1].size();
        } else {
            // Going on by a single character lets a parameter begin in the middle of a run of
            // letters.
            marked += body[position++];
        }
    }
    return marked;
}

std::vector<std::string> scan_parameters(const bas_statement_run &run) {
    std::vector<std::string> parameters;
    skip_blanks(run.text, run.position);
    // Without a parenthesis the position stays where it is, ready for scan_equals().
    if (bas_at(run.text, run.position) != '(') return parameters;
    std::string name;
    for (;;) {
        // Stepping first passes the opening parenthesis in the first round and the comma after
        // each continue.
        const char character = bas_at(run.text, ++run.position);
        if (bas_ends_line(character))
            bas_error("at line %d: Unexpected end of line.", run.line->number);
        if (character == ',' || character == ')') {
            // Empty names are dropped, so () gives no parameters and (A,,B) gives two. The
            // exchange also empties the name for the next one.
            if (!name.empty()) parameters.push_back(std::exchange(name, {}));
            if (character == ',') continue;
            ++run.position;
            break;
        }
        if (character != ' ' && character != '\t') name += character;
    }
    if (parameters.size() > most_parameters) bas_error(BAS_OUT_OF_RANGE);
    return parameters;
}

void scan_equals(const bas_statement_run &run) {
    skip_blanks(run.text, run.position);
    const char character = bas_at(run.text, run.position);
    if (bas_ends_line(character))
        bas_error("at line %d: Unexpected end of line.", run.line->number);
    if (character != '=')
        bas_error("at line %d: Assignment operator (=) not found.", run.line->number);
    ++run.position;
}

} // namespace

std::span<const defined_function> defined_functions() {
    return functions;
}

const defined_function *find_defined(std::string_view name) {
    if (name.size() < 2 || str_upper(name.substr(0, 2)) != "FN") return nullptr;
    const defined_function *const found = find(str_upper(name));
    return found != nullptr ? found : find(first_word(name));
}

bas_value call_defined(const defined_function &function, bas_arguments arguments) {
    // The marks are set anew for each call, because with_marks() spares the names of functions
    // known at that moment, including those defined after this one.
    const bas_value value = bas_exp_of_function(with_marks(function), arguments);
    // A single rounds times in seconds. Whoever stores or prints one shall get all its digits;
    // what is calculated with it stays a single.
    if (value.type == '%' && function.type == '!') return {'!', 0, double(value.integer), {}};
    return bas_convert(value, function.type);
}

void fnc_forget() {
    functions.clear();
}

bas_flow bas_def(bas_statement_run &run) {
    skip_blanks(run.text, run.position);
    defined_function made;
    made.name = str_upper(var_scan_ident(run.text, run.position));
    if (!made.name.starts_with("FN"))
        bas_error("at line %d: User-defined function name must begin with FN.", run.line->number);
    made.type = type_of(made.name);
    made.parameters = scan_parameters(run);
    scan_equals(run);
    // The body is taken as it stands; mistakes in it show only when the function is called.
    for (; !bas_ends_line(bas_at(run.text, run.position)); ++run.position)
        made.body += run.text[run.position];
    // The first definition holds until the program begins anew.
    if (find(made.name) == nullptr) {
        // The amount is the same for each function, whatever the length of its body. It is set
        // before the function joins the list.
        made.memory.set(sizeof made + bas_longest_line);
        functions.push_back(std::move(made));
    }
    return bas_flow::skip;
}

bas_flow bas_fncs(bas_statement_run &) {
    fnc_list(bas_output());
    return bas_flow::next;
}
