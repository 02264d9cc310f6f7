// Finding the form that holds the unit's settings, and loading it.
#include "board/hwconfig/hwconfig.h"
#include "fs/posix/posix.h"
#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "sysvars/forms/files.h"
#include "sysvars/forms/forms.h"
#include "sysvars/registry/internal.h"

#include <utility>

namespace forms {

namespace {

// Picks one stored form out of the working, master and default ones, applies its text to the
// variables, and holds on to the lines that apply hands back. The choice and those lines live in
// the master state, whose lock the loading entry points hold while they search and apply.
// Submitted forms skip the search: they are applied one at a time and add their left-over lines to
// the same state. Later loads of one variable, or of late ones, go through those kept lines again.
constexpr std::uint32_t day = 24 * 60 * 60;

struct form {
    std::string path;
    std::string text;
};

std::string default_form() {
    return std::string(folder) + "/" + hw_config.default_form_name + ".sfm";
}

// A copy made after each save is as old as the working form. One that is a day newer was put there
// by older firmware or by somebody who wants these settings.
bool is_master_newer(master_state &state, std::uint32_t written) {
    // The comparison counts as done even if it ends early below, so a later search with the same
    // state gets false here and stays with the working form.
    if (state.times_compared) return false;
    state.times_compared = true;
    posix::stat_record master;
    if (written == 0) {
        log_printf(LOG_DEBUG, "SYS_VARS: Invalid frm_write_time, won't compare timestamps\n");
        return false;
    }
    if (posix::stat(master_form, &master) != 0) {
        log_printf(LOG_DEBUG, "SYS_VARS: No master.sfm to compare timestamps against\n");
        return false;
    }
    log_printf(LOG_DEBUG, "SYS_VARS: Safevars update time %u vs master.sfm %u\n", written,
               master.modify_time);
    // The sum is made in 64 bits because a time near the top of 32 bits would wrap and make any
    // master look newer. With written at 1,000,000, a master of 1,086,400 still loses and one of
    // 1,086,401 goes on to the next check.
    if (master.modify_time <= std::uint64_t{written} + day) return false;
    if (const auto text = fs_read_text(master_form); text && is_cut(*text)) return false;
    log_printf(LOG_DEBUG,
               "SYS_VARS: Master.sfm is newer than safevars.sfm, use master.sfm for upgrade\n");
    return true;
}

std::optional<std::string> read_stored(master_state &state, const char *path) {
    std::optional<std::string> text = fs_read_text(path);
    // The flag gathers failures over both stored files until find_form resets it. A missing file
    // is no failure, only one that is there and gives no text.
    state.is_unreadable |= !text && !fs_is_missing(path);
    return text;
}

// The working form, if it is there, whole and not out of date.
std::optional<form> find_safe_form(master_state &state) {
    std::optional<std::string> text = read_stored(state, safe_form);
    if (!text) return std::nullopt;
    const std::optional<std::uint32_t> written = write_time(*text);
    // A write time of 0 is still a value: is_master_newer returns false for it and the form is
    // used. Only a form without any write time is turned down here.
    if (written && !is_master_newer(state, *written)) return form{safe_form, std::move(*text)};
    if (!written)
        log_printf(LOG_ERROR,
                   "SYS_VARS: Problem with safe-update SFM file %s now looking for old-style SFM "
                   "file %s/master.sfm\n",
                   safe_form, folder);
    log_printf(LOG_DEBUG, "SYS_VARS: Falling back to old-style SFM file %s/master.sfm\n", folder);
    return std::nullopt;
}

std::optional<form> find_form(master_state &state) {
    state.is_unreadable = false;
    if (std::optional<form> safe = find_safe_form(state)) return safe;
    if (std::optional<std::string> text = read_stored(state, master_form);
        text && !is_blank(*text)) {
        // The master's text stands in for a working form that couldn't be read, so that failure no
        // longer counts. A blank master doesn't get here and leaves the flag as it was.
        state.is_unreadable = false;
        log_printf(LOG_DEBUG, "SYS_VARS: upgrading from old-style %s/master.sfm\n", folder);
        write_file(safe_form, *text);
        return form{master_form, std::move(*text)};
    }
    const std::string path = default_form();
    log_printf(LOG_DEBUG,
               "SYS_VARS: old SFM file %s/master.sfm does not exist look for default SFM file %s\n",
               folder, path.c_str());
    // Read without read_stored, so a default form that can't be read doesn't mark the unit's own
    // settings as unreadable.
    if (std::optional<std::string> text = fs_read_text(path.c_str()))
        return form{path, std::move(*text)};
    return std::nullopt;
}

// Settings of the oldest firmware.
void read_old_forms() {
    log_printf(LOG_DEBUG, "SYS_VARS: No master form or default file on this system, reading old "
                          "style form files\n");
    system_find_sfm_files();
}

void read_versions() {
    for (const char *name : {"zr_boot_ver", "web_ver", "pc_app_ver"}) {
        const std::string path = std::string(folder) + "/" + name + ".sfm";
        // Files that are missing are skipped, and with no list passed to apply, none of their
        // lines end up among the kept ones.
        if (const std::optional<std::string> text = fs_read_text(path.c_str()))
            apply(*text, path.c_str(), {}, nullptr);
    }
}

// Readers may have connected before there was anything to tell.
void announce_passing_values() {
    int announced = 0;
    sv_guard guard;
    for (sysvars::record *each : sysvars::by_name()) {
        if (!sysvars::has(*each, SV_NO_STORE)) continue;
        sysvars::mark_changed(*each);
        ++announced;
    }
    log_printf(LOG_DEBUG, "SYS_VARS: notify %d NO_STORE variables\n", announced);
}

void load_master(master_state &state) {
    // An unreadable stored form makes load_form return false even when it has applied the default
    // one, so the old forms are read on top of it and a save is deferred.
    if (hw_config.keeps_form_files && load_form(state)) {
        read_versions();
    } else {
        read_old_forms();
        sv_defer_save();
    }
    state.may_write = hw_config.keeps_form_files;
    if (!state.is_unreadable) return;
    log_printf(LOG_ERROR, "SYS_VARS: the stored settings can't be read, they are loaded later\n");
    sv_defer_save(); // which does that, and keeps them until then
}

} // namespace

bool load_form(master_state &state) {
    const std::optional<form> found = find_form(state);
    // A default form found after a read failure is applied below, but it doesn't count as the
    // unit's form, and the drive stays unclaimed.
    state.has_form = found.has_value() && !state.is_unreadable;
    if (state.has_form) {
        // This has to come before the claim, which judges the drive that is present. Without the
        // hash and drive noted here, the unit's own form could be taken for one that came on an
        // unknown drive.
        note_loaded(found->text);
        sv_claim_drive();
    }
    // The list is emptied so that apply fills it from this form alone. Lines kept from earlier
    // submissions are added back afterwards, and survive even if no form was found.
    const std::vector<kept_line> submitted_before = std::exchange(state.kept, {});
    if (found) apply(found->text, found->path.c_str(), {}, &state.kept);
    keep(state.kept, submitted_before);
    return state.has_form;
}

submitted submit(const char *path) {
    return submit(fs_read_text(path), path);
}

submitted submit(const std::optional<std::string> &text, const char *path) {
    // Of two whole forms at once one holds afterwards, not a mixture.
    static os_mutex turn("form_load");
    if (!text) return {};
    const os_mutex_guard others_wait(turn);
    submitted form;
    form.readable = true;
    form.lines = apply(*text, path, {}, &form.unknown);
    // The lock is a temporary that ends with this statement, so the commit below runs without it.
    keep(master().lock()->kept, form.unknown);
    sv_commit();
    return form;
}

namespace {

std::string text_of(const std::vector<kept_line> &lines) {
    std::string text;
    for (const kept_line &line : lines) text += line.text + "\n";
    return text;
}

} // namespace

} // namespace forms

void sv_load_master() {
    forms::start();
    {
        const auto state = forms::master().lock();
        // A variable that somebody registers from here on looks after its stored value itself.
        sysvars::master_form_read = true;
        forms::load_master(*state);
    }
    forms::announce_passing_values();
    log_printf(LOG_DEBUG, "SYS_VARS: sysvars read from disk.\n");
    sv_commit();
}

int sv_load_specific(int, const char *name) {
    forms::start();
    log_printf(LOG_DEBUG, "SYS_VARS: looking for safe-update SFM file %s (specific) .. \n",
               forms::safe_form);
    const auto state = forms::master().lock();
    // The search has its side effects here too: it may store the master's text as the working
    // form. On a drive that isn't this unit's, it is skipped and only the kept lines can supply a
    // value.
    const std::optional<forms::form> found =
        sv_owns_drive() ? forms::find_form(*state) : std::nullopt;
    const std::string_view whole_name(name);
    // An index is cut off, so "abc[3]" asks for "abc"; without a bracket find gives npos and the
    // whole name stays. The name must not be null.
    const forms::filter wanted{forms::apply_to::one, whole_name.substr(0, whole_name.find('['))};
    int set = 0;
    if (found) set = forms::apply(found->text, found->path.c_str(), wanted, nullptr).set;
    // A form that was submitted since isn't stored yet.
    set += forms::apply(forms::text_of(state->kept), "kept settings", wanted, nullptr).set;
    sv_commit();
    return set > 0 ? 0 : -1;
}

void sv_load_late() {
    const auto state = forms::master().lock();
    // The kept lines are only read, not used up, so this can run again.
    forms::apply(forms::text_of(state->kept), "kept settings", {forms::apply_to::late}, nullptr);
    sv_commit();
}

int dfile(const char *path) {
    constexpr int unreadable = 253;
    // Zero says that the file was read, not that any of its lines set a variable.
    return forms::submit(path).readable ? 0 : unreadable;
}
