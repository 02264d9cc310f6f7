// The unit's settings: named, typed system variables.
//
// A module owns the storage of its variables and registers them while it starts, normally with one
// table (sv_register). It reads its storage directly; everybody else reads and sets by name, with
// an optional element as in "sys_hres[0]". Stored variables survive restarts in the form files
// (sysvars/forms). Threads may call everything here; sv_post_change is for interrupt context too.
//
// Results: 0 done, -1 refused, with a log line that says why.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <span>
#include <string>
#include <vector>

// ---------------------------------------------------------------- types, flags, groups

// A variable's flags word: its type with any of the flags below.
enum sv_flags : int {
    SV_SIGNED = 1,
    SV_UNSIGNED = 2,
    SV_SHORT = 3,
    SV_USHORT = 4,
    SV_CHAR = 5,  // a character
    SV_UCHAR = 6, // a character
    SV_INT8 = 7,  // a number
    SV_UINT8 = 8, // a number
    SV_STRING = 9,
    SV_USTRING = 10,
    SV_FUNCTION = 11, // takes the whole text, has no value to read
    SV_IP = 12,       // 4 bytes in network order, shown as one number
    SV_F_UINT = 13,
    SV_F_ARRAY = 14,
    SV_F_SINT = 15,
    SV_F_STRING = 16,
    SV_IP_STRING = 17, // 4 bytes in network order, shown as "192.168.0.1"
    SV_HEX_STRING = 18,
    SV_TYPE_MASK = 0xfff,

    SV_NO_STORE = 0x1000,
    SV_INDEXED = 0x2000,        // an array; its callback runs for each element set
    SV_INDEXED_WHOLE = 0x20000, // an array; its callback runs once after a set
    SV_NO_ECHO = 0x4000,        // a secret: never shown, listed or logged
    SV_READ_ONLY = 0x8000,      // by name; its owner uses write_sysvar_binary or the storage
    SV_STICKY = 0x10000,
    SV_PERIPHERAL = 0x40000, // the selected peripheral unit's (sysvars/peripherals)
    SV_VOLATILE = 0x80000,   // with SV_PERIPHERAL: fetched from the unit before each read
    SV_NOT_BUILT = 0x100000, // nothing goes by it, and docs/settings.md says so
    // Its callback sets others. What a form says of those holds, wherever it stands there.
    SV_SETS_OTHERS = 0x200000,
};

enum sv_group_index : int {
    SV_NONE,
    SV_SYSTEM,
    SV_ALARMS,
    SV_CONFIG,
    SV_DISK,
    SV_IMAGE,
    SV_IPCAM,
    SV_NETWORK,
    SV_PROFILE,
    SV_SMTP,
    SV_TEXT,
    SV_TELEM,
    SV_VIDOUT,
    SV_VIEWERS,
    SV_VMD,
    SV_ZONES,
    SV_AUDIO,
    SV_SERIAL,
    SV_VOUTCONFIG,
    SV_DOME,
    SV_INST,
    SV_DBASE,
    SV_FEATURES,
    SV_CONSOLE,
    SV_UDP_STATUS,
    SV_REMOTE_CAMERA,
    SV_ANALYTICS,
    SV_WDOG,
    SV_SYSLOG,
    SV_ANPR,
    SV_GPS,
    SV_CANBUS,
    SV_BUILT_IN_GROUPS,
};

struct sysvar_entry;

// What a callback is told: for an array the storage's beginning and the element; for a plain
// number its new value in `number`; for anything else the element's address in `data`.
struct sv_change {
    sysvar_entry *variable;
    void *data;
    std::int64_t number;
    int index;
};
// Runs on the setter's thread, with the variables locked: it must not wait for another thread.
using sv_callback = void (*)(const sv_change &change);
// For a callback that puts the former value back: whoever sets the variable learns that it was
// refused.
void sv_refuse();

// A registered variable. It stays as it is until the unit restarts.
struct sysvar_entry {
    std::uint16_t magic = 0; // sysvar_magic once it is complete
    char name[30] = {};
    int group = SV_NONE;
    int flags = 0;
    int element_size = 0;
    int display_length = 0; // the width of an element's text
    int n_elements = 0;
    void *value = nullptr; // arrays of strings: an array of pointers to them
    sv_callback callback = nullptr;
    void *extra = nullptr; // the registering module's own
    const char *help = "";
};
inline constexpr std::uint16_t sysvar_magic = 0x1508;

// ---------------------------------------------------------------- registering

// Numbers that one thread reads while another may set them: the registry writes and reads every
// number in one piece, and these let the owner do the same.
using sv_int = std::atomic<std::int32_t>;
using sv_word = std::atomic<std::uint32_t>;

// A row of a module's table. `value` points at the storage; for function types it is the function
// (sv_function). `size` is that of one element, for strings the buffer's.
struct sv_definition {
    const char *name; // at most 29 characters count
    int flags;        // a type | flags...
    void *value;
    int size;
    int count = 1;
    sv_callback callback = nullptr;
    const char *help = ""; // for docs/settings.md: range and meaning
};

// Registers every row; 0, or -1 when any was refused. A module that starts after the master form
// was read loads what is stored for its variables with sv_load_specific (sysvars/forms).
int sv_register(int group, std::span<const sv_definition> table);

// Functions behind SV_FUNCTION and SV_F_... variables, as a row's `value`.
template <typename Function> void *sv_function(Function *function) {
    return reinterpret_cast<void *>(function);
}
using sv_take_text = void (*)(const char *text);                         // SV_FUNCTION
using sv_give_uint = std::uint32_t (*)();                                // SV_F_UINT
using sv_give_sint = std::int32_t (*)();                                 // SV_F_SINT
using sv_give_array = void (*)(std::uint32_t *words, int size_in_bytes); // SV_F_ARRAY
using sv_give_string = const char *(*)();                                // SV_F_STRING

// Null when refused. A name that is registered already keeps its first variable: the new one is
// returned, but nobody finds it by name.
sysvar_entry *sv_add_sysvar(const char *name, int flags, void *value, int element_size, int count,
                            int registered_element_size, sv_callback callback, void *extra,
                            int group);
sysvar_entry *sv_create_grouped(const char *name, int flags, void *value, int element_size,
                                int count, sv_callback callback, void *extra, int group);
sysvar_entry *sv_create_sysvar(const char *name, int flags, void *value, int element_size,
                               int count, sv_callback callback, void *extra);

// These provide the storage, which lives as long as the program.
std::int32_t *sv_create_numeric(int group, const char *name, int count, int no_store);
char *sv_create_string(int group, const char *name, int size, int no_store);
char **sv_create_string_array(int group, const char *name, int count, int size, int flags,
                              sv_callback callback, void *extra, const char *help = "");
char **sv_create_string_array_ns(int group, const char *name, int count, int size, int no_store);
sysvar_entry *sv_create_hexstr(int group, const char *name, int count, int size, int flags,
                               sv_callback callback, void *extra);

// ---------------------------------------------------------------- groups

// The group's index, also when it exists already; -1 when there is no room.
int create_sysvar_group(const char *name);
// The first group whose name contains the text; -1 when there is none.
int find_sysvar_group(const char *part_of_name);
const char *sysvar_group_name(int group);
// In name order.
std::vector<sysvar_entry *> build_group_svar_list(int group);

// ---------------------------------------------------------------- reading and setting by name

// Keeps other threads from the variables, around calls that belong together or while an owner
// reads a text of its own that others may set. Nestable; never held across a wait.
class sv_guard {
  public:
    sv_guard();
    ~sv_guard();
    sv_guard(const sv_guard &) = delete;
    sv_guard &operator=(const sv_guard &) = delete;
};

// The element's text, cut to `size` with its end; "undefined" and -1 for an unknown name. With
// `masked` a secret reads "********". `registered` becomes the name as it was registered, with the
// index where the variable has one: "cam_titles[3]".
int find_sysvar_value(const char *name, char *text, std::size_t size, bool masked,
                      std::string *registered = nullptr);
// The real text, for the unit's own use.
int sv_sysvar_value(const char *name, char *text, std::size_t size);
// All elements, separated by commas, optionally behind "name=". Ends before an element that
// doesn't fit.
int sv_full_value(const char *name, char *text, std::size_t size, bool with_name, bool spaced,
                  bool masked);
// What a web page shows for the variable, secrets masked.
std::string ssi_var_text(const char *name);

// Sets one element or, with a list of values separated by commas, the elements from there on.
int set_sysvar(const char *name, const char *text);
// The setter for modules, commands and scripts: a stored variable that changed is saved soon.
int set_sysvar_changed(const char *name, const char *text);
int write_sysvar_value(sysvar_entry *variable, int index, const char *text);
// For the owner: also sets read-only variables. The second leaves alone what is equal already.
int write_sysvar_binary(sysvar_entry *variable, int index, int count, const void *data);
int update_sysvar_binary(sysvar_entry *variable, int index, int count, const void *data);

// Null for an unknown name or an element beyond the last. `index` takes the named element, 0
// without one and -1 for empty brackets.
sysvar_entry *find_sysvar(const char *name, int *index = nullptr);

// After a module changed its own storage: readers are told and a stored variable is saved.
void sv_mark_changed(const char *name);
void sv_mark_dirty(const char *name); // saved, nobody is told
// The same as sv_mark_changed for every variable whose value lies in there.
void sv_mark_storage_changed(const void *storage, std::size_t size);
// The same as sv_mark_changed for interrupt routines: 0, or -1 when too many changes wait.
int sv_post_change(const char *name);
// Wakes the readers of changes (sysvars/notify).
void sv_commit();

// ---------------------------------------------------------------- listing

// A line a variable: name, type, flags and value, secrets masked. A group of -1 lists all.
void sv_list(std::FILE *stream, int group = -1);
void sv_list_groups(std::FILE *stream);
// All of them as a page of the documentation, docs/settings.md.
void sv_write_reference(std::FILE *stream);

// ---------------------------------------------------------------- start

// Starts what brings changes from interrupt routines, and the console's command; the first
// registration does it as well.
void sv_start();
