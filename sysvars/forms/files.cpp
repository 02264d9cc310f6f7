#include "sysvars/forms/files.h"

#include "fs/posix/posix.h"
#include "runtime/logger/logger.h"
#include "sysvars/forms/forms.h"

namespace forms {

namespace {

// Whatever else lies in the folder, it doesn't fill the memory.
constexpr std::size_t largest_file = 8 * file_size;

} // namespace

os_guarded<master_state> &master() {
    static os_guarded<master_state> state("frm_sem");
    return state;
}

std::optional<std::string> read_file(const char *path) {
    const int file = posix::open(path, posix::RDONLY);
    if (file < 0) return std::nullopt;
    constexpr std::size_t portion = 64 * 1024;
    std::string text;
    int count = 0;
    do {
        const std::size_t before = text.size();
        text.resize(before + portion);
        count = posix::read(file, text.data() + before, portion);
        text.resize(before + static_cast<std::size_t>(std::max(count, 0)));
        const std::size_t end = text.find('\0', before);
        if (end == text.npos) continue;
        text.resize(end);
        count = 0;
    } while (count > 0 && text.size() < largest_file);
    posix::close(file);
    if (count < 0) return std::nullopt;
    return text;
}

bool write_file(const char *path, std::string_view contents) {
    const int file = posix::open(path, posix::WRONLY | posix::CREAT | posix::TRUNC);
    if (file < 0) {
        log_printf(LOG_ERROR, "SYS_VARS: failed to open %s for update\n", path);
        return false;
    }
    const int written = posix::write(file, contents.data(), contents.size());
    const bool whole = written == static_cast<int>(contents.size());
    if (!whole)
        log_printf(LOG_ERROR, "SYS_VARS: failed write, (%d,%p,%d) retval = %d\n", file,
                   static_cast<const void *>(contents.data()), static_cast<int>(contents.size()),
                   written);
    // The update file system replaces the file when it is closed.
    return posix::close(file) == 0 && whole;
}

} // namespace forms

int sfm_file_exists(const char *path) {
    const int file = posix::open(path, posix::RDONLY);
    if (file >= 0) posix::close(file);
    return file >= 0 ? 1 : 0;
}
