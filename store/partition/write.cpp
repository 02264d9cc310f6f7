/*
 * Builds a partition file: records are collected in memory, handed to the drive in whole sectors,
 * and closed off with blocks, an index and a header. Adding a record changes the running totals,
 * the waiting bytes and the index, while the mark up to which the index may be read moves only
 * after a successful write. Totals and waiting bytes share one lock, the index has another, and
 * writes to the file happen with neither held. Closing hands over what waits first, since the
 * header takes its data size from that mark.
 */
#include "store/partition/partition.h"

#include "runtime/logger/logger.h"

#include <algorithm>
#include <array>

namespace {

// One sector for the header, then the entries, filled up to whole sectors.
constexpr std::uint32_t index_size(std::size_t entries) {
    return par_sector + par_round_up(static_cast<std::uint32_t>(entries * idx_stored_size));
}

// Room for a text, a database and an XML block without content, which write_blocks() places when
// it can't place more.
constexpr std::uint32_t empty_blocks = 3 * par_block_size(0);

} // namespace

partition_writer::partition_writer(std::unique_ptr<partition_file> file)
    : file_(std::move(file)), index_(std::make_shared<os_guarded<partition_index>>("par_idx")) {
    const auto index = index_->lock();
    index->readable = par_first_record;
    index->is_growing = true;
}

// ---------------------------------------------------------------- in memory

// Between the header and an index of so many entries, with room for empty blocks.
std::uint32_t partition_writer::room_for_data(std::size_t entries) const {
    // A partial sector at the file's end isn't counted, as write_blocks() puts the index before
    // it.
    const std::uint32_t length = file_->length() / par_sector * par_sector;
    const std::uint32_t taken = par_data_offset + index_size(entries) + empty_blocks;
    // The numbers are unsigned, so a file that is too short has to give 0 here instead of wrapping
    // round to a huge room.
    return length > taken ? length - taken : 0;
}

std::uint32_t partition_writer::free_space() const {
    const auto now = growing_.lock();
    const std::uint32_t room = room_for_data(now->data.records);
    const std::uint32_t used = par_round_up(now->size);
    return room > used ? room - used : 0;
}

bool partition_writer::has_room(std::uint32_t length, std::uint32_t reserved) const {
    // The sum is made in 64 bits, so a large length can't wrap and seem to fit. The
    // idx_stored_size is for the record's own entry.
    return entries() < partition_most_entries &&
           free_space() >= std::uint64_t{length} + reserved + idx_stored_size;
}

// The first record sets the start time and the latest one the end time, without comparing them.
// The camera must be 0 to 63 and the kind an index into `cameras`.
void partition_writer::note(const record_info &info) {
    const auto now = growing_.lock();
    par_data_header &data = now->data;
    if (data.records++ == 0) data.start_time = info.seconds;
    data.end_time = info.seconds;
    const auto kind = static_cast<unsigned>(info.kind);
    data.kinds |= 1U << kind;
    mask64_set_bit(data.cameras[kind], static_cast<unsigned>(info.camera));
}

// The record must be info.length bytes long: `size` grows by that length, and hand_over() works
// out from `size` how much of `waiting` belongs to the begun sector.
void partition_writer::add(const record_info &info, std::span<const std::uint8_t> record) {
    note(info);
    std::uint32_t offset = 0;
    {
        // The offset is taken and the bytes are appended under one lock, so the two belong
        // together.
        const auto now = growing_.lock();
        offset = now->size;
        now->waiting.insert(now->waiting.end(), record.begin(), record.end());
        now->size += info.length;
    }
    idx_insert(index_->lock()->entries, idx_make(info, record, offset));
}

std::uint32_t partition_writer::start_time() const {
    return growing_.lock()->data.start_time;
}
std::uint32_t partition_writer::end_time() const {
    return growing_.lock()->data.end_time;
}
std::uint32_t partition_writer::entries() const {
    return growing_.lock()->data.records;
}
std::size_t partition_writer::waiting_bytes() const {
    const auto now = growing_.lock();
    return now->size - now->stored;
}

mask64 partition_writer::cameras() const {
    // A camera that was noted with kinds 1, 4, 5 or 15 only is left out of the result.
    constexpr std::uint32_t no_pictures = 1U << 1 | 1U << 4 | 1U << 5 | 1U << 15;
    const auto now = growing_.lock();
    mask64 found = 0;
    for (unsigned kind = 0; kind < now->data.cameras.size(); ++kind)
        if (!mask32_test_bit(no_pictures, kind)) found |= now->data.cameras[kind];
    return found;
}

// ---------------------------------------------------------------- on the drive

int partition_writer::hand_over() {
    std::uint32_t before = 0;
    std::uint32_t size = 0;
    {
        const auto now = growing_.lock();
        if (now->size == now->stored) return 0;
        // It moves on together with `waiting`, so that both fit each other while the write runs
        // without the lock and add() may append. A failure sets it back.
        before = std::exchange(now->stored, now->size);
        size = now->size;
        moving_.clear();
        moving_.swap(now->waiting);
        // The last sector is written once more, with what follows.
        now->waiting.assign(moving_.end() - size % par_sector, moving_.end());
    }
    const std::size_t length = moving_.size();
    moving_.resize(par_round_up(static_cast<std::uint32_t>(length)));
    const int status = file_->write(par_data_offset + before / par_sector * par_sector, moving_);
    if (status == 0) {
        index_->lock()->readable = size;
        return 0;
    }
    const auto now = growing_.lock();
    now->stored = before;
    // The padding goes, and what was added during the write is put behind the old bytes. The copy
    // of the begun sector at the front of `waiting` is skipped, because `moving_` ends with the
    // same bytes.
    moving_.resize(length);
    moving_.insert(moving_.end(), now->waiting.begin() + size % par_sector, now->waiting.end());
    now->waiting.swap(moving_);
    return status;
}

int partition_writer::write_beginning() {
    std::array<std::uint8_t, par_sector> sector;
    par_data_header_store(growing_.lock()->data, sector);
    const int status = file_->write(par_data_offset, sector);
    return status == 0 ? write_header() : status;
}

int partition_writer::write_header() {
    std::array<std::uint8_t, par_sector> sector;
    par_header header;
    {
        const auto now = growing_.lock();
        header.start_time = now->data.start_time;
        header.end_time = now->data.end_time;
    }
    // No place is entered for the index here; resume() reads a stored index only when the header
    // has one.
    header.sections[PAR_DATA] = {par_data_offset, index_->lock()->readable};
    par_header_store(header, sector);
    return file_->write(0, sector);
}

// The stored form of an index, with its header.
static std::vector<std::uint8_t> encode(const std::vector<idx_entry> &entries) {
    std::vector<std::uint8_t> stored(index_size(entries.size()));
    par_index_header_store(
        {static_cast<std::uint32_t>(entries.size()), idx_stored_size, IDX_IN_ORDER},
        par_bytes(stored.data(), par_sector));
    for (std::size_t i = 0; i < entries.size(); ++i)
        idx_store(entries[i], &stored[par_sector + i * idx_stored_size]);
    return stored;
}

// Blocks, index and data header; `header` gets their places.
int partition_writer::write_blocks(const partition_blocks &blocks, par_header &header) {
    const std::vector<std::uint8_t> index = encode(index_->lock()->entries);
    const auto index_length = static_cast<std::uint32_t>(index.size());
    // The index ends with the file's last whole sector: a file of 10000 bytes gives 9728, and an
    // index of 1024 begins at 8704.
    const std::uint32_t index_at = file_->length() / par_sector * par_sector - index_length;
    header.sections[PAR_INDEX] = {index_at, index_length};

    std::vector<std::uint8_t> between;
    const std::uint32_t first = par_data_offset + par_round_up(header.sections[PAR_DATA].size);
    const auto place = [&](par_section_type type, std::span<const std::uint8_t> data) {
        const auto length = static_cast<std::uint32_t>(data.size());
        const auto at = static_cast<std::uint32_t>(between.size());
        const std::uint32_t end = at + par_round_up(par_block_size(length));
        // Nothing has been changed yet, so a smaller block can be tried after a refusal.
        if (first + end > index_at) return false;
        between.resize(end);
        par_block_header_store(type, length, par_bytes(&between[at], par_sector));
        std::ranges::copy(data, &between[at] + par_sector);
        header.sections[type] = {first + at, par_block_size(length)};
        return true;
    };
    if (!place(PAR_TEXT, blocks.text)) {
        log_printf(LOG_DEBUG, "PARTITION: no room for %zu bytes of text\n", blocks.text.size());
        place(PAR_TEXT, {});
    }
    place(PAR_DATABASE, {});
    if (!place(PAR_XML, blocks.xml)) place(PAR_XML, {});

    std::array<std::uint8_t, par_sector> sector;
    par_data_header_store(growing_.lock()->data, sector);
    int status = file_->write(par_data_offset, sector);
    if (status == 0 && !between.empty()) status = file_->write(first, between);
    return status == 0 ? file_->write(index_at, index) : status;
}

// Drops the entries whose records didn't reach the drive and takes the count from those left,
// which write_blocks() then stores in the data header.
void partition_writer::forget_waiting() {
    std::size_t kept = 0;
    {
        const auto index = index_->lock();
        std::erase_if(index->entries,
                      [&](const idx_entry &each) { return !index->can_read(each); });
        kept = index->entries.size();
    }
    growing_.lock()->data.records = static_cast<std::uint32_t>(kept);
}

int partition_writer::write_end(const partition_blocks &blocks) {
    par_header header;
    {
        const auto now = growing_.lock();
        header.start_time = now->data.start_time;
        header.end_time = now->data.end_time;
    }
    // This is the size that has reached the drive, which is less than all that was added when
    // records had to be given up.
    header.sections[PAR_DATA] = {par_data_offset, index_->lock()->readable};

    // The header makes the rest valid, so it comes when that is safe.
    int status = write_blocks(blocks, header);
    if (status == 0) status = flush();
    if (status == 0) {
        std::array<std::uint8_t, par_sector> sector;
        par_header_store(header, sector);
        status = file_->write(0, sector);
    }
    return status == 0 ? flush() : status;
}

// Unless it is the last try, a failure leaves the file open, and hand_over() puts bytes it
// couldn't write back, so the call can be repeated. On the last try the file is closed whatever
// happened, and records that couldn't be written are given up.
int partition_writer::close(const partition_blocks &blocks, bool is_last_try) {
    int status = hand_over();
    if (status != 0 && is_last_try) {
        forget_waiting();
        status = 0;
    }
    if (status == 0) status = write_end(blocks);
    index_->lock()->is_growing = false;
    if (status != 0 && !is_last_try) return status;
    // An earlier error is reported before one from closing.
    const int closed = file_->close();
    return status != 0 ? status : closed;
}
