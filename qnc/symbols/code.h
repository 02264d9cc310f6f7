// Reads token code, one token at a time. What the code refers to is checked once, before it runs,
// so that reading costs next to nothing.
#pragma once

#include "qnc/errors/errors.h"
#include "qnc/program/program.h"
#include "qnc/source/tokens.h"

#include <array>
#include <cstring>

namespace qnc {

// Whoever runs the script knows where it stands.
[[noreturn]] inline void fail(int number) {
    throw qnc_fault{number, {}};
}

class code {
  public:
    explicit code(const qnc_program &program); // throws when it isn't sound

    // Behind what was taken last.
    std::uint32_t position() const { return static_cast<std::uint32_t>(at_ - begin_); }
    void go(std::uint32_t position) { at_ = begin_ + position; }
    qnc_place place(std::uint32_t position) const;

    std::uint8_t peek() {
        while (*at_ == ' ' || *at_ == TOKEN_LINE) at_ += *at_ == ' ' ? 1 : 6;
        return *at_;
    }
    // The end is never passed. Some tokens have an operand, which is taken or skipped next.
    std::uint8_t take() {
        const std::uint8_t token = peek();
        if (token != TOKEN_END) ++at_;
        return token;
    }
    bool take_if(std::uint8_t token) {
        if (peek() != token) return false;
        take();
        return true;
    }
    void expect(std::uint8_t token, int error) {
        if (!take_if(token)) fail(error);
    }

    std::int32_t word() { return operand<std::int32_t>(); }
    double real() { return operand<double>(); }
    std::int8_t character() { return operand<std::int8_t>(); }
    // Where its characters begin.
    std::uint32_t text() {
        const std::uint32_t first = position() + 4;
        at_ += operand_at<std::uint32_t>();
        return first;
    }

    // Any name: the scanner marks those that functions have, too.
    static bool is_name(std::uint8_t token) {
        return token == TOKEN_NAME || token == TOKEN_KNOWN_FUNCTION ||
               token == TOKEN_DEFINED_FUNCTION;
    }
    std::uint32_t symbol(std::uint8_t token) {
        const auto number = operand<std::uint32_t>();
        return token == TOKEN_KNOWN_FUNCTION ? functions_[number].symbol : number;
    }
    std::uint32_t take_name(int error) {
        if (!is_name(peek())) fail(error);
        return symbol(take());
    }

    void skip_operand(std::uint8_t token) {
        if (token == TOKEN_STRING)
            text();
        else
            at_ += operand_size[token];
    }
    // From behind an opening bracket to behind its closing one.
    void skip_pair(std::uint8_t open, std::uint8_t close);
    // An operand of a list, up to the ',' or what ends the list.
    void skip_element();
    void skip_statement();
    void skip_label(); // behind "case" or "default", up to behind the colon

  private:
    void skip_to_semicolon();
    template <typename Value> Value operand_at() const {
        Value value;
        std::memcpy(&value, at_, sizeof value);
        return value;
    }
    template <typename Value> Value operand() {
        const Value value = operand_at<Value>();
        at_ += sizeof value;
        return value;
    }

    static constexpr std::array<std::uint8_t, 256> operand_size = [] {
        std::array<std::uint8_t, 256> sizes{};
        for (const std::uint8_t token : {TOKEN_INT_CONSTANT, TOKEN_LONG_CONSTANT, TOKEN_NAME,
                                         TOKEN_DEFINED_FUNCTION, TOKEN_KNOWN_FUNCTION})
            sizes[token] = 4;
        sizes[TOKEN_DOUBLE_CONSTANT] = 8;
        sizes[TOKEN_CHARACTER] = 1;
        sizes[TOKEN_LINE] = 5;
        return sizes;
    }();

    struct mark {
        std::uint32_t position;
        qnc_place place;
    };

    const std::uint8_t *begin_, *at_;
    const std::vector<qnc_function> &functions_;
    std::vector<mark> marks_;
};

} // namespace qnc
