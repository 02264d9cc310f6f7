// The operators of expressions.
#pragma once

#include "basic/values/values.h"

// With the numbers that error texts name.
enum class bas_operator : int {
    none = 1, // a value
    add = 7,
    subtract = 8,
    multiply = 9,
    divide = 10,
    modulo = 11,
    power = 12,
    divide_integers = 13,
    equal = 17,
    assign = 18,
    not_equal = 20,
    less = 21,
    greater = 22,
    less_or_equal = 23,
    greater_or_equal = 24,
    complement = 25,
    bits_and = 26,
    bits_or = 27,
    bits_xor = 28,
    implies = 29,
    equivalent = 30,
};

// The one that the text begins with, even when the word goes on: ORDER is OR and DER. `length` is
// that of its symbol.
bas_operator operator_at(std::string_view text, std::size_t &length);

// Those of a lower level are worked out first, those of the same one from left to right.
inline constexpr int highest_level = 17;
int level_of(bas_operator operation);

bas_value calculate(bas_operator operation, const bas_value &left, const bas_value &right);
bas_value negative_of(const bas_value &value);
