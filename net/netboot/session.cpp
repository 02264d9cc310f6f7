/*
 * Keeps a login to an FTP server and moves whole files between memory and the unit's folder there.
 * Opening tries to connect, log in and enter the folder until it works or the attempts run out;
 * after that, paths count from that folder. An upload first looks up how the server spells the
 * path, then writes under a temporary name and renames. Folder listings and the knowledge whether
 * renaming works are kept for the session, so calls must not overlap.
 */
#include "net/netboot/session.h"

#include "fs/fat/names.h"
#include "net/hosts/hosts.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"

#include <algorithm>

namespace netboot {

namespace {

constexpr int ftp_port = 21;
constexpr int most_attempts = 30;
// In ticks, as OS_SLEEP takes it: two seconds. With 30 attempts there are 29 pauses, so 58 seconds
// besides the time the attempts take.
constexpr std::int64_t pause = 2 * os_ticks_per_second();
constexpr std::int64_t longest_session_ms = 600'000; // the unit's start waits for it
constexpr std::size_t largest_file = 16 << 20;       // more than the RAM disk holds
const std::string unfinished = ".unfinished";        // behind the name of a file on its way up

// The names are for our own drives: none may lead out of its folder, as ".. " does, too.
bool can_be_stored(std::string_view name) {
    // The range from space to '~' also bars each byte above 127, whether char is signed or not: it
    // is then either negative or beyond '~'.
    return name.size() <= fat::longest_name && name == fat::significant(name) &&
           fat::is_valid_component(name) && fat::is_valid_long_name(name) &&
           std::ranges::all_of(name, [](char each) { return each >= ' ' && each <= '~'; });
}

} // namespace

// ---------------------------------------------------------------- the unit's folder

session::entry_result session::enter() {
    ip_address host{};
    if (net_resolve(server_.host.c_str(), &host) != 0) {
        log_printf(LOG_DEBUG, "NETBOOT: Couldn't resolve %s\n", server_.host.c_str());
        return entry_result::no_server;
    }
    // Set anew for each attempt, before connecting, so that an earlier failed attempt takes
    // nothing from the ten minutes.
    ftpcli_set_deadline(ftp_, longest_session_ms);
    if (ftpcli_connect(ftp_, host, ftp_port, server_.user, server_.password) != 0)
        return entry_result::no_server;
    // The path is entered from within the drive, so the order counts. Empty ones are skipped, and
    // the login folder stays current.
    for (const std::string &each : {server_.drive, server_.path})
        if (!each.empty() && ftpcli_cwd(ftp_, each) != 0) return entry_result::no_folder;
    ftpcli_mkd(ftp_, server_.folder); // it may be there
    // Whether the folder can be entered decides, as a failed creation may only mean that it
    // exists.
    return ftpcli_cwd(ftp_, server_.folder) == 0 ? entry_result::entered : entry_result::no_folder;
}

std::unique_ptr<session> session::open(const server &wanted) {
    std::FILE *const console = OS_THREAD_STDOUT_GET();
    std::unique_ptr<session> made(new session(wanted));
    log_printf(LOG_DEBUG, "NETBOOT: Connect to ftp server.\r\n");
    for (int attempt = 0; attempt < most_attempts; ++attempt) {
        if (attempt > 0) OS_SLEEP(pause);
        const entry_result result = made->enter();
        // Only this result is worth another attempt: name servers or the FTP server may still be
        // starting. A folder that can't be entered after a login ends the opening at once.
        if (result == entry_result::no_server) {
            std::fprintf(console, "Failed to connect to ftp server %s.\r\n", wanted.host.c_str());
            continue;
        }
        std::fprintf(console, "Connected to ftp server %s.\r\n", wanted.host.c_str());
        if (result == entry_result::no_folder) {
            std::fprintf(console, "Failed to create machine specific directory %s\n",
                         wanted.folder.c_str());
            return nullptr;
        }
        if (!wanted.drive.empty())
            std::fprintf(console, "Selected FTP drive %s\r\n", wanted.drive.c_str());
        if (!wanted.path.empty())
            std::fprintf(console, "Selected FTP path %s\r\n", wanted.path.c_str());
        std::string folder;
        ftpcli_pwd(made->ftp_, &folder);
        std::fprintf(console, "Selected directory %s on FTP server\r\n", folder.c_str());
        return made;
    }
    return nullptr;
}

// ---------------------------------------------------------------- files

std::optional<std::vector<entry>> session::list(const std::string &folder) {
    std::vector<entry> found;
    // A failed listing gives no value, unlike an empty folder, which gives an empty list.
    if (ftpcli_entries(ftp_, folder, &found) != 0) return std::nullopt;
    std::erase_if(found, [](const entry &each) {
        // Leftovers of an upload that broke off are no files of the unit and are dropped without a
        // log entry.
        if (each.name.ends_with(unfinished)) return true;
        if (can_be_stored(each.name)) return false;
        log_printf(LOG_ERROR, "NETBOOT: a name in the listing isn't allowed\n");
        return true;
    });
    return found;
}

std::optional<std::string> session::fetch(const std::string &file) {
    std::string text;
    const auto take = [&](void *data, std::size_t length) -> std::int64_t {
        // Checked before appending, so that the text never grows beyond 16 MiB; -1 refuses the
        // data.
        if (text.size() + length > largest_file) return -1;
        text.append(static_cast<const char *>(data), length);
        return static_cast<std::int64_t>(length);
    };
    // An empty file gives an empty string, a failed transfer no value. What had come until then is
    // dropped.
    if (ftpcli_xfer(ftp_, false, file, take) < 0) return std::nullopt;
    return text;
}

// On our drives the case of a name doesn't count. Where it does, a second spelling would be a
// second file, and the next start might get the old one.
std::string session::spelled(const std::string &path) {
    // Grows by one part of the path per round, in the server's spelling. For "etc/USER.DB", where
    // the server has "ETC" and in it "user.db", it becomes "ETC/" and then "ETC/user.db".
    std::string folder; // with a "/" behind it, but for the first
    for (std::size_t begin = 0, end = 0; end < path.size(); begin = end + 1) {
        end = std::min(path.find('/', begin), path.size());
        const std::string name = path.substr(begin, end - begin);
        // Each folder is listed once in a session. One that can't be listed counts as empty, so
        // that the rest of the path stays as the caller wrote it.
        if (!known_.contains(folder)) known_[folder] = list(folder).value_or(std::vector<entry>());
        const auto same = std::ranges::find_if(
            known_[folder], [&](const entry &each) { return stricmp(each.name, name) == 0; });
        // Nothing below an unknown part can be known either, so the remainder is added unchanged.
        if (same == known_[folder].end()) return folder + path.substr(begin);
        folder += same->name + (end < path.size() ? "/" : "");
    }
    return folder;
}

void session::make_folders(const std::string &path) {
    // Goes from the outermost folder inwards, since each needs its parent: "a/b/c" makes "a" and
    // "a/b". The last part is the file and isn't made.
    for (std::size_t end = path.find('/'); end != path.npos; end = path.find('/', end + 1))
        ftpcli_mkd(ftp_, path.substr(0, end)); // it may be there
}

// As a whole: what breaks off, or has no room, leaves the server's copy alone.
bool session::store(const std::string &file, std::string_view text) {
    const std::string path = spelled(file);
    if (can_rename_) {
        // A failure here has touched only the temporary name.
        if (!send(path + unfinished, text)) return false;
        if (ftpcli_rename(ftp_, path + unfinished, path) == 0) return true;
        // After a lost connection the failed rename says nothing about what the server can do, so
        // the flag stays.
        if (!ftpcli_is_connected(ftp_)) return false;
        // For the rest of the session files go straight to their own names.
        can_rename_ = false; // or not over another file
    }
    if (!send(path, text)) return false;
    // Removes what the refused rename left behind. The result doesn't matter, as there may be no
    // such file.
    ftpcli_dele(ftp_, path + unfinished);
    return true;
}

bool session::send(const std::string &path, std::string_view text) {
    const auto attempt = [&] {
        // Made afresh in each attempt, so that a second one starts at the beginning of the text
        // again.
        std::string_view left = text;
        return ftpcli_xfer(ftp_, true, path, [&](void *buffer, std::size_t room) {
            // Copies no more than is left. At the end of the text the count is 0, which tells that
            // nothing follows.
            const std::size_t count = left.copy(static_cast<char *>(buffer), room);
            left.remove_prefix(count);
            return static_cast<std::int64_t>(count);
        });
    };
    const auto size = static_cast<std::int64_t>(text.size());
    if (attempt() == size) return true;
    // A missing folder is the one cause mended here. Without a "/" in the path there is none to
    // make, and without a connection none can be made.
    if (!ftpcli_is_connected(ftp_) || path.find('/') == path.npos) return false;
    make_folders(path);
    return attempt() == size;
}

} // namespace netboot
