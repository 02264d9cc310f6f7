// Statements. Those that hold others stand on the stack of blocks until the inner one has ended.
#include "qnc/run/machine.h"

#include "platform/kernel/kernel.h"
#include "runtime/turn/turn.h"

namespace qnc {

// Whatever a script repeats comes by here: others want to run theirs, and the thread may have to
// end.
void machine::look_around() {
    // steps_ is raised before the test, so 63 calls return at once and the 64th looks; the
    // costlier calls below stay out of short loops.
    constexpr std::uint32_t between_looks = 64;
    if (++steps_ % between_looks != 0) return;
    turn_share();
    kernel::thread_test_cancel();
    ask_operator();
}

// Without a callback nobody is asked and the script runs on; a callback that says yes ends it by
// QNC_INTERRUPTED.
void machine::ask_operator() const {
    if (has_stopped_ != nullptr && has_stopped_()) fail(QNC_INTERRUPTED);
}

// Reads just the head of a statement. An expression is only begun here: its value comes back
// through finish_expression(), which then carries on with whatever pending::then names.
void machine::take_statement() {
    look_around();
    // Declarations stand at the head of a block. The first token that begins none clears the flag
    // for good, even a lone ';', and a later "int b;" in the same block ends in
    // QNC_MISPLACED_DECLARATION.
    if (blocks_.back().may_declare) {
        if (declarations_.is_next()) return declare(declarations_.read_specifiers());
        blocks_.back().may_declare = false;
    }
    const std::uint8_t token = code_.peek();
    switch (token) {
    case ';': code_.take(); return finish_statement();
    case '{': code_.take(); return open_braces(block_kind::braces);
    case '}': code_.take(); return close_braces();
    case TOKEN_CASE:
    case TOKEN_DEFAULT:
    case TOKEN_IF:
    case TOKEN_WHILE:
    case TOKEN_DO:
    case TOKEN_FOR:
    case TOKEN_SWITCH:
    case TOKEN_BREAK:
    case TOKEN_CONTINUE:
    case TOKEN_GOTO:
    case TOKEN_RETURN: code_.take(); return take_keyword(token);
    // The "else" of a true "if" is skipped by finish_statement(), that of a false one is taken by
    // go_on_if(). One that is met here has no "if".
    case TOKEN_ELSE: fail(QNC_ELSE_ALONE);
    case TOKEN_END: fail(QNC_MISSING_BRACE);
    default:
        if (!code::is_name(token) && declarations_.is_next()) fail(QNC_MISPLACED_DECLARATION);
        begin({.then = step::statement});
    }
}

void machine::take_keyword(std::uint8_t token) {
    const auto begin_brackets = [this](step then) {
        code_.expect('(', QNC_MISSING_PARENTHESIS);
        begin({.then = then});
    };
    switch (token) {
    case TOKEN_CASE:
    // Labels mean nothing when execution runs into them, which is how one case falls through to
    // the next. A label ends no statement, so finish_statement() must not be called: the statement
    // behind it is still to come.
    case TOKEN_DEFAULT: return code_.skip_label();
    case TOKEN_IF: return begin_brackets(step::if_condition);
    case TOKEN_WHILE:
        code_.expect('(', QNC_MISSING_PARENTHESIS);
        // The place behind the '(' is kept, since the condition is read anew for each round. For
        // "do" it is the body that is kept, as its condition comes last.
        open_block({.is = block_kind::while_, .begin = code_.position()});
        return begin({.then = step::while_condition});
    case TOKEN_DO: return open_block({.is = block_kind::do_, .begin = code_.position()});
    case TOKEN_FOR:
        code_.expect('(', QNC_MISSING_PARENTHESIS);
        open_block({.is = block_kind::for_});
        // With a first expression, begin is set only once that has been evaluated, in
        // step::for_first. Without one the condition follows right here.
        if (!code_.take_if(';')) return begin({.then = step::for_first});
        blocks_.back().begin = code_.position();
        return check_for();
    case TOKEN_SWITCH: return begin_brackets(step::switch_value);
    case TOKEN_BREAK: return take_break();
    case TOKEN_CONTINUE: return take_continue();
    case TOKEN_GOTO: return take_goto();
    default: return take_return();
    }
}

// A statement has ended, and with it those that it belongs to; loops begin again.
void machine::finish_statement() {
    // Works outwards from the innermost block. In "if (a) if (b) x;" the end of x ends both "if"
    // blocks in one call; braces stop it, since more statements may follow in them, and so does a
    // loop, which has to be judged again.
    mode_ = mode::statement;
    for (;;) {
        const block &inner = blocks_.back();
        switch (inner.is) {
        case block_kind::braces:
        case block_kind::switch_: return;
        case block_kind::if_:
            blocks_.pop_back();
            // An "if" block is open only while its true branch runs, so an "else" found here is
            // the branch not to be taken.
            if (code_.take_if(TOKEN_ELSE)) code_.skip_statement();
            break;
        case block_kind::while_:
            code_.go(inner.begin);
            return begin({.then = step::while_condition});
        case block_kind::do_:
            code_.expect(TOKEN_WHILE, QNC_MISSING_WHILE);
            code_.expect('(', QNC_MISSING_PARENTHESIS);
            return begin({.then = step::do_condition});
        case block_kind::for_:
            code_.go(inner.next);
            // An empty step, as in "for (;;)", leaves nothing to evaluate.
            if (code_.peek() == ')') return check_for();
            return begin({.then = step::for_step});
        }
    }
}

// The other half of begin(): the value lies on the stack and begun tells who wanted it. Each step
// that uses or drops the value pops it exactly once; a constant stays there for its reader.
void machine::finish_expression(const pending &begun) {
    mode_ = mode::statement;
    switch (begun.then) {
    case step::statement:
        pop();
        code_.expect(';', QNC_MISSING_SEMICOLON);
        return finish_statement();
    case step::if_condition: code_.expect(')', QNC_MISSING_BRACKET); return go_on_if(truth(pop()));
    case step::while_condition:
        code_.expect(')', QNC_MISSING_BRACKET);
        // Noted before the condition is judged, because take_break() finds the end of the loop by
        // skipping the statement at body.
        blocks_.back().body = code_.position();
        if (truth(pop())) return;
        code_.skip_statement();
        close_block();
        return finish_statement();
    case step::do_condition:
        code_.expect(')', QNC_MISSING_BRACKET);
        code_.expect(';', QNC_MISSING_SEMICOLON);
        // The block stays open for the next round; only the reading place moves back to the body.
        if (truth(pop())) return code_.go(blocks_.back().begin);
        close_block();
        return finish_statement();
    case step::for_first:
        pop();
        code_.expect(';', QNC_MISSING_SEMICOLON);
        blocks_.back().begin = code_.position();
        return check_for();
    case step::for_condition:
        code_.expect(';', QNC_MISSING_SEMICOLON);
        return enter_for(truth(pop()));
    case step::for_step:
        pop();
        if (code_.peek() != ')') fail(QNC_MISSING_BRACKET);
        return check_for();
    case step::switch_value:
        code_.expect(')', QNC_MISSING_BRACKET);
        return enter_switch(integer(pop()));
    case step::return_value: code_.expect(';', QNC_MISSING_SEMICOLON); return leave(pop());
    case step::variable:
    case step::element: {
        value given = pop();
        load(given);
        convert(given, begun.type);
        store(begun.type, static_cast<qnc_address>(begun.target), given);
        if (begun.then == step::variable) return declare_next(begun.declaration);
        // The comma behind this value has to be gone before fill_list() looks for the next one. If
        // that begins another expression, this step is reached again with it; otherwise the whole
        // list is done.
        finish_element();
        if (fill_list()) return;
        // Copied, since it lives in the list that the next line removes.
        const specifiers declaration = lists_.back().declaration;
        lists_.pop_back();
        return declare_next(declaration);
    }
    default: return; // a constant is taken by whoever needs it
    }
}

// ---------------------------------------------------------------- blocks

void machine::open_block(const block &opened) {
    // Counted from the first block of the running function, so each call has its own 1000; the
    // next one fails.
    constexpr std::size_t deepest = 1000;
    if (blocks_.size() - frames_.back().blocks >= deepest) fail(QNC_NESTED_TOO_DEEP);
    blocks_.push_back(opened);
}

// Behind the '{'.
void machine::open_braces(block_kind is) {
    // data_ is noted before the block declares anything. close_block() sets it back and thereby
    // frees all the block's variables at once.
    open_block({.is = is, .may_declare = true, .data = data_, .begin = code_.position()});
    blocks_.back().scope = scopes_.open_block();
}

// Only blocks with braces own a scope and memory. Those of "if" and loops just go from the stack.
void machine::close_block() {
    const block &inner = blocks_.back();
    if (inner.is == block_kind::braces || inner.is == block_kind::switch_) {
        scopes_.close_block(inner.scope);
        data_ = inner.data;
    }
    blocks_.pop_back();
}

void machine::close_braces() {
    const block_kind is = blocks_.back().is;
    // The innermost block is an "if" or a loop still waiting for its statement, as in "if (a) }".
    if (is != block_kind::braces && is != block_kind::switch_) fail(QNC_SYNTAX);
    // The function's own braces are the first block above the frame's mark: with a mark of 3 that
    // is a stack of 4. Running into this '}' is a return without a value, refused if the function
    // has a written type other than void.
    if (blocks_.size() == frames_.back().blocks + 1) {
        const prototype &shape = functions_[frames_.back().function].shape;
        if (shape.has_type && shape.returns->is != form::nothing) fail(QNC_SHOULD_RETURN);
        return leave({});
    }
    close_block();
    finish_statement();
}

void machine::go_on_if(bool is_true) {
    // The block is there so that finish_statement() will skip the "else". A false condition needs
    // none: its branch is skipped now, and the statement behind "else" runs as if it stood alone.
    if (is_true) return open_block({.is = block_kind::if_});
    code_.skip_statement();
    if (!code_.take_if(TOKEN_ELSE)) finish_statement();
}

// ---------------------------------------------------------------- "for" and "switch"

void machine::check_for() {
    mode_ = mode::statement;
    code_.go(blocks_.back().begin);
    // A missing condition counts as true.
    if (code_.take_if(';')) return enter_for(true);
    begin({.then = step::for_condition});
}

// Behind the condition and its semicolon.
void machine::enter_for(bool is_true) {
    block &loop = blocks_.back();
    // Only the first round has to search for the step and the body; 0 can mean "not yet", as a
    // body never stands at the very start. In "for (i = 0; i < 3; ++i) f();" begin is at "i < 3",
    // next at "++i" and body at "f()".
    if (loop.body == 0) {
        loop.next = code_.position();
        code_.skip_pair('(', ')');
        loop.body = code_.position();
    }
    code_.go(loop.body);
    if (is_true) return;
    code_.skip_statement();
    close_block();
    finish_statement();
}

void machine::enter_switch(std::int32_t wanted) {
    code_.expect('{', QNC_MISSING_OPEN_BRACE);
    open_braces(block_kind::switch_);
    const std::uint32_t place = find_case(wanted);
    // No label fits and there is no default: the block just opened is left as by "break", which
    // needs its begin to find the closing brace.
    if (place == 0) return take_break();
    // The jump passes over the head of the block, so no declaration may follow the label.
    blocks_.back().may_declare = false;
    code_.go(place);
}

// Behind the label that the value leads to; 0 for none.
std::uint32_t machine::find_case(std::int32_t wanted) {
    // A default is only remembered, for a fitting case may still come after it: with "default: a;
    // case 2: b;" the value 2 leads to b and 3 leads to a.
    std::uint32_t otherwise = 0;
    for (int depth = 0;;) {
        const std::uint8_t token = code_.take();
        switch (token) {
        case TOKEN_END: fail(QNC_MISSING_BRACE);
        case '{': ++depth; break;
        case '}':
            // At depth 0 this is the brace of the "switch" itself.
            if (depth-- == 0) return otherwise;
            break;
        case TOKEN_SWITCH:
            code_.expect('(', QNC_MISSING_PARENTHESIS);
            code_.skip_pair('(', ')');
            code_.skip_statement(); // its labels are its own
            break;
        case TOKEN_CASE: {
            // Labels in inner braces are not considered; the rest of such a label passes by as
            // plain tokens.
            if (depth > 0) break;
            const bool is_wanted = constant() == wanted;
            code_.expect(':', QNC_MISSING_COLON);
            if (is_wanted) return code_.position();
            break;
        }
        case TOKEN_DEFAULT:
            if (depth > 0) break;
            code_.expect(':', QNC_MISSING_COLON);
            otherwise = code_.position();
            break;
        // What belongs to a token must be skipped with it, or its bytes would be taken for tokens.
        default: code_.skip_operand(token);
        }
    }
}

// ---------------------------------------------------------------- leaving statements

// What stands within the innermost loop, or "switch", ends.
void machine::close_to_loop(bool or_switch, int error) {
    const auto is_wanted = [&](const block &each) {
        return each.is == block_kind::switch_
                   ? or_switch
                   : each.is != block_kind::braces && each.is != block_kind::if_;
    };
    // The search comes first and closes nothing, so a failure leaves the blocks as they were. It
    // ends at the frame's mark: a loop in the calling function is out of reach. The block found
    // stays open for the caller.
    std::size_t found = blocks_.size();
    while (found > frames_.back().blocks && !is_wanted(blocks_[found - 1])) --found;
    if (found == frames_.back().blocks) fail(error);
    while (blocks_.size() > found) close_block();
}

void machine::take_break() {
    close_to_loop(true, QNC_BREAK_OUTSIDE);
    const block &ended = blocks_.back();
    switch (ended.is) {
    case block_kind::switch_:
        code_.go(ended.begin);
        code_.skip_pair('{', '}');
        break;
    case block_kind::do_:
        code_.go(ended.begin);
        code_.skip_statement();
        code_.skip_statement(); // which reads like "while (...);"
        break;
    // "while" and "for" have noted their body by now, as it runs only after the condition.
    default: code_.go(ended.body); code_.skip_statement();
    }
    close_block();
    finish_statement();
}

void machine::take_continue() {
    close_to_loop(false, QNC_CONTINUE_OUTSIDE);
    // finish_statement() expects to stand at the "while" behind the body. The other loops jump to
    // places they have noted.
    if (blocks_.back().is == block_kind::do_) {
        code_.go(blocks_.back().begin);
        code_.skip_statement();
    }
    finish_statement();
}

// To a place in this block or in one around it.
void machine::take_goto() {
    const std::uint32_t name = code_.take_name(QNC_UNKNOWN_LABEL);
    const qnc_label *wanted = nullptr;
    // The same name may be a label in several functions, so the function has to match too.
    for (const qnc_label &each : program_.labels)
        if (each.symbol == name && each.function == frames_.back().function) wanted = &each;
    if (wanted == nullptr) fail(QNC_UNKNOWN_LABEL);
    // 0 when the label stands directly in the block, -1 when it stands outside.
    const auto depth_in = [&](const block &around) {
        if (wanted->code < around.begin) return -1;
        // Counts braces from the start of the block up to the label. In "{ { L: a; } goto L; }"
        // the depth at L is 1, which is refused; below 0 the block has ended before the label.
        code_.go(around.begin);
        int depth = 0;
        while (depth >= 0 && code_.position() < wanted->code) {
            const std::uint8_t token = code_.take();
            if (token == TOKEN_END) return -1;
            if (token == '{') ++depth;
            if (token == '}') --depth;
            code_.skip_operand(token);
        }
        return depth;
    };
    // Each block is left only after it has been judged, so the one that holds the label stays open
    // with its variables. "if" and loops have no braces of their own and are closed on the way.
    for (;; close_block()) {
        if (blocks_.size() == frames_.back().blocks) fail(QNC_UNKNOWN_LABEL);
        const block_kind is = blocks_.back().is;
        if (is != block_kind::braces && is != block_kind::switch_) continue;
        const int depth = depth_in(blocks_.back());
        if (depth == 0) break;
        if (depth > 0) fail(QNC_UNKNOWN_LABEL);
    }
    code_.go(wanted->code);
}

void machine::take_return() {
    const prototype &shape = functions_[frames_.back().function].shape;
    if (!code_.take_if(';')) {
        if (shape.returns->is == form::nothing) fail(QNC_VOID_RETURNS);
        return begin({.then = step::return_value});
    }
    // A bare "return;" is let through where the function has no written type.
    if (shape.has_type && shape.returns->is != form::nothing) fail(QNC_SHOULD_RETURN);
    leave({});
}

} // namespace qnc
