// The accounts' files: the store, and the ini files that are read at every start.
#include "web/users/users.h"

#include "fs/api/api.h"
#include "fs/posix/posix.h"
#include "fs/tree/tree.h"
#include "runtime/inifile/inifile.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "runtime/text/text.h"
#include "sysvars/forms/forms.h"
#include "web/users/state.h"
#include "web/users/store.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <sstream>

namespace {

// The store is padded with zero bytes to a multiple of this.
constexpr std::size_t store_step = 16384;
constexpr int drive_wait_ticks = 300;

constexpr const char *store_name = "USER.DB";

// The drive that the unit works with: another one may have been chosen for the next start.
constexpr const char *drive = "/appdrive";

// For "USER.DB" this is "/appdrive/ETC/USER.DB".
std::string etc_path(const char *name) {
    return std::string(drive) + "/ETC/" + name;
}

// Replaced as a whole: a power cut leaves the old text or the new one.
std::string safe_path(const char *name) {
    return "/SAFE_UPD" + etc_path(name);
}

bool write_file(const std::string &path, const std::string &text) {
    const int file = posix::open(path.c_str(), posix::WRONLY | posix::CREAT | posix::TRUNC);
    if (file < 0) {
        log_printf(LOG_ERROR, "USERACC: Failed to open user file %s for modification\n",
                   path.c_str());
        return false;
    }
    // A short write and a failed close both count as failures. The file is closed before the
    // results are judged, so the descriptor is given back either way.
    const int written = posix::write(file, text.data(), text.size());
    const bool closed = posix::close(file) == 0;
    if (closed && written == static_cast<int>(text.size())) return true;
    log_printf(LOG_ERROR, "USERACC: failed write, (%d,%zu,%d)\n", written, text.size(), os_error());
    return false;
}

// At least one zero byte follows the text, which is how readers find its end: 100 bytes grow to
// 16384, and exactly 16384 grow to 32768.
std::string padded(std::string text) {
    text.resize((text.size() / store_step + 1) * store_step);
    return text;
}

bool exists(const std::string &path) {
    posix::stat_record record;
    return posix::stat(path.c_str(), &record) == 0;
}

// Older firmware wrote the store in place: a power cut could leave zeros, or half a line at its
// end.
bool is_whole(std::string_view store) {
    // Without a zero byte the whole text is judged. A store without accounts starts with its
    // padding and so doesn't count as whole either.
    return store.substr(0, store.find('\0')).ends_with('\n');
}

// Merges the store into the accounts in memory, where those already present win. It can run at the
// start or later, when a drive turns up after the ini files were taken.
void load_store(const accounts &held) {
    account_state &state = account_data(held);
    std::optional<std::string> text = fs_read_text(safe_path("USER.DB").c_str());
    bool restored = false;
    if (!text || !is_whole(*text)) {
        // It kept the previous store under this name until the new one was complete.
        if (auto previous = fs_read_text(etc_path("USERDB.BAK").c_str())) {
            log_printf(LOG_ERROR, "USERACC: restored the users from USERDB.BAK\n");
            text = std::move(previous);
            restored = true;
        }
    }
    // A missing store counts as read only if the drive is there and reports that the file is
    // missing. After a failed read this stays false, and write_users won't replace what it
    // couldn't read.
    state.store_read = text || (exists(drive) && fs_is_missing(etc_path("USER.DB").c_str()));
    if (state.store_read) state.stored_on = fs_real_path(drive);
    if (!text) {
        log_printf(LOG_DEBUG, "USERACC: users file %s not found, use defaults\n",
                   etc_path("USER.DB").c_str());
        // Only during start-up: a drive without a store that arrives later must not bring the
        // default users back.
        state.only_defaults = state.store_read && !state.loaded;
        return;
    }
    int users = 0;
    for (const std::string &line : text_lines(*text)) {
        if (line.starts_with(user_store::end_mark)) break;
        auto found = user_store::parse(line);
        if (!found) {
            log_printf(LOG_DEBUG, "USERACC: Invalid line in user file %s\n",
                       etc_path("USER.DB").c_str());
            continue;
        }
        user_realm &realm = *user_realm_find(held, found->realm, true);
        if (found->is_deleted) {
            // An ini file may have added him before the store could be read; the deletion is the
            // later word. Users who aren't from a file stay.
            std::erase_if(realm.users, [&](const user_record &each) {
                return each.in_file && each.name == found->user.name;
            });
            // Kept so that add_user goes on refusing the name and the next store lists the
            // deletion again.
            realm.deleted.push_back(found->user.name);
            continue;
        }
        if (user_find(realm, found->user.name) != nullptr) continue; // changed since the start
        realm.users.push_back(std::move(found->user));
        ++users;
    }
    // What was restored is written again.
    if (!restored) state.stored = text->substr(0, text->find('\0'));
    sv_note_text(store_name, *text, true); // it has salts
    log_printf(LOG_DEBUG, "USERACC: Read %d users from %s\n", users, etc_path("USER.DB").c_str());
}

// "name password" lines of the oldest firmware.
void load_old_passwords() {
    const auto text = fs_read_text(etc_path("USERS").c_str());
    if (!text) return;
    log_printf(LOG_DEBUG, "USERACC: detected old style password file\n");
    log_printf(LOG_DEBUG, "USERACC: limited to 10 users, please update to new format\n");
    int users = 0;
    // "ann x" becomes "ann=x" in the three login realms. Comments and lines with fewer than two
    // words don't count towards the ten, and words after the second are ignored.
    for (const std::string &line : text_lines(*text)) {
        std::istringstream words(line);
        std::string name;
        std::string password;
        if (line.starts_with('#') || !(words >> name >> password) || users == 10) continue;
        for (const char *realm : {"FTP", "Telnet", "Serial"})
            add_upw(realm, std::string(name).append("=").append(password));
        ++users;
    }
}

// The drive may still be mounting.
void wait_for_drive() {
    // Gives up after 300 ticks in steps of 10. The caller isn't told, since load_store finds out
    // by itself whether the drive is there.
    for (int waited = 0; waited < drive_wait_ticks && !exists(drive); waited += 10) OS_SLEEP(10);
}

// What follows the "=" behind the key; nothing when the line hasn't both.
std::optional<std::string> value_of(const std::string &line, const char *key,
                                    const char *separators = "=") {
    // The key may stand anywhere in the line. "auth_type = 1" gives "1"; a line that ends behind
    // the separator gives an empty text, not nothing. Blanks at the end are kept.
    const std::size_t at = line.find(key);
    if (at == std::string::npos) return std::nullopt;
    const std::size_t split = line.find_first_of(separators, at);
    if (split == std::string::npos) return std::nullopt;
    const std::size_t begin = std::min(line.find_first_not_of(" \t", split + 1), line.size());
    return line.substr(begin);
}

void take_auth_type(user_realm &realm, const std::string &text) {
    // A word such as "basic" becomes 0 here, so the words are looked at separately below to keep
    // strangers out of that realm.
    realm.auth = static_cast<auth_type>(std::atoi(text.c_str()));
    const std::string_view word = str_trim_left_set(text, "\"'");
    realm.bars_strangers = strnicmp(word, "basic", 5) == 0 || strnicmp(word, "digest", 6) == 0;
    if (text.find_first_of("0123456789") != 0)
        log_printf(LOG_ERROR, "USERACC: auth_type of realm %s must be a number, 1 for logins\n",
                   realm.name.c_str());
}

// False means that the line is no setting, and the caller goes on to try it as a user.
bool take_realm_setting(user_realm &realm, const std::string &line) {
    if (const auto type = value_of(line, "auth_type")) {
        take_auth_type(realm, *type);
    } else if (const auto connection = value_of(line, "connection_type")) {
        realm.connection_type = std::atoi(connection->c_str());
    } else if (const auto cameras = value_of(line, "camera_protection")) {
        realm.camera_protection = std::atoi(cameras->c_str());
    } else {
        return false;
    }
    return true;
}

// Tries a line as a setting, then as a default user, then with the handler, and last as an
// ordinary user. The order matters, because add_upw would take "auth_type = 1" for a user of that
// name. The lock is released before the last two, which take it themselves.
void take_realm_line(const std::string &realm, const std::string &line,
                     realm_line_handler handler) {
    {
        const accounts held;
        if (take_realm_setting(*user_realm_find(held, realm, true), line)) return;
        // "def_user=ann;x" leaves "ann;x", which add_user splits again. When defaults don't count
        // the line is still used up, so no user called def_user appears.
        if (const auto user = value_of(line, "def_user", "=;")) {
            if (account_data(held).only_defaults) add_user(held, realm, *user, true);
            return;
        }
    }
    if (handler != nullptr && handler(realm, line)) return;
    add_upw(realm, line);
}

} // namespace

// False means only that the file couldn't be read; whether the accounts were stored afterwards
// isn't reported.
bool parse_realm_ini_file(const char *path, realm_line_handler handler) {
    const auto text = fs_read_text(path);
    if (!text) {
        log_printf(LOG_DEBUG, "USERACC: Realms ini file %s not found, use default operation\n",
                   path);
        return false;
    }
    {
        const accounts held;
        // useracc_drive_arrived writes this text back when a drive comes without the file.
        account_data(held).ini_files[path] = *text;
    }
    for (const ini_section &section : ini_sections(*text)) {
        std::string realm = section.name;
        std::ranges::replace(realm, '\t', ' '); // as in the store
        {
            const accounts held;
            // A section without lines makes a realm as well.
            user_realm_find(held, realm, true);
        }
        for (const std::string &line : section.lines) take_realm_line(realm, line, handler);
    }
    // Once for the whole file, after its last section, and without the lock, which write_users
    // takes itself.
    write_users();
    return true;
}

// Takes "path = \pub\in -RW" as the path "pub/in" with the permissions "rw". False leaves the line
// to be tried as a user.
bool parse_ftp_realm_access(const std::string &realm, const std::string &line) {
    const auto value = value_of(line, "path", "=;");
    if (realm.empty() || !value) return false;
    ftp_path_entry entry;
    const std::size_t end = std::min(value->find_first_of(" \t"), value->size());
    entry.path = value->substr(0, end);
    std::replace(entry.path.begin(), entry.path.end(), '\\', '/');
    entry.path.erase(0, std::min(entry.path.find_first_not_of('/'), entry.path.size()));
    // Searched from the end of the path, so a dash inside a directory name doesn't start the
    // permissions. Without a dash there are none.
    const std::size_t dash = value->find('-', end);
    for (std::size_t i = dash; i < value->size() && entry.permissions.size() < 10; ++i) {
        // Setting this bit turns capital letters into small ones.
        const char letter = static_cast<char>((*value)[i] | 0x20);
        if (letter == 'r' || letter == 'w') entry.permissions += letter;
    }
    const accounts held;
    ftp_realm_find(held, realm, true)->paths.push_back(std::move(entry));
    return true;
}

// Stores the accounts if their text differs from the stored one. False also means that nothing had
// to be written, so users_are_stored is the one to ask whether the store is up to date. Don't call
// it with the accounts locked: it may wait for another writer, who needs that lock to finish.
bool write_users() {
    // One writer at a time; logins needn't wait for the drive.
    static os_mutex writing("user_write");
    const os_mutex_guard alone(writing);
    const std::string place = fs_real_path(drive);
    if (!sv_owns_drive()) {
        log_printf(LOG_ERROR, "USERACC: %s is away, or another unit's\n", place.c_str());
        return false;
    }
    std::string text;
    {
        const accounts held;
        // A drive that came late keeps the users that it brings.
        if (!account_data(held).store_read) load_store(held);
        if (!account_data(held).store_read) {
            log_printf(LOG_ERROR, "USERACC: %s can't be read, so it isn't replaced\n",
                       etc_path("USER.DB").c_str());
            return false;
        }
        // Built after the wait for the writer ahead, so it holds that writer's change as well as
        // the caller's.
        text = user_store::build(held.realms());
        // The application has moved: the accounts that lie there may be older, or another unit's.
        const bool are_others =
            place != account_data(held).stored_on && !fs_is_missing(etc_path("USER.DB").c_str());
        if (text == account_data(held).stored && !are_others) {
            log_printf(LOG_DEBUG, "USERACC: No change to %s, no write required\n",
                       etc_path("USER.DB").c_str());
            return false;
        }
    }
    sv_note_text(store_name, text);
    if (!write_file(safe_path("USER.DB"), padded(text))) return false;
    {
        const accounts held;
        // The text that was written, not the accounts as they are now: they may have changed
        // during the write, and then the next call sees a difference. After a failed write the old
        // text stays here, so the next call tries again.
        account_data(held).stored = text;
        account_data(held).stored_on = place;
        account_data(held).store_read = true;
        // Follows the successful write, so a change that couldn't be stored doesn't alter the
        // flags in battery memory.
        remember_users(held);
    }
    // Must go once the new store is complete: load_store would prefer it to a store without
    // accounts, and bring deleted users back.
    posix::unlink(etc_path("USERDB.BAK").c_str());
    log_printf(LOG_DEBUG, "USERACC: successfully updated user file\n");
    return true;
}

// Leaves out users who are still as their ini file has them, but includes the deletions.
std::string users_changed_here() {
    const accounts held;
    return padded(user_store::build(held.realms(), user_store::which::changed_here));
}

// While the stored text is unset no accounts equal it, and the answer is false.
bool users_are_stored() {
    const accounts held;
    const account_state &state = account_data(held);
    return state.store_read && state.stored == user_store::build(held.realms());
}

// The store comes before the ini file, because add_user leaves users who are present as they are.
// Read the other way round, the file's passwords would win over changed ones.
void useracc_init() {
    wait_for_drive();
    {
        const accounts held;
        load_store(held);
    }
    const std::string ini = etc_path("USERS.INI");
    // Without the ini file there is still something to write if the accounts came from USERDB.BAK.
    // The old password file is tried only when the ini file is there but can't be read.
    if (fs_is_missing(ini.c_str()))
        write_users();
    else if (!parse_realm_ini_file(ini.c_str(), parse_ftp_realm_access))
        load_old_passwords(); // they aren't stored: the file may be readable next time
    const accounts held;
    remember_users(held);
    // Set last: until then realm_requires_login demands a login for whatever realm is asked about.
    account_data(held).loaded = true;
}

// Brings a newly arrived drive and the accounts in memory together. What the drive holds decides
// whether its store is replaced, merged or left alone.
void useracc_drive_arrived() {
    if (!sv_owns_drive()) return;
    // Asked before the accounts are locked: pictures and logins don't wait for a slow card.
    std::map<std::string, std::string> ini_files;
    {
        const accounts held;
        // During start-up useracc_init reads the drive itself.
        if (!account_data(held).loaded) return;
        ini_files = account_data(held).ini_files;
    }
    // Without their realms' limits the users could do more than before.
    for (const auto &[path, text] : ini_files)
        if (fs_is_missing(path.c_str())) write_file("/SAFE_UPD" + path, text);
    const auto brought = fs_read_text(safe_path("USER.DB").c_str());
    const bool is_missing = fs_is_missing(etc_path("USER.DB").c_str());
    const bool is_older = sv_is_older_text(store_name, brought);
    const bool is_unknown = sv_drive_is_unknown();
    {
        const accounts held;
        account_state &state = account_data(held);
        if (is_missing) {
            // Compared with an empty text, a single account or deletion in memory is enough for
            // write_users to write.
            state.stored = "";
        } else if (is_older) {
            // An unset text equals nothing, so write_users can't skip the write because of what it
            // stored earlier.
            state.stored.reset();
        } else if (!state.store_read) {
            // The users that the drive brings join those in memory, and write_users below stores
            // both.
            load_store(held);
            remember_users(held);
        } else if (is_unknown && (!brought || brought != state.stored)) {
            return; // its accounts stay until one is changed here
        }
    }
    write_users();
}
