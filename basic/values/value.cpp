// Values, and what they are in another type.
#include "basic/errors/errors.h"
#include "basic/values/values.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>

namespace {

std::int32_t nearest_integer(double value) {
    using limits = std::numeric_limits<std::int32_t>;
    // std::clamp would let a NaN through, and converting that to an integer is undefined.
    if (std::isnan(value)) return 0;
    // Clamped before the cast, which is undefined for values out of range: 3e9 gives 2147483647,
    // and -2.7 gives -2.
    return static_cast<std::int32_t>(std::clamp<double>(value, limits::min(), limits::max()));
}

// The part of the text that is a decimal number.
std::string number_part(std::string_view text, bool is_integer) {
    text = str_trim_left(text);
    std::size_t end = 0;
    const auto digits = [&] {
        const std::size_t begin = end;
        while (end < text.size() && text[end] >= '0' && text[end] <= '9') ++end;
        return end > begin;
    };
    const auto one_of = [&](std::string_view set) {
        const bool is_there = end < text.size() && set.find(text[end]) != std::string_view::npos;
        if (is_there) ++end;
        return is_there;
    };
    // The lambdas move end on as they match, so the order of these calls is the grammar. Sign and
    // digits may both be missing; the result is then empty or a lone sign, which strtod reads as
    // 0.
    one_of("+-");
    digits();
    if (!is_integer) {
        if (one_of(".")) digits();
        const std::size_t mantissa = end;
        // An exponent counts only with digits behind it. For "12E+" the end goes back to the
        // mantissa, and "12" is left.
        if (one_of("eE")) {
            one_of("+-");
            if (!digits()) end = mantissa;
        }
    }
    // The copy ends where the number does, so strtod can't go on to forms that it knows beyond
    // decimals: "0x10" is 0 here, not 16.
    return std::string(text.substr(0, end));
}

} // namespace

bas_value bas_value::of_integer(std::int32_t value) {
    return {'%', value, 0, {}};
}

bas_value bas_value::of_single(double value) {
    // The cast to float drops the digits that a single can't hold, though the field is a double.
    return {'!', 0, static_cast<float>(value), {}};
}

bas_value bas_value::of_double(double value) {
    return {'#', 0, value, {}};
}

bas_value bas_value::of_text(std::string_view value) {
    return {'$', 0, 0, std::string(value.substr(0, bas_longest_text))};
}

std::int32_t bas_integer(const bas_value &value) {
    // An integer is returned as it is; the others go through bas_double, which refuses strings for
    // this function and for bas_single alike.
    return value.type == '%' ? value.integer : nearest_integer(bas_double(value));
}

double bas_single(const bas_value &value) {
    return static_cast<float>(bas_double(value));
}

double bas_double(const bas_value &value) {
    if (value.is_text()) bas_error(BAS_TYPE_MISMATCH);
    return value.type == '%' ? value.integer : value.real;
}

std::string bas_text(const bas_value &value) {
    switch (value.type) {
    case '$': return value.text;
    case '%': return str_printf("%d ", value.integer);
    default: return str_printf("%f ", value.real);
    }
}

bas_value bas_convert(const bas_value &value, char type) {
    switch (type) {
    case '$': return bas_value::of_text(bas_text(value));
    case '%': return bas_value::of_integer(bas_integer(value));
    case '!': return bas_value::of_single(bas_double(value));
    default: return bas_value::of_double(bas_double(value));
    }
}

double bas_number_in(std::string_view text) {
    return std::strtod(number_part(text, false).c_str(), nullptr);
}

std::int32_t bas_integer_in(std::string_view text) {
    // Stops before a point or an exponent, so "3.9" gives 3 and "1E3" gives 1. Going through
    // double lets a long row of digits end at the integer limit instead of overflowing.
    return nearest_integer(std::strtod(number_part(text, true).c_str(), nullptr));
}

int prn_precision(const bas_value &value) {
    const int most = value.type == '#' ? 12 : 6;
    const double number = bas_double(value);
    double power = 1;
    // Tries 0, 1, 2 and more decimals until rounding to that many changes nothing that matters.
    // For 2.5, none gives 3, which is off by 0.5; one gives 25 / 10, so the result is 1. A NaN
    // passes no comparison and ends with the most.
    for (int decimals = 0; decimals < most; ++decimals, power *= 10)
        if (std::fabs(number - std::round(number * power) / power) < 1e-7) return decimals;
    return most;
}
