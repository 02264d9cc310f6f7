/*
 * Keeps the archives' settings in one global record and makes its fields known as system
 * variables. download_sysvars_init() hooks up a print function, fetches the last result, and then
 * registers a table whose rows point straight into the record, so that setting a variable changes
 * the field itself. Some rows name a handler that acts on the change: it asks for an archive,
 * corrects the daily time and plans anew, drops the estimate, or turns backslashes round. Texts
 * may change while somebody reads them, which is why text_of() copies them under a guard.
 */
#include "transfer/archive/settings.h"

#include "board/bootwords/bootwords.h"
#include "cmd/services/services.h"
#include "net/ftp/ftp.h"
#include "runtime/logger/logger.h"
#include "transfer/archive/archive.h"
#include "transfer/archive/estimate.h"
#include "transfer/archive/manager.h"

#include <algorithm>

namespace archives {

// Global because the registered rows hold the addresses of its fields: they must stay valid as
// long as variables can be read or set.
settings_record settings;

namespace {

// Shared by ftp_dload, cd_dload and drive_dload. Its value is never looked at, as the handler in
// each row already knows its place.
sv_word trigger{0};
sv_int last_video{0}, force_seconds{600};
sv_word saves_on_error{0}, matches_early{0};

// A handler is given the change but not the place, so the template makes a function of its own for
// each place, and the table picks the right one.
template <place_kind where> void start_run(const sv_change &) {
    // Indexed with the value of place_kind, so the names must stand in the order of that enum. A
    // new place needs its name here as well, else the log line would read behind the array.
    static constexpr const char *names[] = {"ftp", "cd", "drive"};
    log_printf(LOG_DEBUG, "DOWNLOAD: trigger_%s_download()\n", names[static_cast<int>(where)]);
    ask_for_run(where);
}

// Works on the value that is already in the record and plans anew only after correcting it, so
// that schedule_again() finds the corrected time. 43200, which is noon, stays; 0 becomes 60, a
// minute past midnight; 90000, more than the 86400 seconds of a day, becomes 86340, which is
// 23:59.
void schedule_changed(const sv_change &) {
    constexpr std::uint32_t first = 60;
    constexpr std::uint32_t last = 86340;
    settings.schedule = settings.schedule < 1       ? first
                        : settings.schedule > 86399 ? last
                                                    : settings.schedule.load();
    schedule_again();
}

// For variables that the estimate may rest on: one made with the old value must not stay in use.
void look_again(const sv_change &) {
    forget_estimate();
}

// Drives are also written with "\".
void fix_slashes(const sv_change &change) {
    // Changes the variable's own array in place. It goes through all of element_size and does not
    // stop at the terminating zero, so it fits only rows that give the sizeof of a char array. One
    // character takes the place of one, so "D:\arch" becomes "D:/arch" and the length stays the
    // same.
    char *const text = static_cast<char *>(change.data);
    std::replace(text, text + change.variable->element_size, '\\', '/');
}

} // namespace

// Without the guard a copy made during a change could be half the old text and half the new.
// `setting` must not be null and must end with a zero.
std::string text_of(const char *setting) {
    // Locals are destroyed only after the returned string has been built, so the guard covers the
    // whole copy.
    const sv_guard held;
    return setting;
}

} // namespace archives

using namespace archives;

void download_sysvars_init() {
    // The command code calls this through a pointer in its own table, so the pointer has to be set
    // before the events are to be printed.
    cmd_calls.print_requested_events = print_user_dbase_file;
    // Comes before the registration, so that ftp_download_last_action tells the result from before
    // the restart as soon as it can be asked for. The variable itself is not stored; the boot word
    // carries the value over.
    settings.last_action = boot_word_read(BOOT_WORD_ARCHIVE_RESULT);
    // For values that the unit only tells: nobody sets them, and they are not kept.
    constexpr int told = SV_UNSIGNED | SV_NO_STORE | SV_READ_ONLY;
    // Without SV_READ_ONLY, since the write itself is what starts an archive, and not stored,
    // since there is no value worth keeping.
    constexpr int trigger_flags = SV_UNSIGNED | SV_NO_STORE;
    // Bytes of one number, so a field whose row says `word` must be exactly this wide. Texts give
    // the sizeof of their array instead, and so follow a new length in settings_record by
    // themselves.
    constexpr int word = 4;
    settings_record &s = settings;
    // A row has the name, the flags, the address of the value, the bytes of one element, the
    // number of elements, the handler for a change or nullptr, and the help text. arch_status, for
    // example, is 2 elements of 4 bytes. Address and size must belong to the same field, as
    // nothing here compares them.
    const sv_definition table[] = {
        {"arch_status", SV_UNSIGNED | SV_NO_STORE | SV_INDEXED, s.status.data(), word, 2, nullptr,
         "Of the present archive: its events, and how far it is. 0x100000 and percent while a file "
         "is copied, 0x40000 a disc is burnt, 0x80000 it is compared, 0x200000 and the result for "
         "a moment behind the end"},
        {"arch_poll_countdown", told, &s.poll_countdown, word, 1, nullptr,
         "Seconds until ftp_poll starts the next archive"},
        {"arch_dest", SV_SIGNED, &s.destination, word, 1, nullptr,
         "Where archives go by themselves. 0: the FTP server, 1: a disc, 2: a drive"},
        {"ftp_timed", SV_UNSIGNED, &s.timed, word, 1, nullptr,
         "When archives start by themselves. 1: daily at ftp_schedule, if the unit is on then, 2: "
         "every ftp_poll seconds, 3: both; then discs are burnt daily, and every ftp_poll seconds "
         "only after a failure"},
        {"ftp_schedule", SV_UNSIGNED, &s.schedule, word, 1, schedule_changed,
         "The daily archive's time, in seconds after midnight: 60 to 86340"},
        {"ftp_poll", SV_UNSIGNED, &s.poll, word, 1, nullptr,
         "Seconds from one archive to the next"},
        {"ftp_options", SV_UNSIGNED, &s.options, word, 1, nullptr,
         "4: compare a disc after burning, 16: eject it, "
         "32: put the viewer application beside archives. 8 does nothing"},
        {"ftp_download_status", told, &s.state, word, 1, nullptr,
         "Archives by FTP. 0: none, 1: one runs, 4294967295: it failed"},
        {"ftp_sem_status", told, &s.lock_step, word, 1, nullptr,
         "Where the archive's task is around the lock that it shares with requests"},
        {"ftp_idebug", SV_UNSIGNED, &ftp_idebug, word, 1, nullptr,
         "2 or more: the log shows what servers and the unit's FTP client say to each other"},
        {"ftp_save_on_error", SV_UNSIGNED | SV_NOT_BUILT, &saves_on_error, word, 1, nullptr,
         "The list of copied files always has all of them"},
        {"ftp_initialised", told, &s.is_ready, word, 1, nullptr, "1: archives can be asked for"},
        {"ftp_download_last_action", told, &s.last_action, word, 1, nullptr,
         "The last archive by FTP, also one before a restart. 1: failed, 2: succeeded"},
        {"ftp_server", SV_STRING, s.server, sizeof s.server, 1, nullptr,
         "The FTP server that events go to: its address or name"},
        {"ftp_srv_port", SV_UNSIGNED, &s.port, word, 1, nullptr, "Its port"},
        {"ftp_username", SV_STRING, s.user, sizeof s.user, 1, nullptr, "The unit's login there"},
        {"ftp_password", SV_STRING | SV_NO_ECHO, s.password, sizeof s.password, 1, nullptr,
         "and its password"},
        {"ftp_srv_drive", SV_STRING, s.root, sizeof s.root, 1, fix_slashes,
         "The drive or folder there that everything lies below"},
        {"ftp_directory", SV_STRING, s.directory, sizeof s.directory, 1, nullptr,
         "The folder below it in which each unit has its own"},
        {"ftp_server_home", SV_STRING, s.home, sizeof s.home, 1, nullptr,
         "For units that move: the only ftp_server at which events are archived"},
        {"ftp_telnet_port", SV_UNSIGNED, &s.report_port, word, 1, nullptr,
         "The server's port that gets the variables which its status.ini lists"},
        {"ftp_health_frequency", SV_UNSIGNED, &s.report_frequency, word, 1, nullptr,
         "Seconds from one such report to the next, at least"},
        {"ftp_last_health", told, &s.last_report, word, 1, nullptr,
         "When the last one went out, in seconds since 1970"},
        {"ftp_alt_root_status_file", SV_UNSIGNED, &s.looks_in_root, word, 1, nullptr,
         "1: status.ini may also lie in ftp_directory, for all units"},
        {"ftp_eth_timeout", SV_UNSIGNED, &s.ethernet_timeout, word, 1, nullptr,
         "Seconds to wait for the network"},
        {"ftp_addr_max_retry", SV_UNSIGNED, &s.retries, word, 1, nullptr,
         "How often the server is looked for again, every ten seconds"},
        {"ftp_disable_auto_events", SV_UNSIGNED, &s.disable_auto_events, word, 1, nullptr,
         "1: only events are archived that a list asks for; the others wait until it is 0"},
        {"ftp_supports_cancel_ini", SV_UNSIGNED, &s.supports_cancel, word, 1, nullptr,
         "1: the server's cancel.ini takes events off that list"},
        {"ftp_use_early_match", SV_UNSIGNED | SV_NOT_BUILT, &matches_early, word, 1, nullptr,
         "Events always take the files that hold their time"},
        {"ftp_data_options", SV_UNSIGNED, &s.data, word, 1, nullptr,
         "What goes to the server as well. 1: the folder DATA of the data drive, 2: "
         "ftp_user_local_folder; 4 and 8 delete their files once they are there"},
        {"ftp_user_local_folder", SV_STRING, s.local_folder, sizeof s.local_folder, 1, fix_slashes,
         "See ftp_data_options"},
        {"ftp_user_remote_folder", SV_STRING, s.remote_folder, sizeof s.remote_folder, 1, nullptr,
         "Where it goes: \"reports\" lies in the unit's own folder there, \"/reports\" is one for "
         "all "
         "units, whose files must have different names"},
        {"ftp_rec_override", SV_UNSIGNED, &s.overrides, word, 1, nullptr,
         "1: the system is in override, with its profiles, while files are sent. Needs "
         "forced_override_enable"},
        {"ftp_rec_override_time", SV_UNSIGNED, &s.override_time, word, 1, nullptr,
         "For so many seconds at most"},
        {"ftp_dload", trigger_flags, &trigger, word, 1, start_run<place_kind::ftp>,
         "Any value archives to the FTP server now"},
        {"cd_dload", trigger_flags, &trigger, word, 1, start_run<place_kind::disc>,
         "The same to a disc"},
        {"drive_dload", trigger_flags, &trigger, word, 1, start_run<place_kind::drive>,
         "The same to a drive"},
        {"cd_srv_drive", SV_STRING, s.disc_drive, sizeof s.disc_drive, 1, fix_slashes,
         "The disc writer"},
        {"cd_directory", SV_STRING, s.disc_directory, sizeof s.disc_directory, 1, nullptr,
         "The folder of events on discs"},
        {"drive_srv_drive", SV_STRING, s.drive_root, sizeof s.drive_root, 1, fix_slashes,
         "The folder on a drive that archives go to; without one it is \"arch\" on the first USB "
         "drive that nothing else needs"},
        {"drive_directory", SV_STRING, s.drive_directory, sizeof s.drive_directory, 1, nullptr,
         "The folder of events below it"},
        {"cont_arch_last_vid", SV_SIGNED | SV_READ_ONLY | SV_NOT_BUILT, &last_video, word, 1,
         nullptr, "Of archives without end"},
        {"cont_arch_force_arch_secs", SV_SIGNED | SV_NOT_BUILT, &force_seconds, word, 1, look_again,
         "Of archives without end"},
        {"cont_arch_percent_threshold", SV_SIGNED, &s.threshold_percent, word, 1, look_again,
         "Percent of the recordings that may wait for an archive which is too slow, before input 9 "
         "of the zones tells"},
        {"cont_arch_files_to_do", SV_SIGNED | SV_NO_STORE | SV_READ_ONLY, &s.files_left, word, 1,
         nullptr, "Files that the present archive still has to copy"},
    };
    // The table is local, but the values that its rows point to are not, so their addresses stay
    // good after this function has returned.
    sv_register(SV_SYSTEM, table);
}
