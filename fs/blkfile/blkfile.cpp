/*
 * Gives access to a file of blocks through a cache and stores changes as a group. Changing a block
 * only marks it in the cache; flush appends the marked blocks to the journal first and writes them
 * to the file afterwards, so an interrupted write can be repeated. Opening does that repeating
 * before it hands out the object. The journal is restarted only after the file has been synced,
 * because a restart gives up the changes it held. A failed flush sets has_failed_, which stops
 * further flushes and reads from the drive.
 */
#include "fs/blkfile/blkfile.h"

#include "runtime/logger/logger.h"
#include "runtime/numbers/numbers.h"
#include "runtime/threads/errors.h"

#include <algorithm>
#include <vector>

namespace {

constexpr std::size_t block_size = sizeof(file_block);
constexpr std::size_t most_cached = 8192;     // blocks, and those that are being changed
constexpr std::uint32_t read_at_once = 16;    // whoever reads one often wants its neighbours
constexpr std::uint32_t grown_at_once = 2048; // blocks

int last_error() {
    // A short write may leave no error number, and 0 would look like success.
    return os_error() != 0 ? -os_error() : -OS_EIO;
}

int write_at(int fd, std::uint32_t block, const void *data, std::size_t length) {
    if (posix::lseek(fd, std::int64_t{block} * block_size, 0) < 0) return last_error();
    return posix::write(fd, data, length) == static_cast<int>(length) ? 0 : last_error();
}

} // namespace

std::unique_ptr<blkfile> blkfile::open(const std::string &path, std::uint32_t blocks, bool *is_new,
                                       int *status) {
    std::unique_ptr<blkfile> made(new blkfile);
    posix::stat_record record;
    // Only a file that is surely missing is created. After another error from stat the opening
    // itself has to succeed or report.
    const bool is_missing = posix::stat(path.c_str(), &record) < 0 && os_error() == OS_ENOENT;
    made->file_ = posix::descriptor(path, posix::RDWR | (is_missing ? int{posix::CREAT} : 0));
    *status = made->file_.error();
    if (!made->file_) return nullptr;
    const std::int64_t length = posix::lseek(made->file_.fd(), 0, 2);
    // Rounds up, so that a block cut short still counts: 1000 bytes make (1000 + 511) / 512 = 2
    // blocks.
    made->blocks_ = static_cast<std::uint32_t>(
        (std::max<std::int64_t>(length, 0) + std::int64_t{block_size} - 1) / block_size);
    *is_new = length == 0; // also when the power went before it had any blocks
    *status = length < 0 ? last_error() : made->journal_.open(path + "_JNL");
    if (*status == 0) *status = made->finish_interrupted(*is_new);
    if (*status == 0 && *is_new) *status = made->grow(blocks);
    if (*status == 0) return made;
    // Keeps the destructor from restarting the journal, whose changes the next opening may still
    // need.
    made->has_failed_ = true;
    return nullptr;
}

// Changes that were not flushed are dropped here; begin_journal syncs only what has been written
// to the file.
blkfile::~blkfile() {
    // Whoever takes the file to another place needs the journal no longer.
    if (file_ && !has_failed_) static_cast<void>(begin_journal());
}

bool blkfile::is_alive() const {
    return !has_failed_ && posix::fcntl(file_.fd(), posix::F_GETFLAGS) >= 0;
}

// Somebody may have put another file in place. The cut may also have damaged the first block, which
// changes most: then others stand where the journal has put them.
bool blkfile::owns(std::span<const block_journal::written_block> written, std::uint32_t first_sum) {
    // A first block that can't be read counts as a match, so that the journal gets its chance to
    // replace it.
    const file_block *const first = read(0);
    if (first == nullptr || crc32_buf(first->data(), block_size) == first_sum) return true;
    // One block that stands as the journal has it is enough. Blocks of zeros prove nothing, since
    // a freshly made file is full of them.
    return std::ranges::any_of(written, [&](const block_journal::written_block &each) {
        const file_block *const block = read(each.number);
        return block != nullptr && *block == each.data && each.data != file_block{};
    });
}

// Blocks that the drive doesn't take are left as they are: one bad sector must not cost the others.
int blkfile::finish_interrupted(bool is_new) {
    std::vector<block_journal::written_block> written;
    std::uint32_t first_sum = 0;
    if (const int status = journal_.read(&written, &first_sum); status < 0) return status;
    if (is_new || !owns(written, first_sum)) written.clear();
    // The check of ownership has cached blocks as they were before the repair, and they would be
    // stale after the writes below.
    cache_.clear();
    // The order is that of the journal, so when a block was changed twice the later content wins.
    for (const auto &each : written)
        if (write_at(file_.fd(), each.number, each.data.data(), block_size) < 0)
            log_printf(LOG_ERROR, "BLKFILE: block %u can't be written\n", each.number);
        else
            blocks_ = std::max(blocks_, each.number + 1);
    return begin_journal();
}

// Once everything in it is in place and safe.
int blkfile::begin_journal() {
    // Has to come first: after the restart the old changes can't be read back, so the file must
    // hold them by then.
    if (posix::fsync(file_.fd()) < 0) return last_error();
    // An empty file leaves this at zeros, which is also what grow then writes, so the stored
    // checksum fits the new file.
    file_block first{};
    if (posix::lseek(file_.fd(), 0, 0) < 0) return last_error();
    posix::read(file_.fd(), first.data(), first.size());
    return journal_.restart(first);
}

// ---------------------------------------------------------------- reading

int blkfile::read_blocks(std::uint32_t first, std::uint32_t count) {
    std::array<std::uint8_t, read_at_once * block_size> data{};
    // For 16 blocks more than 7680 bytes must arrive, which is at least one byte of the last
    // block. What is missing of it stays zero.
    const int needed = static_cast<int>((count - 1) * block_size); // the file may end in a block
    if (posix::lseek(file_.fd(), std::int64_t{first} * block_size, 0) < 0 ||
        posix::read(file_.fd(), data.data(), count * block_size) <= needed)
        return last_error();
    for (std::uint32_t i = 0; i < count; ++i) {
        // A block already in the cache is kept, since it may carry changes that the drive doesn't
        // have yet.
        const auto [place, is_added] = cache_.try_emplace(first + i);
        if (is_added) std::copy_n(&data[i * block_size], block_size, place->second.data.begin());
    }
    return 0;
}

blkfile::cached *blkfile::find(std::uint32_t number) {
    if (const auto found = cache_.find(number); found != cache_.end()) return &found->second;
    if (number >= blocks_ || has_failed_) return nullptr;
    // Changed blocks must stay until they are flushed, so the cache can grow beyond its limit.
    // Dropping the others ends the life of pointers handed out earlier.
    if (cache_.size() >= most_cached)
        std::erase_if(cache_, [](const auto &each) { return !each.second.is_changed; });
    // Block 37 starts a read at 32. With 40 blocks in the file it covers 8 instead of 16. If a
    // neighbour can't be read, the block is tried alone.
    const std::uint32_t first = number - number % read_at_once;
    if (read_blocks(first, std::min(read_at_once, blocks_ - first)) < 0 &&
        read_blocks(number, 1) < 0)
        return nullptr;
    return &cache_.at(number);
}

const file_block *blkfile::read(std::uint32_t number) {
    const cached *const found = find(number);
    return found != nullptr ? &found->data : nullptr;
}

file_block *blkfile::change(std::uint32_t number) {
    cached *const found = find(number);
    if (found == nullptr) return nullptr;
    // The mark is set when the pointer is handed out, so the block is written even if the caller
    // alters nothing.
    found->is_changed = has_changes_ = true;
    return &found->data;
}

// ---------------------------------------------------------------- writing

int blkfile::put_in_place(std::span<const block_change> changes) {
    std::vector<std::uint8_t> run;
    for (std::size_t i = 0; i < changes.size(); ++i) {
        run.insert(run.end(), changes[i].data->begin(), changes[i].data->end());
        if (i + 1 < changes.size() && changes[i + 1].number == changes[i].number + 1) continue;
        const auto length = static_cast<std::uint32_t>(run.size() / block_size);
        // Neighbours go out in one write: for 7, 8, 9 and 40 the first run ends at 9 and starts at
        // 9 + 1 - 3 = 7, then 40 follows alone. This relies on sorted numbers.
        const int status =
            write_at(file_.fd(), changes[i].number + 1 - length, run.data(), run.size());
        if (status < 0) return status;
        run.clear();
    }
    return 0;
}

int blkfile::flush() {
    if (has_failed_) return -OS_EIO;
    if (!has_changes_) return 0;
    std::vector<block_change> changes;
    for (const auto &[number, each] : cache_)
        if (each.is_changed) changes.push_back({number, &each.data});
    // The map has no order, and put_in_place joins only neighbours in the list.
    std::ranges::sort(changes, {}, &block_change::number);
    // Restarting makes room because the sync in it secures the earlier changes. The journal must
    // have the new ones before the file is touched; the file itself needs no sync here, as the
    // journal can repeat the writes.
    int status = journal_.has_room(changes.size()) ? 0 : begin_journal();
    if (status == 0) status = journal_.append(changes);
    if (status == 0) status = put_in_place(changes);
    for (const block_change &each : changes) cache_.at(each.number).is_changed = false;
    has_changes_ = false;
    has_failed_ = status < 0;
    return status;
}

int blkfile::grow(std::uint32_t blocks) {
    static const std::vector<std::uint8_t> zeros(grown_at_once * block_size);
    const std::int64_t length = posix::lseek(file_.fd(), 0, 2);
    // Fills up a last block that is cut short: with 2 blocks and 1000 bytes, 24 zeros go to the
    // end, where the seek has left the position.
    const auto rest = static_cast<std::size_t>(std::int64_t{blocks_} * block_size - length);
    if (length < 0 || (rest != 0 && rest < block_size &&
                       posix::write(file_.fd(), zeros.data(), rest) != static_cast<int>(rest)))
        return last_error();
    while (blocks_ < blocks && !has_failed_) {
        // Growing from 64 to 3000 blocks takes writes of 2048 and 888. The journal isn't involved,
        // as new blocks hold nothing that could be lost.
        const std::uint32_t more = std::min(blocks - blocks_, grown_at_once);
        if (const int status = write_at(file_.fd(), blocks_, zeros.data(), more * block_size);
            status < 0)
            return status;
        blocks_ += more;
    }
    return !has_failed_ && posix::fsync(file_.fd()) == 0 ? 0 : last_error();
}
