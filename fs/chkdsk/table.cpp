// The allocation table: made readable and equal in both copies before the directories are walked,
// and cleared of what nobody owns afterwards.
#include "fs/chkdsk/check.h"

#include "fs/fat/clean_mark.h"

#include <algorithm>

namespace chkdsk {

namespace {

// Works on the allocation table before and after the directory walk. pre_process_FAT goes over the
// raw sectors in stretches, mends unreadable ones from the other copy, clears stale bits, makes
// the backup equal to the primary, and then opens run.table and resets run.marks. During the walk
// flag_FAT_entry follows chains, sets the marks and cuts what is damaged. lost_clusters_check then
// frees whatever is in use but unmarked, so it needs a finished walk, and post_process_FAT writes
// the table back and renews FAT32's free space information.
constexpr std::uint32_t run_sectors = 64;

// What a check that was interrupted, or done by an older unit, left in FAT32's highest bit.
constexpr std::uint32_t stale_mark = 0x80000000;

// Sums over all stretches, reported once at the end of pre_process_FAT.
struct corrections {
    std::uint32_t read_errors = 0;
    std::uint32_t marks = 0;
    std::uint32_t differences = 0;
};

using table_bytes = std::vector<std::uint8_t>;

// A stretch of the table that both copies have.
struct stretch {
    // Counted from the start of a copy, so that the same stretch serves for both; copy_start
    // supplies the rest.
    std::uint32_t first; // sector
    std::uint32_t count;
};

// Entries 0 and 1 aside, what lies behind the last cluster means nothing and must be 0. FAT12 is
// small enough to be left alone: its entries cross the sectors' borders.
std::uint32_t clear_entries(const check &run, table_bytes &bytes, const stretch &here) {
    if (run.where.type == fat::kind::fat12) return 0;
    // 2 bytes for FAT16 and 4 for FAT32.
    const unsigned size = fat::nibbles_per_entry(run.where.type) / 2;
    // The number of the entry at the start of the buffer: a stretch from sector 64 begins with
    // entry 8192 on FAT32, at 512 bytes to a sector.
    const std::uint32_t first = here.first * fat::sector_size / size;
    std::uint32_t cleared = 0;
    for (std::uint32_t each = 0; each < here.count * fat::sector_size / size; ++each) {
        const std::uint32_t value = fat::raw_entry(run.where.type, bytes.data(), each);
        const bool behind = first + each > run.where.highest;
        // Only entries of 4 bytes have the stale bit; in FAT16 the value of a real cluster stays
        // as it is.
        const std::uint32_t wanted = behind ? 0 : size == 4 ? value & ~stale_mark : value;
        if (wanted == value) continue;
        // Entries are stored with the low byte first.
        for (unsigned byte = 0; byte < size; ++byte)
            bytes[std::size_t{each} * size + byte] = static_cast<std::uint8_t>(wanted >> 8 * byte);
        ++cleared;
    }
    return cleared;
}

std::uint32_t count_differences(const check &run, const table_bytes &primary,
                                const table_bytes &backup, const stretch &here) {
    // Counted in nibbles because a FAT12 entry has 3 of them: 512 bytes hold 341 whole entries.
    // The result is only for the message, as process_stretch copies the whole stretch anyway.
    const std::uint32_t entries =
        here.count * fat::sector_size * 2 / fat::nibbles_per_entry(run.where.type);
    std::uint32_t found = 0;
    for (std::uint32_t each = 0; each < entries; ++each)
        if (fat::raw_entry(run.where.type, primary.data(), each) !=
            fat::raw_entry(run.where.type, backup.data(), each))
            ++found;
    return found;
}

std::uint64_t copy_start(const check &run, unsigned copy) {
    return run.where.fat_start + std::uint64_t{copy} * run.where.fat_sectors;
}

// The buffer must already have room for here.count sectors, since it isn't resized here.
int read_stretch(check &run, const stretch &here, unsigned copy, table_bytes &into) {
    return run.disk.read(copy_start(run, copy) + here.first, here.count, into.data());
}

// A negative result has already been reported here, so callers just pass the failure on.
int write_stretch(check &run, const stretch &here, unsigned copy, const table_bytes &from) {
    const std::uint64_t sector = copy_start(run, copy) + here.first;
    if (run.disk.write(sector, here.count, from.data()) >= 0) return 0;
    run.say("Error writing sectors %u - %u for %s FAT\r\n", static_cast<unsigned>(sector),
            static_cast<unsigned>(sector + here.count - 1), copy == 0 ? "primary" : "backup");
    if (copy == 0) run.say(" - disk drive is unusable\r\n");
    return CHKDSK_FAT_FAILED;
}

// Brings one stretch into order in both copies. The primary is cleared and written first and then
// serves as the model for the backup. With a single copy there is nothing to mend from, and a read
// error ends the check.
int process_stretch(check &run, const stretch &here, corrections &made) {
    // A sector of slack, for FAT12's last entry.
    table_bytes primary((here.count + 1) * fat::sector_size);
    table_bytes backup(primary.size());
    const bool two = run.where.fats > 1;
    const auto read_both = [&] {
        return read_stretch(run, here, 0, primary) >= 0 &&
               (!two || read_stretch(run, here, 1, backup) >= 0);
    };
    if (!read_both()) {
        const int status =
            two ? mend_FAT_sectors(run, copy_start(run, 0) + here.first,
                                   copy_start(run, 1) + here.first, here.count, made.read_errors)
                : CHKDSK_FAT_FAILED;
        // Read again from the start, because the failed attempt may have left the buffers
        // incomplete and the mended sectors are so far only on the medium.
        if (status < 0 || !read_both()) return CHKDSK_FAT_FAILED;
    }
    const std::uint32_t cleared = clear_entries(run, primary, here);
    made.marks += cleared;
    if (cleared > 0 && write_stretch(run, here, 0, primary) < 0) return CHKDSK_FAT_FAILED;
    // The slack is 0 in both buffers, so comparing them whole is the same as comparing the
    // sectors.
    if (!two || primary == backup) return 0;
    // An entry just cleared in the primary counts here too if the backup still has its old value.
    made.differences += count_differences(run, primary, backup, here);
    return write_stretch(run, here, 1, primary);
}

} // namespace

// Goes sector by sector, since a failed read of a whole stretch doesn't tell which sector is to
// blame. A sector that can be read in one copy is written over its unreadable twin. If neither can
// be read, its contents are lost and the check gives up.
int mend_FAT_sectors(check &run, std::uint64_t primary, std::uint64_t backup, std::uint32_t count,
                     std::uint32_t &corrected) {
    const auto replace = [&](std::uint64_t sector, const fat::sector_buffer &buffer,
                             const char *name) {
        if (run.disk.write(sector, 1, buffer.data()) >= 0) return true;
        run.say("Hard bad sector %u for %s FAT\r\n", static_cast<unsigned>(sector), name);
        run.say(" - disk drive is unusable\r\n");
        return false;
    };
    for (std::uint32_t each = 0; each < count; ++each) {
        fat::sector_buffer first;
        fat::sector_buffer second;
        const bool first_read = run.disk.read(primary + each, 1, first.data()) >= 0;
        const bool second_read = run.disk.read(backup + each, 1, second.data()) >= 0;
        if (!first_read && !second_read) {
            run.say("Unreadable sector for both primary (%u) and backup (%u) FAT\r\n",
                    static_cast<unsigned>(primary + each), static_cast<unsigned>(backup + each));
            run.say(" - unable to mend file system, drive must be reformatted\r\n");
            return CHKDSK_FAT_FAILED;
        }
        if (!second_read && !replace(backup + each, first, "backup")) return CHKDSK_FAT_FAILED;
        if (!first_read && !replace(primary + each, second, "primary")) return CHKDSK_FAT_FAILED;
        // A mended backup sector isn't counted, only a mended primary one.
        if (!first_read) ++corrected;
    }
    return 0;
}

int pre_process_FAT(check &run) {
    run.say("pre_process_FAT\r\n");
    corrections made;
    progress shown(run, run.where.fat_sectors);
    for (std::uint32_t first = 0; first < run.where.fat_sectors; first += run_sectors) {
        // The last stretch may be shorter: 100 sectors are taken as 64 and 36.
        const stretch here{first, std::min(run_sectors, run.where.fat_sectors - first)};
        if (const int status = process_stretch(run, here, made); status < 0) return status;
        shown.reached(first + here.count);
    }
    if (made.read_errors != 0)
        run.say(" %u FAT read errors, corrected from alternate FAT copy\r\n", made.read_errors);
    if (made.marks != 0)
        run.say(" %u FAT entries with flags set from previous chkdsk, all corrected\r\n",
                made.marks);
    if (made.differences != 0)
        run.say(" %u backup FAT entries differ from primary, all corrected\r\n", made.differences);
    // Opened only now, since the corrections above went straight to the disk and not through the
    // table.
    run.table.open(run.disk, run.where);
    // Indexed by cluster number, hence one more than the highest.
    run.marks.assign(std::size_t{run.where.highest} + 1, false);
    return 0;
}

// ---------------------------------------------------------------- entries and chains

bool read_FAT_entry(check &run, cluster number, cluster &value) {
    if (number > run.where.highest) {
        run.say("read_FAT_entry invalid entry number %u\r\n", number);
        return false;
    }
    const std::int64_t entry = run.table.get(number);
    // A failed read gives 0, which is also what a free cluster holds, so callers must go by the
    // result and not by the value.
    value = static_cast<cluster>(std::max<std::int64_t>(entry, 0));
    return entry >= 0;
}

bool write_FAT_entry(check &run, cluster number, cluster value) {
    if (number > run.where.highest) {
        run.say("write_FAT_entry invalid entry number %u\r\n", number);
        return false;
    }
    if (run.table.put(number, value) >= 0) return true;
    run.say("write_FAT_entry failed for entry %u, copy %d\r\n", number, 0);
    return false;
}

// Marks the chain from first on and returns how many clusters are good; status says why it
// stopped. With 5, 6, 7 and then the end, a limit of 3 gives 3 and chain_ended. A limit of 2 gives
// 2 and chain_too_long, 6 becomes the end, and 7 stays unmarked for lost_clusters_check. The limit
// must be at least 1, because it is compared after the first cluster has been counted.
std::uint32_t flag_FAT_entry(check &run, cluster first, std::uint32_t limit, int &status) {
    cluster previous = 0;
    std::uint32_t good = 0;
    for (cluster number = first;;) {
        cluster next = 0;
        if (!run.where.holds(number)) {
            status = chain_out_of_range;
        } else if (!read_FAT_entry(run, number, next)) {
            run.say("flag_FAT_entry failed for entry %u\r\n", number);
            status = chain_fat_failed;
            return good; // nobody knows where it ends
        } else {
            // A marked cluster belongs to an earlier chain or to this one, if it loops: 5, 6 and 5
            // again stops at the second 5, and 6 becomes the end.
            status = run.marks[number]           ? chain_collides
                     : next == fat::bad_cluster  ? chain_bad_cluster
                     : next == fat::free_cluster ? chain_free_cluster
                                                 : chain_ended;
        }
        if (status != chain_ended) break;
        run.marks[number] = true;
        previous = number;
        ++good;
        // Asked before the limit, so a chain that ends exactly there isn't called too long.
        if (fat::is_end(next)) return good;
        if (good == limit) {
            status = chain_too_long;
            break;
        }
        number = next;
    }
    // previous is the last good cluster. If it is 0, even the first was unusable; there is nothing
    // to cut, and the caller has to deal with the directory entry.
    if (previous != 0) write_FAT_entry(run, previous, fat::end_of_chain);
    return good;
}

// ---------------------------------------------------------------- what nobody owns

int lost_clusters_check(check &run) {
    run.say("lost_clusters_check\r\n");
    std::uint32_t lost = 0;
    progress shown(run, run.where.highest);
    for (cluster number = fat::first_cluster; number <= run.where.highest; ++number) {
        cluster value = 0;
        if (!read_FAT_entry(run, number, value)) return CHKDSK_FAT_FAILED;
        // Bad clusters are left as they are, or they would be handed out again as free space.
        if (value != fat::free_cluster && value != fat::bad_cluster && !run.marks[number]) {
            if (!write_FAT_entry(run, number, fat::free_cluster)) return CHKDSK_FAT_FAILED;
            ++lost;
        }
        shown.reached(number);
    }
    if (lost > 0)
        run.say("Found %u lost clusters, recovered %u kB disk space\r\n", lost,
                run.cluster_kbytes(lost));
    return 0;
}

int write_fsinfo_sector(check &run, std::uint32_t sector, std::uint32_t free_count,
                        cluster next_free) {
    run.say("write_fsinfo_sector %u\r\n", sector);
    const fat::sector_buffer buffer = fat::info_sector(free_count, next_free);
    if (run.disk.write(sector, 1, buffer.data()) >= 0) return 0;
    run.say(" - drive write failure\r\n");
    return CHKDSK_FAT_FAILED;
}

// The message is for FAT32 only, but the mark is written whatever the type. settle() is called
// only once that has worked, and a failure of either counts.
int write_FAT32_shutdown_flag(check &run, bool clean) {
    if (run.boot.is_fat32()) run.say("write_FAT32_shutdown_flag %d\r\n", clean ? 1 : 0);
    if (fat::write_clean_mark(run.disk, run.table, run.boot, clean) < 0 || run.disk.settle() < 0)
        return CHKDSK_FAT_FAILED;
    return 0;
}

int post_process_FAT(check &run) {
    run.say("post_process_FAT\r\n");
    // Comes first, so that the corrected entries are on the disk before free space is announced on
    // their basis.
    if (run.table.write_back() < 0) {
        run.say(" - disk drive is unusable\r\n");
        return CHKDSK_FAT_FAILED;
    }
    // FAT12 and FAT16 have no info sector.
    if (run.where.type != fat::kind::fat32) return 0;

    std::uint32_t free_clusters = 0;
    cluster first_free = 0;
    for (cluster number = fat::first_cluster; number <= run.where.highest; ++number) {
        cluster value = 0;
        if (!read_FAT_entry(run, number, value)) return CHKDSK_FAT_FAILED;
        if (value != fat::free_cluster) continue;
        // Only the first free cluster is remembered; on a full disk it stays 0.
        if (free_clusters++ == 0) first_free = number;
    }
    run.say("Disk free space = %u kbytes\r\n", run.cluster_kbytes(free_clusters));
    const std::uint32_t info = run.boot.info_sector;
    // 0 says that the volume has no info sector.
    if (info == 0) return 0;
    // FAT32's value for a free count that has to be worked out anew.
    constexpr std::uint32_t unknown = 0xFFFFFFFF;
    int status = write_fsinfo_sector(run, info, free_clusters, first_free);
    // The backup info sector lies as far behind the backup boot sector as the first one lies
    // behind the boot sector: info 1 and backup 6 give 7. It is skipped if the first write failed.
    if (run.boot.backup_boot != 0 && status == 0)
        status = write_fsinfo_sector(run, info + run.boot.backup_boot, unknown, fat::first_cluster);
    return status;
}

} // namespace chkdsk
