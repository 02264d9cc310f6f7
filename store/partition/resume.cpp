// Going on with a file that holds records already.
#include "store/partition/partition.h"
#include "store/partition/walk.h"

#include <array>

namespace {

// Without a stored size, a record is believed when another one follows it, and what lies behind the
// recording is older.
std::vector<found_record> follow(const partition_file &file) {
    // A record up to a minute older than the one before still belongs to the recording. After one
    // at second 1000, one at 940 is taken, as 940 + 60 is not below 1000, and one at 939 ends the
    // search.
    constexpr std::uint32_t clock_may_step_back = 60;
    std::vector<found_record> found;
    record_walk records(file, file.length() - par_data_offset, false);
    while (const auto next = records.next()) {
        if (!found.empty() && next->info.seconds + clock_may_step_back < found.back().info.seconds)
            break;
        found.push_back(*next);
    }
    // The last one found has no believed follower, so it is given up and new records start at its
    // place. A single record leaves the list empty, and resume() then returns null.
    if (!found.empty()) found.pop_back();
    return found;
}

} // namespace

// The file is moved from only at the very end, so on null the caller still owns it.
std::unique_ptr<partition_writer> partition_writer::resume(std::unique_ptr<partition_file> &file,
                                                           bool beyond_size) {
    std::array<std::uint8_t, par_sector> first;
    const auto header = file->read(0, first) == 0 ? par_header_load(first) : std::nullopt;
    if (!header) return nullptr;
    auto writer = std::make_unique<partition_writer>(nullptr);
    os_guarded<partition_index> &index = *writer->index_;
    std::uint32_t end = par_first_record;

    const auto take = [&](const found_record &record) {
        writer->note(record.info);
        idx_insert(index.lock()->entries, record.entry);
        end = record.entry.offset + record.entry.length;
    };
    if (beyond_size) {
        for (const found_record &record : follow(*file)) take(record);
    } else if (header->sections[PAR_INDEX].offset != 0) {
        partition_contents contents;
        if (!partition_read(*file, &contents)) return nullptr;
        // This replaces the object that `index` refers to, so neither `index` nor `take` may be
        // used from here on.
        writer->index_ = contents.index;
        writer->growing_.lock()->data = contents.data;
        end = header->sections[PAR_DATA].size;
    } else {
        // The end becomes that of the last record that could be read, which may lie before the
        // stored size.
        record_walk records(*file, header->sections[PAR_DATA].size, true);
        while (const auto record = records.next()) take(*record);
    }
    const std::size_t count = writer->index_->lock()->entries.size();
    // hand_over() writes from the start of the sector in which the stored data ends, so that
    // sector's bytes have to be in memory again. With sectors of 512 bytes and an end of 1300,
    // these are the 276 bytes from 1024.
    std::vector<std::uint8_t> last_sector(end % par_sector);
    if (count == 0 || file->read(par_data_offset + end / par_sector * par_sector, last_sector) != 0)
        return nullptr;
    {
        const auto now = writer->growing_.lock();
        now->data.records = static_cast<std::uint32_t>(count);
        now->size = now->stored = end;
        now->waiting = std::move(last_sector);
    }
    const auto shared = writer->index_->lock();
    shared->readable = end;
    shared->is_growing = true;
    writer->file_ = std::move(file);
    return writer;
}
