// Works through expressions from left to right. An operator waits until a weaker one, or the end,
// shows that its right side is complete.
#include "qnc/run/machine.h"

#include <string_view>

namespace qnc {

namespace {

// How tightly operators bind; 0 for other tokens.
enum strength : std::uint8_t {
    assigning = 2,
    choosing = 3,
    either = 4,
    both = 5,
    // From here up both sides are always worked out. The weaker ones need care: assignment keeps
    // its left side as a place, and the conditions may skip an operand.
    weakest_binary = 6,
    // Above the 13 of '*', so "-a * b" negates first. What follows an operand, such as "[1]" or
    // "++", has no strength and is applied at once, before any waiting prefix.
    prefix = 14,
};

// Indexed by the token's byte, so every token has an entry. Compound assignments are the operator
// with TOKEN_ASSIGNS set, a bit that apply removes again to find the operation.
constexpr std::array<std::uint8_t, 256> strengths = [] {
    std::array<std::uint8_t, 256> table{};
    table['='] = assigning;
    for (const char token : std::string_view("%&*+-/^|LR"))
        table[static_cast<std::uint8_t>(token) | TOKEN_ASSIGNS] = assigning;
    table['?'] = choosing;
    table[TOKEN_OR] = either;
    table[TOKEN_AND] = both;
    table['|'] = 6;
    table['^'] = 7;
    table['&'] = 8;
    table[TOKEN_EQUAL] = table[TOKEN_NOT_EQUAL] = 9;
    table['<'] = table['>'] = table[TOKEN_LESS_EQUAL] = table[TOKEN_GREATER_EQUAL] = 10;
    table[TOKEN_SHIFT_LEFT] = table[TOKEN_SHIFT_RIGHT] = 11;
    table['+'] = table['-'] = 12;
    table['*'] = table['/'] = table['%'] = 13;
    return table;
}();

} // namespace

void machine::evaluate() {
    while (mode_ != mode::statement) {
        if (mode_ == mode::operand)
            take_operand();
        else
            take_operation();
    }
}

void machine::wait_for_operand(const pending &what) {
    constexpr std::size_t deepest = 1000;
    // Counts only what waits in the current function, so recursion doesn't use up the limit of its
    // callers.
    const std::size_t below = frames_.empty() ? 0 : frames_.back().operators;
    if (operators_.size() - below >= deepest) fail(QNC_NESTED_TOO_DEEP);
    operators_.push_back(what);
    mode_ = mode::operand;
}

void machine::begin(pending begun) {
    begun.height = data_; // functions may return structs, which lie there until the end
    wait_for_operand(begun);
}

// Types need them in the middle of other work.
std::int32_t machine::constant() {
    // Each nested constant runs this loop inside another one on the native stack, hence the low
    // limit. A count above 0 also makes take_name refuse variables and begin_call refuse calls.
    constexpr int deepest = 16;
    if (++constants_ > deepest) fail(QNC_NESTED_TOO_DEEP);
    const mode before = mode_;
    // The loop ends when the entry begun below has been popped, not on a change of mode, since
    // outer work may still be waiting beneath it. The old mode comes back afterwards.
    const std::size_t level = operators_.size();
    begin({.then = step::constant});
    while (operators_.size() > level) {
        if (mode_ == mode::operand)
            take_operand();
        else
            take_operation();
    }
    mode_ = before;
    --constants_;
    return integer(pop());
}

// ---------------------------------------------------------------- operands

void machine::take_operand() {
    // Cases that return have set the mode themselves; the others have pushed a complete operand
    // and fall to the end, where operation mode follows.
    const std::uint8_t token = code_.take();
    switch (token) {
    case TOKEN_NAME:
    case TOKEN_KNOWN_FUNCTION:
    case TOKEN_DEFINED_FUNCTION: return take_name(code_.symbol(token));
    case TOKEN_INT_CONSTANT:
    case TOKEN_LONG_CONSTANT: {
        // What exceeds int has no sign: "0x80000000".
        const std::int32_t given = code_.word();
        const qnc_type code = token == TOKEN_LONG_CONSTANT ? QNC_LONG : QNC_INT;
        push({.type = types_.of(code, given < 0), .integer = given});
        break;
    }
    case TOKEN_DOUBLE_CONSTANT: push({.type = types_.of(QNC_DOUBLE), .real = code_.real()}); break;
    case TOKEN_CHARACTER: push({.type = types_.of(QNC_CHAR), .integer = code_.character()}); break;
    case TOKEN_STRING: {
        const std::uint32_t first = code_.text();
        push({.type = text_, .integer = static_cast<std::int32_t>(literals_begin + first)});
        // A string is normally a pointer to its text in the code. Under sizeof it must be an
        // array, as long as the text takes up there.
        if (sizing_ > 0) top().type = types_.array_of(text_->target, code_.position() - first);
        break;
    }
    case '(': return take_bracket();
    case TOKEN_SIZEOF: return take_sizeof();
    case '!':
    case '~':
    case '-':
    case '+':
    case '*':
    case '&':
    case TOKEN_INCREMENT:
    case TOKEN_DECREMENT: return wait_for_operand({.token = token, .strength = prefix});
    case ',': fail(QNC_MISPLACED_COMMA);
    default: fail(QNC_EXPRESSION);
    }
    mode_ = mode::operation;
}

// A name that no scope knows is taken for a function, so a variable hides a function of the same
// name.
void machine::take_name(std::uint32_t name) {
    const symbol *const found = scopes_.find(name);
    if (found == nullptr) return begin_call(name);
    switch (found->is) {
    case symbol::role::constant: push(number(found->value)); break;
    case symbol::role::type_name: fail(QNC_MISPLACED_DECLARATION);
    default:
        // Within sizeof a variable is fine even in a constant, as only its type counts.
        if (constants_ > 0 && sizing_ == 0) fail(QNC_CONSTANT_REQUIRED);
        push({found->type, true, found->is_register, found->value, 0});
    }
    mode_ = mode::operation;
}

void machine::take_bracket() {
    if (!declarations_.is_next()) return wait_for_operand({.then = step::brackets});
    const type *const wanted = declarations_.read_type_name();
    code_.expect(')', QNC_MISSING_BRACKET);
    // A cast waits like any prefix operator: in "(int)2.5 + 1" the '+' makes it apply first, which
    // gives 2 + 1.
    wait_for_operand({.token = '(', .strength = prefix, .type = wanted});
}

void machine::take_sizeof() {
    const std::uint32_t here = code_.position();
    if (code_.take_if('(') && declarations_.is_next()) {
        push(number(static_cast<std::int32_t>(declarations_.read_type_name()->size)));
        code_.expect(')', QNC_MISSING_BRACKET);
        mode_ = mode::operation;
        return;
    }
    // The bracket may have been taken although no type follows, as in "sizeof (x)[0]". Going back
    // lets it be read as part of the operand.
    code_.go(here);
    ++sizing_;
    wait_for_operand({.token = TOKEN_SIZEOF, .strength = prefix});
}

// ---------------------------------------------------------------- what follows an operand

void machine::take_operation() {
    const std::uint8_t token = code_.peek();
    const std::uint8_t strength = strengths[token];
    if (strength >= weakest_binary) {
        code_.take();
        // Equal strength is applied first, so "7 - 2 - 1" is 5 - 1. The left side is then loaded
        // at once, and changes made by the right side don't reach it.
        apply_down_to(strength);
        load(top());
        return wait_for_operand({.token = token, .strength = strength});
    }
    switch (token) {
    case '[':
        code_.take();
        load(top());
        return wait_for_operand({.then = step::subscript});
    case '.':
    case TOKEN_ARROW:
        code_.take();
        top() = field(top(), code_.take_name(QNC_NOT_A_MEMBER), token == TOKEN_ARROW);
        return;
    case TOKEN_INCREMENT:
    case TOKEN_DECREMENT:
        code_.take();
        top() = step_by_one(top(), token, false);
        return;
    // Calls begin at a name, where begin_call takes the bracket itself, so one behind a finished
    // operand calls nothing.
    case '(': fail(QNC_INVALID_CALL);
    default: break;
    }
    if (strength == 0) return take_end(token);
    code_.take();
    if (strength != assigning) return take_condition(token);
    // In "a = b = 3" the first '=' has strength 2 and stays waiting below the limit of 3. At the
    // end the second is applied before it.
    apply_down_to(assigning + 1); // the rightmost one comes first
    if (!top().is_place || top().type->is == form::array) fail(QNC_NEED_LVALUE);
    wait_for_operand({.token = token, .strength = strength});
}

// "&&", "||" and '?': the operand that isn't needed is never looked at.
void machine::take_condition(std::uint8_t token) {
    apply_down_to(token == '?' ? choosing + 1 : strengths[token]);
    const bool is_true = truth(pop());
    // When true, an entry waits for the ':' and take_end skips what follows it. When false, the
    // first part is skipped here and the second simply becomes the operand, with no entry.
    if (token == '?') {
        if (is_true) return wait_for_operand({.then = step::choice});
        skip_operand_of(0);
        code_.expect(':', QNC_MISSING_COLON);
        mode_ = mode::operand;
    } else if (is_true == (token == TOKEN_OR)) {
        // The left side settles it: 1 for "||", 0 for "&&". In "0 && f() || 1" the skip stops at
        // "||", as 4 is not above 5, and pushes 0 for the left side of "||".
        skip_operand_of(strengths[token]);
        push(number(is_true ? 1 : 0));
    } else {
        wait_for_operand({.token = token, .strength = strengths[token]});
    }
}

// Up to an operator that binds no more tightly, or the end. 0 is for what stands between '?' and
// ':', `choosing` for what stands behind that.
void machine::skip_operand_of(std::uint8_t strength) {
    for (int depth = 0, questions = 0;;) {
        const std::uint8_t token = code_.peek();
        switch (token) {
        case TOKEN_END:
        case ';': return;
        case '(':
        case '[': ++depth; break;
        case ')':
        case ']':
        case '}':
            if (depth-- == 0) return;
            break;
        case ',':
            if (depth == 0 && strength != 0) return;
            break;
        case '?':
            // Behind "&&" or "||" a '?' takes the whole condition and ends the skip. Otherwise it
            // is counted, so that in "0 ? a ? b : c : d" the first ':' belongs to the inner
            // question and the second one stops.
            if (depth == 0 && strength > choosing) return;
            if (depth == 0) ++questions;
            break;
        case ':':
            if (depth == 0 && questions-- == 0) return;
            break;
        default:
            if (depth == 0 && strengths[token] != 0 && strengths[token] <= strength &&
                strength != choosing)
                return;
        }
        // The operand stored behind the token goes with it; its bytes would otherwise be read as
        // tokens.
        code_.take();
        code_.skip_operand(token);
    }
}

// What can't go on an expression ends it, or its innermost brackets.
void machine::take_end(std::uint8_t token) {
    // Applies all waiting operators down to the entry that opened this expression or bracket,
    // which then decides what the token means.
    apply_down_to(1);
    const pending begun = operators_.back();
    const bool is_list = begun.then == step::argument || begun.then == step::constant ||
                         begun.then == step::variable || begun.then == step::element;
    // Outside of lists a comma drops the left value and the same entry waits for the next operand.
    // In lists it separates elements.
    if (token == ',' && !is_list) {
        code_.take();
        pop();
        mode_ = mode::operand;
        return;
    }
    switch (begun.then) {
    case step::brackets: code_.expect(')', QNC_MISSING_BRACKET); break;
    case step::subscript: {
        code_.expect(']', QNC_MISSING_BRACKET);
        const value index = pop();
        top() = subscript(top(), index);
        break;
    }
    case step::choice:
        code_.expect(':', QNC_MISSING_COLON);
        load(top());
        skip_operand_of(choosing);
        break;
    case step::argument:
        // Loaded arguments pile up on the value stack under one entry. It is popped before
        // finish_call, which may enter a function and record the height of operators_.
        load(top());
        if (code_.take_if(',')) {
            mode_ = mode::operand;
            return;
        }
        code_.expect(')', QNC_MISSING_BRACKET);
        operators_.pop_back();
        return finish_call(begun);
    default:
        operators_.pop_back();
        // Gives back the space of structs that functions returned during this expression.
        data_ = begun.height;
        return finish_expression(begun);
    }
    operators_.pop_back();
}

// ---------------------------------------------------------------- operators that have waited

void machine::apply_down_to(std::uint8_t strength) {
    while (operators_.back().strength >= strength) {
        // Copied and popped before it is applied, so apply sees the stack without it.
        const pending what = operators_.back();
        operators_.pop_back();
        apply(what);
    }
}

void machine::apply(const pending &what) {
    if (what.strength == prefix) {
        switch (what.token) {
        case '(': load(top()); return convert(top(), what.type, true);
        case TOKEN_SIZEOF:
            // The operand isn't loaded, so an array still has the size of all its elements.
            --sizing_;
            top() = number(static_cast<std::int32_t>(top().type->size));
            return;
        default: top() = unary(what.token, top()); return;
        }
    }
    value right = pop();
    if (what.strength == assigning) {
        top() = assign(what.token & ~TOKEN_ASSIGNS, top(), right);
    } else if (what.strength < weakest_binary) {
        // take_condition has popped the left side already, so the truth of the right one is pushed
        // as the whole result.
        push(number(truth(right) ? 1 : 0));
    } else {
        load(right);
        top() = binary(what.token, top(), right);
    }
}

} // namespace qnc
