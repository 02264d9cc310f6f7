// Calculating with doubles.
#include "qnc/library/families.h"

#include <cmath>

namespace qnc {

namespace {

using one = double (*)(double);
using two = double (*)(double, double);

constexpr qnc_builtin rows[] = {
    {"acos", 160, "d", pass<one(std::acos)>},   {"asin", 161, "d", pass<one(std::asin)>},
    {"atan", 162, "d", pass<one(std::atan)>},   {"ceil", 163, "d", pass<one(std::ceil)>},
    {"cos", 164, "d", pass<one(std::cos)>},     {"cosh", 165, "d", pass<one(std::cosh)>},
    {"exp", 166, "d", pass<one(std::exp)>},     {"fabs", 167, "d", pass<one(std::fabs)>},
    {"floor", 168, "d", pass<one(std::floor)>}, {"sin", 169, "d", pass<one(std::sin)>},
    {"sinh", 170, "d", pass<one(std::sinh)>},   {"sqrt", 171, "d", pass<one(std::sqrt)>},
    {"tan", 172, "d", pass<one(std::tan)>},     {"tanh", 173, "d", pass<one(std::tanh)>},
    {"log", 174, "d", pass<one(std::log)>},     {"log10", 175, "d", pass<one(std::log10)>},
    {"pow", 176, "dd", pass<two(std::pow)>},    {"atan2", 177, "dd", pass<two(std::atan2)>},
};

} // namespace

constinit const functions maths_functions = rows;

} // namespace qnc
