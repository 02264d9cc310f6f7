#include "fs/tree/new_file.h"

#include "fs/paths/paths.h"
#include "runtime/numbers/numbers.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"

#include <algorithm>
#include <array>
#include <utility>

namespace {

// Files under "/SAFE_UPD" are replaced as a whole anyway.
bool can_be_replaced(const std::string &path) {
    std::array<char, fs_path_size> plain{};
    posix::stat_record record;
    return fs_normalise_path(plain.data(), path.c_str()) == 0 &&
           !str_upper_copy(plain.data()).starts_with("/SAFE_UPD") &&
           posix::stat(path.c_str(), &record) == 0 && (record.mode & posix::MODE_REG) != 0 &&
           posix::descriptor(path, posix::WRONLY);
}

} // namespace

std::string fs_arriving_path(const std::string &path) {
    constexpr std::size_t longest_name = 63;
    const std::string ending = ".unfinished";
    const std::size_t folder = path.find_last_of("/\\:") + 1;
    const std::string name = path.substr(folder);
    if (name.size() + ending.size() <= longest_name) return path + ending;
    return path.substr(0, folder) + str_printf("%08x", crc32_buf(name.data(), name.size())) +
           ending;
}

fs_new_file::fs_new_file(std::string path, bool keeps_old)
    : path_(std::move(path)), keeps_old_(keeps_old && can_be_replaced(path_)) {
    if (keeps_old_) arriving_ = fs_arriving_path(path_);
    file_ = posix::descriptor(keeps_old_ ? arriving_ : path_,
                              posix::WRONLY | posix::CREAT | posix::TRUNC);
    is_open_ = static_cast<bool>(file_);
}

fs_new_file::~fs_new_file() {
    if (!arriving_.empty()) give_up();
}

int fs_new_file::write(const void *data, std::size_t length) {
    const int first = posix::write(file_.fd(), data, length);
    const bool is_full = first < 0 ? os_error() == OS_ENOSPC : first < static_cast<int>(length);
    if (!is_full || !keeps_old_) return first;
    keeps_old_ = false;
    posix::unlink(path_.c_str());
    const std::size_t written = static_cast<std::size_t>(std::max(first, 0));
    const int rest =
        posix::write(file_.fd(), static_cast<const char *>(data) + written, length - written);
    return rest < 0 && written == 0 ? -1 : static_cast<int>(written) + std::max(rest, 0);
}

int fs_new_file::finish() {
    if (!arriving_.empty() && posix::fsync(file_.fd()) != 0) return -1;
    if (file_.close() != 0) return -1;
    if (!arriving_.empty()) {
        const bool is_gone = posix::unlink(path_.c_str()) == 0;
        if (posix::rename(arriving_.c_str(), path_.c_str()) != 0) {
            if (is_gone) is_open_ = false; // it's the only copy now, whatever its name
            return -1;
        }
    }
    is_open_ = false;
    return 0;
}

void fs_new_file::give_up() {
    if (!std::exchange(is_open_, false)) return;
    file_.close();
    posix::unlink((arriving_.empty() ? path_ : arriving_).c_str());
}
