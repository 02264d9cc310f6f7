/*
 * Finds the operator that a text begins with and works out one operator on two values. Symbols and
 * levels come from one table, which operator_at searches by symbol and level_of by operation.
 * calculate() sends texts to on_texts and otherwise chooses between integers, singles and doubles
 * by the types of both operands and by the operator. It also refuses a zero divisor before
 * on_integers or on_reals divide, as they do not check it themselves. Errors leave by bas_error,
 * and the code behind such a call counts on that.
 */
#include "basic/values/operators.h"

#include "basic/errors/errors.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace {

using enum bas_operator;

// The order of the rows matters: "<>" and "<=" stand before "<", which would otherwise match their
// first character. "=" is found as equal; the row of assign behind it is there for level_of.
struct row {
    std::string_view symbol;
    bas_operator operation;
    int level;
};

// The first one that fits is taken.
constexpr row table[] = {
    {"NOT", complement, 12},
    {"AND", bits_and, 13},
    {"OR", bits_or, 14},
    {"XOR", bits_xor, 15},
    {"IMP", implies, 16},
    {"EQV", equivalent, 17},
    {"MOD", modulo, 4},
    {"<>", not_equal, 7},
    {"<=", less_or_equal, 10},
    {"=<", less_or_equal, 10},
    {">=", greater_or_equal, 11},
    {"=>", greater_or_equal, 11},
    {"<", less, 8},
    {">", greater, 9},
    {"^", power, 0},
    {"*", multiply, 2},
    {"/", divide, 2},
    {"\\", divide_integers, 3},
    {"+", add, 5},
    {"-", subtract, 5},
    {"=", equal, 6},
    {"=", assign, 6},
};

// Sums and products of integers wrap, as they did on the first units' processor.
std::int32_t wrapped(std::int64_t value) {
    // Keeps the lower 32 bits: 2147483647+1 becomes -2147483648.
    return static_cast<std::int32_t>(static_cast<std::uint32_t>(value));
}

// Returns whether the operation is a comparison at all. If it is not, `is_true` is left as it was
// and the caller has to calculate.
template <typename Number>
bool compare(bas_operator operation, const Number &left, const Number &right, bool &is_true) {
    switch (operation) {
    case equal: is_true = left == right; return true;
    case not_equal: is_true = left != right; return true;
    case less: is_true = left < right; return true;
    case greater: is_true = left > right; return true;
    case less_or_equal: is_true = left <= right; return true;
    case greater_or_equal: is_true = left >= right; return true;
    default: return false;
    }
}

bas_value on_texts(bas_operator operation, const bas_value &left, const bas_value &right) {
    // These fail even if just one side is a text, and before the types are compared: A$-1
    // complains about the subtraction, not about a mismatch.
    switch (operation) {
    case subtract: bas_error("Strings cannot be subtracted.");
    case multiply: bas_error("Strings cannot be multiplied.");
    case divide:
    case divide_integers:
    case modulo: bas_error("Strings cannot be divided.");
    case power: bas_error("Strings cannot be taken as exponents.");
    case bits_and:
    case bits_or:
    case bits_xor: bas_error("Strings cannot be compared logically.");
    default: break;
    }
    if (!left.is_text() || !right.is_text())
        bas_error(operation == add     ? "in op_add(): Type mismatch in string addition."
                  : operation == equal ? "in op_equals(): Type mismatch in string comparison."
                                       : "Type mismatch in string comparison.");
    // Keys that were read one by one have a byte 0 behind them.
    const std::string a = left.text.c_str(), b = right.text.c_str();
    if (operation == add) return bas_value::of_text(a + b);
    bool is_true = false;
    // What it returns can be ignored, since adding is done and just comparisons get this far. They
    // go by bytes: "HI" is less than "HO".
    compare(operation, a, b, is_true);
    return bas_value::of_integer(is_true);
}

std::int32_t on_integers(bas_operator operation, std::int32_t left, std::int32_t right) {
    // In 32 bits -2147483648 / -1 would overflow, and its remainder with it. In 64 bits the
    // quotient is 2147483648, which wraps back to -2147483648, and the remainder is 0.
    const std::int64_t wide = left;
    switch (operation) {
    case add: return wrapped(wide + right);
    case subtract: return wrapped(wide - right);
    case multiply: return wrapped(wide * right);
    case divide:
    // Rounds towards 0, so 7/2 is 3 and -7/2 is -3.
    case divide_integers: return wrapped(wide / right);
    // The remainder has the sign of the left side: -7 MOD 3 is -1.
    case modulo: return wrapped(wide % right);
    case bits_and: return left & right;
    case bits_or: return left | right;
    case bits_xor: return left ^ right;
    // Worked out as a double and converted back, so 10^20 ends at the greatest integer instead of
    // wrapping.
    default: return bas_integer(bas_value::of_double(std::pow(left, right))); // power
    }
}

template <typename Real> Real on_reals(bas_operator operation, Real left, Real right) {
    switch (operation) {
    case add: return left + right;
    case subtract: return left - right;
    case multiply: return left * right;
    case divide: return left / right;
    // For 7.5 MOD 2 the quotient 3.75 is cut to 3, and 7.5 - 2 * 3 leaves 1.5.
    case modulo: return left - right * std::trunc(left / right);
    default: return static_cast<Real>(std::pow(double{left}, double{right})); // power
    }
}

template <typename Real>
bas_value on_reals(bas_operator operation, const bas_value &left, const bas_value &right) {
    // Both sides get the common type before they are compared, too. The result of a comparison is
    // an integer whatever that type is.
    const Real a = static_cast<Real>(bas_double(left));
    const Real b = static_cast<Real>(bas_double(right));
    bool is_true = false;
    if (compare(operation, a, b, is_true)) return bas_value::of_integer(is_true);
    const Real result = on_reals(operation, a, b);
    return sizeof(Real) == sizeof(float) ? bas_value::of_single(result)
                                         : bas_value::of_double(result);
}

bool is_division(bas_operator operation) {
    return operation == divide || operation == divide_integers || operation == modulo;
}

} // namespace

bas_operator operator_at(std::string_view text, std::size_t &length) {
    // Upper and lower case are the same here. If no row fits, `length` is not touched.
    for (const row &each : table)
        if (strnicmp(text, each.symbol, each.symbol.size()) == 0) {
            length = each.symbol.size();
            return each.operation;
        }
    return none;
}

int level_of(bas_operator operation) {
    const auto *const found =
        std::find_if(std::begin(table), std::end(table),
                     [&](const row &each) { return each.operation == operation; });
    // A value has no row and gets -1, which is below every level that is worked out.
    return found == std::end(table) ? -1 : found->level;
}

bas_value calculate(bas_operator operation, const bas_value &left, const bas_value &right) {
    if (operation == implies || operation == equivalent)
        bas_error("PROGRAMMING ERROR: operator <%d> not (yet) supported.",
                  static_cast<int>(operation));
    if (left.is_text() || right.is_text()) return on_texts(operation, left, right);

    // Two integers stay integers even when divided. The bit operators and the backslash make
    // integers of whatever they get, while 7.0/2 is worked out as a real.
    const bool is_integer = (left.type == '%' && right.type == '%') ||
                            operation == divide_integers || operation == bits_and ||
                            operation == bits_or || operation == bits_xor;
    // 5\0.4 divides by an integer, too.
    if (is_division(operation) && (is_integer ? bas_integer(right) == 0 : bas_double(right) == 0))
        bas_error("Divide by 0.");
    // One double makes both sides doubles; an integer beside a single becomes a single.
    if (!is_integer)
        return left.type == '#' || right.type == '#' ? on_reals<double>(operation, left, right)
                                                     : on_reals<float>(operation, left, right);
    // Reals lose their fraction before the operation, not after it: 7\2.9 is 7\2, which is 3.
    const std::int32_t a = bas_integer(left);
    const std::int32_t b = bas_integer(right);
    bool is_true = false;
    return bas_value::of_integer(compare(operation, a, b, is_true) ? is_true
                                                                   : on_integers(operation, a, b));
}

bas_value negative_of(const bas_value &value) {
    switch (value.type) {
    // Widened first, as -2147483648 has no positive counterpart in 32 bits. It wraps back to
    // itself.
    case '%': return bas_value::of_integer(wrapped(-std::int64_t{value.integer}));
    case '!': return bas_value::of_single(-value.real);
    case '#': return bas_value::of_double(-value.real);
    default: bas_error("Strings cannot be subtracted.");
    }
}
