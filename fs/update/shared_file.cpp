#include "fs/update/shared_file.h"

#include "fs/paths/names.h"
#include "fs/paths/paths.h"
#include "fs/posix/descriptor.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/sync/guarded.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"

namespace {

os_guarded<fs_name_map<std::weak_ptr<shared_file>>> &shared_files() {
    static os_guarded<fs_name_map<std::weak_ptr<shared_file>>> the_files("UPD_FILES");
    return the_files;
}

// A writer that never closes must not stop the others for good.
constexpr int longest_wait_for_writer = 60 * os_ticks_per_second();

} // namespace

shared_file::shared_file(const char *real_path) : path(real_path), companion(path + "_upd") {
    OS_SEM_CREATE(&writer, "UPD_WRITER", 1);
}

std::shared_ptr<shared_file> share_file(const char *path) {
    char name[fs_path_size];
    if (fs_normalise_path(name, path) < 0) return nullptr;
    const auto table = shared_files().lock();
    std::erase_if(*table, [](const auto &each) { return each.second.expired(); });
    std::weak_ptr<shared_file> &place = (*table)[name];
    std::shared_ptr<shared_file> file = place.lock();
    if (file == nullptr) place = file = std::make_shared<shared_file>(name);
    return file;
}

int writer_turn::take(std::shared_ptr<shared_file> file) {
    if (os_sem_timedwait(&file->writer, longest_wait_for_writer) != 0) return -OS_ESHARING;
    file_ = std::move(file);
    return 0;
}

writer_turn::~writer_turn() {
    if (file_ != nullptr) os_sem_post(&file_->writer);
}

int recover(const shared_file &file) {
    const posix::descriptor companion(file.companion, posix::RDONLY);
    if (!companion) return companion.error() == -OS_ENOENT ? 0 : companion.error();
    std::optional<update_trailer> trailer;
    const int status = update_read_trailer(companion.fd(), trailer);
    if (status < 0 || !trailer) return status;
    const posix::descriptor writable(file.companion, posix::RDWR);
    if (!writable) return writable.error();
    return apply_companion(file, writable.fd(), *trailer, posix::MODE_ALL);
}

int apply_companion(const shared_file &file, int companion, const update_trailer &trailer,
                    std::uint32_t mode) {
    posix::descriptor real(file.path, posix::RDWR | posix::CREAT, mode);
    int status = real ? update_copy(companion, real.fd(), trailer.length) : real.error();
    if (status == 0) status = update_seal(real.fd(), trailer);
    if (status == 0) status = real.close();
    return status < 0 ? status : update_mark_applied(companion, trailer);
}
