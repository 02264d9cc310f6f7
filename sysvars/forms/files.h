// The form files on the application drive.
#pragma once

#include "runtime/sync/guarded.h"
#include "sysvars/forms/text.h"

#include <optional>
#include <string>
#include <vector>

namespace forms {

inline constexpr char folder[] = "/appdrive/frm_data";
// Written whole or not at all, whatever happens to the power.
inline constexpr char safe_form[] = "/SAFE_UPD/appdrive/frm_data/safevars.sfm";
// A copy for older firmware, and for people to take away and bring back.
inline constexpr char master_form[] = "/appdrive/frm_data/master.sfm";
inline constexpr char old_form[] = "/appdrive/frm_data/master.old";

struct master_state {
    bool may_write = false;
    bool has_form = false; // one was found, or written since
    // Neither form could be read, but one may be there: nothing takes its place.
    bool is_unreadable = false;
    bool refusal_logged = false;
    bool times_compared = false;
    // Somebody brought a form that the next start shall load; until then, in ticks, nothing is
    // saved over it.
    std::optional<std::int64_t> kept_for_restart;
    std::vector<kept_line> kept;
};
// Whoever touches the form files or their state holds this. The registry's lock may be taken
// inside.
os_guarded<master_state> &master();

bool write_file(const char *path, std::string_view contents);

// owner.cpp: a whole form was loaded, or written onto the application drive.
void note_loaded(std::string_view text);
void note_written(std::string_view text, bool is_stored);
// Whether the drive that is there has settings that were replaced since.
bool brings_older_form();
// Before a drive's settings are written over: those of one that wasn't in since the start stay
// there as `old_form`. False when it takes no copy.
bool keep_unseen_form();

// Loads the best master form that is there; false when there is none.
bool load_form(master_state &state);

struct submitted {
    bool readable = false;
    outcome lines;
    std::vector<kept_line> unknown; // kept with the master form until somebody registers them
};
// Sets what a form says.
submitted submit(const char *path);
submitted submit(const std::optional<std::string> &text, const char *path); // none: not readable

// Starts what writes the master form, with its commands and variables. Once.
void start();

} // namespace forms
