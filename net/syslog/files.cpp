// The files of reported lines.
#include "net/syslog/syslog.h"

#include "board/eeprom/eeprom.h"
#include "fs/api/api.h"
#include "fs/posix/descriptor.h"
#include "fs/tree/tree.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"

#include <algorithm>

namespace {

std::uint64_t free_room(const std::string &folder) {
    std::uint64_t free = 0;
    const bool is_known = posix::fsctl(folder.c_str(), FS_VOL_FREE_BYTES, &free) == 0;
    return is_known ? free : ~std::uint64_t{0};
}

struct kept_files {
    std::uint64_t size = 0;
    std::string oldest; // but the present one
};

// "syslog-..." are the unit's own, "SYSLOG_..." those of others: neither costs the other its files.
kept_files files_beside(const std::string &folder, const std::string &name) {
    constexpr std::size_t kind = 7;
    kept_files all;
    std::uint32_t time = 0;
    fs_find_record found;
    const std::string pattern = folder + name.substr(0, kind) + "*.*";
    if (fs_findfirst(&found, pattern.c_str()) != 0) return all;
    do {
        all.size += found.size;
        if (stricmp(found.name, name) == 0 || (!all.oldest.empty() && found.modify_time >= time))
            continue;
        all.oldest = found.name;
        time = found.modify_time;
    } while (fs_findnext(&found) == 0);
    fs_findclose(&found);
    return all;
}

// A babbler's file leaves others as much as it has itself.
bool has_room(const std::string &folder, const std::string &name) {
    while (fs_is_crowded(folder.c_str(), ~std::uint64_t{0})) {
        const kept_files all = files_beside(folder, name);
        if (all.oldest.empty() || !fs_is_crowded(folder.c_str(), all.size) ||
            posix::unlink((folder + all.oldest).c_str()) != 0)
            break;
    }
    posix::stat_record present;
    return posix::stat((folder + name).c_str(), &present) != 0 || present.size < free_room(folder);
}

} // namespace

int syslog_store(const std::string &name, const std::string &lines) {
    const std::string folder = "/" + std::string(eeprom_boot.logdrive) + "/logs/";
    if (!has_room(folder, name)) return -OS_ENOSPC;
    posix::descriptor file(folder + name, posix::WRONLY | posix::CREAT | posix::APPEND);
    if (!file) return file.error();
    const int written = posix::write(file.fd(), lines.data(), lines.size());
    if (written < 0) return -os_error();
    return written == static_cast<int>(lines.size()) ? file.close() : -OS_ENOSPC;
}
