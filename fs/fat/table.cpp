/*
 * Reads and changes entries of the allocation table through a small cache of pages, and gives all
 * three FAT types one form. get and put turn a cluster into a byte offset; at finds its page or
 * lets take load it, and stamps it as used and, for a put, as changed. Changed pages are written
 * to each copy of the table when their place is needed or when write_back runs. A pointer from at
 * holds only until another page comes in. close writes nothing, so write_back has to come first.
 */
#include "fs/fat/table.h"

#include "fs/fat/errors.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"

#include <algorithm>

namespace fat {

std::uint32_t raw_entry(kind type, const std::uint8_t *table, std::uint32_t number) {
    switch (type) {
    case kind::fat12: {
        // Two entries share three bytes: 4 starts at byte 6 and 5 at byte 7, so an odd one has its
        // lowest four bits in the upper half of its first byte.
        const unsigned pair = bytes::load_le16(table + number * 3 / 2);
        return number % 2 != 0 ? pair >> 4 : pair & 0xFFF;
    }
    case kind::fat16: return bytes::load_le16(table + number * 2);
    case kind::fat32: return bytes::load_le32(table + number * 4);
    }
    return 0;
}

// Lifts the special values of the short types to those of FAT32, so that callers compare with one
// set: 0xFF8 and 0xFFF8 both become 0x0FFFFFF8. The top four bits of a FAT32 entry aren't part of
// the number and are cut off.
cluster common_form(kind type, std::uint32_t raw) {
    if (type == kind::fat12 && raw >= 0xFF7) return raw | 0x0FFFF000;
    if (type == kind::fat16 && raw >= 0xFFF7) return raw | 0x0FFF0000;
    return raw & 0x0FFFFFFF;
}

void fat_table::open(medium &disk, const layout &volume) {
    disk_ = &disk;
    volume_ = volume;
    // Drops changed pages as well, so they have to be written before the table is opened again.
    pages_.clear();
    most_pages_ = std::min<std::size_t>(31, page_count());
    pages_.reserve(most_pages_);
    latest_ = 0;
}

std::uint32_t fat_table::page_count() const {
    return (volume_.fat_sectors + page_sectors - 1) / page_sectors;
}

std::uint32_t fat_table::offset_of(cluster number) const {
    return volume_.type == kind::fat12 ? number * 3 / 2
                                       : number * nibbles_per_entry(volume_.type) / 2;
}

// The result is wider than an entry, so a negative error can't be mistaken for a value. Entries 0
// and 1 can be read although they are no clusters.
std::int64_t fat_table::get(cluster number) {
    if (number > volume_.highest) return -OS_EBADFORMAT;
    const std::uint32_t offset = offset_of(number);
    const std::uint8_t *const low = at(offset, false);
    if (low == nullptr) return -OS_EIO;
    if (volume_.type == kind::fat16) return common_form(kind::fat16, bytes::load_le16(low));
    if (volume_.type == kind::fat32) return common_form(kind::fat32, bytes::load_le32(low));
    // The second byte may lie on another page, which may take the first one's place.
    const unsigned first = *low;
    const std::uint8_t *const high = at(offset + 1, false);
    if (high == nullptr) return -OS_EIO;
    const unsigned pair = first | unsigned{*high} << 8;
    return common_form(kind::fat12, number % 2 != 0 ? pair >> 4 : pair & 0xFFF);
}

int fat_table::put(cluster number, cluster value) {
    // Entry 1 may be written although it is no cluster; entry 0 may not.
    if (!volume_.holds(number) && number != 1) return -OS_EBADFORMAT;
    if (volume_.type == kind::fat12) {
        // Both bytes are there before the first one changes.
        if (get(number) < 0) return -OS_EIO;
        const int status = put_half(number, value, false);
        return status < 0 ? status : put_half(number, value, true);
    }
    std::uint8_t *const entry = at(offset_of(number), true);
    if (entry == nullptr) return -OS_EIO;
    if (volume_.type == kind::fat16) {
        bytes::store_le16(entry, static_cast<std::uint16_t>(value));
    } else {
        // The top four bits stay as they are on the medium, whatever `value` holds there.
        const std::uint32_t reserved = bytes::load_le32(entry) & 0xF0000000;
        bytes::store_le32(entry, reserved | (value & 0x0FFFFFFF));
    }
    return 0;
}

bool fat_table::lies_in_two_sectors(cluster number) const {
    // With 512-byte sectors cluster 341 is such a one: 341 * 3 / 2 is 511, so its second byte
    // begins the next sector.
    return volume_.type == kind::fat12 && offset_of(number) % sector_size == sector_size - 1;
}

int fat_table::put_half(cluster number, cluster value, bool second) {
    std::uint8_t *const half = at(offset_of(number) + (second ? 1 : 0), true);
    if (half == nullptr) return -OS_EIO;
    // The mask spares the neighbour's four bits. Writing 0xABC to cluster 5 makes the pair 0xABC0:
    // the first byte takes only its upper half, 0xC, and the second becomes 0xAB. For an even
    // cluster the second byte keeps its upper half.
    const bool odd = number % 2 != 0;
    const unsigned pair = odd ? (value & 0xFFF) << 4 : value & 0xFFF;
    const unsigned mask = odd ? 0xFFF0 : 0x0FFF;
    const unsigned shift = second ? 8 : 0;
    *half = static_cast<std::uint8_t>((*half & ~(mask >> shift)) | (pair >> shift & 0xFF));
    return 0;
}

// ---------------------------------------------------------------- pages

fat_table::page *fat_table::find(std::uint32_t number) {
    // Neighbouring entries mostly share a page, so the last hit is tried first. latest_ may point
    // past the end after an erase, hence the check of the size.
    if (latest_ < pages_.size() && pages_[latest_].number == number) return &pages_[latest_];
    const auto found = std::ranges::find(pages_, number, &page::number);
    if (found == pages_.end()) return nullptr;
    latest_ = static_cast<std::size_t>(found - pages_.begin());
    return &*found;
}

std::uint8_t *fat_table::at(std::uint32_t offset, bool to_change) {
    page *holder = find(offset / page_size);
    if (holder == nullptr) holder = take(offset / page_size);
    if (holder == nullptr) return nullptr;
    holder->used = ++uses_;
    // Once set, the mark outlives later reads and goes only when store has written the page.
    holder->changed |= to_change;
    return holder->bytes.data() + offset % page_size;
}

// The page comes in, in the place of the one that wasn't used for longest.
fat_table::page *fat_table::take(std::uint32_t number) {
    if (number >= page_count()) return nullptr;
    if (pages_.size() < most_pages_) {
        pages_.emplace_back();
        latest_ = pages_.size() - 1;
    } else {
        const auto oldest = std::ranges::min_element(pages_, {}, &page::used);
        // If the old page can't be written it keeps its place and its changes, and the new one
        // isn't loaded.
        if (oldest->changed && store(*oldest) < 0) return nullptr;
        latest_ = static_cast<std::size_t>(oldest - pages_.begin());
    }
    page &fresh = pages_[latest_];
    fresh.number = number;
    fresh.changed = false;
    if (load(fresh) >= 0) return &fresh;
    // A page that failed to load must not stay, or find would hand out its bytes under this
    // number.
    pages_.erase(pages_.begin() + static_cast<std::ptrdiff_t>(latest_));
    return nullptr;
}

std::uint32_t fat_table::sectors_of(const page &each) const {
    // The last page may reach beyond the table, so only the sectors that belong to it are counted.
    return std::min(page_sectors, volume_.fat_sectors - each.number * page_sectors);
}

int fat_table::load(page &into) {
    const std::uint64_t sector = volume_.fat_start + std::uint64_t{into.number} * page_sectors;
    const std::uint32_t count = sectors_of(into);
    const int status = disk_->read(sector, count, into.bytes.data());
    if (status >= 0 || volume_.fats < 2) return status;
    // The other copy is there for this; the first one is mended from it where it can be.
    if (disk_->read(sector + volume_.fat_sectors, count, into.bytes.data()) < 0) return status;
    // A failed repair doesn't fail the load, because the bytes from the other copy are good to
    // use.
    if (disk_->write(sector, count, into.bytes.data()) < 0) miniexec(minor_error::table_write);
    return 0;
}

int fat_table::store(page &from) {
    const std::uint64_t sector = volume_.fat_start + std::uint64_t{from.number} * page_sectors;
    for (unsigned copy = 0; copy < volume_.fats; ++copy) {
        const int status = disk_->write(sector + std::uint64_t{copy} * volume_.fat_sectors,
                                        sectors_of(from), from.bytes.data());
        if (status >= 0) continue;
        miniexec(minor_error::table_write);
        log_printf(LOG_DEBUG, "FATCACHE: Cache flush failed for FAT page %u\n", from.number);
        return status;
    }
    // Reached only when every copy is written. After an error the page stays changed, so a later
    // write_back tries all copies again.
    from.changed = false;
    return 0;
}

int fat_table::write_back() {
    int first_error = 0;
    // One failing page doesn't keep the others from being written; the first error is what the
    // caller gets.
    for (page &each : pages_) {
        const int status = each.changed ? store(each) : 0;
        if (first_error == 0) first_error = status;
    }
    return first_error;
}

bool fat_table::changed() const {
    return std::ranges::any_of(pages_, [](const page &each) { return each.changed; });
}

void fat_table::close() const {
    for (const page &each : pages_)
        if (each.changed)
            log_printf(LOG_DEBUG,
                       "FATCACHE: Warning - FAT close for %s without write-through of page %u\n",
                       disk_->device()->name, each.number);
}

void fat_table::drop_unchanged() {
    // What is unchanged can be read again from the medium, while changed pages exist only here.
    // The erase shifts positions, so latest_ starts over.
    std::erase_if(pages_, [](const page &each) { return !each.changed; });
    latest_ = 0;
}

} // namespace fat
