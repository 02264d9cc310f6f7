// Whether the volume's medium is there and still the same, and what its first sector says.
#include "fs/fat/errors.h"
#include "fs/fat/say.h"
#include "fs/fat/volume.h"

#include "runtime/logger/logger.h"

namespace fat {

namespace {

constexpr std::uint8_t short_jump = 0xEB;
constexpr std::uint8_t near_jump = 0xE9;

void log_boot(const boot_record &boot) {
    if (boot.is_fat32()) {
        log_printf(LOG_DEBUG, "LARGE_SECPFAT = %u\n", boot.large_fat_sectors);
        log_printf(LOG_DEBUG, "EXT_FLAGS     = 0x%4.4X\n", boot.extended_flags);
        log_printf(LOG_DEBUG, "FS_VERSION    = 0x%4.4X\n", boot.version);
        log_printf(LOG_DEBUG, "ROOT_CLUSTER  = %u\n", boot.root_cluster);
        log_printf(LOG_DEBUG, "INFOSEC       = %d\n", boot.info_sector);
        log_printf(LOG_DEBUG, "BACKUP_BOOT   = %d\n", boot.backup_boot);
    }
    log_printf(LOG_DEBUG, "PHYSDRV       = %d\n", boot.drive);
    log_printf(LOG_DEBUG, "EXT_BOOT_SIG  = 0x%2.2X\n", boot.extended_signature);
    log_printf(LOG_DEBUG, "VOL_SER_NUM   = 0x%8.8X\n", boot.serial);
    log_printf(LOG_DEBUG, "VOL_LABEL     = %.11s\n", boot.label.data());
}

// Runs after a failed mount as well. The figures are then whatever `drive` held before, unless
// `read_boot` got to its end.
void print_summary(const volume &drive, int number) {
    std::FILE *const out = caller_output();
    const boot_record &boot = drive.boot;
    const layout &where = drive.where;
    say(out, "Disk drive summary for drive %d\r\n", number);
    say(out, "Volume label : %.11s\r\n", boot.label.data());
    say(out, "Volume serial no %u\r\n", boot.serial);
    say(out, "OEM Name %.8s\r\n", boot.oem.data());
    say(out, "Bytes per cluster %u\r\n", where.cluster_bytes());
    say(out, "Nibbles per entry %u\r\n", nibbles_per_entry(where.type));
    // Adding to 0ULL makes the argument as wide as %llu expects, whatever type the field has.
    say(out, "First block of root dir %llu\r\n", 0ULL + where.root_start);
    say(out, "First block of cluster area %llu\r\n", 0ULL + where.data_start);
    say(out, "Last element in the fat %u\r\n", where.highest);
    say(out, "First block in fat %llu\r\n", 0ULL + where.fat_start);
    say(out, "Blocks in root dir %u\r\n", where.root_sectors);
    const auto known = drive.space.known();
    say(out, "Known free clusters %d\r\n", known ? static_cast<int>(*known) : -1);
    say(out, "Info sec %d \r\n", boot.info_sector);
    say(out, "Bytes per sector : %u\r\n", sector_size);
    say(out, "sectors per alloc : %d\r\n", boot.sectors_per_cluster);
    say(out, "sectors per fat : %u\r\n", boot.fat_sectors());
    say(out, "number of FATs : %d\r\n", boot.fats);
    say(out, "max root entries : %d\r\n", boot.root_entries);
    say(out, "total sectors : %u\r\n", boot.total());
    say(out, "media descriptor : 0x%x\r\n", boot.media);
    say(out, "reserved sectors : %d\r\n", boot.reserved);
    say(out, "sectors per track : %d\r\n", boot.sectors_per_track);
    say(out, "hidden sectors : %u\r\n", boot.hidden);
}

// Some tools leave the media byte out, and PCs refuse such volumes.
void correct_media_byte(volume &drive) {
    // A byte that is there stays, even if the device would name another. The outcome isn't
    // reported, so a volume that can't be corrected is mounted all the same.
    if (drive.boot.media != 0 || drive.write_protected) return;
    log_printf(LOG_DEBUG, "FORMAT: Correcting media descriptor byte for drive %s\n",
               drive.disk.device()->name);
    fs_geometry geometry;
    if (fs_device_get_geometry(drive.disk.device(), &geometry) < 0 ||
        geometry.media_descriptor == 0)
        return;
    constexpr unsigned media_offset = 21;
    const std::uint8_t media = geometry.media_descriptor;
    int status = drive.disk.change_byte(0, media_offset, media);
    // A backup number of 0 would mean the first sector again, and one at or past `reserved` would
    // hit the table, so neither is written.
    if (status >= 0 && drive.boot.backup_boot != 0 && drive.boot.backup_boot < drive.boot.reserved)
        status = drive.disk.change_byte(drive.boot.backup_boot, media_offset, media);
    // The first byte of the table repeats the media byte. The copies follow each other, so with
    // 100 sectors per copy the writes go to `fat_start` and `fat_start + 100`. A failure ends the
    // loop.
    for (unsigned copy = 0; status >= 0 && copy < drive.where.fats; ++copy)
        status = drive.disk.change_byte(
            drive.where.fat_start + std::uint64_t{copy} * drive.where.fat_sectors, 0, media);
    if (status >= 0) drive.disk.settle();
    drive.boot.media = media;
}

// The order matters: `read_boot` supplies the layout by which `correct_media_byte` finds the
// table, and that writes to the disk directly, so it comes before `forget` and before the table is
// read. Getting entry 0 is a trial that shows whether the table can be read at all.
int set_up(volume &drive) {
    if (const int status = read_boot(drive); status < 0) return status;
    correct_media_byte(drive);
    drive.forget();
    if (drive.table.get(0) >= 0) return 0;
    log_printf(LOG_DEBUG, "APIUTIL: _rtfs_dskinit, Unable to read first page of FAT\n");
    miniexec(minor_error::table_read);
    return -OS_EIO;
}

// Whoever took the card out may have written to it elsewhere. What is kept in memory and not
// written yet stays, as if the card had never been away.
int accept_change(volume &drive, const fs_media_info &media) {
    sector_buffer sector;
    // The capacity costs no transfer and is compared first; the serial number then comes from the
    // sector just read, not from the copy in memory.
    if (media.capacity != drive.media_size || drive.disk.read(0, 1, sector.data()) < 0 ||
        parse_boot(sector).serial != drive.boot.serial)
        return -OS_EMEDIACHANGED;
    // Taken over only now, so that a foreign card, which fails above, is compared again at the
    // next check.
    drive.media_changes = media.changes;
    drive.drop_unchanged();
    return 0;
}

bool is_usable(const fs_media_info &media) {
    // A medium that reports itself neither writable nor write-protected is refused too.
    return media.block_size == sector_size && media.capacity != 0 &&
           (media.flags & FS_MEDIA_READABLE) != 0 &&
           (media.flags & (FS_MEDIA_WRITABLE | FS_MEDIA_WRITE_PROTECTED)) != 0;
}

} // namespace

// Goes from simple signs to the whole layout. `drive.media_size` must be set before, since the
// layout is held against it. `boot` and `where` change together and only after the last check, so
// a failure leaves the former pair in place.
int read_boot(volume &drive) {
    sector_buffer sector;
    if (const int status = drive.disk.read(0, 1, sector.data()); status < 0) {
        log_printf(LOG_DEBUG, "APIUTIL: _rtfs_dskinit, Boot sector read failed, status %d\n",
                   -status);
        miniexec(minor_error::boot_read);
        return status;
    }
    const boot_record boot = parse_boot(sector);
    if (boot.jump != near_jump && boot.jump != short_jump) {
        log_printf(LOG_DEBUG,
                   "APIUTIL: _rtfs_dskinit, Boot sector jump byte invalid, 0x%2.2X but expecting "
                   "0xE9 or 0xEB\n",
                   boot.jump);
        miniexec(minor_error::bad_boot_sector);
        return -OS_EBADFORMAT;
    }
    if (boot.bytes_per_sector != sector_size) {
        log_printf(LOG_DEBUG, "APIUTIL: _rtfs_dskinit, Invalid sector size, %d but expecting %u\n",
                   boot.bytes_per_sector, sector_size);
        miniexec(minor_error::bad_boot_sector);
        return -OS_EBADFORMAT;
    }
    log_boot(boot);
    const auto where = lay_out(boot, drive.media_size / sector_size);
    if (!where) {
        log_printf(LOG_DEBUG,
                   "APIUTIL: _rtfs_dskinit, Boot sector contradicts itself or the medium, %d "
                   "sectors per cluster, %d FATs, %u sectors\n",
                   boot.sectors_per_cluster, boot.fats, boot.total());
        miniexec(minor_error::bad_boot_sector);
        return -OS_EBADFORMAT;
    }
    // A volume that claims more sectors than the medium has is only logged here; whether its
    // layout can be used was decided by `lay_out` above.
    if (boot.total() > drive.media_size / sector_size)
        log_printf(LOG_DEBUG, "APIUTIL: _rtfs_dskinit, %u sectors expected but only %llu there\n",
                   boot.total(), 0ULL + drive.media_size / sector_size);
    drive.boot = boot;
    drive.where = *where;
    return 0;
}

void miniexec(minor_error error) {
    log_printf(LOG_DEBUG, "MINIEXEC: Error %d: \n", static_cast<int>(error));
}

int _rtfs_dskinit(volume &drive) {
    const int status = set_up(drive);
    // While this is false, `rtfs_check_drive` goes through the whole mount again on its next call.
    drive.mounted = status >= 0;
    print_summary(drive, drive.number);
    return status;
}

// The device has to answer first, because `medium` refuses transfers as long as it counts as lost.
// For a mounted volume it is then enough to compare the count of media changes, and only a
// different count makes `accept_change` read the boot sector.
int rtfs_check_drive(volume &drive) {
    if (drive.disk.check_alive() < 0) return -OS_ENXIO;
    fs_media_info media;
    if (fs_device_ioctl(drive.disk.device(), FS_DEV_MEDIA, &media) < 0 ||
        (media.flags & FS_MEDIA_PRESENT) == 0)
        return -OS_ENOMEDIUM;
    if (drive.mounted) {
        drive.tidy();
        return media.changes == drive.media_changes ? 0 : accept_change(drive, media);
    }
    if (!is_usable(media)) return -OS_EBADFORMAT;
    // These must be set before the mount: `read_boot` needs the size and `correct_media_byte` the
    // write protection. The size is in bytes, so 1,048,576 stand for 2048 sectors of 512.
    drive.media_size = media.capacity;
    drive.media_changes = media.changes;
    drive.write_protected = (media.flags & FS_MEDIA_WRITE_PROTECTED) != 0;
    return _rtfs_dskinit(drive);
}

} // namespace fat
