/*
 * Reads partition files: the header leads to the data section and the index, and sections are
 * tested against the file's length before they are used. If the index is damaged, the records
 * themselves are walked and a new index is made from them. Blocks are read separately, each time
 * from the header on. The start time is taken from a bare descriptor, without opening a partition.
 */
#include "store/partition/partition.h"
#include "store/partition/walk.h"

#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <array>

namespace {

using sector = std::array<std::uint8_t, par_sector>;

// Offset 0 means that there is no such section, and a smaller one than a sector couldn't hold its
// own header. The size is compared with the length before it is subtracted, so nothing wraps.
bool lies_in(const partition_file &file, const par_section &section) {
    return section.offset != 0 && section.size >= par_sector && section.size <= file.length() &&
           section.offset <= file.length() - section.size;
}

std::optional<par_header> read_header(const partition_file &file) {
    sector first;
    return file.read(0, first) == 0 ? par_header_load(first) : std::nullopt;
}

// Entries come from the drive: what they say is used as offsets into the file.
bool makes_sense(const idx_entry &entry, const par_section &data) {
    // Offsets count from the start of the data section, whose first sector is its header. Only the
    // camera's low byte is limited to 64, because higher bits may be set too: 0x104 passes, 0x140
    // doesn't.
    return entry.offset >= par_first_record && entry.length >= layout_header_size &&
           entry.length <= data.size && entry.offset <= data.size - entry.length &&
           (entry.camera & 0xFF) < 64;
}

bool read_index(const partition_file &file, const par_header &header, partition_index &index) {
    const par_section &data = header.sections[PAR_DATA];
    const par_section &place = header.sections[PAR_INDEX];
    // Set before anything can fail, since an index made from the records needs it as well.
    index.readable = data.size;
    if (place.offset == 0) return true; // it is being written: there are no entries yet
    sector first;
    if (!lies_in(file, place) || file.read(place.offset, first) != 0) return false;
    const auto found = par_index_header_load(first);
    const idx_handler *const type = found ? idx_init(found->type) : nullptr;
    // The count is limited before it is multiplied, which keeps the product small. `lies_in` has
    // made sure that the section has at least a sector to subtract.
    if (type == nullptr || found->entry_size != type->size ||
        found->count > partition_most_entries ||
        found->count * type->size > place.size - par_sector)
        return false;
    std::vector<std::uint8_t> stored(found->count * type->size);
    if (file.read(place.offset + par_sector, stored) != 0) return false;

    index.entries.reserve(found->count);
    for (std::size_t at = 0; at < stored.size(); at += type->size) {
        const idx_entry entry = type->load(&stored[at]);
        // A bad entry costs only itself; the rest of the index is still used.
        if (makes_sense(entry, data)) index.entries.push_back(entry);
    }
    // Stable, so entries of the same time keep their stored order, as `idx_insert` would have it.
    std::ranges::stable_sort(index.entries, idx_is_before);
    return true;
}

} // namespace

bool partition_read(const partition_file &file, partition_contents *contents) {
    const auto header = read_header(file);
    if (!header || !lies_in(file, header->sections[PAR_DATA])) return false;
    sector first;
    if (file.read(header->sections[PAR_DATA].offset, first) != 0) return false;
    const auto data = par_data_header_load(first);
    if (!data) return false;
    contents->header = *header;
    contents->data = *data;
    contents->index = std::make_shared<os_guarded<partition_index>>("par_idx");
    const auto index = contents->index->lock();
    if (read_index(file, *header, *index)) return true;
    log_printf(LOG_DEBUG, "PARTITION: its index is damaged, looking for the records\n");
    index->entries.clear();
    // The walk finds records in the order of the file, which needn't be that of time, so each is
    // inserted at its place.
    record_walk records(file, header->sections[PAR_DATA].size, true);
    while (const auto record = records.next()) idx_insert(index->entries, record->entry);
    // Here no entries means failure, whereas a file without an index section was accepted above
    // with none.
    return !index->entries.empty();
}

std::vector<std::uint8_t> partition_read_block(const partition_file &file, par_section_type type) {
    const auto header = read_header(file);
    // Without a header the section has offset 0, which `lies_in` refuses, so the result is empty.
    const par_section place = header ? header->sections[type] : par_section{};
    sector first;
    if (!lies_in(file, place) || file.read(place.offset, first) != 0) return {};
    const auto block = par_block_header_load(type, first);
    if (!block || block->length > place.size - block->data_offset) return {};
    std::vector<std::uint8_t> data(block->length);
    // A failed read gives nothing rather than a block that is partly filled.
    if (file.read(place.offset + block->data_offset, data) != 0) data.clear();
    return data;
}

std::uint32_t partition_start_time(const std::string &path, int fd) {
    // Where `par_header_store` puts the start time.
    constexpr std::int64_t at_start_time = 8;
    if (stricmp(path_get_extension(path), "PAR") != 0) return 0;
    std::array<std::uint8_t, 4> time{};
    // The descriptor belongs to the caller, who may be in the middle of the file, so its position
    // is noted and put back whether or not the read succeeds.
    const std::int64_t place = posix::lseek(fd, 0, 1);
    posix::lseek(fd, at_start_time, 0);
    const int count = posix::read(fd, time.data(), time.size());
    posix::lseek(fd, place, 0);
    return count == static_cast<int>(time.size()) ? bytes::load_le32(time.data()) : 0;
}
