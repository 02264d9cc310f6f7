// Functions that take texts apart.
#include "runtime/text/text.h"
#include "basic/errors/errors.h"
#include "basic/functions/builtins.h"

#include <algorithm>

namespace {

// A count of characters as a program gives it.
std::size_t count_of(const bas_value &value) {
    // The limits apply before the cast, as a negative number would turn into a huge count: -1
    // gives 0, and 2000000000 gives 255.
    return static_cast<std::size_t>(std::clamp(bas_integer(value), 0, 255));
}

} // namespace

bas_value fnc_asc(bas_arguments arguments) {
    fnc_check_count(arguments, 1, 1, "ASC");
    if (!arguments[0].is_text()) bas_error("Argument to function ASC() must be a string.");
    const std::string &text = arguments[0].text;
    // The byte is read as signed, so codes above 127 come out negative: 200 gives -56. An empty
    // text gives 0.
    return bas_value::of_integer(text.empty() ? 0 : static_cast<signed char>(text[0]));
}

bas_value fnc_len(bas_arguments arguments) {
    fnc_check_count(arguments, 1, 1, "LEN");
    return bas_value::of_integer(static_cast<std::int32_t>(bas_text(arguments[0]).size()));
}

bas_value fnc_instr(bas_arguments arguments) {
    fnc_check_count(arguments, 2, 3, "INSTR");
    // Places count from 1, and a lower start such as -4 means 1.
    const auto begin = static_cast<std::size_t>(
        arguments.size() == 3 ? std::max(bas_integer(arguments[0]), 1) : 1);
    // Counted from the end, the two texts are found in both forms, with and without a start.
    const std::string text = bas_text(arguments[arguments.size() - 2]);
    // A start behind the end is allowed and finds nothing. INSTR(4,"HELLO","L") searches from
    // index 3, finds index 3 and returns 4.
    const std::size_t place = text.find(bas_text(arguments.back()), begin - 1);
    return bas_value::of_integer(place == std::string::npos ? 0 : static_cast<int>(place) + 1);
}

bas_value fnc_left(bas_arguments arguments) {
    fnc_check_count(arguments, 2, 2, "LEFT$", fnc_refusal::arguments);
    return bas_value::of_text(bas_text(arguments[0]).substr(0, count_of(arguments[1])));
}

bas_value fnc_right(bas_arguments arguments) {
    fnc_check_count(arguments, 2, 2, "RIGHT$", fnc_refusal::arguments);
    const std::string text = bas_text(arguments[0]);
    return bas_value::of_text(
        text.substr(text.size() - std::min(text.size(), count_of(arguments[1]))));
}

bas_value fnc_mid(bas_arguments arguments) {
    fnc_check_count(arguments, 2, 3, "MID$", fnc_refusal::arguments);
    const std::string text = bas_text(arguments[0]);
    const int start = bas_integer(arguments[1]);
    // Also keeps substr() from throwing on a start behind the end: MID$("HELLO",6) is empty.
    if (start < 1 || static_cast<std::size_t>(start) > text.size()) return bas_value::of_text("");
    return bas_value::of_text(text.substr(static_cast<std::size_t>(start) - 1,
                                          arguments.size() == 3 ? count_of(arguments[2]) : 255));
}

bas_value fnc_rtrim(bas_arguments arguments) {
    fnc_check_count(arguments, 1, 1, "RTRIM$", fnc_refusal::arguments);
    return bas_value::of_text(str_trim_right_set(bas_text(arguments[0]), " "));
}

bas_value fnc_string(bas_arguments arguments) {
    fnc_check_count(arguments, 2, 2, "STRING$");
    const bas_value &filling = arguments[1];
    // An empty text has no first character to repeat, so it is returned itself, whatever the
    // count.
    if (filling.is_text() && filling.text.empty()) return filling;
    // Only the first character of a text counts: STRING$(3,"AB") is AAA. A number is the
    // character's code.
    const char character =
        filling.is_text() ? filling.text[0] : static_cast<char>(bas_integer(filling));
    return bas_value::of_text(std::string(count_of(arguments[0]), character));
}
