// The unit's settings, and those that scripts add to them.
#include "qnc/library/families.h"

#include "qnc/run/memory.h"
#include "runtime/sync/guarded.h"
#include "sysvars/forms/forms.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace qnc {

namespace {

// ---------------------------------------------------------------- by name

qnc_result get_text(const qnc_call &call) {
    const std::string name(call.text(0));
    const sysvar_entry *const variable = find_sysvar(name.c_str());
    constexpr int longest_usual = 1024;
    // Room for the longest element of the setting, but at least 1024, and one more for the NUL. An
    // unknown name gets the usual room too, and its result goes back to the script.
    const int room = std::max(variable != nullptr ? variable->element_size : 0, longest_usual) + 1;
    std::string text(static_cast<std::size_t>(room), '\0');
    const int result = sv_sysvar_value(name.c_str(), text.data(), text.size());
    // Written whatever the result. The buffer starts out as zeros, so the script gets an empty
    // text if no value was put in.
    call.memory.set_text(call.address(1), text.c_str());
    return result;
}

int set_text(const std::string &name, const std::string &text) {
    return set_sysvar_changed(name.c_str(), text.c_str());
}

int create_group(const std::string &name) {
    return create_sysvar_group(name.c_str());
}

// ---------------------------------------------------------------- created by scripts

struct shape {
    // Includes whether it is stored, so the same name asked for with and without "_v" counts as
    // two shapes, and the second request is refused.
    int flags = 0;
    int size = 0; // of an element
    int count = 1;
    bool operator==(const shape &) const = default;
};

struct created_setting {
    const sysvar_entry *variable = nullptr;
    shape kind;
    qnc_address address = 0; // in every run
    // Of an array of texts: where each lies. They stay, as the setting does.
    std::span<std::uint32_t> texts;
    qnc_address first_text = 0;

    // Whatever a script has written in their place.
    void restore_texts() const {
        // Entered while `storage_of` holds the lock on the created settings. With 10 bytes for
        // each text and the first at 1000, the addresses become 1000, 1010 and 1020. For other
        // kinds `texts` is empty and nothing happens.
        const sv_guard guard;
        for (std::size_t i = 0; i < texts.size(); ++i)
            texts[i] =
                first_text + static_cast<qnc_address>(i) * static_cast<qnc_address>(kind.size);
    }
};

// Both only grow, as settings stay until the unit restarts. `bytes` is the sum of size times count
// and is held against the limit in `storage_of`.
struct created_settings {
    std::vector<created_setting> all;
    std::size_t bytes = 0;
};
os_guarded<created_settings> &created() {
    static os_guarded<created_settings> those("qnc_vars"); // before the settings' lock
    return those;
}

// A form has a line "name=value" for each.
bool is_name(std::string_view name) {
    // Bytes over 127 fail whether char is signed or not: they are either negative or above '\x7f'.
    return !name.empty() && std::ranges::all_of(name, [](char each) {
        return each > ' ' && each < '\x7f' &&
               std::string_view("=[],\"#;").find(each) == std::string_view::npos;
    });
}

template <typename Item> std::span<std::uint8_t> bytes_of(Item *storage, int count, int size = 1) {
    return {reinterpret_cast<std::uint8_t *>(storage),
            static_cast<std::size_t>(count) * static_cast<std::size_t>(size) * sizeof(Item)};
}

// Scripts find the texts' addresses in an array of their own.
void create_texts(int group, const char *name, created_setting &made, int no_store) {
    char **const texts =
        sv_create_string_array_ns(group, name, made.kind.count, made.kind.size, no_store);
    if (texts == nullptr) return;
    // Shares all texts as one block that begins at the first, which relies on their lying one
    // behind the other. The addresses that `restore_texts` works out rest on the same layout.
    made.first_text = qnc_memory_share(bytes_of(texts[0], made.kind.count, made.kind.size));
    if (made.first_text == 0) return;
    const auto count = static_cast<std::size_t>(made.kind.count);
    // The host's pointers mean nothing to a script, so it gets an array of 32-bit addresses
    // instead. It is never freed, because scripts may hold its address for as long as the setting
    // exists.
    made.texts = {new std::uint32_t[count], count};
    made.address = qnc_memory_share(bytes_of(made.texts.data(), made.kind.count));
}

// Creates the setting in the registry and shares its storage with the scripts' memory. The address
// stays 0 if either fails. Called with the lock on the created settings held.
created_setting create(int group, const std::string &name, const shape &kind) {
    created_setting made;
    made.kind = kind;
    const int no_store = kind.flags & SV_NO_STORE;
    if ((kind.flags & SV_INDEXED) != 0 && (kind.flags & SV_TYPE_MASK) == SV_STRING) {
        create_texts(group, name.c_str(), made, no_store);
    } else if ((kind.flags & SV_TYPE_MASK) == SV_STRING) {
        if (char *const text = sv_create_string(group, name.c_str(), kind.size, no_store))
            made.address = qnc_memory_share(bytes_of(text, kind.size));
    } else if (std::int32_t *const numbers =
                   sv_create_numeric(group, name.c_str(), kind.count, no_store)) {
        made.address = qnc_memory_share(bytes_of(numbers, kind.count));
    }
    made.variable = find_sysvar(name.c_str());
    return made;
}

// The storage; 0 when the name has another kind of setting, or there is no room.
qnc_address storage_of(int group, const std::string &name, const shape &kind) {
    constexpr std::size_t most_settings = 500, most_bytes = 1 << 20;
    // With both numbers at least 1, their product in 64 bits can't overflow and is a true size.
    if (!is_name(name) || kind.size < 1 || kind.count < 1) return 0;
    const std::uint64_t bytes =
        static_cast<std::uint64_t>(kind.size) * static_cast<std::uint64_t>(kind.count);
    // Held from the search to the entry in the list, so that two scripts asking for the same new
    // name can't both create it.
    const auto known = created().lock();
    if (const sysvar_entry *const variable = find_sysvar(name.c_str())) {
        const auto earlier = std::ranges::find(known->all, variable, &created_setting::variable);
        // A setting of the unit's own isn't in this list, so a script can't get at its storage
        // this way. Of its own kind, it must match in flags, size and count.
        if (earlier == known->all.end() || earlier->kind != kind) return 0;
        // The array of addresses is shared by all scripts, and one of them may have overwritten
        // it. Each that asks for it gets it in order again.
        earlier->restore_texts();
        return earlier->address;
    }
    // Checked before anything is created. A text of INT32_MAX bytes fails here, as all settings
    // together may have 1048576.
    if (known->all.size() >= most_settings || known->bytes + bytes > most_bytes) return 0;
    const created_setting made = create(group, name, kind);
    if (made.variable == nullptr) return 0;
    made.restore_texts();
    known->all.push_back(made);
    known->bytes += bytes;
    // The form was read before there was anybody to take the value.
    if ((kind.flags & SV_NO_STORE) == 0) sv_load_specific(0, name.c_str());
    return made.address;
}

template <int more_flags> qnc_result create_numbers(const qnc_call &call) {
    const int count = call.integer(2);
    // A count of 1 makes a plain number, a larger one an array whose elements have an index in
    // their names. Counts below 1 pass through here and are refused by `storage_of`.
    const int flags = SV_SIGNED | (count > 1 ? SV_INDEXED : 0) | more_flags;
    return qnc_result::of_pointer(
        storage_of(call.integer(0), std::string(call.text(1)), {flags, 4, count}), QNC_INT);
}

template <int more_flags> qnc_result create_text(const qnc_call &call) {
    return qnc_result::of_pointer(storage_of(call.integer(0), std::string(call.text(1)),
                                             {SV_STRING | more_flags, call.integer(2), 1}),
                                  QNC_CHAR);
}

// Fits "char **".
template <int more_flags> qnc_result create_text_array(const qnc_call &call) {
    return qnc_result::of_pointer(
        storage_of(call.integer(0), std::string(call.text(1)),
                   {SV_STRING | SV_INDEXED | more_flags, call.integer(2), call.integer(3)}));
}

// Each "_v" row differs from the one above it in SV_NO_STORE alone. Such a setting isn't looked up
// in the form when it is created.
constexpr qnc_builtin rows[] = {
    {"getsysvar", 20, "pp", get_text, true},
    {"setsysvar", 21, "pp", pass<set_text>, true},
    {"create_sysvar_group", 186, "p", pass<create_group>},
    {"sv_create_numeric", 187, "ipi", create_numbers<0>, true},
    {"sv_create_numeric_v", 188, "ipi", create_numbers<SV_NO_STORE>, true},
    {"sv_create_string", 189, "ipi", create_text<0>, true},
    {"sv_create_string_v", 190, "ipi", create_text<SV_NO_STORE>, true},
    {"sv_create_string_array", 191, "ipii", create_text_array<0>, true},
    {"sv_create_string_array_v", 192, "ipii", create_text_array<SV_NO_STORE>, true},
};

} // namespace

// Initialised at compile time, so the table is ready before any constructor of another file runs.
constinit const functions setting_functions = rows;

} // namespace qnc
