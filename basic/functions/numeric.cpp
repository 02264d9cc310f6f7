// Functions of numbers.
#include "basic/functions/builtins.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace {

double number(bas_arguments arguments, const char *name) {
    // The count must be checked before the first argument is read, since the span may be empty.
    fnc_check_count(arguments, 1, 1, name);
    return bas_double(arguments[0]);
}

} // namespace

bas_value fnc_abs(bas_arguments arguments) {
    // The result is a single for an integer too: ABS(-3) gives 3 with the type !.
    return bas_value::of_single(std::fabs(number(arguments, "ABS")));
}
bas_value fnc_atn(bas_arguments arguments) {
    return bas_value::of_double(std::atan(number(arguments, "ATN")));
}
bas_value fnc_cos(bas_arguments arguments) {
    return bas_value::of_double(std::cos(number(arguments, "COS")));
}
bas_value fnc_sin(bas_arguments arguments) {
    return bas_value::of_double(std::sin(number(arguments, "SIN")));
}
bas_value fnc_tan(bas_arguments arguments) {
    return bas_value::of_double(std::tan(number(arguments, "TAN")));
}
bas_value fnc_sqr(bas_arguments arguments) {
    return bas_value::of_double(std::sqrt(number(arguments, "SQR")));
}
bas_value fnc_log(bas_arguments arguments) {
    return bas_value::of_double(std::log(number(arguments, "LOG")));
}
bas_value fnc_exp(bas_arguments arguments) {
    return bas_value::of_double(std::exp(number(arguments, "EXP")));
}
bas_value fnc_int(bas_arguments arguments) {
    // Rounds down, not towards 0: -2.5 becomes -3.
    return bas_value::of_single(std::floor(number(arguments, "INT")));
}
bas_value fnc_cint(bas_arguments arguments) {
    // Cuts towards 0, so -2.7 becomes -2. The number is narrowed to a float first: a double of
    // 2.99999999 is already 3 before the cut, where INT gives 2.
    return bas_value::of_single(std::trunc(static_cast<float>(number(arguments, "CINT"))));
}
bas_value fnc_csng(bas_arguments arguments) {
    return bas_value::of_single(number(arguments, "CSNG"));
}
bas_value fnc_sgn(bas_arguments arguments) {
    const double value = number(arguments, "SGN");
    // Each comparison counts as 0 or 1: -0.001 gives 0 - 1 = -1, and 0 gives 0 - 0.
    return bas_value::of_integer((value > 0) - (value < 0));
}

// The highest numbers would round to 1.
bas_value fnc_rnd(bas_arguments) {
    // Where rand() reaches 2147483647, the float nearest to that is 2 to the power of 31, and the
    // product would be exactly 1. The minimum holds it at the largest float below 1, so RND<1 is
    // true for each draw, while 0 can occur.
    return bas_value::of_single(
        std::min(static_cast<float>(std::rand()) * 0x1p-31F, 0x1.FFFFFEp-1F));
}
