// DIR, CD and what makes and removes directories.
#include "cmd/filecmd/commands.h"

#include "fs/api/api.h"
#include "fs/paths/paths.h"
#include "fs/posix/posix.h"
#include "fs/tree/tree.h"
#include "runtime/terminal/terminal.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"
#include "runtime/times/times.h"

#include <array>

namespace {

bool is_directory(const std::string &path) {
    posix::stat_record record;
    return posix::stat(path.c_str(), &record) == 0 && (record.mode & posix::MODE_DIR) != 0;
}

} // namespace

readable_size scale_size(unsigned long long bytes) {
    constexpr std::array units{' ', 'K', 'M', 'G', 'T'};
    std::size_t unit = 0;
    while (bytes >= 10000 && unit + 1 < units.size()) {
        bytes /= 1024;
        ++unit;
    }
    return {static_cast<int>(bytes), units[unit]};
}

bool get_volume_space(const std::string &path, volume_space *space) {
    fs_volume_info info;
    std::uint64_t free = 0;
    if (posix::fsctl(path.c_str(), FS_VOL_INFO, &info) != 0 ||
        posix::fsctl(path.c_str(), FS_VOL_FREE_BYTES, &free) != 0)
        return false;
    *space = {info.capacity, free};
    return true;
}

void file_directory(const file_words &words) {
    std::string pattern = words.empty() ? fs_current_directory() : words[0];
    if (is_directory(pattern)) pattern += pattern.ends_with('/') ? "*" : "/*";
    tn_printf("\r\nDirectory listing for %s\r\n\r\n", pattern.c_str());

    int files = 0;
    int directories = 0;
    unsigned long long bytes = 0;
    for (const found_file &each : find_files(pattern)) {
        const std::string date = time_text(each.time, "%d/%m/%Y  %H:%M");
        std::array<char, 24> size{};
        if (each.is_directory) {
            ++directories;
            std::snprintf(size.data(), size.size(), "<DIR>          ");
        } else {
            ++files;
            bytes += each.size;
            std::snprintf(size.data(), size.size(), "%14llu ", each.size);
        }
        tn_printf("%s    %s %s\r\n", date.c_str(), size.data(), each.name.c_str());
    }
    tn_printf("\r\n %6d File(s)  %llu Bytes\r\n %6d Dir(s)\r\n", files, bytes, directories);
    volume_space space{};
    if (!get_volume_space(pattern, &space)) return;
    const readable_size capacity = scale_size(space.capacity);
    const readable_size free = scale_size(space.free);
    tn_printf("        Drive capacity  %d %cBytes,  %d %cBytes free\r\n", capacity.number,
              capacity.unit, free.number, free.unit);
}

void file_free_space(const file_words &words) {
    volume_space space{};
    if (words.empty()) {
        tn_printf("Usage: FSPACE PATH\r\n");
    } else if (!get_volume_space(words[0], &space)) {
        tn_printf("Unable to get free space of %s, %s\r\n", words[0].c_str(),
                  os_error_text(os_error()));
    } else {
        const readable_size capacity = scale_size(space.capacity);
        const readable_size free = scale_size(space.free);
        tn_printf("%s    Capacity  %d %cBytes,  %d %cBytes free\r\n", words[0].c_str(),
                  capacity.number, capacity.unit, free.number, free.unit);
    }
}

void file_change_directory(const file_words &words) {
    if (words.empty()) {
        std::array<char, fs_path_size> here{};
        const char *path = posix::getcwd(here.data(), here.size());
        tn_printf("%s\r\n", path != nullptr ? path : "?");
    } else if (posix::chdir(words[0].c_str()) != 0) {
        tn_printf(os_error() == OS_ENAMETOOLONG ? "Path string too long\r\n"
                                                : "Directory not found\r\n");
    }
}

void file_make_directory(const file_words &words) {
    if (words.empty()) {
        tn_printf("Usage: MKDIR PATH\r\n");
    } else if (posix::mkdir(words[0].c_str()) != 0) {
        tn_printf("Unable to make directory %s, %s\r\n", words[0].c_str(),
                  os_error_text(os_error()));
    }
}

void file_make_tree(const file_words &words) {
    if (words.empty()) {
        tn_printf("Usage: MKTREE PATH\r\n");
        return;
    }
    if (fs_mkdir_parents(words[0].c_str()) != 0 || posix::mkdir(words[0].c_str()) != 0)
        tn_printf("Unable to make directory %s, %s\r\n", words[0].c_str(),
                  os_error_text(os_error()));
}

void file_remove_directory(const file_words &words) {
    if (words.empty()) {
        tn_printf("Usage: RMDIR PATH\r\n");
        return;
    }
    if (posix::rmdir(words[0].c_str()) == 0) return;
    const int error = os_error();
    const char *reason = os_error_text(error);
    if (error == OS_ENOENT)
        reason = "directory not found";
    else if (error == OS_ENOTDIR)
        reason = "not a directory";
    else if (error == OS_ENOTEMPTY)
        reason = "directory not empty";
    else if (error == OS_EBUSY)
        reason = "directory in use";
    else if (error == OS_EACCES)
        reason = "write protected";
    tn_printf("Unable to remove directory %s, %s\r\n", words[0].c_str(), reason);
}

void file_delete_tree(const file_words &words) {
    if (words.empty()) {
        tn_printf("Usage: DELTREE /PATH\r\n");
    } else if (fs_deltree(words[0].c_str()) != 0) {
        tn_printf("Unable to remove directory %s, %s\r\n", words[0].c_str(),
                  os_error_text(os_error()));
    }
}
