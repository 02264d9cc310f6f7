#include "fs/kept/kept.h"

#include "fs/api/api.h"
#include "fs/posix/posix.h"
#include "platform/kernel/kernel.h"
#include "runtime/sync/guarded.h"
#include "runtime/threads/threads.h"

#include <map>

namespace {

struct kept_files {
    std::map<int, std::uint64_t> lengths; // as they were noted, by descriptor
    bool has_task = false;
};
os_guarded<kept_files> &kept() {
    static os_guarded<kept_files> the_files("fs_kept");
    return the_files;
}
kernel::semaphore first{0};

std::uint64_t length_of(int fd) {
    posix::stat_record now;
    return posix::fstat(fd, &now) == 0 ? now.size : 0;
}

// Without the lock: a drive may take long. Should somebody else have the descriptor by now, his
// file takes no harm.
void note(int fd, std::uint64_t noted) {
    const std::uint64_t now = length_of(fd);
    if (now == noted) return;
    posix::fcntl(fd, FS_FILE_FLUSH, 0);
    const auto files = kept().lock();
    if (const auto found = files->lengths.find(fd); found != files->lengths.end())
        found->second = now;
}

void note_lengths(std::intptr_t, void *) {
    constexpr std::uint32_t interval_ms = 10'000; // cards and flash wear
    for (;;) {
        const auto files = kept().lock()->lengths;
        for (const auto &[fd, length] : files) note(fd, length);
        if (files.empty()) first.wait();
        kernel::thread_sleep(interval_ms);
    }
}

} // namespace

void fs_keep(int fd) {
    const std::uint64_t length = length_of(fd);
    const auto files = kept().lock();
    if (!files->has_task)
        files->has_task = create_task("FS_KEPT", note_lengths, 0, nullptr, 0x4000, 10) != nullptr;
    if (files->lengths.empty()) first.post();
    files->lengths[fd] = length;
}

void fs_keep_ended(int fd) {
    kept().lock()->lengths.erase(fd);
}
