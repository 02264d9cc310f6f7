/*
 * Checks the medium, has the volume planned, completes the boot record and writes everything in an
 * order that survives a power cut. _rtfs_format takes the steps in turn: check_medium supplies the
 * capacity and alignment, plan_volume the sizes, lay_out the places, and put_device and put_names
 * fill in what the plan leaves open. Nothing is written before write_volume, so a refusal up to
 * there leaves the old volume as it was. From then on the first negative status stops all further
 * writes and goes back to the caller.
 */
#include "fs/fatformat/fatformat.h"

#include "fs/fat/dos_time.h"
#include "fs/fat/say.h"
#include "fs/fat/slot.h"
#include "fs/fatformat/boot_code.h"
#include "fs/paths/paths.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <cstdio>

namespace fat {

namespace {

// The boot record counts sectors in 32 bits, so larger devices are used only up to here.
constexpr std::uint64_t most_sectors = 0xFFFEFFFF;

// ---------------------------------------------------------------- the medium

int refuse(const char *why, int status) {
    // Hands the status back unchanged, so that a caller can log and return in one statement.
    log_printf(LOG_DEBUG, "FORMAT: _rtfs_format, %s\n", why);
    return status;
}

// 0 or minus an error number; `media` may be used only after 0. The order decides which error
// wins: a write-protected medium gives EACCES even if its block size would not do either.
int check_medium(medium &disk, fs_media_info &media) {
    if (const int status = disk.check_alive(); status < 0)
        return refuse("IOC_CHECK_ALIVE failed", status);
    if (fs_device_ioctl(disk.device(), FS_DEV_MEDIA, &media) < 0)
        return refuse("IOC_GET_MEDIAINFO failed", -OS_ENOMEDIUM);
    if ((media.flags & FS_MEDIA_PRESENT) == 0) return refuse("ENOMEDIUM", -OS_ENOMEDIUM);
    if ((media.flags & FS_MEDIA_WRITE_PROTECTED) != 0) return refuse("EACCES", -OS_EACCES);
    if (media.block_size == sector_size && media.capacity != 0 &&
        (media.flags & FS_MEDIA_WRITABLE) != 0)
        return 0;
    log_printf(LOG_DEBUG, "FORMAT: blocksize %u, capacity %llu, media_flags 0x%X\n",
               media.block_size, 0ULL + media.capacity, media.flags);
    return refuse("EBADFORMAT", -OS_EBADFORMAT);
}

// A RAM disk and its like lose no single sector, so one table is enough.
unsigned fats_for(const dte &device) {
    // The shift binds before the mask, so this is bits 16 to 19 of the type: 0x00080000 gives 8
    // and thus one table.
    const unsigned attachment = device.info.type >> 16 & 15;
    return attachment == 8 || attachment == 9 || attachment == 15 ? 1 : 2;
}

// ---------------------------------------------------------------- the first sector

template <std::size_t size> void put_text(std::array<char, size> &field, std::string_view text) {
    // Fields have a fixed width and no terminator: a short text is padded with spaces, a long one
    // is cut. "FAT12" in eight characters ends in three spaces.
    field.fill(' ');
    std::ranges::copy(text.substr(0, size), field.begin());
}

void put_label(boot_record &boot, const char *label) {
    put_text(boot.label, label != nullptr && *label != 0 ? label : "ZRK000_000");
    // Only a to z change; any other byte of the label stays as the caller gave it.
    for (char &c : boot.label)
        if (c >= 'a' && c <= 'z') c = static_cast<char>(c - 'a' + 'A');
}

void put_names(boot_record &boot, kind type, const char *label) {
    boot.jump = boot.is_fat32() ? 0xE9 : 0xEB;
    put_text(boot.oem, boot.is_fat32() ? "ZRK2004" : "MSDOS5.0");
    put_text(boot.type_text, type == kind::fat12   ? "FAT12"
                             : type == kind::fat16 ? "FAT16"
                                                   : "FAT32");
    put_label(boot, label);
    boot.extended_signature = 0x29;
    boot.serial = fs_random32();
    boot.signature = boot_signature;
}

// Must run before the tables are written, since begin_tables puts boot.media into their first
// entry. The window's start is in bytes and the record wants sectors: a start of 1048576 becomes
// 2048 hidden sectors.
void put_device(boot_record &boot, dte *device, const fs_geometry &geometry) {
    fs_window window;
    if (fs_device_ioctl(device, FS_DEV_GET_WINDOW, &window) < 0) window = {};
    boot.hidden = static_cast<std::uint32_t>(window.start / sector_size);
    boot.media = geometry.media_descriptor;
    boot.sectors_per_track = geometry.sectors;
    boot.heads = geometry.heads;
    boot.drive = 0x80;
}

sector_buffer first_sector(const boot_record &boot) {
    sector_buffer sector{};
    if (!boot.is_fat32()) {
        // A short jump counts from behind its own two bytes, so 52 leads to 2 + 52 = 54, where the
        // code begins.
        constexpr std::uint8_t to_boot_code = boot_code_offset - 2;
        sector[1] = to_boot_code;
        sector[2] = 0x90;
        auto next = std::ranges::copy(boot_code, sector.begin() + boot_code_offset).out;
        // The sector starts out as zeros, so stepping over one byte leaves the end mark that the
        // boot code looks for. The code finds the texts at fixed addresses: 54 + 41 = 95 is the
        // 0x5F of its first one, and 73 bytes on is the 0xA8 of its second. Changing the length of
        // the code or of the first text means changing these addresses too.
        for (const std::string_view text : boot_texts) next = std::ranges::copy(text, next).out + 1;
    }
    store_boot(boot, sector);
    return sector;
}

// ---------------------------------------------------------------- the rest

unsigned steps_for(std::uint64_t sectors) {
    return sectors < 40960    ? 1
           : sectors < 81920  ? 2
           : sectors < 204800 ? 5
           : sectors < 409600 ? 10
                              : 20;
}

// Large areas take a while, so they go in steps that somebody can follow.
int clear(medium &disk, std::uint64_t begin, std::uint64_t end, std::FILE *out) {
    say(out, "FORMAT: Initialising file allocation table\r\n");
    // The step is rounded up, so the loop never needs more than `steps` rounds and the percentage
    // ends at 100. For 100001 sectors there are 5 steps: four of 20001 sectors and a last one of
    // 19997.
    const unsigned steps = steps_for(end - begin);
    const std::uint64_t step = (end - begin + steps - 1) / steps;
    for (unsigned done = 1; begin < end; ++done) {
        const std::uint64_t count = std::min(step, end - begin);
        if (const int status = disk.write(begin, count, nullptr); status < 0) {
            say(out, "FORMAT: Error while initialising FAT, status %d, %s\r\n", -status,
                os_error_text(-status));
            return status;
        }
        begin += count;
        if (steps > 1) say(out, "FORMAT: %u %%\r\n", done * 100 / steps);
    }
    say(out, "FORMAT: Completed\r\n");
    return 0;
}

void print_plan(const boot_record &boot, const fs_geometry &geometry, std::FILE *out) {
    // The text fields have no terminator, so the precisions in %.8s and %.11s are what stops the
    // output at their ends.
    say(out,
        "FORMAT: oemname %.8s, secpalloc %d, secreserved %d, numfats %d, fmttype %u, "
        "secpfat %u\r\n",
        boot.oem.data(), boot.sectors_per_cluster, boot.reserved, boot.fats,
        nibbles_per_entry(kind::fat32), boot.fat_sectors());
    say(out,
        "FORMAT: numroot %u, mediadesc %d, secptrk %d, numhead %d, numcyl %d, "
        "physical_drive_no %d\r\n",
        boot.root_entries, boot.media, boot.sectors_per_track, boot.heads, geometry.cylinders,
        boot.drive);
    say(out, "FORMAT: drive_size %u, secroot %d, numhidden %u\r\n", boot.total(), 0, boot.hidden);
    say(out, "FORMAT: binary_volume_label = %8.8X, text_volume_label = %.11s\r\n", boot.serial,
        boot.label.data());
}

int begin_tables(medium &disk, const boot_record &boot, const layout &where) {
    sector_buffer sector{};
    // The first two entries belong to no cluster. With media byte F8 the bytes are F8 FF FF FF,
    // which FAT16 reads as FFF8 and FFFF.
    bytes::store_le32(sector.data(), 0xFFFFFF00U | boot.media);
    // Two FAT12 entries fill only three bytes; the fourth already belongs to cluster 2, which has
    // to be free.
    if (where.type == kind::fat12) sector[3] = 0;
    if (where.type == kind::fat32) {
        // FAT32 uses 28 bits of an entry, hence the zero at the top. The third entry ends the
        // chain of the root directory, which is one cluster long.
        bytes::store_le32(sector.data(), 0x0FFFFF00U | boot.media);
        bytes::store_le32(sector.data() + 4, 0x0FFFFFFF);
        bytes::store_le32(sector.data() + 8, 0x0FFFFFFF); // the root
    }
    for (unsigned copy = 0; copy < where.fats; ++copy)
        if (const int status = disk.write(where.fat_start + std::uint64_t{copy} * where.fat_sectors,
                                          1, sector.data());
            status < 0)
            return status;
    return 0;
}

// Other systems show the label that the root directory holds.
int write_label(medium &disk, const boot_record &boot, const layout &where) {
    sector_buffer sector{};
    const slot label(sector.data());
    const dos_stamp now = rtfs_dos_now();
    label.set_name(boot.label);
    label.set_attributes(attr_label);
    label.set_time(now.date, now.time);
    return disk.write(where.root_start, 1, sector.data());
}

// Without its first sector the old volume is gone, and nobody takes the new one for one before all
// of it is there.
int write_volume(medium &disk, const boot_record &boot, const layout &where, std::FILE *out) {
    // In FAT32 the root directory is the first cluster of the data, so that is emptied as well;
    // otherwise old bytes there would be read as directory entries. The root directory of FAT12
    // and FAT16 lies before data_start and is covered anyway.
    const std::uint64_t data = where.data_start + (boot.is_fat32() ? where.sectors_per_cluster : 0);
    constexpr std::uint64_t old_backup = 6;
    int status = disk.write(0, 1, nullptr);
    // An earlier FAT32 volume may have its spare boot sector here, from which the old volume could
    // still be found.
    if (status >= 0) status = disk.write(old_backup, 1, nullptr);
    // Both boot sectors have to be gone from the medium before anything else of the old volume is
    // touched.
    if (status >= 0) status = disk.settle();
    if (status >= 0) status = clear(disk, 1, data, out);
    if (status >= 0) status = begin_tables(disk, boot, where);
    if (status >= 0) status = write_label(disk, boot, where);
    if (status >= 0 && boot.is_fat32()) {
        // The highest cluster number is the count plus one, and the root directory takes one
        // cluster. With 70000 clusters the highest is 70001, and 70001 - 2 = 69999 are free.
        const sector_buffer info = info_sector(where.highest - first_cluster, first_cluster);
        status = disk.write(boot.info_sector, 1, info.data());
        // The spare copy follows the spare boot sector at the same distance as the first: 1 + 6 =
        // 7.
        if (status >= 0) status = disk.write(boot.info_sector + boot.backup_boot, 1, info.data());
        if (status < 0) log_printf(LOG_DEBUG, "FORMAT: mkfs32, write of fs info sector failed\n");
    }
    // Tables, label and info sectors must have arrived before the sector that makes them a volume.
    if (status >= 0) status = disk.settle();
    const sector_buffer first = first_sector(boot);
    if (status >= 0 && boot.is_fat32()) status = disk.write(boot.backup_boot, 1, first.data());
    // From this write on the volume exists, so nothing may be added behind it except the last
    // settle.
    if (status >= 0) status = disk.write(0, 1, first.data());
    return status < 0 ? status : disk.settle();
}

} // namespace

int _rtfs_format(medium &disk, const char *label) {
    fs_media_info media;
    if (const int status = check_medium(disk, media); status < 0) return status;
    dte *const device = disk.device();
    auto boot = plan_volume({device->name, std::min(media.capacity / sector_size, most_sectors),
                             media.alignment, fats_for(*device)});
    if (!boot) return refuse("EBADFORMAT", -OS_EBADFORMAT);
    // The plan may use fewer sectors than the device has, so the layout follows the plan's total
    // and not the capacity. A planned volume can be laid out, which is why the result is taken
    // without a test.
    const layout where = *lay_out(*boot, boot->total());
    fs_geometry geometry;
    fs_device_get_geometry(device, &geometry);
    put_device(*boot, device, geometry);
    put_names(*boot, where.type, label);
    std::FILE *const out = caller_output();
    if (boot->is_fat32()) print_plan(*boot, geometry, out);
    return write_volume(disk, *boot, where, out);
}

} // namespace fat
