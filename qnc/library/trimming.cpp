// Functions on texts that C doesn't have. They work in place.
#include "qnc/library/families.h"

#include "runtime/text/text.h"

#include <algorithm>
#include <cstdint>

namespace qnc {

namespace {

// Only writes where something changes: NULL and literals may be trimmed, too.
std::int32_t replace(const qnc_call &call, std::string_view whole, std::string_view trimmed) {
    // Counted from the trimmed view, so the script gets the new length whether or not anything is
    // written.
    const auto length = static_cast<std::int32_t>(trimmed.size());
    if (trimmed.size() != whole.size()) call.memory.set_text(call.address(0), trimmed);
    return length;
}

using trim_function = std::string_view (*)(std::string_view);
// For these the script gets 0, while set hands back the new length.
template <trim_function trim> qnc_result blanks(const qnc_call &call) {
    replace(call, call.text(0), trim(call.text(0)));
    return 0;
}

using trim_set_function = std::string_view (*)(std::string_view, std::string_view);
// A text cut from 6 characters to 4 gives 4. An unchanged one gives its old length.
template <trim_set_function trim> qnc_result set(const qnc_call &call) {
    return replace(call, call.text(0), trim(call.text(0), call.text(1)));
}

qnc_result pad(const qnc_call &call) {
    const std::size_t length = call.text(0).size();
    const int width = call.integer(1);
    // The negative width has to go first: cast to std::size_t, -1 would become a huge number and
    // ask for that much memory.
    if (width < 0 || static_cast<std::size_t>(width) <= length) return 0;
    const std::size_t missing = static_cast<std::size_t>(width) - length;
    // For "abc" and a width of 8, missing is 5: the room is 6 bytes from the old NUL at offset 3,
    // with filling at 3 to 7 and the new NUL at 8.
    const auto room = call.memory.write(call.address(0) + static_cast<qnc_address>(length),
                                        missing + 1); // with the NUL
    // Only the low byte of the third argument counts.
    std::ranges::fill(room.first(missing), static_cast<std::uint8_t>(call.integer(2)));
    room.back() = 0;
    return 0;
}

using case_function = std::string (*)(std::string_view);
template <case_function change> qnc_result copy(const qnc_call &call) {
    call.memory.set_text(call.address(0), change(call.text(1)));
    return 0;
}

// The NUL is only written where there is room for it.
template <case_function change> qnc_result copy_part(const qnc_call &call) {
    // A negative count becomes a very large one, -1 for instance 4294967295, and so hardly limits
    // the text.
    const std::size_t room = static_cast<std::uint32_t>(call.integer(2));
    std::string text = change(call.memory.text(call.address(1), room));
    if (text.size() < room) text += '\0';
    std::ranges::copy(text, call.memory.write(call.address(0), text.size()).begin());
    return 0;
}

// The letters follow how the functions read their arguments: "p" by address or text, "i" by
// integer.
constexpr qnc_builtin rows[] = {
    {"strpad", 148, "pii", pad},
    {"str_tolower", 149, "pp", copy<str_lower_copy>},
    {"str_toupper", 150, "pp", copy<str_upper_copy>},
    {"strn_tolower", 151, "ppi", copy_part<str_lower_copy>},
    {"strn_toupper", 152, "ppi", copy_part<str_upper_copy>},
    {"strtrim", 153, "p", blanks<str_trim_right>},
    {"strtriml", 154, "p", blanks<str_trim_left>},
    {"strtrimlr", 155, "p", blanks<str_trim>},
    {"strtrims", 156, "pp", set<str_trim_right_set>},
    {"strtrimsl", 157, "pp", set<str_trim_left_set>},
    {"strtrimslr", 158, "pp", set<str_strip_chars>},
};

} // namespace

constinit const functions trimming_functions = rows;

} // namespace qnc
