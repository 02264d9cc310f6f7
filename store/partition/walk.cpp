/*
 * Reads a data section's records one after another straight from the file and makes an index entry
 * for each. A walk examines the bytes at its position through a window of buffered sectors and
 * moves on by the record's length. When that fails it ends or, if it may skip damage, searches
 * byte by byte for a picture's first word. Pointers from the window hold only until the next
 * request, so a record's head is fetched after its lengths are known.
 */
#include "store/partition/walk.h"

#include "runtime/bytes/bytes.h"

#include <algorithm>

bool file_window::fill(std::uint64_t start, std::uint64_t size) {
    start_ = start;
    bytes_.resize(std::min(size, file_.length() - start));
    if (file_.read(static_cast<std::uint32_t>(start), bytes_) == 0) return true;
    // An empty window makes the next request read again instead of finding bytes of a failed read.
    bytes_.clear();
    return false;
}

const std::uint8_t *file_window::get(std::uint64_t offset, std::size_t count) {
    constexpr std::uint64_t usual = 128 * 1024;
    if (offset + count > file_.length()) return nullptr;
    if (offset < start_ || offset + count > start_ + bytes_.size()) {
        const std::uint64_t start = offset / par_sector * par_sector;
        // Whole sectors are read: 100 bytes at 1000 need 1024 bytes from 512.
        const std::uint64_t needed = (offset + count - start + par_sector - 1) & ~511ULL;
        // A bad sector further on is no reason to miss what lies before it.
        if (!fill(start, std::max(usual, needed)) && !fill(start, needed)) return nullptr;
    }
    return &bytes_[offset - start_];
}

std::optional<found_record> record_walk::look() {
    constexpr std::uint32_t longest_comment = 64 * 1024;
    const std::uint64_t start = std::uint64_t{par_data_offset} + at_;
    const auto info = record_examine(
        [&](std::uint64_t offset, std::size_t count) { return window_.get(start + offset, count); },
        end_ - at_);
    // A length of 0 would keep the walk in one place, and note() marks cameras in a mask of 64
    // bits.
    if (!info || info->length == 0 || info->camera < 0 || info->camera >= 64) return {};
    record_info indexed = *info;
    // An implausible length counts as no comment, but for the index entry only; the record's own
    // info keeps it.
    if (indexed.comment_length > longest_comment) indexed.comment_length = 0;
    const std::size_t head =
        info->type == record_type::picture ? pic_header_size + indexed.comment_length : 0;
    const std::uint8_t *const bytes = window_.get(start, head);
    if (bytes == nullptr) return {};
    return found_record{*info, idx_make(indexed, {bytes, head}, at_)};
}

// To the next place that looks like a picture's beginning.
bool record_walk::find_next() {
    while (++at_ < end_) {
        const std::uint64_t place = std::uint64_t{par_data_offset} + at_;
        const std::uint8_t *const bytes = window_.get(place, 4);
        // This goes to the sector's last byte, and the loop's increment to the next sector: from
        // 1000 to 1023, then 1024.
        if (bytes == nullptr)
            at_ += static_cast<std::uint32_t>(par_sector - 1 - place % par_sector);
        else if (const std::uint32_t word = bytes::load_le32(bytes);
                 word == PIC_VERSION || word == PIC_OLD_VERSION)
            return true;
    }
    return false;
}

std::optional<found_record> record_walk::next() {
    if (at_ >= end_ || count_ >= partition_most_entries) return {};
    auto found = look();
    while (!found && skips_damage_ && find_next()) found = look();
    if (!found) return {};
    ++count_;
    at_ += found->info.length;
    return found;
}
