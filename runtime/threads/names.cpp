/*
 * Copies a name into a fixed field, cut to 31 characters and padded with zeros.
 */
#include "runtime/threads/names.h"

#include "runtime/logger/logger.h"

#include <algorithm>
#include <string_view>

void os_set_name(char (&field)[os_name_size], const char *name, const char *too_long) {
    constexpr std::size_t longest = os_name_size - 1;
    const std::string_view whole = name != nullptr ? name : "";
    if (whole.size() > longest) log_printf(LOG_ERROR, too_long, name, static_cast<int>(longest));
    std::fill(std::begin(field), std::end(field), '\0');
    // copy() writes no terminator; the zeros filled in before supply it.
    whole.copy(field, longest);
}
