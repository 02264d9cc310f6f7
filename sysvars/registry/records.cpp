// Setting through the record that registration returned.
#include "sysvars/registry/internal.h"

#include "runtime/logger/logger.h"

#include <algorithm>

namespace {

using sysvars::record;

// insert() sets the magic number, so this tells a registered record from a null pointer or other
// memory. It has to come before any check that reads the record's fields.
bool is_variable(const sysvar_entry *variable, const char *caller) {
    if (variable != nullptr && variable->magic == sysvar_magic) return true;
    log_printf(LOG_ERROR, "SYS_VARS: %sinvalid system variable, sv = 0x%lX\n", caller,
               static_cast<unsigned long>(reinterpret_cast<std::uintptr_t>(variable)));
    return false;
}

// The message is a format that must take the name, the index and the number of elements, in this
// order.
bool has_element(const sysvar_entry &variable, int index, const char *message) {
    if (index >= 0 && index < variable.n_elements) return true;
    log_printf(LOG_ERROR, message, variable.name, index, variable.n_elements);
    return false;
}

// Strings and function variables are refused, as their elements aren't plain bytes to copy. The
// comparisons rely on the order of the type constants; a type outside the known range is logged as
// "undefined".
bool is_binary(const sysvar_entry &variable, const char *caller) {
    const int type = sysvars::type_of(variable);
    if ((type >= SV_SIGNED && type <= SV_UINT8) || type == SV_IP || type == SV_IP_STRING ||
        type == SV_HEX_STRING)
        return true;
    const bool known = type >= SV_STRING && type <= SV_F_SINT;
    log_printf(LOG_ERROR, "SYS_VARS: %s%s %s type %d\n", caller, variable.name,
               known ? "unsupported" : "undefined", type);
    return false;
}

// With `only_different`, elements that hold these bytes already stay unmentioned.
void copy_elements(record &variable, int index, int count, const std::byte *data,
                   bool only_different) {
    // Cuts the count at the array's end: with 8 elements, index 6 and count 5, two are set. A
    // variable that is no array takes one element, whatever the count.
    count = sysvars::is_array(variable) ? std::min(count, variable.n_elements - index) : 1;
    bool changed = false;
    for (int i = 0; i < count; ++i, data += variable.element_size) {
        // The call to store() has to stand first, or elements would stay unwritten whenever the
        // flag is false. Without the flag the owner also hears of elements that kept their value.
        if (!sysvars::store(variable, index + i, data) && only_different) continue;
        changed = true;
        sysvars::tell_owner(variable, index + i);
    }
    // Nothing to report means no callback, no new place in the order of changes and no saving.
    if (!changed) return;
    sysvars::tell_owner_of_all(variable);
    sysvars::mark_changed(variable);
    sysvars::want_save(variable);
}

// Returns -1 before anything is touched when a check fails. The data must hold the elements
// packed, element_size bytes each.
int set_binary(sysvar_entry *variable, int index, int count, const void *data, bool only_different,
               const char *caller, const char *out_of_bounds) {
    sv_guard guard;
    if (!is_variable(variable, caller) || !has_element(*variable, index, out_of_bounds) ||
        !is_binary(*variable, caller))
        return -1;
    copy_elements(sysvars::record_of(*variable), index, count, static_cast<const std::byte *>(data),
                  only_different);
    sv_commit();
    return 0;
}

} // namespace

int write_sysvar_value(sysvar_entry *variable, int index, const char *text) {
    sv_guard guard;
    if (!is_variable(variable, "") ||
        !has_element(*variable, index,
                     "SYS_VARS: Index out of bounds (%s) index = %d, n_elements = %d\n"))
        return -1;
    const int result = sysvars::set_for_user(sysvars::record_of(*variable), index, text,
                                             sysvars::set_mode::change);
    // Reached for a refused text too; the result still tells the caller.
    sv_commit();
    return result;
}

// Counts as a change even if the bytes are the same, so the owner is told and saving is requested.
int write_sysvar_binary(sysvar_entry *variable, int index, int count, const void *data) {
    return set_binary(variable, index, count, data, false, "write_sysvar_binary, ",
                      "SYS_VARS: write_sysvar_binary, index out of bounds (%s) index = %d, "
                      "n_elements = %d\n");
}

// For callers that repeat a value often: equal bytes cause no callbacks and no saving.
int update_sysvar_binary(sysvar_entry *variable, int index, int count, const void *data) {
    return set_binary(variable, index, count, data, true, "update_sysvar_binary, ",
                      "SYS_VARS: update_sysvar_binary, index out of bounds (%s) index = %d, "
                      "n_elements = %d\n");
}
