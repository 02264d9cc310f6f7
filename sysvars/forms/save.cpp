// Writing the master form, and what else happens to the form files while the unit runs.
#include "board/hwconfig/hwconfig.h"
#include "fs/api/api.h"
#include "fs/posix/posix.h"
#include "fs/tree/tree.h"
#include "fs/watched/watched.h"
#include "runtime/commands/commands.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/servant/servant.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "sysvars/errlog/errlog.h"
#include "sysvars/forms/files.h"
#include "sysvars/forms/forms.h"
#include "sysvars/registry/internal.h"

#include <mutex>
#include <utility>

namespace forms {

namespace {

constexpr std::int64_t save_delay = os_ticks_per_second() / 2;
constexpr std::int64_t retry_delay = 4 * os_ticks_per_second();
constexpr std::int64_t pause_after_upload = 4 * os_ticks_per_second();
constexpr std::int64_t pause_after_failure = 60 * os_ticks_per_second();
constexpr std::int64_t time_for_restart = 10 * 60 * os_ticks_per_second();
constexpr std::uint32_t saved = 1;

sv_word last_written{0};      // "frm_write_time"
const std::int32_t alive = 1; // "notify_keepalive"

// Raised before the start, too.
os_event_flags upload_events{.kernel_object{}, .name = "sfm_events"};
std::atomic<int (*)(const char *)> upload{nullptr};

// Boards that keep their settings on a server lose the form files with a restart.
void take_to_server() {
    if (!hw_config.saves_forms_by_ftp) return;
    log_printf(LOG_DEBUG, "SYS_VARS: set update_event to FTP form files to server\n");
    os_event_flag_set(&upload_events, saved, OS_EVENT_OR);
}

// A form that was uploaded waits for the restart that loads it.
bool is_upload_kept(master_state &state) {
    if (!state.kept_for_restart) return false;
    if (os_current_time() < *state.kept_for_restart) return true;
    errlog_printf("Settings: the master.sfm that was uploaded is given up: others were made since, "
                  "and no restart came within ten minutes");
    state.kept_for_restart.reset();
    return false;
}

void explain_kept_upload() {
    const auto state = master().lock();
    if (state->may_write && is_upload_kept(*state))
        errlog_printf("Settings: they aren't saved yet, since a master.sfm was uploaded, which a "
                      "restart loads. Without one they are saved within ten minutes");
}

// Says once why the form has to wait.
bool can_write(master_state &state) {
    posix::stat_record drive;
    const bool is_drive_there = posix::stat("/appdrive", &drive) == 0;
    const bool can = state.may_write && is_drive_there && sv_owns_drive();
    if (!can && !state.refusal_logged && !state.may_write)
        log_printf(LOG_DEBUG,
                   "SYS_VARS: attempted to write to master form file while write disabled\n");
    else if (!can && !state.refusal_logged)
        log_printf(LOG_ERROR, "SYS_VARS: Failed to open %s for modification\n", safe_form);
    state.refusal_logged = !can;
    return can;
}

// Quietly: it is asked again and again.
bool is_readable(const master_state &state) {
    const auto can_be_read = [](const char *path) {
        return fs_read_text(path).has_value() || fs_is_missing(path);
    };
    return !state.is_unreadable || (can_be_read(safe_form) && can_be_read(master_form));
}

enum class save_result { written, has_to_wait, failed };

save_result save_master() {
    const auto state = master().lock();
    if (!can_write(*state) || is_upload_kept(*state)) return save_result::has_to_wait;
    // The drive may have come after the settings were needed, or could be read only then: they
    // aren't overwritten with defaults.
    if (!state->has_form) {
        if (is_readable(*state)) load_form(*state);
        if (state->is_unreadable) return save_result::failed;
    }
    // Before the text is built: what changes meanwhile asks for the next save.
    os_event_flag_set(&sysvars::save_events, ~sysvars::save_master, OS_EVENT_AND);
    const std::int64_t begin = os_current_time();
    sv_claim_drive(); // first: a form without an owner would be another unit's
    const std::uint32_t now = timer_wall_seconds();
    const std::string text = build_master(now, state->kept);
    const bool is_stored = keep_unseen_form() && write_file(safe_form, text);
    note_written(text, is_stored);
    if (!is_stored) {
        sv_defer_save();
        return save_result::failed;
    }
    state->has_form = true;
    const std::int64_t written = os_current_time();
    write_file(master_form, text);
    last_written = now;
    sv_commit();
    take_to_server();
    log_printf(LOG_DEBUG, "SYS_VARS: update_svars(%u %u)\n", static_cast<unsigned>(written - begin),
               static_cast<unsigned>(os_current_time() - written));
    return save_result::written;
}

// A change is written with those of the next half second, however steadily they come.
void save_for_ever(std::intptr_t, void *) {
    for (;;) {
        OS_EVENT_FLAG_WAIT(&sysvars::save_events, sysvars::save_master, OS_EVENT_ANY, nullptr);
        OS_SLEEP(save_delay);
        if (save_master() == save_result::failed) OS_SLEEP(retry_delay);
    }
}

// What was set right before a restart that somebody asked for.
std::intptr_t save_the_rest(std::intptr_t value) {
    const auto state = master().lock(); // no save is under way
    if (!OS_EVENT_FLAG_TRYWAIT(&sysvars::save_events, sysvars::save_master, OS_EVENT_ANY, nullptr))
        return value;
    save_master();
    take_to_server(); // accounts don't wait for a form that has to
    if (state->kept_for_restart)
        errlog_printf("Settings that were made since master.sfm was uploaded are given up");
    return value;
}

// Whether nothing is left to upload.
bool upload_changes() {
    static os_mutex uploading("sfm_upload");
    const os_mutex_guard alone(uploading);
    if (!OS_EVENT_FLAG_TRYWAIT(&upload_events, saved, OS_EVENT_ANY | OS_EVENT_CONSUME, nullptr))
        return true;
    int (*const send)(const char *) = upload;
    if (send == nullptr) return true;
    log_printf(LOG_DEBUG, "SYS_VARS: Saving %s to FTP server\n", "frm_data");
    if (send(folder) == 0) return true;
    log_printf(LOG_ERROR, "SYS_VARS: error saving frm_data directory to FTP server\n");
    os_event_flag_set(&upload_events, saved, OS_EVENT_OR); // or a restart loses the change
    return false;
}

void upload_for_ever(std::intptr_t, void *) {
    for (;;) {
        OS_EVENT_FLAG_WAIT(&upload_events, saved, OS_EVENT_ANY, nullptr);
        OS_SLEEP(upload_changes() ? pause_after_upload : pause_after_failure);
    }
}

void delete_forms() {
    log_printf(LOG_DEBUG, "SYS_VARS: Deleting form files\n");
    errlog_printf(
        "Settings: they are forgotten with the next start, and so is what is set until then");
    const auto state = master().lock();
    state->may_write = false;
    posix::unlink(safe_form);
    posix::unlink(master_form);
    for (const char *name : {"/master.old", "/master.new"})
        posix::unlink((std::string(folder) + name).c_str());
}

// ---------------------------------------------------------------- the console's commands

int write_form(tn_session *) {
    if (sv_save_now() != 0)
        std::fprintf(OS_THREAD_STDOUT_GET(), "Writeform - error writing %s\r\n", safe_form);
    return 0;
}

void tell_result(std::FILE *console, const char *path, const submitted &form) {
    if (!form.readable) {
        std::fprintf(console, "Parseform - error reading file %s (dfile returned %d)\n", path, 253);
        return;
    }
    for (const kept_line &line : form.unknown)
        std::fprintf(console,
                     find_sysvar(line.name.c_str()) == nullptr
                         ? "Parseform - unknown variable %s, kept for whoever knows it\r\n"
                         : "Parseform - %s is shorter here, the rest is kept\r\n",
                     line.name.c_str());
    if (form.lines.refused > 0)
        std::fprintf(console, "Parseform - %d lines refused, the log names them\r\n",
                     form.lines.refused);
    std::fputs("Parseform complete\r\n", console);
}

int parse_form(tn_session *session) {
    std::FILE *console = OS_THREAD_STDOUT_GET();
    char name[64];
    if (std::sscanf(session->line, "%*15s %63s", name) != 1) {
        std::fputs("No filename specified\r\n", console);
        return 0;
    }
    const std::string path = name[0] == '/' ? name : std::string(folder) + "/" + name;
    tell_result(console, path.c_str(), submit(watched_text(path), path.c_str()));
    sv_defer_save();
    return 0;
}

void start_keeping_forms() {
    tn_cmd_add("WRITEFORM", write_form, "Write sys_vars to a form file\r\n");
    tn_cmd_add("PARSEFORM", parse_form, "<filename> submit the settings in a form file\r\n");
    factory_restore_hook_add(delete_forms);
    shutdown_hook_add(save_the_rest);
    if (create_task("UPD_MF", save_for_ever, 0, nullptr, 8192, 10) == nullptr ||
        create_task("UPD_FTP", upload_for_ever, 0, nullptr, 8192, 10) == nullptr)
        log_printf(LOG_ERROR, "SYS_VARS: Couldn't create the form files' tasks\n");
}

} // namespace

void start() {
    static std::once_flag once;
    std::call_once(once, [] {
        static const sv_definition table[] = {
            {"notify_keepalive", SV_SIGNED | SV_NO_STORE | SV_READ_ONLY,
             const_cast<std::int32_t *>(&alive), 4, 1, nullptr,
             "Sent to those who follow the variables when nothing else is"},
            {"frm_write_time", SV_UNSIGNED | SV_NO_STORE, &last_written, 4, 1, nullptr,
             "When the form file was last written, in seconds since 1970"},
        };
        sv_register(SV_SYSTEM, table);
        if (hw_config.keeps_form_files) start_keeping_forms();
    });
}

} // namespace forms

void sv_defer_save() {
    os_event_flag_set(&sysvars::save_events, sysvars::save_master, OS_EVENT_OR);
}

int sv_save_now() {
    const bool saved = forms::save_master() == forms::save_result::written;
    if (saved) return 0;
    sv_defer_save();
    forms::explain_kept_upload(); // somebody has asked for it
    return -1;
}

void sv_drive_arrived() {
    const auto state = forms::master().lock();
    if (!state->may_write) return; // the start, or a restore of factory settings, sees to it
    if (!sv_owns_drive()) {
        errlog_printf("Settings: those on %s are another unit's, and hold from the next start on. "
                      "Until then accounts and masks can't be changed",
                      str_lower_copy(fs_real_path("/appdrive")).c_str());
        errlog_printf("Settings: what is set until then is lost with that start, unless the unit's "
                      "own card is back. A spare card gets everything once it is formatted");
        return;
    }
    const bool brings_settings =
        sfm_file_exists(forms::safe_form) != 0 || sfm_file_exists(forms::master_form) != 0;
    // Settings that the unit has been missing since its start are loaded by the save.
    if (!brings_settings || !state->has_form || forms::brings_older_form()) sv_defer_save();
}

bool enable_disable_master_formfile_writing(bool on) {
    const auto state = forms::master().lock();
    log_printf(LOG_DEBUG, "SYS_VARS: enable_disable_master_formfile_writing(%d), previously %d\n",
               on, state->may_write);
    state->refusal_logged = false;
    return std::exchange(state->may_write, on);
}

void sv_upload_the_rest() {
    if (forms::upload != nullptr) forms::upload_changes();
}

void sv_upload_soon() {
    forms::take_to_server();
}

void sv_set_form_upload(int (*upload)(const char *folder)) {
    forms::upload = upload;
}

void sv_file_arrived(const char *folder, const char *name) {
    if (stricmp(fs_real_path(folder), fs_real_path(forms::folder)) != 0 ||
        stricmp(name, "master.sfm") != 0)
        return;
    log_printf(LOG_DEBUG, "SYS_VARS: Received master.sfm via FTP, convert to safevars.sfm\n");
    const auto state = forms::master().lock();
    const std::optional<std::string> text = fs_read_text(forms::master_form);
    if (text && forms::is_cut(*text)) {
        log_printf(LOG_ERROR, "SYS_VARS: master.sfm came only in part, the settings stay\n");
    } else if (text && forms::write_file(forms::safe_form, *text)) {
        state->kept_for_restart = os_current_time() + forms::time_for_restart;
        forms::take_to_server();
    }
}

int sv_restore_form(const char *path, sv_restored when) {
    const std::optional<std::string> text = fs_read_text(path);
    if (!text || !forms::write_time(*text)) return -1;
    if (when == sv_restored::at_once) {
        forms::submit(text, path);
        forms::master().lock()->kept_for_restart.reset();
        return sv_save_now();
    }
    const auto state = forms::master().lock();
    if (!sv_owns_drive()) return -1;
    // With its own time a copy that a power cut leaves half written would count as newer.
    const std::string fresh = forms::with_write_time(*text, timer_wall_seconds());
    if (!forms::write_file(forms::safe_form, fresh)) {
        sv_defer_save();
        return -1;
    }
    forms::write_file(forms::master_form, fresh);
    forms::take_to_server();
    state->may_write = false;
    return 0;
}

// ---------------------------------------------------------------- back to factory settings

namespace {

struct restore_hooks {
    std::vector<void (*)()> all;
};
constexpr std::size_t most_hooks = 16;

os_guarded<restore_hooks> &hooks() {
    static os_guarded<restore_hooks> list("restore_hooks");
    return list;
}

} // namespace

int factory_restore_hook_add(void (*hook)()) {
    const auto list = hooks().lock();
    if (list->all.size() >= most_hooks) return -1;
    list->all.push_back(hook);
    return 0;
}

void factory_restore_hooks_run() {
    const std::vector<void (*)()> all = hooks().lock()->all;
    for (void (*hook)() : all) hook();
}
