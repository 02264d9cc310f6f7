// Stored system variables survive restarts in form files: text, a line "name=value" for each
// (docs/formats/forms.md).
//
// The master form holds all that isn't a peripheral unit's. It is loaded once while the unit
// starts, and written again within about half a second of a change. What it holds for variables
// that nobody has registered stays in it.
//
// For threads.
#pragma once

#include <optional>
#include <string>
#include <string_view>

// ---------------------------------------------------------------- loading

// Once, when the modules that start early have registered their variables. From then on changes
// are saved.
void sv_load_master();

// Loads what is stored for one variable: before the rest, or for a module that starts later.
// `mode` is 0; all elements are loaded, whichever is named. 0, or -1 when nothing is stored for it.
int sv_load_specific(int mode, const char *name);
// The same for every variable that was registered since the master form was read, unless it was
// set or loaded meanwhile.
void sv_load_late();

// Sets what another form file says: 0, or 253 when it can't be read. Lines for variables that
// nobody has registered are kept, as those of the master form.
int dfile(const char *path);
int sfm_file_exists(const char *path); // 1 or 0
// Sets what the forms "sfm..." in the form folder say, in the order of their names.
void system_find_sfm_files();

// ---------------------------------------------------------------- saving

// Has the master form written soon. Setting a stored variable does the same.
void sv_defer_save();
// Writes it at once: 0, or -1 when the drive is missing or doesn't take it. It is tried again then.
int sv_save_now();
// The application drive was mounted while the unit runs. One that brings no settings, or
// this unit's older ones, gets the unit's.
void sv_drive_arrived();
// Whether the application drive may get what belongs to this unit: settings, accounts, masks, lists
// of drives. Once this one has settings, it is false while another unit's drive is there, whose
// settings hold from the next start on, and while there is none. Takes no lock.
bool sv_owns_drive();
// What a file of this unit's on the application drive held since the start is remembered by its
// hash: its text was read there, or is stored next. `is_unique`: nobody writes the same twice, so
// that whoever has it has a copy.
void sv_note_text(const std::string &file, std::string_view text, bool is_unique = false);
// Whether the drive that was put in brings what this unit's file held earlier, and so lacks what
// was changed since. Any other text came from elsewhere, and so did one that looks like an earlier
// one on a drive that wasn't in then, nor at the start.
bool sv_is_older_text(const std::string &file, const std::optional<std::string> &text);
// Whether this unit's drive wasn't in since the start: nobody can tell whether what it brings or
// what the unit has is newer. Neither is lost; what it brings holds from the next start on, unless
// it is changed. It stays so as long as the unit runs.
bool sv_drive_is_unknown();
// The application drive is this unit's from now on, whatever lies there.
void sv_claim_drive();
// The previous setting. Without it changes wait.
bool enable_disable_master_formfile_writing(bool on);

// What takes the folder of form files to the configuration server after each save, on boards that
// want it; 0, or an error.
void sv_set_form_upload(int (*upload)(const char *folder));
// The same for what isn't a form. It doesn't wait for a save, which may have to wait for a restart.
void sv_upload_soon();
// Before a restart: takes there at once what was saved since. It may take a minute when the server
// is away.
void sv_upload_the_rest();
// A file has arrived in a folder of the unit: a new master form holds from the next start on, if
// that comes within ten minutes or nothing is set meanwhile.
void sv_file_arrived(const char *folder, const char *name);

enum class sv_restored {
    at_once,
    from_next_start, // which comes now: nothing is saved any more
};
// Takes over a master form that was saved elsewhere: 0, or -1 when it isn't one or can't be stored.
int sv_restore_form(const char *path, sv_restored when);

// ---------------------------------------------------------------- back to factory settings

// Hooks run in the order in which they were added. 0, or -1 when 16 are there.
int factory_restore_hook_add(void (*hook)());
void factory_restore_hooks_run();
