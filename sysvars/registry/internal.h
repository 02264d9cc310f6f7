// What the files under sysvars/ share about the variables. All of it needs the registry's lock
// (sv_guard) unless it says otherwise.
#pragma once

#include "runtime/sync/sync.h"
#include "sysvars/registry/sysvars.h"

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

struct tn_session;

namespace sysvars {

// ---------------------------------------------------------------- records and their index

// A name as look-ups compare it: in upper case, cut as registered names are, padded with zeros.
// Eight letters to a word, since look-ups by name are what everybody does.
class name_key {
  public:
    explicit name_key(std::string_view name);
    bool operator==(const name_key &) const = default;
    bool operator<(const name_key &other) const { return text() < other.text(); }
    std::uint64_t hash() const;

  private:
    std::string_view text() const {
        return {reinterpret_cast<const char *>(words_.data()), sizeof words_};
    }

    std::array<std::uint64_t, 4> words_{};
};

// Aligned, so that a look-up touches few cache lines.
struct alignas(64) record : sysvar_entry {
    explicit record(std::string_view registered_name) : key(registered_name) {}

    int stride = 0; // bytes from one element to the next
    name_key key;

    // Its place among all variables in the order of their last change; 0: never changed.
    std::uint64_t changed_at = 0;
    record *changed_before = nullptr;
    record *changed_after = nullptr;

    // Registered after the master form was read, and neither loaded nor set since: what the form
    // holds for it is still the truth.
    bool awaits_load = false;
};

inline record &record_of(sysvar_entry &entry) {
    return static_cast<record &>(entry);
}
inline const record &record_of(const sysvar_entry &entry) {
    return static_cast<const record &>(entry);
}

inline int type_of(const sysvar_entry &variable) {
    return variable.flags & SV_TYPE_MASK;
}
inline bool has(const sysvar_entry &variable, int flags) {
    return (variable.flags & flags) != 0;
}
inline bool is_array(const sysvar_entry &v) {
    return has(v, SV_INDEXED | SV_INDEXED_WHOLE);
}
inline bool is_stored(const sysvar_entry &v) {
    return !has(v, SV_NO_STORE | SV_READ_ONLY);
}
inline bool is_string(const sysvar_entry &variable) {
    return type_of(variable) == SV_STRING || type_of(variable) == SV_USTRING;
}

// Makes the record known under its name, unless the name is taken, and complete.
void insert(record &variable);
// Needs no lock: a record is complete before it can be found, and stays.
record *find(std::string_view name);
bool is_group(int group);
void count_in_group(int group);

// What a text like "sys_hres[3]" names: the element is 0 without one, -1 for empty brackets, and
// may lie beyond the last. Needs no lock.
struct selection {
    record *variable = nullptr;
    int index = 0;
};
selection select(std::string_view text);

// All variables, sorted by name. New ones may appear whenever the lock is let go.
const std::vector<record *> &by_name();
// The first one that follows `key` in that order, as an index.
std::size_t index_after(const name_key &key);

// ---------------------------------------------------------------- values as text

// The storage of an element; for a string its characters.
std::byte *element(const sysvar_entry &variable, int index);
std::int64_t number(const sysvar_entry &variable, int index);

// The texts of a variable's elements. Each is valid until the next one is asked for.
class element_texts {
  public:
    explicit element_texts(const sysvar_entry &variable);
    std::string_view operator[](int index);

  private:
    template <typename Number> std::string_view decimal(Number value);

    const sysvar_entry &variable_;
    std::vector<std::uint32_t> words_; // what an array function filled
    std::array<char, 72> scratch_;
};

struct text_style {
    bool with_name = false;
    bool spaced = false;
    bool masked = false;
    // One line that reads back as it was: texts end before what a line can't hold.
    bool one_line = false;
};

// Appends all elements, or those from `first` on that fit into `limit` characters. Returns the
// first element left out.
int append_text(std::string &text, const sysvar_entry &variable, text_style style, int first = 0,
                std::size_t limit = std::string::npos);

// Takes the piece in double quotes that `list` begins with, and the comma behind it. A quote ends
// the piece only where a comma with the next piece, or nothing, follows.
std::string_view take_quoted(std::string_view &list);

// ---------------------------------------------------------------- setting

enum class set_mode {
    load,   // from a form: nothing to save
    change, // saved when it differs
    quiet,  // neither saved, nor told to anybody
};
// From the element on. 0, or -1 when a value was refused or there was none.
int set_from_text(record &variable, int first, const char *text, set_mode mode);
// The same, but not for a read-only variable, and with a line in the log when it was refused.
int set_for_user(record &variable, int first, const char *text, set_mode mode);

// Stores an element that isn't a string; whether it was different.
bool store(record &variable, int index, const std::byte *bytes);

// Calls the owner's callback after an element was set, and after all of them were.
void tell_owner(record &variable, int index);
void tell_owner_of_all(record &variable);

// Puts the variable behind all others in the order of changes.
void mark_changed(record &variable);
// In the order of changes, the first variable changed after that point, or null.
record *first_changed_after(std::uint64_t point);
std::uint64_t last_change();

// ---------------------------------------------------------------- what the modules above add

// Bits of `save_events`, raised when something is to be saved: the master form, peripheral units'
// forms. They need no lock.
enum : std::uint32_t { save_master = 1, save_peripherals = 2 };
extern os_event_flags save_events;
void want_save(const record &variable);
// One bit for each built-in group whose selected unit's form is to be written.
extern std::uint32_t unsaved_peripherals;

// One bit for each reader of changes. No lock.
extern os_event_flags change_events;

// The master form has been read. No lock.
extern std::atomic<bool> master_form_read;

// The console's "SVARS".
int list_command(tn_session *session);

// Fetches the value of a volatile peripheral variable; 0 or -1. No lock.
extern std::atomic<int (*)(const sysvar_entry &variable)> fetch_volatile;

} // namespace sysvars
