// Functions that look through arrays, whose names they get as texts.
#include "basic/errors/errors.h"
#include "basic/functions/builtins.h"
#include "runtime/text/text.h"

#include <algorithm>

namespace {

// The first element that equals the value, or differs from it; -1 without one.
bas_value search(bas_arguments arguments, const char *name, bool wants_equal) {
    fnc_check_count(arguments, 2, 3, name, fnc_refusal::both);
    const bas_variable_ref variable = var_known(bas_text(arguments[0]));
    if (!variable) bas_error("%s() variable not an array", name);
    const bas_value value = bas_convert(arguments[1], variable->type);
    const int start = arguments.size() == 3 ? std::max(bas_integer(arguments[2]), 0) : 0;
    bas_element element{variable, static_cast<std::size_t>(start)};
    for (; element.index < variable->elements(); ++element.index) {
        const bas_value found = element.get();
        const bool is_equal =
            found.integer == value.integer && found.real == value.real && found.text == value.text;
        if (is_equal == wants_equal)
            return bas_value::of_integer(static_cast<std::int32_t>(element.index));
    }
    return bas_value::of_integer(-1);
}

std::string listed(const bas_value &value) {
    switch (value.type) {
    case '$': return '"' + value.text + '"';
    case '%': return std::to_string(value.integer);
    default: return str_printf("%f", value.real);
    }
}

} // namespace

bas_value fnc_inarray(bas_arguments arguments) {
    return search(arguments, "INARRAY", true);
}

bas_value fnc_diffarray(bas_arguments arguments) {
    return search(arguments, "DIFFARRAY", false);
}

bas_value fnc_tostring(bas_arguments arguments) {
    fnc_check_count(arguments, 1, 1, "TOSTRING$", fnc_refusal::both);
    bas_element element{var_find(bas_text(arguments[0])), 0};
    std::string text;
    // A text holds 255 characters; there is no need to list millions of elements.
    for (; element.index < element.variable->elements() && text.size() < 255; ++element.index)
        text += (element.index != 0 ? "," : "") + listed(element.get());
    return bas_value::of_text(text + ' ');
}
