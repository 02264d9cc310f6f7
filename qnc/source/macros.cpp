/*
 * Splits text into tokens, keeps the macros of a script and replaces them. define() cuts a body
 * into parts once, with parameters stored by position. expand() reads token by token; a macro goes
 * through replace() and fill_in(), and its filled body back into expand_into(). These rounds write
 * to one qnc_joined_text, but arguments are expanded into texts of their own. The nested rounds
 * share depth_, replacing_ and spent_, which keep recursion and growth in bounds.
 */
#include "qnc/source/macros.h"

#include "qnc/source/internal.h"
#include "qnc/source/tokens.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>

namespace {

constexpr std::string_view blanks = " \t\r\v\f";

// What scripts ask for before they use it.
constexpr std::string_view known_to_every_script[] = {
    "C_INTERPRETER \"QNC\"",
    "QNC_INTERPRETER 1",
    "QNC_VERSION \"4.1\"",
    "CYGPKG_KERNEL current",
    "OS_ECOS 1",
    "__OS__ \"ECOS\"",
    "CYGPKG_LIBC current",
    "__LIBC__ \"CYGLIB\"",
    "DRIVE_PULSE 1",
    "VMD_TRIGGER 1",
    "LCD_CONTROL 1",
    "AUD_PLAYBACK 1",
    "TLM_PAN_TILT_RELATIVE 1",
    "TLM_ZOOM_RELATIVE 1",
    "SEND_EMAIL 1",
    "VOLATILE_SYSVARS 1",
    "ZONE_CONTROL 1",
    "VA_PAUSE 1",
    "NAMED_RELAYS 1",
    "MAXTEXTLEN_256K 1",
    "METADATA_ZONES (16)",
    "NATIVE_PING 1",
    "ZASTEL_SUPPORT 1",
    "SET_CLOCK 1",
    "GMTIME_R 1",
    "SEARCH_DIR 1",
};

[[noreturn]] void fail(int error) {
    throw qnc_fault{error, {}};
}

// Expects the opening quote at the front. A backslash takes the next character along, so in "a\"b"
// the middle quote ends nothing; one at the very end moves `end` past the size, which counts as
// unterminated. Nothing is taken off the text when this throws.
std::string_view take_literal(std::string_view &text) {
    const char quote = text.front();
    std::size_t end = 1;
    while (end < text.size() && text[end] != quote) end += text[end] == '\\' ? 2 : 1;
    if (end >= text.size())
        fail(quote == '"' ? QNC_UNTERMINATED_STRING : QNC_UNTERMINATED_CHARACTER);
    const std::string_view taken = text.substr(0, end + 1);
    text.remove_prefix(end + 1);
    return taken;
}

std::string quoted(std::string_view text) {
    std::string made = "\"";
    while (!text.empty()) {
        const std::string_view before = text;
        const std::string_view token = qnc_take_token(text);
        if (token.empty()) break;
        const auto skipped = static_cast<std::size_t>(token.data() - before.data());
        made += before.substr(0, skipped); // as many blanks as there were
        const bool is_literal = token.front() == '"' || token.front() == '\'';
        for (const char each : token) {
            if (is_literal && (each == '"' || each == '\\')) made += '\\';
            made += each;
        }
    }
    return made + '"';
}

// Behind the '(' of a macro.
std::vector<std::string> take_arguments(std::string_view &text) {
    // An argument has 79 bytes at most, measured after trimming.
    constexpr std::size_t longest = 80;
    std::vector<std::string> found;
    std::size_t begin = 0, at = 0;
    const auto end_one = [&] {
        found.emplace_back(str_trim(text.substr(begin, at - begin)));
        if (found.back().size() >= longest) fail(QNC_SYNTAX);
        begin = at + 1;
    };
    // `open` counts brackets, so a ',' within f(1, 2) splits nothing, nor does one in a literal,
    // which is a single token. The ')' that brings it to 0 ends the list.
    for (int open = 1;;) {
        std::string_view rest = text.substr(at);
        const std::string_view token = qnc_take_token(rest);
        if (token.empty()) fail(QNC_SYNTAX);
        at = static_cast<std::size_t>(token.data() - text.data());
        if (token == "(") ++open;
        if (token == ")" && --open == 0) break;
        if (token == "," && open == 1) end_one();
        at += token.size();
    }
    // "()" has no arguments, but "(,)" has two empty ones.
    const bool has_none = found.empty() && str_trim(text.substr(0, at)).empty();
    if (!has_none) end_one();
    text.remove_prefix(at + 1);
    return found;
}

} // namespace

std::string_view qnc_take_token(std::string_view &text) {
    text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
    if (text.empty()) return text;
    const char first = text.front();
    if (first == '"' || first == '\'') return take_literal(text);
    // Names and numbers grow from this length. A number takes letters and dots too, so 0x41 and
    // 1.5 stay whole.
    std::size_t length = qnc_operator(text.substr(0, 2)) != 0 ? 2 : 1;
    const bool is_number =
        is_digit(first) || (first == '.' && text.size() > 1 && is_digit(text[1]));
    if (is_number || is_name_start(first))
        while (length < text.size() &&
               (is_name_character(text[length]) || (is_number && text[length] == '.')))
            ++length;
    const std::string_view taken = text.substr(0, length);
    text.remove_prefix(length);
    return taken;
}

// The last character written and the first of the token decide: a-LOW with LOW as -1 gives "a-
// -1", while a+LOW gives "a+-1".
void qnc_joined_text::add(std::string_view token) {
    if (token.empty()) return;
    if (!text_.empty()) {
        const char before = text_.back(), after = token.front();
        const bool would_join =
            (is_name_character(before) && is_name_character(after)) ||
            (before == after && std::string_view("+-&").find(after) != std::string_view::npos);
        if (would_join) text_ += ' ';
    }
    text_ += token;
}

qnc_macros::qnc_macros() {
    for (const std::string_view each : known_to_every_script) define(each);
}

// The sum is never reset. It also ends macros that multiply but leave nothing behind, which the
// size of the output can't show.
void qnc_macros::spend(std::size_t length) {
    constexpr std::size_t most = 8 << 20;
    spent_ += length;
    if (spent_ > most) fail(QNC_SOURCE_TOO_LONG);
}

// ---------------------------------------------------------------- definitions

void qnc_macros::define(std::string_view text) {
    const std::string name(qnc_take_name(text));
    if (name.empty() || is_digit(name.front())) fail(QNC_DEFINE);
    macro added;
    // Only a '(' directly behind the name opens parameters. METADATA_ZONES (16) has a blank there,
    // so its body is (16).
    added.has_parameters = text.starts_with('(');
    std::vector<std::string> parameters;
    if (added.has_parameters) parameters = take_parameters(text);
    added.parameters = parameters.size();
    // Catches just the direct case, A defined as A. A as B with B as A is allowed here, and
    // replacing_ ends it later.
    if (str_trim(text) == name) {
        log_printf(LOG_DEBUG, "PREPROC: macro <%s> circular definition\n", name.c_str());
        fail(QNC_DEFINE);
    }
    added.body = body_of(text, parameters);
    // A repeated definition passes if its parts are equal, so blanks between tokens and the names
    // of parameters don't matter. N as 1 and then as 2 throws.
    const auto [place, is_new] = macros_.try_emplace(name, added);
    if (is_new || place->second == added) return;
    log_printf(LOG_DEBUG, "PREPROC: macro <%s> already defined\n", name.c_str());
    fail(QNC_MACRO_REDEFINED);
}

void qnc_macros::remove(std::string_view name) {
    if (const auto found = macros_.find(name); found != macros_.end()) macros_.erase(found);
}

std::vector<std::string> qnc_macros::take_parameters(std::string_view &text) {
    constexpr std::size_t most = 10;
    std::vector<std::string> found;
    text.remove_prefix(1);
    for (;;) {
        std::string_view token = qnc_take_token(text);
        // Accepted only at the start: "()" has no parameters, but "(a,)" throws.
        if (token == ")" && found.empty()) return found;
        if (token.empty() || !is_name_start(token.front())) {
            const char wrong = token.empty() ? '\0' : token.front();
            log_printf(LOG_DEBUG, "PREPROC: AddMacro DEFINERR, *plist = %c (0x%02x)\n", wrong,
                       static_cast<unsigned char>(wrong));
            fail(QNC_DEFINE);
        }
        if (found.size() == most) {
            log_printf(LOG_DEBUG, "PREPROC: AddMacro MAXPARMS, %zu\n", most);
            fail(QNC_DEFINE);
        }
        found.emplace_back(token);
        token = qnc_take_token(text);
        if (token == ")") return found;
        if (token != ",") fail(QNC_DEFINE);
    }
}

std::vector<qnc_macros::part> qnc_macros::body_of(std::string_view text,
                                                  const std::vector<std::string> &parameters) {
    std::vector<part> body;
    bool quotes = false, pastes = false;
    // An unterminated literal becomes QNC_DEFINE here. `text` still begins with its quote then, so
    // front() has something to read.
    const auto take = [&] {
        try {
            return qnc_take_token(text);
        } catch (const qnc_fault &) {
            log_printf(LOG_DEBUG, "PREPROC: AddMacro DEFINERR, *value = %c (0x%02x)\n",
                       text.front(), static_cast<unsigned char>(text.front()));
            fail(QNC_DEFINE);
        }
    };
    for (std::string_view token = take(); !token.empty(); token = take()) {
        // Has to come before the test for a single '#'. Both neighbours become glued, the left one
        // here and the right one when it is pushed. With nothing before it, "##" is dropped.
        if (token == "#" && text.starts_with('#')) {
            text.remove_prefix(1);
            pastes = !body.empty();
            if (pastes) body.back().glued = true;
            continue;
        }
        // In a macro without parameters '#' is ordinary text.
        if (token == "#" && !parameters.empty()) {
            quotes = true;
            continue;
        }
        const auto found = std::ranges::find(parameters, token);
        if (found != parameters.end())
            body.push_back(
                {"", static_cast<int>(found - parameters.begin()), quotes, pastes, pastes});
        else if (quotes)
            fail(QNC_MISPLACED_HASH);
        else
            body.push_back({std::string(token), -1, false, pastes, pastes});
        quotes = pastes = false;
    }
    if (quotes) fail(QNC_MISPLACED_HASH);
    return body;
}

// ---------------------------------------------------------------- replacing

std::string qnc_macros::expand(std::string_view text) {
    qnc_joined_text out;
    expand_into(out, text);
    return out.take();
}

void qnc_macros::expand_into(qnc_joined_text &out, std::string_view text) {
    constexpr int deepest = 64;
    // Arguments count as well as bodies, since fill_in() comes back here through expand().
    if (depth_ == deepest) fail(QNC_DEFINES_TOO_DEEP);
    ++depth_;
    spend(text.size());
    for (std::string_view token = qnc_take_token(text); !token.empty();
         token = qnc_take_token(text)) {
        const auto found = is_name_start(token.front()) ? macros_.find(token) : macros_.end();
        // A macro that is being replaced stays as it is: with A as B and B as A, A becomes B, then
        // A, and stops. The pointers stay good because nothing changes macros_ during an
        // expansion.
        if (found == macros_.end() || std::ranges::find(replacing_, &*found) != replacing_.end())
            out.add(token);
        else
            replace(out, *found, text);
        if (out.text().size() > qnc_source_size) fail(QNC_SOURCE_TOO_LONG);
    }
    --depth_;
}

void qnc_macros::replace(qnc_joined_text &out, const named_macro &name, std::string_view &text) {
    const macro &which = name.second;
    std::vector<std::string> arguments;
    if (which.has_parameters) {
        // The arguments have to stand in the same text as the name. A name without its '(' is an
        // error, not left alone.
        if (qnc_take_token(text) != "(") fail(QNC_SYNTAX);
        arguments = take_arguments(text);
        if (arguments.empty() && which.parameters == 1) arguments.emplace_back();
        if (arguments.size() != which.parameters) fail(QNC_MACRO_ARGUMENTS);
    }
    // Filled in before the macro is marked as being replaced. So in SQ(SQ(2)) the inner SQ is
    // still replaced, to ((2)*(2)), and then put into the outer body.
    const std::string filled = fill_in(which, arguments);
    replacing_.push_back(&name);
    expand_into(out, filled);
    replacing_.pop_back();
}

// With JOIN(a, b) as a ## b, JOIN(x, y) takes x and y as given and pastes them to xy, which
// expand_into() then looks up as a name of its own.
std::string qnc_macros::fill_in(const macro &which, const std::vector<std::string> &arguments) {
    qnc_joined_text filled;
    for (const part &each : which.body) {
        std::string value = each.text;
        if (each.parameter >= 0) {
            value = arguments[static_cast<std::size_t>(each.parameter)];
            if (each.quoted)
                value = quoted(value);
            else if (!each.glued)
                value = expand(value);
        }
        if (each.pasted)
            filled.paste(value);
        else
            filled.add(value);
        spend(value.size());
    }
    return filled.take();
}
