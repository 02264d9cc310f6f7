/*
 * Checks token code once, then moves over parts of it without running them. The constructor walks
 * all tokens up to the end token, refuses operands that reach outside of the code or the program's
 * tables, and records where lines begin. The skipping methods rely on that: they share the
 * position at_, read without bounds checks and fail at the end token, which take() doesn't pass.
 */
#include "qnc/symbols/code.h"

#include <algorithm>

namespace qnc {

code::code(const qnc_program &program)
    : begin_(program.code.data()), at_(begin_), functions_(program.functions) {
    // Marks where tokens begin, so that a position inside an operand is refused below. Position 0,
    // which functions without a body keep, always begins one.
    std::vector<bool> is_token(program.code.size());
    const auto size = static_cast<std::uint32_t>(program.code.size());
    const auto check = [](bool is_sound) {
        if (!is_sound) fail(QNC_SYNTAX);
    };
    for (const qnc_function &each : functions_)
        check(each.symbol >= 1 && each.symbol <= program.names.size());
    for (std::uint32_t next = 0;;) {
        check(next < size);
        is_token[next] = true;
        go(next);
        // Not by take(), which would pass over line marks before their operands are checked.
        const std::uint8_t token = begin_[next++];
        if (token == TOKEN_END) break;
        ++at_;
        const bool has_room = size - next >= operand_size[token];
        // operand_size is 0 for a string, so the four bytes of its length are checked here before
        // they are read.
        check(has_room && (token != TOKEN_STRING || size - next >= 4));
        if (token == TOKEN_LINE) {
            // Added in ascending order, which place() needs for its binary search.
            marks_.push_back({next, {*at_, 0}});
            std::memcpy(&marks_.back().place.line, at_ + 1, 4);
        } else if (token == TOKEN_KNOWN_FUNCTION) {
            check(operand_at<std::uint32_t>() < functions_.size());
        } else if (is_name(token)) {
            const auto number = operand_at<std::uint32_t>();
            check(number >= 1 && number <= program.names.size());
        } else if (token == TOKEN_STRING) {
            const auto length = operand_at<std::uint32_t>();
            // At least 5: four for the length itself and one for the zero at the end.
            check(length >= 5 && length <= size - next && begin_[next + length - 1] == 0);
        }
        skip_operand(token);
        next = position();
    }
    // Calls and jumps go there.
    for (const qnc_function &each : functions_) check(each.code < size && is_token[each.code]);
    for (const qnc_label &each : program.labels) check(each.code < size && is_token[each.code]);
    go(0);
}

qnc_place code::place(std::uint32_t position) const {
    // The last mark that isn't behind the position counts; in front of the first one the place is
    // empty.
    const auto next = std::ranges::upper_bound(marks_, position, {}, &mark::position);
    return next == marks_.begin() ? qnc_place{} : std::prev(next)->place;
}

void code::skip_pair(std::uint8_t open, std::uint8_t close) {
    for (int depth = 1; depth > 0;) {
        const std::uint8_t token = take();
        // take() stays at the end token, so without this the loop would never finish.
        if (token == TOKEN_END) fail(QNC_MISSING_BRACE);
        if (token == open) ++depth;
        if (token == close) --depth;
        // Otherwise bytes of strings and numbers could count as brackets.
        skip_operand(token);
    }
}

// Brackets of all kinds share one depth. In "f(a,b),c" the first ',' is met at depth 1 and taken;
// the second, at depth 0, ends the element and stays.
void code::skip_element() {
    for (int depth = 0;;) {
        switch (const std::uint8_t token = peek()) {
        case TOKEN_END: fail(QNC_MISSING_BRACE);
        case '(':
        case '[':
        case '{': ++depth; break;
        case ')':
        case ']':
        case '}':
            if (depth-- == 0) return;
            break;
        case ',':
        case ';':
            if (depth == 0) return;
            break;
        default:
            take();
            skip_operand(token);
            continue;
        }
        take();
    }
}

// Without recursion, however deep scripts nest: `open` holds the "if" and "do" whose statement is
// being skipped.
void code::skip_statement() {
    std::string open;
    for (;;) {
        const std::uint8_t token = take();
        switch (token) {
        // Remembered because an "else" may follow; "while", "for" and "switch" have nothing behind
        // their statement.
        case TOKEN_IF: open += static_cast<char>(token); [[fallthrough]];
        case TOKEN_WHILE:
        case TOKEN_FOR:
        case TOKEN_SWITCH:
            expect('(', QNC_MISSING_PARENTHESIS);
            skip_pair('(', ')');
            continue;
        case TOKEN_DO: open += static_cast<char>(token); continue;
        case TOKEN_CASE:
        case TOKEN_DEFAULT: skip_label(); continue;
        case '{': skip_pair('{', '}'); break;
        case ';': break;
        case '}': fail(QNC_SYNTAX);
        default: skip_operand(token); skip_to_semicolon();
        }
        // A statement has ended, and with it those that it belongs to.
        for (; !open.empty(); open.pop_back()) {
            // With its "while" the "do" ends, and so may the statement around it; the loop goes on
            // outwards.
            if (open.back() == TOKEN_DO) {
                expect(TOKEN_WHILE, QNC_MISSING_WHILE);
                expect('(', QNC_MISSING_PARENTHESIS);
                skip_pair('(', ')');
                expect(';', QNC_MISSING_SEMICOLON);
            } else if (take_if(TOKEN_ELSE)) {
                break;
            }
        }
        // In "if(a) if(b) x; else y; else z;" open holds two at first. Each "else" removes one,
        // and behind z it is empty.
        if (open.empty()) return;
        open.pop_back(); // its "else" follows
    }
}

// Up to behind the ':' of a "case"; the value may hold conditions.
void code::skip_label() {
    for (int questions = 0;;) {
        const std::uint8_t token = take();
        if (token == TOKEN_END || token == ';') fail(QNC_MISSING_COLON);
        if (token == '?') ++questions;
        // In "case a?b:c:" the first ':' lowers questions from 1 to 0; the second finds 0 and
        // returns.
        if (token == ':' && questions-- == 0) return;
        skip_operand(token);
    }
}

void code::skip_to_semicolon() {
    while (peek() != ';' && peek() != '}') {
        const std::uint8_t token = take();
        if (token == TOKEN_END) fail(QNC_MISSING_BRACE);
        if (token == '{') skip_pair('{', '}'); // an initialiser's list
        skip_operand(token);
    }
    // A '}' is left for the block that it closes.
    take_if(';');
}

} // namespace qnc
