// The rules for a boot sector and its backup.
#include "fs/chkdsk/check.h"

#include <algorithm>
#include <array>
#include <bit>

namespace chkdsk {

// Fills the buffer with the raw sector and the record with its parsed fields. After a failed read
// the record is left as it was, so callers must look at the result before they use it.
int read_boot_sector(check &run, std::uint32_t sector, boot_record &record,
                     fat::sector_buffer &buffer) {
    run.say("read_boot_sector %u from %s\r\n", sector, run.disk.device()->name);
    if (run.disk.read(sector, 1, buffer.data()) < 0) {
        run.say(" - drive read failure\r\n");
        return CHKDSK_READ_FAILED;
    }
    record = fat::parse_boot(buffer);
    return 0;
}

// Returns the medium's own result, negative on failure, and prints no message about it; the
// callers do that where it matters.
int write_boot_sector(check &run, std::uint32_t sector, const fat::sector_buffer &buffer) {
    run.say("write_boot_sector %u\r\n", sector);
    return run.disk.write(sector, 1, buffer.data());
}

namespace {

// Each rule returns what it makes of the record; the worst one counts.
using rule = boot_verdict (*)(check &run, boot_record &boot);

// Puts the right number into the record but still returns boot_valid, so a wrong one alone causes
// no write. It reaches the disk along with a correction by another rule, since the record is
// stored as a whole.
boot_verdict check_hidden(check &run, boot_record &boot) {
    constexpr std::uint32_t anything = 0xFFFFFFFF;
    if (boot.hidden == anything || boot.hidden == run.start_sector) return boot_valid;
    run.say(" - hidden sectors incorrect, %u %u\r\n", boot.hidden, run.start_sector);
    boot.hidden = run.start_sector;
    return boot_valid; // nobody depends on it
}

// The steps build on each other. With a capacity of 100000 sectors, a small count of 5 and no
// large one, the first step sets small to 0 and large to 100000, and the other two then find
// nothing to do. With small 100 and large 200000, the second step cuts large to 100000 and the
// third clears small.
boot_verdict check_total(check &run, boot_record &boot) {
    constexpr std::uint32_t smallest = 16;
    // A device beyond 32 bits of sectors is cut to the largest count that the boot sector can
    // hold.
    const auto capacity =
        static_cast<std::uint32_t>(std::min<std::uint64_t>(run.sectors, 0xFFFFFFFF));
    const auto is_wrong = [&](std::uint32_t count) { return count > capacity || count < smallest; };
    boot_verdict verdict = boot_valid;
    const auto complain = [&](const char *which) {
        run.say(" - %s sector count incorrect, %u %u %u\r\n", which, boot.large_total,
                boot.small_total, capacity);
        verdict = boot_corrected;
    };
    // The 16-bit count is in force only while the 32-bit one is zero. The new value goes to
    // whichever field can hold it, and the other becomes zero.
    if (boot.large_total == 0 && is_wrong(boot.small_total)) {
        complain("small");
        const bool small = capacity <= 0xFFFF;
        boot.small_total = small ? static_cast<std::uint16_t>(capacity) : std::uint16_t{0};
        boot.large_total = small ? 0 : capacity;
    }
    if (boot.large_total != 0 && is_wrong(boot.large_total)) {
        complain("large");
        boot.large_total = capacity;
    }
    // Two equal counts are let through. When they differ the large one wins, as it was brought
    // within the capacity just above.
    if (boot.large_total != 0 && boot.small_total != 0 && boot.small_total != boot.large_total) {
        complain("small");
        boot.small_total = 0;
    }
    return verdict;
}

// Only a zero is filled in. Any other foreign size means that the volume is laid out in different
// units, which no change of this field could put right, so the sector is refused.
boot_verdict check_sector_size(check &run, boot_record &boot) {
    if (boot.bytes_per_sector == fat::sector_size) return boot_valid;
    if (boot.bytes_per_sector != 0) return boot_invalid;
    run.say(" - bytes per sector incorrect, %d\r\n", boot.bytes_per_sector);
    boot.bytes_per_sector = fat::sector_size;
    return boot_corrected;
}

// Powers of two from 1 to 64 pass; zero has no bit set and fails. The 1 put into the record is no
// correction but keeps the later rules from dividing by zero. It isn't stored, because the verdict
// is boot_invalid.
boot_verdict check_cluster_size(check &run, boot_record &boot) {
    if (std::has_single_bit(boot.sectors_per_cluster) && boot.sectors_per_cluster <= 64)
        return boot_valid;
    run.say(" - sectors per cluster incorrect, %d\r\n", boot.sectors_per_cluster);
    boot.sectors_per_cluster = 1;
    return boot_invalid;
}

// The reserved sectors must reach past the backup's own info sector, which lies as far behind the
// backup boot sector as the first one does behind sector 0. With info_sector 1 and backup_boot 6
// that is sector 7, so 8 reserved sectors are the least. The second condition needs the total as
// check_total left it.
boot_verdict check_reserved(check &run, boot_record &boot) {
    if (boot.reserved > boot.info_sector + boot.backup_boot &&
        std::uint64_t{boot.reserved} + 4 <= boot.total())
        return boot_valid;
    run.say(" - reserved sectors incorrect, %d\r\n", boot.reserved);
    return boot_invalid;
}

boot_verdict check_fats(check &run, boot_record &boot) {
    if (boot.fats == 1 || boot.fats == 2) return boot_valid;
    run.say(" - number of FATs incorrect, %d\r\n", boot.fats);
    return boot_invalid;
}

// Anything but whole sectors is rounded up, as every reader of the volume does. None at all would
// turn the volume into a FAT32 one.
boot_verdict check_root(check &run, boot_record &boot) {
    // A sector holds 16 entries of 32 bytes, so 500 entries are 4 over 31 whole sectors and become
    // 512.
    const unsigned odd = boot.root_entries % fat::slots_per_sector;
    if (odd == 0) return boot_valid;
    run.say(" - root entries incorrect, %d\r\n", boot.root_entries);
    boot.root_entries = static_cast<std::uint16_t>(boot.root_entries + fat::slots_per_sector - odd);
    return boot_corrected;
}

// Asks whether the table has a link for every cluster. For 8192 sectors with 1 reserved, two
// tables of 32 and one sector per cluster, data is 8127 and the highest cluster 8128; 32 sectors
// of 256 two-byte links hold 8192, which is enough. The sum is signed, so tables larger than the
// volume make data negative and are refused instead of wrapping round.
boot_verdict check_fat_size(check &run, boot_record &boot) {
    const std::int64_t data =
        std::int64_t{boot.total()} - boot.reserved - std::int64_t{boot.fats} * boot.fat_sectors();
    // Clusters are numbered from 2, so n of them end at n + 1.
    const std::int64_t clusters = data / boot.sectors_per_cluster + 1;
    const int per_sector = clusters <= 4085 ? 384 : clusters <= 0xFFF5 ? 256 : 128;
    if (data > 0 && boot.fat_sectors() != 0 &&
        std::int64_t{boot.fat_sectors()} * per_sector >= clusters)
        return boot_valid;
    run.say(" - sectors per FAT incorrect, %u %u\r\n", boot.fat_sectors(),
            static_cast<unsigned>(clusters));
    return boot_invalid;
}

// Applies to FAT32 only; other volumes pass untouched. Flags can be corrected, but a wrong
// version, root cluster or sector number makes the record invalid, and no later step here takes
// that back.
boot_verdict check_fat32(check &run, boot_record &boot) {
    if (!boot.is_fat32()) return boot_valid;
    boot_verdict verdict = boot_valid;
    const unsigned flags = boot.extended_flags;
    const unsigned active = flags & 0x0F;
    const bool one_only = (flags & 0x80) != 0;
    // With 0x80 set one table alone is in use, and the low four bits must name an existing one:
    // 0x81 is right with two tables and wrong with one. Without 0x80 all tables are kept alike and
    // those bits must be zero. The reset to 0 means the latter.
    if ((flags & 0xFF70) != 0 || (one_only ? active >= boot.fats : active != 0)) {
        run.say(" - extended flags incorrect, 0x%4.4X\r\n", flags);
        boot.extended_flags = 0;
        verdict = boot_corrected;
    }
    const auto refuse = [&](const char *what, std::uint32_t value) {
        run.say(" - %s incorrect, %u\r\n", what, value);
        verdict = boot_invalid;
    };
    if (boot.version != 0) refuse("FS version", boot.version);
    const std::uint64_t data_start = boot.reserved + std::uint64_t{boot.fats} * boot.fat_sectors();
    // The larger of the two is taken first so that the unsigned difference can't wrap when the
    // tables reach past the end of the volume. 1000 clusters give 1001 as the highest number.
    const std::uint64_t highest = (std::max<std::uint64_t>(boot.total(), data_start) - data_start) /
                                      boot.sectors_per_cluster +
                                  1;
    if (boot.root_cluster < fat::first_cluster || boot.root_cluster > highest)
        refuse("root cluster", boot.root_cluster);
    if (boot.backup_boot >= boot.reserved) refuse("backup boot sector num", boot.backup_boot);
    if (boot.info_sector + boot.backup_boot >= boot.reserved)
        refuse("fsinfo sector num", boot.info_sector);
    return verdict;
}

// They run in this order, and it matters: the total and the cluster size have to be put right
// before check_reserved, check_fat_size and check_fat32 calculate with them.
constexpr std::array<rule, 9> rules{check_hidden,       check_total,    check_sector_size,
                                    check_cluster_size, check_reserved, check_fats,
                                    check_root,         check_fat_size, check_fat32};

} // namespace

// Without the signature no field is worth looking at. Otherwise all rules run even after one has
// refused, so that the messages name everything that is wrong.
int check_boot_info(check &run, boot_record &record) {
    run.say("check_boot_info\r\n");
    if (record.signature != fat::boot_signature) {
        run.say(" - signature incorrect, 0x%4.4X, 0x%2.2X\r\n", record.signature, record.jump);
        return boot_invalid;
    }
    int result = boot_valid;
    for (const rule each : rules) {
        const boot_verdict verdict = each(run, record);
        // The verdicts' numbers aren't in order of badness, as invalid is 0 and corrected 2, so
        // they can't be compared by size. An invalid one sticks, and a corrected one only replaces
        // a valid one.
        if (verdict == boot_invalid) result = boot_invalid;
        if (verdict == boot_corrected && result == boot_valid) result = boot_corrected;
    }
    return result;
}

// ---------------------------------------------------------------- both of them

namespace {

// One boot sector as read and as understood. It is good when the record can be used, after
// corrections if need be; it stays false when the sector couldn't be read.
struct boot_copy {
    std::uint32_t sector = 0;
    fat::sector_buffer buffer{};
    boot_record record;
    bool good = false;
};

// Reads and checks one and writes back what could be corrected. False when that write failed.
bool look_at(check &run, boot_copy &copy, const char *name) {
    if (read_boot_sector(run, copy.sector, copy.record, copy.buffer) < 0) {
        run.say(" - %s boot read fail\r\n", name);
        // A failed read isn't a failed write: good is still false, and the caller goes on to try
        // the other copy.
        return true;
    }
    const int verdict = check_boot_info(run, copy.record);
    copy.good = verdict != boot_invalid;
    if (verdict != boot_corrected) return true;
    run.say(" - %s boot corrected\r\n", name);
    // The buffer has to follow the record, because boot_block_checks may later write this very
    // buffer over the other copy.
    fat::store_boot(copy.record, copy.buffer);
    return write_boot_sector(run, copy.sector, copy.buffer) >= 0;
}

} // namespace

// Brings both copies into line and leaves the valid record in run.boot and its layout in
// run.where, which the later steps of a check work with. The primary wins wherever it is usable;
// the backup only steps in when it isn't.
int boot_block_checks(check &run) {
    run.say("boot_block_checks\r\n");
    constexpr std::uint32_t usual_backup = 6;
    boot_copy primary;
    boot_copy backup;
    if (!look_at(run, primary, "primary")) return CHKDSK_BAD_BOOT;
    // An unusable primary can't tell where its backup lies, so sector 6 is tried, the customary
    // place on FAT32. Zero from a good primary means that there is no backup.
    backup.sector = primary.good ? primary.record.backup_boot : usual_backup;
    if (backup.sector != 0) look_at(run, backup, "backup");
    if (!primary.good && !backup.good) return CHKDSK_BAD_BOOT;

    if (!primary.good) {
        if (write_boot_sector(run, primary.sector, backup.buffer) < 0) {
            run.say(" - failed to write primary boot from backup\r\n");
            return CHKDSK_BAD_BOOT;
        }
        run.say(" - primary boot written from backup\r\n");
        primary.record = backup.record;
    } else if (backup.sector != 0 && !(backup.good && backup.record == primary.record)) {
        // Both records were corrected by the same rules before they were compared, so only a real
        // difference or an unusable backup leads here.
        run.say(" - %s\r\n",
                backup.good ? "backup boot differs" : "backup boot written from primary");
        // A failure here doesn't end the check, since the primary alone is enough to go on with.
        write_boot_sector(run, backup.sector, primary.buffer);
    }
    run.boot = primary.record;
    // Even a record that passed every rule may give no layout for a device of this many sectors.
    const auto where = fat::lay_out(run.boot, run.sectors);
    if (!where) return CHKDSK_BAD_BOOT;
    run.where = *where;
    return 0;
}

} // namespace chkdsk
