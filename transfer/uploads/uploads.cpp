#include "transfer/uploads/uploads.h"

#include "alarms/services/services.h"
#include "fs/posix/descriptor.h"
#include "fs/tree/tree.h"
#include "net/ftp/ftp.h"
#include "net/hosts/hosts.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/sync/task_queue.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <optional>
#include <string>
#include <utility>

namespace {

constexpr std::size_t most_waiting = 20;
constexpr int most_attempts = 3;
constexpr int pause_seconds = 10;
constexpr std::int64_t longest_ms = 300'000; // the others wait

struct queued {
    alarm_upload wanted;
    // A picture as it was then: the next alarm's takes its place, or a mail deletes it.
    std::optional<std::string> bytes;
};
task_queue<queued> waiting("ALARM_FTP", most_waiting);

// Enters the folder, or makes it.
bool enter(ftp_client &server, const std::string &folder) {
    if (folder.empty() || ftpcli_cwd(server, folder) == 0) return true;
    for (std::size_t end = 0; end != folder.npos;) {
        end = folder.find('/', end + 1);
        ftpcli_mkd(server, folder.substr(0, end)); // most are there
    }
    return ftpcli_cwd(server, folder) == 0;
}

std::int64_t put(ftp_client &server, const queued &one, const std::string &name) {
    if (one.bytes) {
        std::string_view rest = *one.bytes;
        return ftpcli_xfer(server, true, name, [&](void *buffer, std::size_t room) {
            const std::size_t count = rest.copy(static_cast<char *>(buffer), room);
            rest.remove_prefix(count);
            return static_cast<std::int64_t>(count);
        });
    }
    const posix::descriptor file(one.wanted.file, posix::RDONLY);
    if (!file) return FTP_SOURCE_FAILED;
    return ftpcli_xfer(server, true, name, [&](void *buffer, std::size_t room) {
        return std::int64_t{posix::read(file.fd(), buffer, room)};
    });
}

// "gate_1798761600.jpg"
std::string other_name(const std::string &name) {
    const std::size_t dot = std::min(name.rfind('.'), name.size());
    return name.substr(0, dot) + str_printf("_%u", timer_wall_seconds()) + name.substr(dot);
}

bool send(const queued &one) {
    const alarm_upload &wanted = one.wanted;
    const auto address = net_look_up("ALARM_FTP", wanted.host);
    if (!address) return false;
    ftp_client server;
    ftpcli_set_deadline(server, longest_ms);
    if (ftpcli_connect(server, *address, wanted.port, wanted.user, wanted.password) != 0 ||
        !enter(server, wanted.folder))
        return false;
    const std::string name = path_get_filename(wanted.file);
    const std::int64_t result = put(server, one, name);
    // Some servers let nobody replace what they have, not even half a file.
    return result >= 0 || (result == FTP_ERROR_REPLY && put(server, one, other_name(name)) >= 0);
}

void upload_task(std::intptr_t, void *) {
    for (;;) {
        const queued next = waiting.take();
        bool is_sent = send(next);
        for (int attempt = 1; attempt < most_attempts && !is_sent; ++attempt) {
            OS_SLEEP(pause_seconds * os_ticks_per_second());
            is_sent = send(next);
        }
        log_printf(is_sent ? LOG_DEBUG : LOG_ERROR, "ALARM_FTP: %s %s\n", next.wanted.file.c_str(),
                   is_sent ? "sent" : "couldn't be sent");
    }
}

int take(const alarm_upload &wanted) {
    return waiting.add({wanted, fs_read_file(wanted.file.c_str())}) ? 0 : -1;
}

} // namespace

void uploads_start() {
    if (create_task("ALARM_FTP", upload_task, 0, nullptr, 128 * 1024, 10) != nullptr)
        alarm_calls.upload = take;
}
