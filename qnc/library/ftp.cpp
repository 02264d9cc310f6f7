// The FTP client. Sessions stay until a script destroys them.
#include "qnc/library/families.h"
#include "qnc/library/handles.h"

#include "fs/posix/descriptor.h"
#include "fs/tree/new_file.h"
#include "net/ftp/ftp.h"
#include "net/hosts/hosts.h"
#include "qnc/loader/loader.h"
#include "runtime/threads/threads.h"

#include <memory>
#include <optional>
#include <string>

namespace qnc {

namespace {

// Runs in a task of its own, so the time that deleting a connected client takes isn't spent by
// whoever drops the session.
void take_leave(std::intptr_t, void *client) {
    delete static_cast<ftp_client *>(client);
}

// Held by shared pointers: a call that has found a session keeps it alive, even if another call
// removes it from the table meanwhile.
struct ftp_session {
    os_mutex lock{"qnc_ftp"}; // of the client, which belongs to one thread at a time
    std::unique_ptr<ftp_client> client = std::make_unique<ftp_client>();

    ftp_session() = default;
    // Nobody waits for a server that no longer answers.
    ~ftp_session() {
        // The client is released only once the task exists and will delete it. If it isn't
        // connected or no task could be made, the unique_ptr deletes it right here.
        if (ftpcli_is_connected(*client) &&
            create_task("FTP_LEAVE", take_leave, 0, client.get(), 0x8000, 10) != nullptr)
            static_cast<void>(client.release()); // the task's
    }
    ftp_session(const ftp_session &) = delete;
    ftp_session &operator=(const ftp_session &) = delete;
};

handle_table<ftp_session> &sessions() {
    // Many may wait for one server that is away, while others have something for another one.
    constexpr std::size_t most = 20, more = 100;
    constexpr unsigned parts = 0;
    // One table for all runs. From the 21st session on, the least lately used one of an ended run
    // makes room. If all owners still run, the table grows up to 120, and after that `add` gives
    // 0.
    static handle_table<ftp_session> all("qnc_ftps", handle_kind::ftp, most, parts, more);
    return all;
}

// The table keeps only a weak pointer to `alive`. When the run ends it expires, which doesn't end
// the session but lets it be replaced when the table is full.
qnc_result create(const qnc_call &call) {
    return qnc_result::of_pointer(static_cast<qnc_address>(
        sessions().add(std::make_shared<ftp_session>(), call.belongings.get<run_owner>().alive)));
}

// Some servers allow one session: the script's next one begins behind the end of this one.
qnc_result destroy(const qnc_call &call) {
    // Taken out of the table first, so no later call can find it; then the lock waits for a call
    // that is still at work with the client.
    const auto session = sessions().remove(call.integer(0));
    if (session == nullptr) return -1;
    const os_mutex_guard hold(session->lock);
    ftpcli_quit(*session->client);
    return 0;
}

// What `work` does with the client; -1 for a session that there isn't.
template <typename Work> qnc_result with_client(const qnc_call &call, const Work &work) {
    const auto session = sessions().find(call.integer(0));
    if (session == nullptr) return -1;
    // Declared after `session`, so the lock is let go before the last pointer to the session, and
    // with it the mutex, can go.
    const os_mutex_guard hold(session->lock);
    return static_cast<std::int32_t>(work(*session->client));
}

qnc_result connect(const qnc_call &call) {
    const std::string host(call.text(1)), user(call.text(3)), password(call.text(4));
    // The name is looked up before the session is locked, so a slow answer holds up no other call
    // on that session. It also means that an unknown host is reported before an unknown session.
    const std::optional<ip_address> server = net_look_up("QNCSTUB", host);
    if (!server) return FTP_NO_CONNECTION;
    return with_client(call, [&](ftp_client &client) {
        return ftpcli_connect(client, *server, call.integer(2), user, password);
    });
}

using named_command = int (*)(ftp_client &client, const std::string &name);
// Makes one builtin out of each command that takes a single text, such as ftpcli_cwd or
// ftpcli_dele.
template <named_command command> qnc_result name(const qnc_call &call) {
    const std::string given(call.text(1));
    return with_client(call, [&](ftp_client &client) { return command(client, given); });
}

qnc_result folder(const qnc_call &call) {
    std::string found;
    const qnc_result result =
        with_client(call, [&](ftp_client &client) { return ftpcli_pwd(client, &found); });
    // The script's buffer is written only on 0; after an error or for an unknown session it stays
    // as it was.
    if (result.integer == 0) call.memory.set_text(call.address(1), found);
    return result;
}

// Ends the connection but leaves the session in the table, so its number stays valid until
// "ftpcli_destroy".
qnc_result quit(const qnc_call &call) {
    return with_client(call, [](ftp_client &client) {
        ftpcli_quit(client);
        return 0;
    });
}

qnc_result type(const qnc_call &call) {
    return with_client(call, [&](ftp_client &client) {
        return ftpcli_type(client, static_cast<char>(call.integer(1)));
    });
}

// 0 once all of it is there.
qnc_result result_of(std::int64_t moved) {
    // A count of moved bytes becomes 0, so 5000 gives 0 and -1 stays -1. Casting a count above
    // 2,147,483,647 could look like an error.
    return moved < 0 ? static_cast<std::int32_t>(moved) : 0;
}

// A file that can't be had whole replaces nothing.
qnc_result get(const qnc_call &call) {
    const std::string remote(call.text(1)), local(call.text(2));
    return with_client(call, [&](ftp_client &client) -> int {
        std::optional<fs_new_file> file;
        const auto write = [&](void *data, std::size_t length) -> std::int64_t {
            // The new file is made with the first piece of data, so a transfer that fails before
            // that leaves nothing to give up.
            if (!file) file.emplace(local);
            return *file ? file->write(data, length) : -1;
        };
        std::int64_t moved = ftpcli_xfer(client, false, remote, write);
        // An empty remote file may bring no piece at all. This call with no bytes makes the local
        // file, so that it too arrives, empty.
        if (moved == 0 && write(nullptr, 0) < 0) moved = FTP_ERROR_REPLY;
        if (file && moved >= 0 && file->finish() != 0) moved = FTP_ERROR_REPLY;
        // Stands after `finish`, so that a file which couldn't be finished is given up as well.
        // Only what is left without an error is announced below.
        if (file && moved < 0) file->give_up();
        if (moved >= 0) qnc_file_arrived("", local.c_str());
        return result_of(moved).integer;
    });
}

qnc_result put(const qnc_call &call) {
    const std::string local(call.text(1)), remote(call.text(2));
    const posix::descriptor file(local, posix::RDONLY);
    // Checked before the session is looked for: without a readable local file the server isn't
    // asked for anything.
    if (!file) return FTP_SOURCE_FAILED;
    return with_client(call, [&](ftp_client &client) {
        const auto read = [&](void *buffer, std::size_t room) -> std::int64_t {
            return posix::read(file.fd(), buffer, room);
        };
        return result_of(ftpcli_xfer(client, true, remote, read)).integer;
    });
}

// The listing goes into a file.
qnc_result list(const qnc_call &call) {
    const std::string there(call.text(1)), local(call.text(2));
    const posix::descriptor file(local, posix::WRONLY | posix::CREAT | posix::TRUNC);
    if (!file) return FTP_ERROR_REPLY;
    return with_client(call, [&](ftp_client &client) {
        return ftpcli_dir(client, there, false, [&](std::string_view line) {
            // The line comes without its end; both are joined here so that they go out in one
            // write.
            const std::string whole = std::string(line) + "\n";
            posix::write(file.fd(), whole.data(), whole.size());
        });
    });
}

// The unit's own folder, for names of files that don't begin with a "/".
qnc_result change_local(const qnc_call &call) {
    // Argument 0, the session, isn't looked at: the call works the same for a number that no
    // session has.
    return posix::chdir(std::string(call.text(1)).c_str());
}

// The letters give the arguments in order: "ipipp" is a number, a text, a number and two texts,
// which `connect` reads as session, host, argument 2, user and password.
constexpr qnc_builtin rows[] = {
    {"ftpcli_create", 234, "", create, true},
    {"ftpcli_destroy", 235, "i", destroy, true},
    {"ftpcli_connect", 236, "ipipp", connect, true},
    {"ftpcli_cwd", 237, "ip", name<ftpcli_cwd>, true},
    {"ftpcli_pwd", 238, "ip", folder, true},
    {"ftpcli_mkdir", 239, "ip", name<ftpcli_mkd>, true},
    {"ftpcli_rmdir", 240, "ip", name<ftpcli_rmd>, true},
    {"ftpcli_unlink", 241, "ip", name<ftpcli_dele>, true},
    {"ftpcli_quit", 242, "i", quit, true},
    {"ftpcli_dir", 243, "ipp", list, true},
    {"ftpcli_get", 244, "ipp", get, true},
    {"ftpcli_put", 245, "ipp", put, true},
    {"ftpcli_type", 246, "ii", type, true},
    {"ftpcli_lcd", 247, "ip", change_local, true},
};

} // namespace

constinit const functions ftp_functions = rows;

} // namespace qnc
