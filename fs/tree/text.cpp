#include "fs/tree/tree.h"

#include "fs/api/api.h"
#include "fs/posix/descriptor.h"
#include "fs/tree/new_file.h"
#include "runtime/threads/errors.h"

#include <algorithm>
#include <vector>

namespace {

// Whatever lies there, it doesn't fill the memory.
constexpr std::size_t longest_text = 4 * 1024 * 1024;
constexpr std::size_t portion = 64 * 1024;

std::optional<std::string> read_whole(const char *path, bool ends_at_zero) {
    const posix::descriptor file(path, posix::RDONLY);
    if (!file) return std::nullopt;
    std::string text;
    int count = 0;
    do {
        const std::size_t before = text.size();
        text.resize(before + portion);
        count = posix::read(file.fd(), text.data() + before, portion);
        text.resize(before + static_cast<std::size_t>(std::max(count, 0)));
        const std::size_t end = ends_at_zero ? text.find('\0', before) : text.npos;
        if (end == text.npos) continue;
        text.resize(end);
        count = 0;
    } while (count > 0 && text.size() < longest_text);
    if (count < 0) return std::nullopt;
    if (count > 0 && !ends_at_zero) { // half a file would be taken for the whole
        os_error() = OS_ENOMEM;
        return std::nullopt;
    }
    return text;
}

} // namespace

std::optional<std::string> fs_read_text(const char *path) {
    constexpr std::string_view mark = "\xEF\xBB\xBF";
    std::optional<std::string> text = read_whole(path, true);
    if (text && text->starts_with(mark)) text->erase(0, mark.size());
    return text;
}

std::optional<std::string> fs_read_file(const char *path) {
    return read_whole(path, false);
}

int fs_store_text(const std::string &path, std::string_view text) {
    posix::descriptor file(path, posix::WRONLY | posix::CREAT | posix::TRUNC);
    if (!file) return -1;
    const int written = posix::write(file.fd(), text.data(), text.size());
    if (written == static_cast<int>(text.size())) return file.close() == 0 ? 0 : -1;
    const int reason = written < 0 ? os_error() : OS_ENOSPC;
    file.close();
    os_error() = reason;
    return -1;
}

int fs_copy_file(const std::string &from, const std::string &to) {
    const posix::descriptor source(from, posix::RDONLY);
    if (!source) return -1;
    fs_new_file target(to);
    if (!target) return -1;
    std::vector<char> part(portion);
    int reason = 0;
    while (reason == 0) {
        const int count = posix::read(source.fd(), part.data(), part.size());
        if (count == 0) break;
        const int written =
            count < 0 ? -1 : target.write(part.data(), static_cast<std::size_t>(count));
        if (written != count || count < 0) reason = written < 0 ? os_error() : OS_ENOSPC;
    }
    if (reason == 0 && target.finish() == 0) return 0;
    if (reason == 0) reason = os_error();
    target.give_up();
    os_error() = reason;
    return -1;
}

bool fs_is_missing(const char *path) {
    posix::stat_record record;
    return posix::stat(path, &record) != 0 && os_error() == OS_ENOENT;
}

bool fs_is_crowded(const char *path, std::uint64_t own, unsigned share) {
    constexpr std::uint64_t least_part = 8;
    constexpr std::uint64_t least_room = 16 << 20;
    fs_volume_info drive;
    std::uint64_t free = 0;
    return posix::fsctl(path, FS_VOL_INFO, &drive) == 0 &&
           posix::fsctl(path, FS_VOL_FREE_BYTES, &free) == 0 &&
           free < std::min({drive.capacity / least_part, least_room, own}) / share;
}
