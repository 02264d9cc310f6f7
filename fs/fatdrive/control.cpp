// Questions about a volume, and the image store's requests for room in one piece.
#include "fs/fatdrive/driver.h"
#include "fs/fatdrive/scan.h"
#include "fs/paths/paths.h"
#include "runtime/logger/logger.h"

#include <string_view>

namespace fat {

namespace {

// Each step runs only if the one before succeeded. The device's own flush comes last, so that it
// covers what the earlier steps wrote. Every failure comes out as -OS_EIO.
int flush_volume(volume &drive) {
    return store_all_files(drive) < 0 || write_table(drive) < 0 || drive.disk.settle() < 0 ||
                   fs_device_ioctl(drive.disk.device(), FS_DEV_FLUSH) < 0
               ? -OS_EIO
               : 0;
}

// The image store marks its volume before it builds its files, so that a power cut in between makes
// the next mount check it.
int mark_volume(volume &drive, bool clean) {
    if (drive.where.type != kind::fat32) return -OS_ENOTSUP;
    // To mark it clean the table is settled first, and the mark is touched only if that succeeded,
    // so a failure leaves the volume due for a check. `work_asked` is a reason of its own, apart
    // from those of moving, growing or freeing.
    int status = clean ? settle_table(drive) : begin_work(drive, work_asked);
    if (status >= 0 && clean) status = end_work(drive, work_asked);
    if (status >= 0) status = drive.disk.settle();
    if (status < 0) log_printf(LOG_DEBUG, "RTFS_FS: Error setting dirty word\n");
    return status < 0 ? -OS_EINVAL : 0;
}

int set_mode(volume &drive, const char *path, std::uint32_t mode) {
    const target changed = find_target(drive, path);
    if (changed.parent == nullptr || !changed.found) return -OS_ENOENT;
    const slot own = changed.own();
    if (own.is_label() || drive.write_protected) return -OS_EACCES;
    // The directory bit comes from the entry and not from the mode, so a change of mode can't turn
    // a file into a directory or back. This changes the copy in memory; `store` then writes it.
    own.set_attributes((fs_mode_to_attrib(mode) & ~attr_directory) |
                       (own.attributes() & attr_directory));
    if (changed.parent->store(changed.found->last) < 0) {
        drive.distrust_directories(); // they have what the medium hasn't
        return -OS_EIO;
    }
    return drive.disk.settle() < 0 ? -OS_EIO : 0;
}

void describe_volume(const mte &mount, fs_volume_info &info) {
    const volume &drive = drive_of(mount);
    info = {};
    // `copy` adds no final zero. The cleared `info` and the one byte left over supply it, and
    // longer names are cut off.
    std::string_view(mount.type->name).copy(info.type, sizeof info.type - 1);
    mount.device_name.copy(info.device, sizeof info.device - 1);
    // Clusters count from 2, so a highest number of 101 means 100 of them. The product needs 64
    // bits, as it can pass 4 GB.
    info.capacity = std::uint64_t{drive.where.highest - 1} * drive.where.cluster_bytes();
    info.data_start = drive.where.data_start * sector_size;
}

int read_parameter(const volume &drive, fs_volume_parameter &asked) {
    const boot_record &boot = drive.boot;
    const layout &where = drive.where;
    const auto partition_type = [&] {
        return where.type == kind::fat12 ? 1U : where.type == kind::fat16 ? 14U : 12U;
    };
    // Keeps the low 32 bits: 2^32 + 5 sectors would be answered as 5.
    const auto low = [](std::uint64_t value) { return static_cast<std::uint32_t>(value); };
    constexpr std::uint32_t unknown = 0xFFFFFFFF;
    switch (asked.code) {
    case 0: asked.value = boot.serial; break;
    case 1: asked.value = 0; break;
    case 2: asked.value = low(drive.media_size / sector_size); break;
    case 3: asked.value = partition_type(); break;
    case 4: asked.value = where.cluster_bytes(); break;
    // In nibbles because a FAT12 entry has 12 bits, which is no whole number of bytes.
    case 5: asked.value = nibbles_per_entry(where.type); break;
    case 6: asked.value = low(where.root_start); break;
    case 7: asked.value = low(where.data_start); break;
    case 8: asked.value = where.highest; break;
    case 9: asked.value = low(where.fat_start); break;
    case 10: asked.value = where.root_sectors; break;
    // Answers only from what is known already and counts nothing; FS_VOL_FREE_BYTES is the request
    // that gets a count or an error.
    case 11: asked.value = drive.space.known().value_or(unknown); break;
    case 12: asked.value = sector_size; break;
    case 13: asked.value = boot.sectors_per_cluster; break;
    case 14: asked.value = boot.fat_sectors(); break;
    case 15: asked.value = boot.fats; break;
    case 16: asked.value = boot.root_entries; break;
    case 17: asked.value = boot.total(); break;
    case 18: asked.value = boot.media; break;
    case 19: asked.value = boot.reserved; break;
    case 20: asked.value = boot.sectors_per_track; break;
    case 21: asked.value = boot.heads; break;
    case 22: asked.value = boot.hidden; break;
    default:
        log_printf(LOG_DEBUG, "RTFS_FS: Unknown parameter_code %u\n", asked.code);
        return -OS_EINVAL;
    }
    return 0;
}

// Makes the file, or leaves none behind.
int create_contig(mte &mount, const char *path, fs_contig_request &request) {
    fte file;
    file.mount = &mount;
    // TRUNC empties a file that already has this name, and after a failed request that file is
    // removed as well.
    const int flags = posix::WRONLY | posix::CREAT | posix::TRUNC;
    if (const int status = rtfs_open(mount, path, flags, posix::MODE_ALL, file); status < 0)
        return status;
    // This result is the one returned. The file is released before it is unlinked, and how the
    // unlinking went isn't reported.
    const auto status = static_cast<int>(
        file.ops->control(file, FS_FILE_CONTIG, reinterpret_cast<std::intptr_t>(&request)));
    rtfs_release(file);
    if (status < 0) rtfs_unlink(mount, path);
    return status;
}

// Spells the path as the directories do. If "/DOCS/New.txt" is asked for and only "docs" exists,
// the result is "/docs/New.txt": from the first missing name on, `here` is null and the names are
// taken from the request. The path must begin with a slash, because the first character is dropped
// unseen. Errors only end the lookup.
std::string real_path(volume &drive, std::string_view path) {
    std::string real;
    int status = 0;
    directory *here = drive.open_directory(0, status);
    while (!path.empty()) {
        path.remove_prefix(1);
        const std::string_view name = path.substr(0, path.find('/'));
        path.remove_prefix(name.size());
        const auto found = here != nullptr ? here->find(name) : std::nullopt;
        real.append("/").append(found ? found->name : significant(name));
        if (here == nullptr) continue;
        const bool leads_on = found && here->at(found->last).is_directory();
        here = leads_on ? drive.open_directory(here->at(found->last).start(), status) : nullptr;
    }
    return real;
}

int list_free_regions(volume &drive, drive_hold &hold, fs_free_list &list) {
    const std::int64_t found = free_regions(drive, hold, list.regions, list.capacity, list.minimum);
    // Every error becomes -OS_ENOSPC here, while `count_free` passes its own on. `list.found` is
    // set only on success.
    if (found < 0) return -OS_ENOSPC;
    list.found = static_cast<std::size_t>(found);
    return 0;
}

int count_free(volume &drive, drive_hold &hold, std::uint64_t &bytes) {
    const std::int64_t found = free_bytes(drive, hold);
    if (found < 0) return static_cast<int>(found);
    bytes = static_cast<std::uint64_t>(found);
    return 0;
}

} // namespace

int rtfs_fsctl(mte &mount, const char *path, std::uint32_t code, void *argument) {
    constexpr std::uint32_t no_argument = 0x20000000;
    // Codes with this bit set may come without an argument. For the others null is refused here,
    // because the cases below use the pointer unchecked.
    if (argument == nullptr && (code & no_argument) == 0) return -OS_EINVAL;
    // Answered before the drive is held, since it works through the mount's open, control, release
    // and unlink calls and not on the volume directly.
    if (code == FS_VOL_CREATE_CONTIG)
        return create_contig(mount, path, *static_cast<fs_contig_request *>(argument));

    volume &drive = drive_of(mount);
    // Held until the return, so the check and the request that relies on it see the same volume.
    // The check must come first, as it may be what sets the volume up.
    drive_hold hold(drive);
    if (const int status = rtfs_check_drive(drive); status < 0) return status;
    // The code alone decides what type `argument` is cast to, so a caller must pass exactly the
    // type that belongs to it.
    switch (code) {
    case FS_VOL_FLUSH: return flush_volume(drive);
    case FS_VOL_MARK_DIRTY: return mark_volume(drive, false);
    case FS_VOL_MARK_CLEAN: return mark_volume(drive, true);
    case FS_VOL_SET_MODE: return set_mode(drive, path, *static_cast<std::uint32_t *>(argument));
    case FS_VOL_CLUSTER_SIZE:
        *static_cast<std::uint32_t *>(argument) = drive.where.cluster_bytes();
        return 0;
    case FS_VOL_FREE_BYTES: return count_free(drive, hold, *static_cast<std::uint64_t *>(argument));
    case FS_VOL_INFO: describe_volume(mount, *static_cast<fs_volume_info *>(argument)); return 0;
    case FS_VOL_PARAMETER:
        return read_parameter(drive, *static_cast<fs_volume_parameter *>(argument));
    case FS_VOL_REAL_PATH:
        *static_cast<std::string *>(argument) = mount.mount_point + real_path(drive, path);
        return 0;
    case FS_VOL_CREATE_FOLDERS:
        return create_folders(drive, path,
                              *static_cast<const std::vector<std::string> *>(argument));
    case FS_VOL_FREE_LIST:
        return list_free_regions(drive, hold, *static_cast<fs_free_list *>(argument));
    default: return -OS_ENOTSUP;
    }
}

} // namespace fat
