// Going on with a file that holds records already.
#include "store/partition/partition.h"

#include "runtime/logger/logger.h"

#include <algorithm>
#include <array>

namespace {

// Gives pieces of a file that is looked at from its beginning to its end.
class file_window {
  public:
    explicit file_window(const partition_file &file) : file_(file) {}

    const std::uint8_t *get(std::uint64_t offset, std::size_t count) {
        if (offset < start_ || offset + count > start_ + bytes_.size()) {
            start_ = offset / par_sector * par_sector;
            if (start_ >= file_.length()) return nullptr;
            const std::size_t wanted = std::max(usual, count + par_sector);
            bytes_.resize(std::min<std::uint64_t>(wanted, file_.length() - start_));
            if (offset + count > start_ + bytes_.size() ||
                file_.read(static_cast<std::uint32_t>(start_), bytes_) != 0) {
                bytes_.clear();
                return nullptr;
            }
        }
        return &bytes_[offset - start_];
    }

  private:
    static constexpr std::size_t usual = 128 * 1024;
    const partition_file &file_;
    std::vector<std::uint8_t> bytes_;
    std::uint64_t start_ = 0;
};

struct found_record {
    record_info info;
    idx_entry entry;
};

// The records up to `end`, a place in the data section.
class record_walk {
  public:
    record_walk(const partition_file &file, std::uint32_t end) : window_(file), end_(end) {}

    std::optional<found_record> next() {
        if (at_ >= end_) return {};
        const std::uint64_t start = std::uint64_t{par_data_offset} + at_;
        const auto info =
            record_examine([&](std::uint64_t offset,
                               std::size_t count) { return window_.get(start + offset, count); },
                           end_ - at_);
        if (!info || info->length == 0 || info->camera < 0 || info->camera >= 64) return {};
        record_info indexed = *info;
        if (indexed.comment_length > longest_comment) indexed.comment_length = 0;
        const std::size_t head =
            info->type == record_type::picture ? pic_header_size + indexed.comment_length : 0;
        const std::uint8_t *const bytes = window_.get(start, head);
        if (bytes == nullptr || ++count_ > partition_most_entries) return {};
        const found_record found{*info, idx_make(indexed, {bytes, head}, at_)};
        at_ += info->length;
        return found;
    }

  private:
    static constexpr std::uint32_t longest_comment = 64 * 1024;
    file_window window_;
    std::size_t count_ = 0;
    std::uint32_t end_;
    std::uint32_t at_ = par_first_record;
};

// Without a stored size, a record is believed when another one follows it, and what lies behind the
// recording is older.
std::vector<found_record> follow(const partition_file &file) {
    constexpr std::uint32_t clock_may_step_back = 60;
    std::vector<found_record> found;
    record_walk records(file, file.length() - par_data_offset);
    while (const auto next = records.next()) {
        if (!found.empty() && next->info.seconds + clock_may_step_back < found.back().info.seconds)
            break;
        found.push_back(*next);
    }
    if (!found.empty()) found.pop_back();
    return found;
}

} // namespace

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
        writer->index_ = contents.index;
        writer->growing_.lock()->data = contents.data;
        end = header->sections[PAR_DATA].size;
    } else {
        record_walk records(*file, header->sections[PAR_DATA].size);
        while (const auto record = records.next()) take(*record);
    }
    const std::size_t count = writer->index_->lock()->entries.size();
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
