/*
 * Turns descriptions of variables into records of the registry. Every way of registering ends in
 * `add`, which checks the row, fills a new record and inserts it under the guard. Some functions
 * use storage that the caller supplies, others allocate zeroed storage themselves and register it.
 * The latter own the storage through a unique_ptr until registration has succeeded, so a refusal
 * frees it, while success leaves it to the registry for good.
 */
#include "sysvars/registry/internal.h"

#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <memory>
#include <new>

namespace {

// Longer hex strings are registered, but only this much of each element is read and shown.
constexpr int longest_hex_string = 32;

// The integer types get the length of their longest value and one more: "-2147483648" has 11
// characters and gives 12, "65535" gives 6. An unknown type is only logged and gets its element
// size.
int display_length(int type, int element_size) {
    switch (type) {
    case SV_SIGNED:
    case SV_F_SINT: return 12;
    case SV_UNSIGNED:
    case SV_IP:
    case SV_F_UINT:
    case SV_F_ARRAY: return 11;
    case SV_SHORT: return 7;
    case SV_USHORT: return 6;
    case SV_CHAR:
    case SV_UCHAR:
    case SV_FUNCTION: return 2;
    case SV_INT8: return 5;
    case SV_UINT8: return 4;
    case SV_STRING:
    case SV_USTRING: return element_size + 2;
    case SV_F_STRING: return 66;
    case SV_IP_STRING: return 17;
    case SV_HEX_STRING: return 34;
    default:
        log_printf(LOG_DEBUG, "SYS_VARS: WARNING, string len for type %d unknown\n", type);
        return element_size;
    }
}

// Relies on the order of the type numbers: whatever lies between SV_F_UINT and SV_F_STRING counts
// as a function.
bool is_function(int type) {
    return type == SV_FUNCTION || (type >= SV_F_UINT && type <= SV_F_STRING);
}

// What a table can get wrong: refused, or only pointed out.
bool acceptable(const sv_definition &row, int group) {
    // The two warnings below don't refuse the row. Variables that are read only or not stored
    // don't belong in the master form, so they may come late without one.
    const bool to_be_stored = (row.flags & (SV_NO_STORE | SV_READ_ONLY)) == 0;
    if (sysvars::master_form_read && to_be_stored)
        log_printf(LOG_DEBUG,
                   "SYS_VARS: WARNING adding system variable %s after master formfile has been "
                   "read *************************************************\n",
                   row.name);
    if (row.count != 1 && (row.flags & (SV_INDEXED | SV_INDEXED_WHOLE)) == 0)
        log_printf(LOG_DEBUG,
                   "SYS_VARS: WARNING n_elements != 1 for non-indexed system variable %s\n",
                   row.name);
    // Function types need no element size, so a row with size 0 and count 1 passes for them. Their
    // count is still checked by the next test.
    if ((row.size < 1 || row.count < 1) && !is_function(row.flags & SV_TYPE_MASK)) {
        log_printf(LOG_ERROR, "SYS_VARS: Illegal sizes for %s, element size %d, n_elements %d\n",
                   row.name, row.size, row.count);
        return false;
    }
    if (row.count < 1) {
        log_printf(LOG_ERROR, "SYS_VARS: No elements for %s\n", row.name);
        return false;
    }
    if (!sysvars::is_group(group)) {
        log_printf(LOG_ERROR, "SYS_VARS: Illegal group %d for %s\n", group, row.name);
        return false;
    }
    return true;
}

// Has to come before any allocation, because a negative count would turn into a huge number of
// items. The guard is for is_group and is released on return, so `add` checks the group again.
bool usable(int group, const char *name, int count, int size) {
    sv_guard guard;
    return name != nullptr && count >= 1 && size >= 1 && sysvars::is_group(group);
}

// Null without memory: scripts choose the sizes.
template <typename Item> std::unique_ptr<Item[]> zeroed(int count, int size = 1) {
    // Converted before multiplying, so the product isn't computed as an int: 50,000 times 50,000
    // would overflow one.
    const std::size_t items = static_cast<std::size_t>(count) * static_cast<std::size_t>(size);
    // The empty parentheses zero the items, so numbers start at 0 and texts empty.
    return std::unique_ptr<Item[]>(new (std::nothrow) Item[items]());
}

// For the messages about refused parameters, where the name itself may be the null one; "%s" must
// not get a null pointer.
const char *shown(const char *name) {
    return name != nullptr ? name : "";
}

} // namespace

static sysvar_entry *add(const sv_definition &row, int registered_element_size, void *extra,
                         int group) {
    // The first registration from anywhere thereby creates the events, the queue and the task.
    sv_start();
    // Held from the check to the insertion, so the group that was checked is still valid when the
    // record goes in.
    sv_guard guard;
    if (!acceptable(row, group)) return nullptr;
    auto *added = new sysvars::record(row.name); // it lives as long as the program
    // The public name is cut to its field, while the constructor above was given the whole one.
    strncpy_term(added->name, row.name);
    const int type = row.flags & SV_TYPE_MASK;
    added->group = group;
    added->flags = row.flags;
    added->element_size = type == SV_HEX_STRING ? std::min(row.size, longest_hex_string) : row.size;
    added->display_length = display_length(type, row.size);
    added->n_elements = row.count;
    added->value = row.value;
    added->callback = row.callback;
    added->extra = extra;
    added->help = row.help;
    // Keeps the size from before the cut to longest_hex_string. Hex strings of 48 bytes each get
    // an element size of 32 and a stride of 48, so the distance between them isn't lost.
    added->stride = registered_element_size;
    // True for a variable that arrives after the master form was read. mark_changed and
    // sv_mark_dirty clear it.
    added->awaits_load = sysvars::master_form_read;
    sysvars::insert(*added);
    return added;
}

// The one function that lets the caller choose the stride; the two wrappers below and sv_register
// pass the element size for it. The row it builds has no help text.
sysvar_entry *sv_add_sysvar(const char *name, int flags, void *value, int element_size, int count,
                            int registered_element_size, sv_callback callback, void *extra,
                            int group) {
    return add({name, flags, value, element_size, count, callback}, registered_element_size, extra,
               group);
}

sysvar_entry *sv_create_grouped(const char *name, int flags, void *value, int element_size,
                                int count, sv_callback callback, void *extra, int group) {
    return sv_add_sysvar(name, flags, value, element_size, count, element_size, callback, extra,
                         group);
}

sysvar_entry *sv_create_sysvar(const char *name, int flags, void *value, int element_size,
                               int count, sv_callback callback, void *extra) {
    return sv_create_grouped(name, flags, value, element_size, count, callback, extra, SV_SYSTEM);
}

// Goes on after a refused row, so one mistake doesn't cost the rest of the table. -1 means that at
// least one row is missing, and those accepted stay registered.
int sv_register(int group, std::span<const sv_definition> table) {
    int result = 0;
    for (const sv_definition &row : table)
        if (add(row, row.size, nullptr, group) == nullptr) result = -1;
    return result;
}

// ---------------------------------------------------------------- with storage of their own

std::int32_t *sv_create_numeric(int group, const char *name, int count, int no_store) {
    // The element size is fixed here, so 1 is passed just to satisfy the check.
    if (!usable(group, name, count, 1)) {
        log_printf(LOG_ERROR, "SYS_VARS: failed sv_create_numeric %d %s [%d] - illegal parameter\n",
                   group, shown(name), count);
        return nullptr;
    }
    auto storage = zeroed<std::int32_t>(count);
    if (storage == nullptr) {
        log_printf(LOG_ERROR, "SYS_VARS: failed to allocate memory for sv_create_numeric %d %s\n",
                   group, name);
        return nullptr;
    }
    // A single number isn't indexed. With a count of 3 the flag is needed, or `acceptable` would
    // warn about the row.
    const int flags = SV_SIGNED | (count > 1 ? SV_INDEXED : 0) | (no_store != 0 ? SV_NO_STORE : 0);
    if (sv_create_grouped(name, flags, storage.get(), 4, count, nullptr, nullptr, group) ==
        nullptr) {
        log_printf(LOG_ERROR, "SYS_VARS: failed to add sv_create_numeric %d %s to group\n", group,
                   name);
        return nullptr;
    }
    // Given up only now that the record points to it. The caller may read and write through the
    // pointer but must not free it.
    return storage.release();
}

char *sv_create_string(int group, const char *name, int size, int no_store) {
    // `size` is the whole storage in bytes; nothing is added for a terminator.
    if (!usable(group, name, 1, size)) {
        log_printf(LOG_ERROR, "SYS_VARS: failed sv_create_string %d %s [%d] - illegal parameter\n",
                   group, shown(name), size);
        return nullptr;
    }
    auto storage = zeroed<char>(size);
    if (storage == nullptr) {
        log_printf(LOG_ERROR, "SYS_VARS: failed to allocate memory for sv_create_string %d %s\n",
                   group, name);
        return nullptr;
    }
    const int flags = SV_STRING | (no_store != 0 ? SV_NO_STORE : 0);
    if (sv_create_grouped(name, flags, storage.get(), size, 1, nullptr, nullptr, group) ==
        nullptr) {
        log_printf(LOG_ERROR, "SYS_VARS: failed to add sv_create_string %d %s to group\n", group,
                   name);
        return nullptr;
    }
    return storage.release();
}

char **sv_create_string_array(int group, const char *name, int count, int size, int flags,
                              sv_callback callback, void *extra, const char *help) {
    log_printf(LOG_DEBUG, "SYS_VARS: sv_create_string_array %d %s [%d][%d]\n", group, shown(name),
               count, size);
    if (!usable(group, name, count, size)) {
        log_printf(LOG_ERROR,
                   "SYS_VARS: failed sv_create_string_array %d %s [%d][%d] - illegal parameter\n",
                   group, shown(name), count, size);
        return nullptr;
    }
    // One block: the pointers, then the texts behind them.
    auto block = zeroed<std::byte>(count, size + static_cast<int>(sizeof(char *)));
    if (block == nullptr) {
        log_printf(LOG_ERROR,
                   "SYS_VARS: failed to allocate memory for sv_create_string_array %d %s\n", group,
                   name);
        return nullptr;
    }
    auto **pointers = reinterpret_cast<char **>(block.get());
    // With 8-byte pointers, a count of 3 and a size of 20, the block has 84 bytes: the pointers
    // take the first 24, and the texts start at 24, 44 and 64.
    char *texts = reinterpret_cast<char *>(pointers + count);
    for (int i = 0; i < count; ++i) pointers[i] = texts + std::ptrdiff_t{i} * size;
    // The registered value is the table of pointers and not the texts. SV_INDEXED is set even for
    // a count of 1.
    sysvar_entry *const added = sv_create_grouped(name, flags | SV_STRING | SV_INDEXED, pointers,
                                                  size, count, callback, extra, group);
    if (added == nullptr) {
        log_printf(LOG_ERROR, "SYS_VARS: failed to add sv_create_string_array %d %s to group\n",
                   group, name);
        return nullptr;
    }
    // sv_create_grouped takes no help text, so it is filled in once the entry exists.
    added->help = help;
    // The pointers are the start of the block, so this one release hands over the texts as well.
    block.release();
    return pointers;
}

// A shorter form with neither callback nor help, in which any non-zero `no_store` keeps the array
// out of the stored values.
char **sv_create_string_array_ns(int group, const char *name, int count, int size, int no_store) {
    return sv_create_string_array(group, name, count, size, no_store != 0 ? SV_NO_STORE : 0,
                                  nullptr, nullptr);
}

sysvar_entry *sv_create_hexstr(int group, const char *name, int count, int size, int flags,
                               sv_callback callback, void *extra) {
    if (!usable(group, name, count, size)) {
        log_printf(LOG_ERROR,
                   "SYS_VARS: failed sv_create_hexstr %d %s [%d][%d] - illegal parameter\n", group,
                   shown(name), count, size);
        return nullptr;
    }
    // Allocated in full even where an element is longer than longest_hex_string.
    auto storage = zeroed<std::byte>(count, size);
    if (storage == nullptr) {
        log_printf(LOG_ERROR,
                   "SYS_VARS: failed to allocate memory for sv_create_string_array %d %s\n", group,
                   name);
        return nullptr;
    }
    sysvar_entry *added = sv_create_grouped(name, flags | SV_HEX_STRING | SV_INDEXED, storage.get(),
                                            size, count, callback, extra, group);
    if (added == nullptr) {
        log_printf(LOG_ERROR, "SYS_VARS: failed to add sv_create_string_array %d %s to group\n",
                   group, name);
        return nullptr;
    }
    // From here on the storage is reached through the entry's `value`, since this function returns
    // the entry and not the storage.
    storage.release();
    return added;
}
