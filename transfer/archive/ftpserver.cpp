// An FTP server as the place that archives go to.
#include "transfer/archive/target.h"

#include "fs/posix/descriptor.h"
#include "fs/tree/tree.h"
#include "net/ftp/ftp.h"
#include "net/hosts/hosts.h"
#include "net/interfaces/interfaces.h"
#include "net/ipv4/ipv4.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "transfer/archive/settings.h"
#include "transfer/archive/userevents.h"

#include <algorithm>
#include <map>
#include <optional>
#include <set>
#include <vector>

namespace archives {

namespace {

// "a\b/../c" gives {"a", "c"}: ".." takes away the "b" before it. A ".." with nothing before it
// stays, and a leading slash is dropped, so "/logs" and "logs" give the same names.
std::vector<std::string> names_of(std::string path) {
    std::ranges::replace(path, '\\', '/');
    std::vector<std::string> names;
    for (const std::string &each : str_split(path, '/'))
        if (each == ".." && !names.empty() && names.back() != "..")
            names.pop_back(); // whoever leaves "a/.." by ".." twice would be above it
        else if (!each.empty() && each != ".")
            names.push_back(each);
    return names;
}

// Many servers find a file by any spelling of its name, and list it by one of them.
struct any_case {
    // Names that differ only in case are one entry: once "VID00064.PAR" is listed, "vid00064.par"
    // is found too, and adding it changes nothing.
    bool operator()(const std::string &one, const std::string &other) const {
        return stricmp(one, other) < 0;
    }
};

// One login whose present folder is mirrored in where_. Folder changes below the root go through
// enter, which keeps the mirror true; a cwd elsewhere would make later relative steps end in the
// wrong folder. known_ caches listings by folder for as long as the object lives, so whatever adds
// or deletes a name has to update it through note or remove.
class ftp_server : public archive_target {
  public:
    ~ftp_server() override { ftpcli_quit(client_); }

    result open();

    std::string name() const override { return server_; }
    // Made of what determines the place, without the password, so a new password leaves the
    // identity the same.
    std::string identity() const override {
        return "ftp:" + user_ + "@" + server_ + ":" + std::to_string(settings.port) + root_ + "/" +
               directory_;
    }
    std::string log_header() const override {
        return "Server name, " + server_ + "\r\nServer: " + ip_text(address_) + "\r\n";
    }
    std::string reports_to() const override { return ip_text(address_); }

    put_result put(const std::string &local, const std::string &place) override;
    std::int64_t size_of(const std::string &place) override;
    std::optional<std::string> end_of(const std::string &place, std::int64_t size) override;
    void remove(const std::string &place) override;
    std::string read_list(const std::string &name, bool above) override;

    void send_folder(const std::string &from, const std::string &to, bool deletes);

  private:
    result connect();
    bool enter(const std::vector<std::string> &folder, bool makes);
    // Enters the file's folder; its name, or "" when that can't be done.
    std::string go_to(const std::string &place, bool makes);
    // Whether the present folder may have something of that name.
    bool may_have(const std::string &name);
    void note(const std::string &name);
    std::int64_t transfer(bool put, const std::string &name, const ftp_mover &move,
                          std::int64_t from = 0);
    // Of a file in the present folder. Nothing when it can't be read, or is too long.
    std::optional<std::string> read(const std::string &name, std::int64_t from);
    // `status` is of the last transfer. A server that can't open its data connections is as good as
    // gone: each further try would take half a minute.
    void leave_without_data_line(std::int64_t status);

    ftp_client client_;
    std::string server_, user_, root_, directory_;
    ip_address address_{};
    std::vector<std::string> home_;  // of the unit, from the root on
    std::vector<std::string> where_; // it is now, likewise
    // What folders hold; nothing where the server doesn't tell.
    std::map<std::vector<std::string>, std::optional<std::set<std::string, any_case>>> known_;
};

// `retries` counts the further attempts: 2 gives three attempts with two pauses of 10 seconds. The
// name is looked up anew each time, so address_ follows a server that has moved. A failed look-up
// leaves `why` as it was, so a login refused in an earlier attempt is still the reason returned.
result ftp_server::connect() {
    constexpr int pause_seconds = 10;
    result why = RUN_NO_SERVER;
    const int attempts = static_cast<int>(settings.retries) + 1;
    for (int i = 0; i < attempts && !is_cancelled(); ++i) {
        if (i > 0) OS_SLEEP(pause_seconds * os_ticks_per_second());
        log_printf(LOG_DEBUG, "DOWNLOAD: locate server (attempt %d/%d)\n", i + 1, attempts);
        const auto found = net_look_up("DOWNLOAD", server_);
        if (!found) continue;
        address_ = *found;
        const int connected = ftpcli_connect(client_, address_, static_cast<int>(settings.port),
                                             user_, text_of(settings.password));
        if (connected == FTP_OK) return RUN_DONE;
        why = connected == FTP_NO_CONNECTION ? RUN_NO_SERVER : RUN_NO_LOGIN;
        log_printf(LOG_ERROR, "DOWNLOAD: Request connect error\n");
    }
    log_printf(LOG_ERROR, why == RUN_NO_SERVER ? "DOWNLOAD: server not found\n"
                                               : "DOWNLOAD: the server refused the login\n");
    return why;
}

// The order matters: wait for Ethernet, log in, set the transfer type, change to the root, and
// only then enter the unit's folder. where_ is empty until that last step because it counts from
// the root, whatever root_ is.
result ftp_server::open() {
    server_ = chosen_ftp_server();
    user_ = text_of(settings.user);
    root_ = text_of(settings.root);
    directory_ = text_of(settings.directory);
    if (server_.empty()) {
        log_printf(LOG_ERROR, "DOWNLOAD: FTP server not specified.\n");
        return RUN_NO_LOGIN;
    }
    // One turn a second, so ethernet_timeout is about the number of seconds to wait; with 0 the
    // port must be ready at the first look.
    for (std::uint32_t i = 0; net_device_ready("ethernet") != 1; ++i) {
        if (i >= settings.ethernet_timeout || is_cancelled()) {
            log_printf(LOG_ERROR, "DOWNLOAD: timed out waiting for Ethernet port\n");
            return RUN_NO_SERVER;
        }
        OS_SLEEP(os_ticks_per_second());
    }
    if (const result connected = connect(); connected != RUN_DONE) return connected;
    home_ = names_of(directory_);
    home_.push_back(own_folder());
    if (ftpcli_type(client_, 'I') != 0 || (!root_.empty() && ftpcli_cwd(client_, root_) != 0)) {
        log_printf(LOG_ERROR, "DOWNLOAD: failed to change to FTP drive (%s) on remote system\n",
                   root_.c_str());
        return RUN_NO_LOGIN;
    }
    return enter(home_, true) ? RUN_DONE : RUN_NO_LOGIN;
}

// Goes up to the part both paths share, then down by single names. From {a, b, c} to {a, d}: two
// "..", then "d". where_ changes after each step that worked, so it is right even when a later one
// fails and the next call can start from there.
bool ftp_server::enter(const std::vector<std::string> &folder, bool makes) {
    const auto common = std::ranges::mismatch(where_, folder);
    for (auto up = where_.end() - common.in1; up > 0; --up) {
        if (ftpcli_cwd(client_, "..") != 0) return false;
        where_.pop_back();
    }
    for (auto name = common.in2; name != folder.end(); ++name) {
        const bool is_new = !may_have(*name);
        if (is_new && !makes) return false;
        // The answer is ignored on purpose: the cwd that follows shows whether the folder exists,
        // whoever made it.
        if (is_new) ftpcli_mkd(client_, *name); // another unit may have been quicker
        // may_have also says yes when the server gave no listing. Then cwd is tried first, and the
        // folder is made only if that fails and `makes` allows it.
        if (ftpcli_cwd(client_, *name) != 0 &&
            (is_new || !makes || ftpcli_mkd(client_, *name) != 0 ||
             ftpcli_cwd(client_, *name) != 0)) {
            if (makes) log_printf(LOG_ERROR, "DOWNLOAD: make directory %s failed\n", name->c_str());
            return false;
        }
        // Must come before the push: note adds the name to the listing of where_, which is still
        // the parent here.
        note(*name);
        where_.push_back(*name);
    }
    return true;
}

// `place` is relative to the unit's folder and must hold at least one name, since back() needs
// one. "31Dec2026/a.txt" enters home_ plus "31Dec2026" and returns "a.txt".
std::string ftp_server::go_to(const std::string &place, bool makes) {
    std::vector<std::string> folder = home_;
    std::vector<std::string> names = names_of(place);
    const std::string name = names.back();
    names.pop_back();
    folder.insert(folder.end(), names.begin(), names.end());
    return enter(folder, makes) ? name : "";
}

// Asked once for each folder.
bool ftp_server::may_have(const std::string &name) {
    // The new entry starts as nullopt and stays so when the listing fails. The folder isn't listed
    // again then, and whatever name is asked for counts as possible.
    const auto [found, is_new] = known_.try_emplace(where_);
    std::set<std::string, any_case> names;
    const auto take = [&](std::string_view line) {
        // Some servers list names with their path: "DIR/a.txt" becomes "a.txt". Without a slash
        // rfind gives npos, and npos + 1 is 0, which keeps the whole line.
        names.emplace(line.substr(line.rfind('/') + 1));
    };
    if (is_new) {
        const int listed = ftpcli_dir(client_, "", true, take);
        if (listed == 0) found->second = std::move(names);
        leave_without_data_line(listed);
    }
    return !found->second || found->second->contains(name);
}

// Adds to an existing listing only. An entry made here would look complete to may_have, which
// would then never ask the server for the folder's other names.
void ftp_server::note(const std::string &name) {
    if (const auto known = known_.find(where_); known != known_.end() && known->second)
        known->second->insert(name);
}

// 425 is FTP's reply for a data connection that can't be opened. Once the client has quit, put
// answers `lost` instead of `failed` and send_folder ends its loop.
void ftp_server::leave_without_data_line(std::int64_t status) {
    const bool is_missing =
        status == FTP_NO_DATA_LINE || (status < 0 && ftpcli_reply(client_).starts_with("425"));
    if (!is_missing || !ftpcli_is_connected(client_)) return;
    log_printf(LOG_ERROR, "DOWNLOAD: the server can't open a data connection to this unit\n");
    ftpcli_quit(client_);
}

std::int64_t ftp_server::transfer(bool put, const std::string &name, const ftp_mover &move,
                                  std::int64_t from) {
    // A line break would end the FTP command early and make a second one of the rest. The
    // parameter is unsigned because bytes from 128 on would be negative, and so below ' ', where
    // char is signed.
    const auto is_control = [](unsigned char each) { return each < ' ' || each == 127; };
    if (std::ranges::any_of(name, is_control)) return FTP_ERROR_REPLY; // it can't be asked for
    const std::int64_t moved = ftpcli_xfer(client_, put, name, move, from);
    leave_without_data_line(moved);
    return moved;
}

put_result ftp_server::put(const std::string &local, const std::string &place) {
    // Opened before go_to, so a local file that can't be read creates no folder on the server.
    const posix::descriptor file(local, posix::RDONLY);
    const std::string name = file ? go_to(place, true) : "";
    if (name.empty()) return ftpcli_is_connected(client_) ? put_result::failed : put_result::lost;
    std::int64_t taken = 0;
    const std::int64_t sent =
        transfer(true, name, [&](void *buffer, std::size_t count) -> std::int64_t {
            if (is_cancelled()) return -1;
            const int read = posix::read(file.fd(), buffer, count);
            // Counts what was read from the disk, to compare with what the transfer reports. A
            // failed read adds nothing here, but its negative result is passed on. An empty file
            // gives 0 on both sides and counts as done.
            taken += std::max(read, 0);
            return read;
        });
    if (sent >= 0 && sent == taken) {
        log_printf(LOG_DEBUG, "DOWNLOAD: transferred %lld bytes of %s\n",
                   static_cast<long long>(sent), place.c_str());
        // Keeps the cached listing true, so size_of finds the new file without another listing.
        note(name);
        return put_result::done;
    }
    log_printf(LOG_ERROR, "DOWNLOAD: error downloading %s\n", local.c_str());
    if (!ftpcli_is_connected(client_)) return put_result::lost;
    // When not one byte was asked for, the transfer ended before it began, which is told apart
    // from one that broke off midway.
    return taken == 0 ? put_result::refused : put_result::failed;
}

// -1 means the file isn't there or can't be reached, and no folder is made in looking for it.
// unknown_size needs a real listing that has the name; when there was none, a failed size request
// gives -1.
std::int64_t ftp_server::size_of(const std::string &place) {
    const std::string name = go_to(place, false);
    if (name.empty() || !may_have(name)) return -1;
    const std::int64_t size = ftpcli_size(client_, name);
    if (size >= 0) return size;
    return known_[where_] ? unknown_size : -1; // listed, by a server that tells no sizes
}

std::optional<std::string> ftp_server::read(const std::string &name, std::int64_t from) {
    // A longer file makes `take` return -1, which ends the transfer, so memory use stays within 1
    // MiB and the caller gets nothing instead of a cut text.
    constexpr std::size_t longest = 1 << 20;
    std::string bytes;
    const auto take = [&](void *buffer, std::size_t count) -> std::int64_t {
        if (bytes.size() + count > longest) return -1;
        bytes.append(static_cast<const char *>(buffer), count);
        return static_cast<std::int64_t>(count);
    };
    if (transfer(false, name, take, from) < 0) return std::nullopt;
    return bytes;
}

std::optional<std::string> ftp_server::end_of(const std::string &place, std::int64_t size) {
    const std::string name = go_to(place, false);
    if (name.empty()) return std::nullopt;
    // A file shorter than end_length would give a negative offset; it is read from its start.
    return read(name, std::max<std::int64_t>(size - end_length, 0));
}

void ftp_server::remove(const std::string &place) {
    const std::string name = go_to(place, false);
    // The whole listing is dropped, not just the name: the set keeps one spelling, and a server
    // that heeds case may still hold another. The next may_have asks again.
    if (!name.empty() && may_have(name) && ftpcli_dele(client_, name) == 0) known_.erase(where_);
}

std::string ftp_server::read_list(const std::string &name, bool above) {
    std::vector<std::string> folder = home_;
    // home_ ends with the unit's own folder, so this leads to the folder that holds it. A missing
    // list, an unreadable one and one that is too long all give "".
    if (above) folder.pop_back();
    if (!enter(folder, false) || !may_have(name)) return "";
    return read(name, 0).value_or("");
}

// `to` counts from the root, not from home_, so the caller puts the unit's folder in front where
// it is wanted. Subfolders are passed over. A file that fails is logged and the next one is tried,
// unless the connection is gone or the run is cancelled.
void ftp_server::send_folder(const std::string &from, const std::string &to, bool deletes) {
    if (!enter(names_of(to), true)) return;
    fs_find_record found;
    for (int status = fs_findfirst(&found, (from + "/*").c_str()); status == 0;
         status = fs_findnext(&found)) {
        const std::string local = from + "/" + found.name;
        if ((found.mode & posix::MODE_DIR) != 0) continue;
        posix::descriptor file(local, posix::RDONLY);
        const bool is_open = static_cast<bool>(file);
        const std::int64_t sent =
            transfer(true, found.name, [&](void *buffer, std::size_t count) -> std::int64_t {
                return is_cancelled() ? -1 : posix::read(file.fd(), buffer, count);
            });
        file.close(); // an open file can't be deleted
        // It may have grown while it was sent.
        posix::stat_record now;
        // The size is taken after the transfer: if 5000 bytes were sent and the file now has 5200,
        // it is kept, and the new bytes aren't lost by the deletion.
        const bool is_whole = is_open && posix::stat(local.c_str(), &now) == 0 &&
                              sent == static_cast<std::int64_t>(now.size);
        if (sent < 0)
            log_printf(LOG_ERROR, "DOWNLOAD: error downloading %s\n", local.c_str());
        else if (deletes && is_whole && posix::unlink(local.c_str()) != 0)
            log_printf(LOG_ERROR, "DOWNLOAD: Failed to delete %s\n", local.c_str());
        if (!ftpcli_is_connected(client_) || is_cancelled()) break;
    }
    fs_findclose(&found);
    log_printf(LOG_DEBUG, "DOWNLOAD: Finished download of %s\n", from.c_str());
}

} // namespace

std::string chosen_ftp_server() {
    const std::string name(str_trim(text_of(settings.server)));
    return name == "' '" || name == "0.0.0.0" ? "" : name;
}

std::unique_ptr<archive_target> open_ftp_server(result *why) {
    auto server = std::make_unique<ftp_server>();
    *why = server->open();
    // The destructor of the dropped object quits the client, also after a login that was followed
    // by a failed folder change.
    if (*why != RUN_DONE) return nullptr;
    // The extra folders are sent before the target is handed over, and their failures don't change
    // `why`. A delete bit has no effect without its send bit.
    const std::uint32_t wanted = settings.data;
    const std::string own = text_of(settings.directory) + "/" + own_folder() + "/";
    if ((wanted & SENDS_DATA) != 0)
        server->send_folder("/datadrive/DATA", own + "DATA", (wanted & DELETES_DATA) != 0);
    const std::string local = text_of(settings.local_folder);
    const std::string remote = text_of(settings.remote_folder);
    // "logs" lies in this unit's own folder; "/logs" counts from the root, where several units may
    // share it. An empty setting means the root itself.
    const bool is_shared = remote.empty() || remote[0] == '/' || remote[0] == '\\';
    if ((wanted & SENDS_USER_FOLDER) != 0 && !local.empty())
        server->send_folder(local, is_shared ? remote : own + remote,
                            (wanted & DELETES_USER_FOLDER) != 0);
    return server;
}

// Gives each system name its own folder. open and open_ftp_server both build paths with it, so
// they must get the same name for the sent folders to lie beside the archives.
std::string own_folder() {
    std::array<char, 64> name{};
    std::size_t size = name.size();
    net_system_name_get(name.data(), &size);
    return as_file_name(name.data());
}

} // namespace archives
