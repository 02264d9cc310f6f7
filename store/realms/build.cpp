// Makes a realm's partition files: of one length, each in one piece, from the realm's place on the
// drive on.
#include "store/realms/load.h"

#include "fs/api/api.h"
#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "store/realms/settings.h"

#include <algorithm>
#include <array>

namespace {

constexpr std::uint64_t offset_unit = 65536;
constexpr std::uint32_t smallest_file = 1024 * 1024;
constexpr std::size_t files_in_folder = 64;
constexpr std::size_t files_in_batch = 256 * files_in_folder;

struct volume {
    std::uint64_t start = 0; // of the data on the device
    std::uint64_t size = 0;
    std::uint32_t cluster = 0;
};

int look_at(const fs_realm &realm, volume &found) {
    fs_volume_info info;
    const std::string drive = realm.mount();
    if (const int status = fs_control(drive.c_str(), FS_VOL_INFO, &info); status < 0) return status;
    found.start = info.data_start;
    found.size = info.capacity;
    return fs_control(drive.c_str(), FS_VOL_CLUSTER_SIZE, &found.cluster);
}

// Where on the drive partitions begin. A drive that is too small for the realm's place still takes
// video, on its last quarter.
std::uint64_t begin_of(const fs_realm &realm, const volume &drive) {
    const std::uint64_t wanted = realm.disk_offset * offset_unit;
    return wanted + realm.filesize < drive.size ? wanted : drive.size / 4 * 3;
}

// How many partitions fit from there on, with folders and control file.
std::size_t estimate_files(const fs_realm &realm, const volume &drive) {
    const std::uint64_t skipped = begin_of(realm, drive);
    const std::uint64_t files = (drive.size - skipped) / realm.filesize;
    const std::uint64_t folders = (files + files_in_folder - 1) / files_in_folder;
    const auto whole = [&](std::uint64_t size) {
        return (size + drive.cluster - 1) / drive.cluster * drive.cluster;
    };
    const std::uint64_t other = whole(64 * folders) + folders * whole(4096) + 2 * whole(64 * files);
    const std::uint64_t room = drive.size - skipped;
    return std::min(room > other ? (room - other) / realm.filesize : 0, most_control_partitions);
}

// Where the file begins on the drive; 0 when it can't tell.
std::uint64_t address_of(const std::string &path) {
    const posix::descriptor file(path, posix::RDONLY);
    fs_file_location place;
    const auto argument = reinterpret_cast<std::intptr_t>(&place);
    return posix::fcntl(file.fd(), FS_FILE_LOCATION, argument) < 0 ? 0 : place.address;
}

// Folders for the files from this one on, where they are missing.
void make_folders(const fs_realm &realm, std::size_t first, std::size_t wanted) {
    std::vector<std::string> names;
    const std::size_t end = std::min(wanted, first + files_in_batch);
    for (std::size_t file = first; file < end; file += files_in_folder)
        names.push_back(str_printf("DIR%05zu", file / files_in_folder));
    fs_control(realm.path.c_str(), FS_VOL_CREATE_FOLDERS, &names);
}

// A partition file that holds nothing, at or behind `address`, which moves on behind it.
int make_file(const fs_realm &realm, const std::string &path, std::uint64_t &address,
              const store_drive &drive) {
    fs_contig_request request{realm.filesize, address, 0};
    int status = fs_control(path.c_str(), FS_VOL_CREATE_CONTIG, &request);
    if (status == -OS_ENOENT) {
        build_tree_for_file(path.c_str());
        status = fs_control(path.c_str(), FS_VOL_CREATE_CONTIG, &request);
    }
    if (status < 0) return status;
    address = request.address + realm.filesize;
    // Whatever the place held before must not come back as video.
    return drive.clear_sector(request.address);
}

// The same for one that is there already.
int clear_file(const fs_realm &realm, const std::string &path, std::uint64_t &address,
               const store_drive &drive) {
    const std::uint64_t begin = address_of(path);
    if (begin == 0) return -OS_EIO;
    address = begin + realm.filesize;
    return drive.clear_sector(begin);
}

int provide_file(const fs_realm &realm, std::size_t number, std::uint64_t &address,
                 const store_drive &drive, bool new_realm) {
    const std::string path = realm.file_path(static_cast<int>(number));
    posix::stat_record record;
    const bool is_there = posix::stat(path.c_str(), &record) == 0;
    if (is_there && !new_realm) return 0;
    const bool is_known = number < realm.partitions.size();
    if (is_there && (record.size == realm.filesize || (is_known && record.size > 0)))
        return clear_file(realm, path, address, drive);
    if (is_there) posix::unlink(path.c_str()); // a power cut left it half made
    return make_file(realm, path, address, drive);
}

void show_progress(const fs_realm &realm, std::size_t files) {
    const sv_guard hold;
    strncpy_term(store_set.build_path, realm.path);
    store_set.build_files = static_cast<std::uint32_t>(files);
    store_set.build_done = 0;
    store_set.build_active = 1;
}

} // namespace

int realm_build(fs_realm &realm, bool new_realm) {
    volume drive;
    if (const int status = look_at(realm, drive); status < 0) {
        fs_set_error(STORE_INVALID_PARAMETER);
        return status;
    }
    realm.filesize = std::max(realm.filesize, smallest_file);
    realm.filesize = (realm.filesize + drive.cluster - 1) / drive.cluster * drive.cluster;
    std::size_t wanted = estimate_files(realm, drive);
    if (realm.max_blocks > 0) wanted = std::min(wanted, static_cast<std::size_t>(realm.max_blocks));
    wanted = std::max(wanted, realm.partitions.size()); // what is there stays, and is cleared
    log_printf(LOG_DEBUG, "FSIMAGEP: creating realm %s, %zu files of %u bytes\n",
               realm.path.c_str(), wanted, realm.filesize);
    show_progress(realm, wanted);

    fs_control(realm.mount().c_str(), FS_VOL_MARK_DIRTY, nullptr);
    const store_drive device(realm.mount());
    // Another realm on the drive comes behind the files that are there.
    std::uint64_t address = drive.start + begin_of(realm, drive);
    int status = 0;
    std::size_t made = 0;
    for (; made < wanted; ++made) {
        if (made % files_in_batch == 0) make_folders(realm, made, wanted);
        status = provide_file(realm, made, address, device, new_realm);
        if (status < 0) break;
        store_set.build_done = static_cast<std::uint32_t>(made + 1);
    }
    // With the mark the files are safe, too; without one, on a small drive, each was at once.
    if (device.flush() < 0 && status >= 0) status = -OS_EIO;
    const int unmarked = fs_control(realm.mount().c_str(), FS_VOL_MARK_CLEAN, nullptr);
    if (unmarked < 0 && unmarked != -OS_ENOTSUP && status >= 0) status = unmarked;
    store_set.build_active = 0;
    realm.partitions.resize(std::max(realm.partitions.size(), made));
    log_printf(LOG_DEBUG, "FSIMAGEP: realm %s has %zu files, %s\n", realm.path.c_str(), made,
               status == -OS_ENOSPC ? "the drive is full" : os_error_text(-std::min(status, 0)));
    return status == -OS_ENOSPC && made > 0 ? 0 : std::min(status, 0);
}
