/*
 * Burns an image onto a blank CD or DVD in one pass. iso_image_burn lets one burn run at a time;
 * burn lays the image out, opens the drive, has prepare check the disc and set the drive up,
 * streams the sectors through write_disc and has the drive store what it still holds. The calls to
 * the stream carry no address, so their order alone puts the data where the layout says it is.
 * Through image.burn_progress others see the stage: -1 for the layout, -2 for the preparation, -3
 * for the final sync and 0 afterwards.
 */
#include "fs/isoimage/contents.h"
#include "fs/isoimage/image.h"
#include "fs/isoimage/stream.h"

#include "fs/posix/descriptor.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <array>
#include <ctime>

namespace {

enum disc_class : std::uint16_t { is_cd = 16, is_dvd = 17 };
constexpr std::uint32_t gap_sectors = 150; // before the first one of a CD

// The offset is already in the seconds, so gmtime_r on them gives local fields: with an offset of
// 3600, 12:00 UTC becomes 13:00. Adding the offset once more would shift the time twice.
iso_date local_now() {
    const std::int32_t offset = sys_utc_offset();
    return {std::int64_t{timer_wall_seconds()} + offset, offset};
}

int report(const char *format, int answer) {
    log_printf(LOG_DEBUG, format, -answer);
    return iso_status_of(answer);
}

// ---------------------------------------------------------------- before the first sector

int check_disc(dte &writer, std::uint32_t needed, fs_media_info &media) {
    if (fs_device_ioctl(&writer, FS_DEV_READY) != 0) {
        log_printf(LOG_DEBUG, "ISO_BURN: Drive is dead\n");
        return ISO_DRIVE_ERROR;
    }
    if (const int answer = fs_device_ioctl(&writer, FS_DEV_MEDIA, &media); answer != 0)
        return report("ISO_BURN: Error on cdrw_check_media (cdstat = %d)\n", answer);
    if ((media.flags & FS_MEDIA_PRESENT) == 0) return ISO_NO_DISC;
    if (media.disc_class != is_cd && media.disc_class != is_dvd) return ISO_DISC_FAULT;
    // Both flags are masked out and compared with one of them: the disc must be blank and, at the
    // same time, not protected.
    if ((media.flags & (FS_MEDIA_BLANK | FS_MEDIA_WRITE_PROTECTED)) != FS_MEDIA_BLANK)
        return ISO_WRITE_PROTECTED;
    if (media.block_size != iso_sector) return ISO_DISC_FAULT;
    // Capacity is in bytes and is rounded down to whole sectors. The gap of a CD isn't part of
    // `needed`, since it lies before sector 0.
    if (const std::uint64_t room = media.capacity / iso_sector; room < needed) {
        log_printf(LOG_DEBUG,
                   "ISO_BURN: No space on disk! (Spare block count %llu, Total Blocks Required "
                   "%u)\n",
                   static_cast<unsigned long long>(room), needed);
        return ISO_DISC_TOO_SMALL;
    }
    return ISO_OK;
}

int set_speed(dte &writer) {
    fs_disc_speed speed{.read = 0, .write = 8};
    const int answer = fs_device_ioctl(&writer, FS_CD_SET_SPEED, &speed);
    if (answer != 0) return report("ISO_BURN: Error on set_write_speed (status = %d)\n", answer);
    log_printf(LOG_DEBUG, "ISO_BURN: set_write_speed, set okay at %dx write speed\n", speed.write);
    return ISO_OK;
}

// One session with one track of data, which an empty buffer doesn't spoil.
int set_write_parameters(dte &writer, const fs_media_info &media) {
    const bool may_be_continued =
        media.disc_class == is_cd && (media.flags & FS_MEDIA_ERASABLE) != 0;
    std::array<std::uint8_t, 56> page{};
    page[2] = 0x42;
    // The two values differ in one bit, 0x40, which an erasable CD gets. Other CDs and every DVD
    // get 0x06.
    page[3] = may_be_continued ? 0x46 : 0x06;
    page[4] = 0x08;
    const int answer = fs_device_ioctl(&writer, FS_CD_WRITE_PARAMETERS, &page);
    return answer == 0
               ? ISO_OK
               : report("ISO_BURN: Error on cdrw_set_write_parameters (cdstat = %d)\n", answer);
}

// What a CD's drive has to know before it begins: the track and where it ends.
int send_cue_sheet(dte &writer, std::uint32_t sectors) {
    constexpr std::uint32_t per_second = 75;
    constexpr std::uint32_t per_minute = 60 * per_second;
    // The end is given as minutes, seconds and 75ths, counted from the start of the gap. For 10000
    // sectors it is 10150: 2 minutes (9000), 15 seconds (1125) and 25 sectors.
    const std::uint32_t end = sectors + gap_sectors;
    const auto place = [](std::uint32_t figure) { return static_cast<std::uint8_t>(figure); };
    // Four entries of eight bytes, each ending in minute, second and sector. The 2 in the track's
    // entry is the gap in seconds, 150 / 75, so it has to change along with gap_sectors.
    std::vector<std::uint8_t> sheet{0x41,
                                    0x00,
                                    0x00,
                                    0x01,
                                    0,
                                    0,
                                    0,
                                    0, // lead-in
                                    0x41,
                                    0x01,
                                    0x00,
                                    0x10,
                                    0,
                                    0,
                                    0,
                                    0, // the gap
                                    0x41,
                                    0x01,
                                    0x01,
                                    0x10,
                                    0,
                                    0,
                                    2,
                                    0, // the track
                                    0x41,
                                    0xAA,
                                    0x01,
                                    0x01,
                                    0,
                                    place(end / per_minute),
                                    place(end % per_minute / per_second),
                                    place(end % per_second)};
    return iso_status_of(fs_device_ioctl(&writer, FS_CD_CUE_SHEET, &sheet));
}

int begin_cd(dte &writer, std::uint32_t sectors) {
    if (const int status = send_cue_sheet(writer, sectors); status != ISO_OK) return status;
    constexpr std::int64_t gap = std::int64_t{gap_sectors} * iso_sector;
    // The gap ends right before byte 0, where the stream's data begins, so it is written at a
    // negative offset: 150 sectors of 2048 bytes start at -307200. A short count is a failure too,
    // as the track would not follow directly.
    const std::int64_t written = fs_device_write(&writer, -gap, gap, nullptr);
    if (written < 0) return iso_status_of(written);
    return written == gap ? ISO_OK : ISO_WRITE_ERROR;
}

int begin_dvd(dte &writer, std::uint32_t sectors) {
    // local_now has already added the offset, so the fields are those of the local clock although
    // gmtime_r splits them.
    const std::time_t now = local_now().seconds;
    std::tm fields{};
    gmtime_r(&now, &fields);
    if (const int answer = fs_device_ioctl(&writer, FS_CD_TIME_STAMP, &fields); answer != 0)
        return report("ISO_BURN: Error sending DVD timestamp (cdstat = %d)\n", answer);
    log_printf(LOG_DEBUG, "ISO_BURN: Reserving %u blocks on DVD\n", sectors);
    return iso_status_of(fs_device_ioctl(&writer, FS_CD_RESERVE, &sectors));
}

int prepare(dte &writer, std::uint32_t sectors) {
    fs_media_info media;
    // The disc is checked first because the later steps depend on what it is: `media` selects the
    // write parameters and then the way to begin. It is read only after check_disc succeeded; a
    // failed step skips the rest.
    int status = check_disc(writer, sectors, media);
    if (status == ISO_OK) status = set_speed(writer);
    if (status == ISO_OK) status = set_write_parameters(writer, media);
    if (status != ISO_OK) return status;
    return media.disc_class == is_dvd ? begin_dvd(writer, sectors) : begin_cd(writer, sectors);
}

// ---------------------------------------------------------------- the disc

// As long as it was when it was added.
int write_file(disc_stream &disc, const iso_node &file) {
    // The layout has fixed the size and the sector of each file by now, so exactly file.size bytes
    // must go out. A source that has grown is cut off there; an empty file writes no data.
    const posix::descriptor source(file.source, posix::RDONLY);
    std::uint32_t missing = file.size;
    while (missing > 0) {
        // Reads straight into the stream's free buffer space, and use() then accounts for the
        // bytes that really came. A short read is fine, the loop asks for the rest.
        const auto part = disc.room().first(std::min<std::size_t>(disc.room().size(), missing));
        const int count = source ? posix::read(source.fd(), part.data(), part.size()) : -1;
        // Zero means that the source has become shorter than it was when added. Going on would
        // move all later files away from their recorded sectors, so the burn ends here.
        if (count <= 0) {
            log_printf(LOG_DEBUG,
                       "ISO_BURN: Error during CD burn - unable to read source file %s\n",
                       file.source.c_str());
            return ISO_BAD_FILE;
        }
        missing -= static_cast<std::uint32_t>(count);
        if (const int status = disc.use(static_cast<std::size_t>(count)); status != ISO_OK)
            return status;
    }
    // Files start at a sector's beginning, so the rest of the last one is filled.
    return disc.fill_sector();
}

// The records written early on already name the sectors of the files that follow. Therefore this
// order, the system area, descriptors, path tables, folders, files and tail, has to agree with
// iso_lay_out.
int write_disc(disc_stream &disc, const iso_image &image, const iso_layout &layout) {
    const iso_date now = local_now();
    disc.put_zeros(std::size_t{iso_system_sectors} * iso_sector);
    iso_write_descriptors(disc, image, layout, now);
    iso_write_path_tables(disc, layout);
    for (const iso_node *folder : layout.folders) iso_write_folder(disc, *folder, now.utc_offset);
    // Files go out folder by folder in the order of the layout's list, and within a folder in the
    // order of its entries.
    for (const iso_node *folder : layout.folders)
        for (const auto &[name, each] : folder->entries)
            if (!each->is_folder)
                if (const int status = write_file(disc, *each); status != ISO_OK) return status;
    return disc.put_zeros(std::size_t{iso_tail_sectors} * iso_sector);
}

int burn(iso_image &image, const std::string &drive) {
    image.burn_progress = -1;
    const iso_layout layout = iso_lay_out(image);
    // Only the part before the colon names the device: "cdr0:" becomes "cdr0", and a name without
    // a colon stays whole.
    const fs_open_device writer(fs_device_open(drive.substr(0, drive.find(':')).c_str()));
    if (writer == nullptr) {
        log_printf(LOG_DEBUG, "ISO_BURN: Invalid drivename\n");
        return ISO_DRIVE_ERROR;
    }
    image.burn_progress = -2;
    if (const int status = prepare(*writer, layout.sectors); status != ISO_OK) return status;
    const std::int64_t start = timer_wall_seconds();
    disc_stream disc(*writer, image.burn_progress);
    int status = write_disc(disc, image, layout);
    // The stream is finished even after a failed write, but the first error is the one that is
    // kept.
    const int finished = disc.finish();
    if (status == ISO_OK) status = finished;
    log_printf(LOG_DEBUG,
               "ISO_BURN: Write process took %lld seconds. Now starting cache synchronise\n",
               static_cast<long long>(timer_wall_seconds() - start));
    image.burn_progress = -3;
    // The sync is also asked for after a failure, and its own status counts only when everything
    // before it went well.
    const int stored = iso_status_of(fs_device_ioctl(writer.get(), FS_DEV_SYNC));
    return status != ISO_OK ? status : stored;
}

} // namespace

int iso_image_burn(iso_image *image, const std::string &drive) {
    log_printf(LOG_DEBUG, "ISO_BURN: image burn, drive <%s>\n", drive.c_str());
    if (image == nullptr) return ISO_BAD_IMAGE;
    static os_mutex one_at_a_time("ISO_BURN"); // a second one would write into the same disc
    const os_mutex_guard hold(one_at_a_time);
    const int status = burn(*image, drive);
    // Reset after a failure as well, so 0 says only that no burn is running; the outcome is in the
    // status.
    image->burn_progress = 0;
    log_printf(LOG_DEBUG, "ISO_BURN: image burn, %s\n", iso_strerror(status));
    return status;
}
