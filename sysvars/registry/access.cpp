// Reading and setting by name.
#include "sysvars/registry/internal.h"

#include "runtime/logger/logger.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <limits>

namespace sysvars {

// Returns 0 once the value has been fetched. While this is null, volatile peripheral variables
// count as unreadable.
std::atomic<int (*)(const sysvar_entry &variable)> fetch_volatile{nullptr};

// "speed[3]" gives index 3, while "speed[]" and negative numbers give -1, which readers and
// setters here turn into the first element. A number too large for an int becomes the largest int
// instead, so that the bounds check refuses it rather than letting it pass as the first element.
selection select(std::string_view text) {
    const std::size_t bracket = text.find('[');
    selection found{find(text.substr(0, bracket))};
    if (bracket == text.npos) return found;
    const char *digits = text.data() + bracket + 1;
    const auto [end, error] = std::from_chars(digits, text.data() + text.size(), found.index);
    if (error == std::errc::result_out_of_range)
        found.index = std::numeric_limits<int>::max();
    else if (error != std::errc{} || found.index < 0)
        found.index = -1;
    return found;
}

namespace {

// The same for callers who must hear why there is none.
selection select_or_tell(const char *name) {
    selection found = select(name);
    // An index past the end is treated like an unknown name, so both messages are logged. An index
    // of -1 passes.
    if (found.variable != nullptr && found.index >= found.variable->n_elements) {
        log_printf(LOG_DEBUG, "SYS_VARS: Index out of bounds (%s)\n", name);
        found = {};
    }
    if (found.variable == nullptr) log_printf(LOG_DEBUG, "SYS_VARS: Couldn't find %s\n", name);
    return found;
}

// Cuts a long value to size - 1 characters and still returns 0. It fails only when there is no
// room even for the terminator.
int put(std::string_view value, char *text, std::size_t size) {
    if (size == 0) return -1;
    const std::size_t length = std::min(value.size(), size - 1);
    std::memcpy(text, value.data(), length);
    text[length] = '\0';
    return 0;
}

// Relies on the order of the type numbers, in which the plain integers come no later than
// SV_UINT8. Peripheral variables are left out because they have to go through is_readable first.
bool is_plain_number(const record &variable) {
    const int type = type_of(variable);
    return type <= SV_UINT8 && type != SV_CHAR && type != SV_UCHAR && !has(variable, SV_PERIPHERAL);
}

// Asks the peripheral unit for a volatile value. That takes long: not under the lock.
bool is_readable(const record &variable) {
    if (!has(variable, SV_PERIPHERAL) || !has(variable, SV_VOLATILE)) return true;
    // Loaded once, so the pointer that is tested is also the one that is called.
    int (*const fetch)(const sysvar_entry &) = fetch_volatile;
    return fetch != nullptr && fetch(variable) == 0;
}

} // namespace

// The index must be in range already, as it is after select_or_tell. Read-only variables are
// refused before the text is looked at.
int set_for_user(record &variable, int index, const char *text, set_mode mode) {
    if (has(variable, SV_READ_ONLY)) {
        log_printf(LOG_DEBUG, "SYS_VARS: attempting to set a read only system variable '%s'\n",
                   variable.name);
        return -1;
    }
    const int result = set_from_text(variable, index, text, mode);
    // Never the value itself: it may be a password in the wrong place.
    if (result != 0) log_printf(LOG_DEBUG, "SYS_VARS: %s can't take this value\n", variable.name);
    return result;
}

} // namespace sysvars

using sysvars::record;

sysvar_entry *find_sysvar(const char *name, int *index) {
    const sysvars::selection found = sysvars::select_or_tell(name);
    // Written even when nothing is found, and possibly -1, so callers have to look at the result
    // first.
    if (index != nullptr) *index = found.index;
    return found.variable;
}

// ---------------------------------------------------------------- reading

int find_sysvar_value(const char *name, char *text, std::size_t size, bool masked,
                      std::string *registered) {
    const sysvars::selection found = sysvars::select_or_tell(name);
    const record *variable = found.variable;
    const int index = std::max(found.index, 0);
    if (variable != nullptr && registered != nullptr) {
        *registered = variable->name;
        if (sysvars::has(*variable, SV_INDEXED)) *registered += "[" + std::to_string(index) + "]";
    }
    // Comes before any reading: a masked value shows neither its length nor its content, and no
    // unit is asked for it.
    if (variable != nullptr && masked && sysvars::has(*variable, SV_NO_ECHO))
        return sysvars::put("********", text, size);
    // Most are numbers. Those are read in one piece; for the others a setter has to wait.
    if (variable != nullptr && size > 0 && sysvars::is_plain_number(*variable)) {
        // to_chars writes no terminator, so one character is held back for it. With a size of 3,
        // 35 fits and 100 gives -1; even then `end` lies within the buffer.
        const auto [end, error] =
            std::to_chars(text, text + size - 1, sysvars::number(*variable, index));
        *end = '\0';
        return error == std::errc{} ? 0 : -1;
    }
    if (variable == nullptr || !sysvars::is_readable(*variable)) {
        sysvars::put("undefined", text, size);
        return -1;
    }
    // Taken only after is_readable, and held until the text has been copied out.
    sv_guard guard;
    sysvars::element_texts elements(*variable);
    return sysvars::put(elements[index], text, size);
}

int sv_sysvar_value(const char *name, char *text, std::size_t size) {
    return find_sysvar_value(name, text, size, false);
}

int sv_full_value(const char *name, char *text, std::size_t size, bool with_name, bool spaced,
                  bool masked) {
    // An index in the name is checked but not used further: the variable is written as a whole.
    const record *variable = sysvars::select_or_tell(name).variable;
    if (variable == nullptr || !sysvars::is_readable(*variable)) {
        sysvars::put("undefined", text, size);
        return -1;
    }
    sv_guard guard;
    std::string value;
    sysvars::append_text(value, *variable, {with_name, spaced, masked, false}, 0, size - 1);
    return sysvars::put(value, text, size);
}

// ---------------------------------------------------------------- setting

namespace {

int set_by_name(const char *name, const char *text, sysvars::set_mode mode) {
    // Covers both the search and the setting, so nobody can change the variable between them.
    sv_guard guard;
    const sysvars::selection found = sysvars::select_or_tell(name);
    if (found.variable == nullptr) return -1;
    return sysvars::set_for_user(*found.variable, std::max(found.index, 0), text, mode);
}

} // namespace

// Unlike set_sysvar_changed, this doesn't call sv_commit itself.
int set_sysvar(const char *name, const char *text) {
    return set_by_name(name, text, sysvars::set_mode::load);
}

int set_sysvar_changed(const char *name, const char *text) {
    const int result = set_by_name(name, text, sysvars::set_mode::change);
    // Sent after set_by_name has given up the guard, so the threads it wakes don't run into it. A
    // failed setting wakes them too.
    sv_commit();
    return result;
}
