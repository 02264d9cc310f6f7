/*
 * Notices changes of the disc, checks its descriptor and finds records by path. Callers hold the
 * volume's lock and call `check_disc` first, since the other methods rely on the root and sector
 * count it leaves behind. `find` goes down folder by folder through `find_in`, which steps over
 * the records with `next`. Names in the records point into the sector cache and hold until its
 * next read.
 */
#include "fs/iso9660/volume.h"

#include "fs/iso9660/iso9660.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"

#include <array>

namespace iso {

namespace {

constexpr std::uint32_t descriptor_sector = 16;

// Places in the descriptor.
enum : std::size_t {
    at_volume_size = 80,
    at_set_size = 120,
    at_block_size = 128,
    at_root = 156,
    at_structure_version = 881,
};

// Only discs with blocks of 2048 bytes that stand alone in their set are taken. The size may
// exceed the medium's by up to 150 sectors.
bool is_valid_descriptor(const sector_bytes &bytes, std::uint64_t medium_sectors) {
    // A disc that was written in one go ends before the gap behind its last track.
    constexpr std::uint32_t gap = 150;
    const std::string_view name = bytes::as_text(bytes).substr(1, 5);
    const std::uint32_t volume_size = bytes::load_le32(&bytes[at_volume_size]);
    const unsigned block_size = bytes::load_le16(&bytes[at_block_size]);
    const unsigned set_size = bytes::load_le16(&bytes[at_set_size]);
    if (bytes[0] == 1 && name == "CD001" && bytes[6] == 1 && block_size == sector_size &&
        volume_size <= medium_sectors + gap && set_size == 1 && bytes[at_structure_version] == 1)
        return true;
    log_printf(LOG_DEBUG,
               "ISO9660_FS: volume descriptor invalid, voldesc_type = %d, logical_block_size = %u, "
               "volume_size = %u <= %llu + 150 block_count, volume_set_size = %u\n",
               bytes[0], block_size, volume_size, static_cast<unsigned long long>(medium_sectors),
               set_size);
    return false;
}

} // namespace

int volume::check_disc() {
    fs_media_info media;
    int status = fs_device_ioctl(device_, FS_DEV_MEDIA, &media);
    const bool is_loaded = status == 0 && (media.flags & FS_MEDIA_PRESENT) != 0;
    // The usual case: the drive's counter hasn't moved, so nothing is read. Otherwise what was
    // kept of folders goes, even if the same disc turns out to have come back.
    if (has_disc_ && is_loaded && media.changes == changes_) return 0;
    sectors_.clear();
    last_found_ = {};
    if (status != 0) {
        log_printf(LOG_DEBUG, "ISO9660_FS: media_mount, IOC_GET_MEDIAINFO failed, cdstat = %d\n",
                   -status);
    } else if (!is_loaded) {
        log_printf(LOG_DEBUG, "ISO9660_FS: media_mount, no media loaded\n");
        status = -OS_ENOMEDIUM;
    } else if ((media.flags & FS_MEDIA_BLANK) != 0 || media.capacity == 0) {
        log_printf(LOG_DEBUG, "ISO9660_FS: media_mount, media is blank\n");
        status = -OS_EBADFORMAT;
    } else {
        status = read_disc(media.capacity / sector_size);
    }
    // After a failure the next call tries again, even if the counter stays the same.
    has_disc_ = status == 0;
    changes_ = media.changes;
    log_printf(LOG_DEBUG, "ISO9660_FS: media_mount() result %d\n", -status);
    return status;
}

int volume::read_disc(std::uint64_t medium_sectors) {
    sector_bytes descriptor;
    const std::int64_t count =
        fs_device_read(device_, std::int64_t{descriptor_sector} * sector_size, descriptor.size(),
                       descriptor.data());
    if (count != sector_size) {
        log_printf(LOG_DEBUG, "ISO9660_FS: sector read fail, cdstat = %d\n",
                   count < 0 ? static_cast<int>(-count) : OS_EIO);
        return count < 0 ? static_cast<int>(count) : -OS_EIO;
    }
    // The same disc came back: what is open on it stays open.
    if (bytes::as_text(descriptor) == identity_) return 0;
    // Cleared and counted before the checks: a disc that is refused also ends the files of the one
    // before, and a later return of that one gets a new number.
    identity_.clear();
    ++disc_number_;
    if (!is_valid_descriptor(descriptor, medium_sectors)) return -OS_EBADFORMAT;
    // Has to be set before `leads_on` looks at the root, which is measured against it.
    sector_count_ = bytes::load_le32(&descriptor[at_volume_size]);
    // 34 bytes are the fixed 33 and a name of one byte.
    const auto root = read_record(std::span(descriptor).subspan(at_root, 34));
    if (!root || !leads_on(*root) || root->name != std::string_view("\0", 1)) {
        log_printf(LOG_DEBUG, "ISO9660_FS: root directory record invalid\n");
        return -OS_EBADFORMAT;
    }
    root_ = root->data;
    identity_ = bytes::as_text(descriptor);
    return 0;
}

// Whether the record is a folder that can be searched: it must lie behind the descriptor and
// within the volume. With 100 sectors, a folder at 98 may have 4096 bytes, but 4097 would need
// sector 100, one too many. The sum has 64 bits so that it can't wrap round.
bool volume::leads_on(const record &each) const {
    return each.is_directory() && !each.is_interleaved && each.data.size != 0 &&
           each.data.start > descriptor_sector &&
           std::uint64_t{each.data.start} + sectors_of(each.data.size) <= sector_count_;
}

// Gives the record at the place and moves the place behind it: 1 with a record, 0 at the end, or
// minus an error number.
int volume::next(listing &place, record &found) {
    while (place.position < place.directory.size) {
        const auto sector = sectors_.read(place.directory.start + place.position / sector_size);
        if (sector.empty()) return -OS_EIO;
        const auto rest = sector.subspan(place.position % sector_size);
        if (rest[0] == 0) { // the others begin in the next sector
            // A record doesn't cross into another sector. From position 2000, a zero there skips
            // 48 bytes to 2048.
            place.position += static_cast<std::uint32_t>(rest.size());
            continue;
        }
        const auto here = read_record(rest);
        if (!here) return -OS_EIO;
        // At least 34 here, as `read_record` takes nothing shorter, so the loop always moves on.
        place.position += here->length;
        found = *here;
        return 1;
    }
    return 0;
}

// From the place on, then from the beginning: whoever reads a folder asks for its files in their
// order, and a large one would be searched from its beginning for each of them.
int volume::find_in(listing &place, std::string_view name, record &found) {
    const std::uint32_t start = place.position;
    // The first round runs to the folder's end, the second from 0 to where the search began. With
    // a start of 0 there is no second round.
    for (const std::uint32_t end : {place.directory.size, start}) {
        while (place.position < end) {
            const std::uint32_t here = place.position;
            const int status = next(place, found);
            if (status < 0) {
                place.position = 0;
                return status;
            }
            if (status == 0 || !iso_name_matches(found.name, name)) continue;
            // Back to the record found: asking for the same name again, as stat and then open do,
            // succeeds at the first record.
            place.position = here;
            return 0;
        }
        place.position = 0;
    }
    return -OS_ENOENT;
}

// The path is empty, for the root, or begins with '/'. Nothing here resolves "." or "..". On an
// error, `found` and `real` may already have changed.
int volume::find(std::string_view path, record &found, std::string *real) {
    found = {.data = root_, .flags = is_folder, .name = {}};
    for (int level = 0; !path.empty(); ++level) {
        path.remove_prefix(1); // the '/'
        const std::string_view name = path.substr(0, path.find('/'));
        path.remove_prefix(name.size());
        // The limit also keeps `level` within `last_found_`, which has one listing for each level.
        if (!leads_on(found) || level == deepest) return -OS_ENOENT;
        listing &place = last_found_[static_cast<std::size_t>(level)];
        // The same folder as last time goes on from its old place; another one starts at its
        // beginning.
        if (place.directory.start != found.data.start) place = {found.data};
        if (const int status = find_in(place, name, found); status < 0) return status;
        // Appended at once, because the search of the next folder may overwrite the sector that
        // holds the name.
        if (real != nullptr) real->append("/").append(found.name);
    }
    return 0;
}

} // namespace iso
