#include "transfer/uploads/uploads.h"

#include "alarms/services/services.h"
#include "fs/posix/descriptor.h"
#include "net/ftp/ftp.h"
#include "net/hosts/hosts.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/sync/guarded.h"
#include "runtime/sync/sync.h"
#include "runtime/threads/threads.h"

#include <deque>
#include <utility>

namespace {

constexpr std::size_t most_waiting = 20;
constexpr int most_attempts = 3;
constexpr int pause_seconds = 10;
constexpr std::int64_t longest_ms = 300'000; // the others wait

os_guarded<std::deque<alarm_upload>> waiting("alarm_ftp");
os_sem arrived;

// Enters the folder, or makes it.
bool enter(ftp_client &server, const std::string &folder) {
    if (folder.empty() || ftpcli_cwd(server, folder) == 0) return true;
    return ftpcli_mkd(server, folder) == 0 && ftpcli_cwd(server, folder) == 0;
}

bool send(const alarm_upload &wanted) {
    const auto address = net_look_up("ALARM_FTP", wanted.host);
    if (!address) return false;
    ftp_client server;
    ftpcli_set_deadline(server, longest_ms);
    if (ftpcli_connect(server, *address, wanted.port, wanted.user, wanted.password) != 0 ||
        !enter(server, wanted.folder))
        return false;
    const posix::descriptor file(wanted.file, posix::RDONLY);
    return file && ftpcli_xfer(server, true, path_get_filename(wanted.file),
                               [&](void *buffer, std::size_t room) {
                                   return std::int64_t{posix::read(file.fd(), buffer, room)};
                               }) >= 0;
}

void upload_task(std::intptr_t, void *) {
    for (;;) {
        OS_SEM_WAIT(&arrived);
        alarm_upload next;
        {
            const auto list = waiting.lock();
            next = std::move(list->front());
            list->pop_front();
        }
        bool is_sent = send(next);
        for (int attempt = 1; attempt < most_attempts && !is_sent; ++attempt) {
            OS_SLEEP(pause_seconds * os_ticks_per_second());
            is_sent = send(next);
        }
        log_printf(is_sent ? LOG_DEBUG : LOG_ERROR, "ALARM_FTP: %s %s\n", next.file.c_str(),
                   is_sent ? "sent" : "couldn't be sent");
    }
}

int take(const alarm_upload &wanted) {
    const auto list = waiting.lock();
    if (list->size() == most_waiting) return -1;
    list->push_back(wanted);
    os_sem_post(&arrived);
    return 0;
}

} // namespace

void uploads_start() {
    OS_SEM_CREATE(&arrived, "ALARM_FTP", 0);
    if (create_task("ALARM_FTP", upload_task, 0, nullptr, 128 * 1024, 10) != nullptr)
        alarm_calls.upload = take;
}
