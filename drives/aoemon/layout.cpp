// Dividing and formatting shared disks, and starting their text afresh.
#include "drives/aoemon/monitor.h"

#include "drives/setup/setup.h"
#include "fs/api/api.h"
#include "fs/devices/devices.h"
#include "fs/partitions/partitions.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>

// ---------------------------------------------------------------- one partition

// The image store leaves a drive with its mount, and records there again once it is back.
int aoe_begin_format(int number) {
    if (number < 0 || number >= aoe_most_drives) return -OS_EINVAL;
    const aoe_logical_drive drive = aoe_drive_at(number);
    const std::string name = "DE" + std::to_string(number);
    if (!drive.is(AOE_LOADED)) {
        log_printf(LOG_DEBUG, "AOE_MON: Cannot format drive %s, partition not loaded\n",
                   name.c_str());
        // -OS_EINVAL tells that the disk is there but its partition isn't loaded, -OS_ENODEV that
        // the number has no drive or its disk is away.
        return drive.is(AOE_DEFINED) && drive.is(AOE_PRESENT) ? -OS_EINVAL : -OS_ENODEV;
    }
    // Only the mounts go. The device stays installed, so that the partition can still be reached
    // through it, and AOE_MOUNTED stays set until aoe_end_format.
    for (const fs_mount_record &each : fs_get_mount_list(name.c_str()))
        fs_umount(each.mount_point.c_str());
    return 0;
}

// Second half of aoe_begin_format, for a number which that accepted: mounts the drive again and
// records how it went.
int aoe_end_format(int number) {
    const std::string name = "DE" + std::to_string(number);
    aoe_logical_drive drive = aoe_drive_at(number);
    if (!drive.is(AOE_LOADED)) return -OS_ENODEV; // taken meanwhile
    const int status = mount_drive(name, *drv_config_lookup(name));
    // Cleared first, so that a failed mount leaves the drive loaded but not mounted. `drive` is a
    // copy; the flags count only once aoe_keep_drive has them.
    drive.clear(AOE_MOUNTED);
    if (status == 0) drive.set(AOE_MOUNTED);
    aoe_keep_drive(number, drive);
    return status;
}

// ---------------------------------------------------------------- whole disks

namespace {

// Exclusive bound for one partition, 65535 short of 2^41: a size equal to it is already too large.
constexpr std::int64_t partition_limit = 0x1FFFFFF0001;

// Shares the capacity equally, in more partitions than asked for if they would be too large. With
// 5,000,000,000,000 and a count of 1, halves are still over the limit, so the plan gets three
// partitions, in a GPT.
partition_info plan_of(const aoe_address &where, std::int64_t capacity, int count) {
    partition_info plan;
    count = std::max(count, 1);
    const bool is_small = capacity < partition_limit && count <= 4;
    // Can be settled before the count grows: it grows only when the capacity reaches the limit,
    // and that has already ruled out an MBR, which holds four primary partitions.
    plan.table = is_small ? partition_table::mbr : partition_table::gpt;
    while (capacity / count >= partition_limit) ++count;
    for (int i = 0; i < count; ++i) {
        partition_entry &each = plan.entries.emplace_back();
        // The last one has no computed size, as the division may leave a remainder.
        each.size = i + 1 < count ? capacity / count : -1;
        each.type = PART_FAT32;
        each.bootable = i == 0;
        // The last three bytes of the shelf's address and the index: 10, 20, 30 in hex and index 1
        // give "102030_001". divide() uses it as the FAT label, which can't be longer than 11
        // characters.
        for (const std::uint8_t byte : std::span(where.shelf_address).last(3))
            each.name += uint_to_hex_str(byte, 2);
        each.name += "_" + int_to_dec_str(i, 3);
    }
    return plan;
}

// Sets `capacity` only when it returns 0; a drive without a medium and one with less than 4096 are
// errors.
int find_capacity(const std::string &device, std::int64_t *capacity) {
    int status = 0;
    const fs_open_device disk(fs_device_open(device.c_str(), &status));
    if (disk == nullptr) return status;
    fs_media_info media;
    status = fs_device_ioctl(disk.get(), FS_DEV_MEDIA, &media);
    if (status < 0) return status;
    if ((media.flags & FS_MEDIA_PRESENT) == 0) return -OS_ENOMEDIUM;
    constexpr std::uint64_t least = 4096;
    if (media.capacity < least) return -OS_ENOSPC;
    *capacity = static_cast<std::int64_t>(media.capacity);
    return 0;
}

// Shows the partition as a device of its own for as long as the formatting takes. It is
// uninstalled after a failure too, because the next partition is shown under the same name.
int format_partition(const std::string &device, const partition_entry &partition,
                     const std::string &label) {
    constexpr const char *shown = "AOEFORMAT";
    int status = aoe_show_partition(shown, device, partition.start, partition.size);
    if (status < 0) return status;
    status = fs_format(shown, "FAT", label.c_str());
    fs_device_uninstall(shown);
    log_printf(LOG_DEBUG, "AOE_MON: Device %s partition %s, %s\r\n", device.c_str(), label.c_str(),
               status == 0 ? "formatted using FAT" : os_error_text(-status));
    return status;
}

int divide(const std::string &device, const partition_info &plan) {
    int status = make_partitions(device.c_str(), plan);
    partition_info made;
    // Read back because the plan has no starts, and -1 for the last size; formatting needs the
    // real ones.
    if (status == 0) status = read_partitions(device.c_str(), &made);
    if (status < 0) {
        log_printf(LOG_DEBUG,
                   "AOE_MON: fdisk_aoe_physical, failed to create partition table on device %s, "
                   "%s\n",
                   device.c_str(), os_error_text(-status));
        return status;
    }
    for (std::size_t i = 0; i < made.entries.size() && i < plan.entries.size(); ++i) {
        // An empty entry is skipped without shifting the others, so index i still finds its name
        // in the plan.
        if (made.entries[i].size == 0) continue;
        const int each = format_partition(device, made.entries[i], plan.entries[i].name);
        // The first error is kept, and the remaining partitions are formatted all the same.
        if (status == 0) status = each;
    }
    return status;
}

// An owner that is_unusable() recognises by its address of 0xFF bytes, and that is_free() doesn't
// take for a free place.
aoe_owner unusable() {
    aoe_owner nobody = aoe_this_unit();
    nobody.unit.fill(0xFF);
    nobody.name = "_unavailable_";
    return nobody;
}

void forget_drives_on(const aoe_address &where) {
    for (const int number : aoe_drives_on(where)) aoe_forget(number);
}

} // namespace

// Until the disk is divided nobody can claim anything on it.
int aoe_begin_fdisk(const std::string &device) {
    const auto where = aoe_address::of(device);
    if (!where) return -OS_EINVAL;
    std::int64_t capacity = 0;
    if (const int status = find_capacity(device, &capacity); status < 0) return status;
    int status = 0;
    const auto before = aoe_read_ownership(device, &status);
    // -OS_EBADFORMAT only says that the disk has no text of ours, which is no reason not to divide
    // it. Other errors mean that it can't be read.
    if (status < 0 && status != -OS_EBADFORMAT) return status;
    // This unit's drives are unmounted before the text that holds their claims is replaced.
    forget_drives_on(*where);
    aoe_ownership nobody;
    // The new text has to overwrite the old copy too. Otherwise find_copy could still come upon
    // the former owners there.
    if (before) nobody.copy_sector = before->copy_sector;
    status = aoe_write_ownership(device, nobody);
    // 1 warns that other units had partitions here, 0 that none had; an error is negative.
    return status < 0 ? status : before && aoe_has_other_owners(*before) ? 1 : 0;
}

// Expects a name that aoe_begin_fdisk has accepted, since the address is used without another
// check. The result can exceed `partitions`, when plan_of had to make more; it is the number for
// aoe_end_fdisk.
int aoe_divide(const std::string &device, int partitions) {
    std::int64_t capacity = 0;
    if (const int status = find_capacity(device, &capacity); status < 0) return status;
    const partition_info plan = plan_of(*aoe_address::of(device), capacity, partitions);
    const int status = divide(device, plan);
    return status < 0 ? status : static_cast<int>(plan.entries.size());
}

int aoe_end_fdisk(const std::string &device, int partitions, bool has_copy) {
    aoe_ownership fresh;
    fresh.count = std::min(partitions, aoe_most_partitions);
    // Chosen only now, because the room before the first partition depends on the table that
    // aoe_divide has written.
    if (has_copy) fresh.copy_sector = aoe_choose_copy_sector(device);
    const int status = aoe_write_ownership(device, fresh);
    if (status == 0)
        log_printf(LOG_DEBUG,
                   "AOE_MON: Device %s partitions reinitialised, %d parts available for "
                   "allocation\n",
                   device.c_str(), fresh.count);
    return status;
}

// Builds a new text from the partition table as it stands, without touching the partitions. With
// `keeps_claims` this unit's drives stay its own; otherwise they are forgotten. Returns 1 if other
// units had claims that weren't to be kept.
int aoe_do_init_config(const std::string &device, bool keeps_claims) {
    log_printf(LOG_DEBUG, "AOE_MON: init_aoe_config_string, device %s\n", device.c_str());
    const auto where = aoe_address::of(device);
    if (!where) return -OS_EINVAL;
    partition_info table;
    int status = read_partitions(device.c_str(), &table);
    if (status < 0) {
        log_printf(LOG_DEBUG,
                   "AOE_MON: init_aoe_config_string, cannot read partition table from device %s "
                   "(%s)\n",
                   device.c_str(), os_error_text(-status));
        return status;
    }
    // A failure only leaves `before` empty, as if the disk had no owners; the status is replaced
    // by that of the write.
    const auto before = aoe_read_ownership(device, &status);
    aoe_ownership fresh;
    fresh.count = std::min(static_cast<int>(table.entries.size()), aoe_most_partitions);
    if (aoe_wants_copy(device)) fresh.copy_sector = aoe_choose_copy_sector(device);
    for (int i = 0; i < fresh.count; ++i) {
        const partition_entry &partition = table.entries[static_cast<std::size_t>(i)];
        aoe_owner &owner = fresh.owners.at(static_cast<std::size_t>(i));
        if (!aoe_is_usable(partition.size, partition.type)) {
            owner = unusable();
        } else if (keeps_claims && aoe_find_drive(*where, i) >= 0) {
            // Claims are renewed from this unit's own drives and not from the old text, which may
            // be lost.
            owner = aoe_this_unit();
        }
    }
    if (!keeps_claims) forget_drives_on(*where);
    const bool has_users = !keeps_claims && before && aoe_has_other_owners(*before);
    // Other units may still be using their partitions, so the text offers none: three partitions,
    // one of them another unit's, give a count of 0 and the result 1.
    if (has_users) fresh.count = 0;
    status = aoe_write_ownership(device, fresh);
    return status < 0 ? status : has_users ? 1 : 0;
}

int aoe_do_clear_partition(const std::string &device, int partition) {
    const auto where = aoe_address::of(device);
    if (!where || partition < 0 || partition >= aoe_most_partitions) return -OS_EINVAL;
    // Comes before the disk is read, so this unit lets go of the partition even if the disk
    // doesn't answer.
    if (const int own = aoe_find_drive(*where, partition); own >= 0) aoe_forget(own);
    int status = 0;
    auto ownership = aoe_read_ownership(device, &status);
    // Without a text of ours there is no claim to clear, which counts as done.
    if (!ownership) return status == -OS_EBADFORMAT ? 0 : status;
    if (partition >= ownership->partitions()) return 0;
    aoe_owner &owner = ownership->owners.at(static_cast<std::size_t>(partition));
    // Another unit may go on writing until it notices, so its partition becomes unusable and not
    // free, and the result is 1. A second call finds it unusable, frees it and returns 0.
    const bool has_user = !owner.is_free() && !owner.is_this_unit() && !owner.is_unusable();
    owner = has_user ? unusable() : aoe_owner{};
    status = aoe_write_ownership(device, *ownership);
    return status < 0 ? status : has_user ? 1 : 0;
}
