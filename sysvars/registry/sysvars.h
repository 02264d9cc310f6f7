// The unit's settings: named, typed system variables.
//
// A module owns the storage of its variables and registers them while it starts, normally with one
// table (sv_register). It reads its storage directly; everybody else reads and sets by name, with
// an optional element as in "sys_hres[0]". Stored variables survive restarts in the form files
// (sysvars/forms). Threads may call everything here; sv_post_change is for interrupt context too.
//
// Results: 0 done, -1 refused, with a log line that says why.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// ---------------------------------------------------------------- types, flags, groups

enum sv_type : int {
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
};

enum sv_flag : int {
    SV_NO_STORE = 0x1000,
    SV_INDEXED = 0x2000,        // an array; its callback runs for each element set
    SV_INDEXED_WHOLE = 0x20000, // an array; its callback runs once after a set
    SV_NO_ECHO = 0x4000,        // a secret: never shown, listed or logged
    SV_READ_ONLY = 0x8000,
    SV_STICKY = 0x10000,
    SV_PERIPHERAL = 0x40000,
    SV_VOLATILE = 0x80000,
};

enum sv_group_index : int {
    SV_NONE, SV_SYSTEM, SV_ALARMS, SV_CONFIG, SV_DISK, SV_IMAGE, SV_IPCAM, SV_NETWORK, SV_PROFILE,
    SV_SMTP, SV_TEXT, SV_TELEM, SV_VIDOUT, SV_VIEWERS, SV_VMD, SV_ZONES, SV_AUDIO, SV_SERIAL,
    SV_VOUTCONFIG, SV_DOME, SV_INST, SV_DBASE, SV_FEATURES, SV_CONSOLE, SV_UDP_STATUS,
    SV_REMOTE_CAMERA, SV_ANALYTICS, SV_WDOG, SV_SYSLOG, SV_ANPR, SV_GPS, SV_CANBUS,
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
using sv_callback = void (*)(const sv_change &change);

// ---------------------------------------------------------------- registering

// A row of a module's table. `value` points at the storage; for function types it is the function
// (sv_function). `size` is that of one element, for strings the buffer's.
struct sv_definition {
    const char *name;
    int flags; // sv_type | sv_flag...
    void *value;
    int size;
    int count = 1;
    sv_callback callback = nullptr;
    const char *help = ""; // for docs/settings.md: range and meaning
};

// Registers every row; 0, or -1 when any was refused.
int sv_register(int group, std::span<const sv_definition> table);

// Functions behind SV_FUNCTION and SV_F_... variables, as a row's `value`.
template <typename Function> void *sv_function(Function *function) {
    return reinterpret_cast<void *>(function);
}
using sv_take_text = void (*)(const char *text);              // SV_FUNCTION
using sv_give_uint = std::uint32_t (*)();                     // SV_F_UINT
using sv_give_sint = std::int32_t (*)();                      // SV_F_SINT
using sv_give_array = void (*)(std::uint32_t *words, int size_in_bytes); // SV_F_ARRAY
using sv_give_string = const char *(*)();                     // SV_F_STRING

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
                              sv_callback callback, void *extra);
char **sv_create_string_array_ns(int group, const char *name, int count, int size, int no_store);
sysvar_entry *sv_create_hexstr(int group, const char *name, int count, int size, int flags,
                               sv_callback callback, void *extra);

int create_sysvar_group(const char *name);
int find_sysvar_group(const char *part_of_name);

// ---------------------------------------------------------------- reading and setting by name

// The element's text, cut to `size` with its end; "undefined" and -1 for an unknown name. With
// `masked` a secret reads "********".
int find_sysvar_value(const char *name, char *text, std::size_t size, bool masked);
// The real text, for the unit's own use.
int sv_sysvar_value(const char *name, char *text, std::size_t size);
// All elements, separated by commas, optionally behind "name=".
int sv_full_value(const char *name, char *text, std::size_t size, bool with_name, bool spaced,
                  bool masked);

int set_sysvar(const char *name, const char *text);
// The setter for modules, commands and scripts: a stored variable that changed is saved soon.
int set_sysvar_changed(const char *name, const char *text);
int write_sysvar_value(sysvar_entry *variable, int index, const char *text);
int write_sysvar_binary(sysvar_entry *variable, int index, int count, const void *data);
int update_sysvar_binary(sysvar_entry *variable, int index, int count, const void *data);

sysvar_entry *find_sysvar(const char *name);

// After a module changed its own storage: readers are told and a stored variable is saved.
void sv_mark_changed(const char *name);
void sv_mark_dirty(const char *name); // saved, nobody is told
int sv_post_change(const char *name);
void sv_commit();

// ---------------------------------------------------------------- start

// Creates the registry's lock, tasks and commands; the first registration does it as well.
void sv_start();
