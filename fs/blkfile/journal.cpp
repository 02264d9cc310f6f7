/*
 * Stores changes one behind the other after a header sector, each with a list of block numbers,
 * the blocks and a checksum. Reading starts at sector 1 and stops at the first change that doesn't
 * fit the generation, the expected number or its checksum. A restart raises the generation, which
 * makes the old changes void without erasing them. Reading has to come before a restart or an
 * append, because it finds the generation and the place to go on. Writes are synced before they
 * count as done.
 */
#include "fs/blkfile/journal.h"

#include "fs/paths/paths.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/numbers/numbers.h"
#include "runtime/threads/errors.h"

#include <algorithm>

namespace {

constexpr std::uint32_t header_magic = 0x4A4B4C42; // "BLKJ"
constexpr std::uint32_t change_magic = 0x434B4C42; // "BLKC"
constexpr std::size_t sector_size = sizeof(file_block);
constexpr std::uint32_t usual_sectors = 512;
constexpr std::uint32_t most_blocks = 1 << 16; // of one change

// The first sector, and the beginning of every change.
enum at : std::size_t {
    at_magic = 0,
    at_generation = 4,
    header_at_first_block = 8, // its checksum
    header_at_sum = 12,
    change_at_number = 8,
    change_at_blocks = 12,
    change_at_sum = 16, // of everything but this word
    change_at_list = 20,
};

std::size_t list_sectors(std::size_t blocks) {
    // Rounds up to whole sectors: 123 blocks need 20 + 492 = 512 bytes, one sector, and 124 need
    // two.
    return (change_at_list + 4 * blocks + sector_size - 1) / sector_size;
}

std::uint32_t sum_of(std::span<const std::uint8_t> change) {
    // Leaves out the word that holds the sum, so the result is the same before and after it is
    // filled in.
    const std::uint32_t parts[] = {
        crc32_buf(change.data(), change_at_sum),
        crc32_buf(change.data() + change_at_list, change.size() - change_at_list)};
    return crc32_buf(parts, sizeof parts);
}

} // namespace

int block_journal::put(std::uint32_t sector, std::span<const std::uint8_t> bytes) {
    // With the sync, success means that the drive has the bytes. The caller relies on this before
    // it overwrites blocks in the file.
    if (posix::lseek(file_.fd(), std::int64_t{sector} * sector_size, 0) < 0 ||
        posix::write(file_.fd(), bytes.data(), bytes.size()) != static_cast<int>(bytes.size()) ||
        posix::fsync(file_.fd()) < 0)
        return -(os_error() != 0 ? os_error() : OS_EIO);
    return 0;
}

bool block_journal::get(std::uint32_t sector, std::span<std::uint8_t> bytes) {
    return posix::lseek(file_.fd(), std::int64_t{sector} * sector_size, 0) >= 0 &&
           posix::read(file_.fd(), bytes.data(), bytes.size()) == static_cast<int>(bytes.size());
}

int block_journal::open(const std::string &path) {
    file_ = posix::descriptor(path, posix::RDWR | posix::CREAT);
    if (!file_) return file_.error();
    // At its full length from the beginning, so that changes move nothing but their own bytes.
    const std::int64_t length = posix::lseek(file_.fd(), 0, 2);
    if (length < 0) return -os_error();
    // Rounds down, so a sector cut short is written anew: 1000 bytes count as 1 sector, and 511
    // sectors of zeros follow it.
    const auto sectors = static_cast<std::uint32_t>(length / sector_size);
    if (sectors >= usual_sectors) return 0;
    return put(sectors, std::vector<std::uint8_t>((usual_sectors - sectors) * sector_size));
}

bool block_journal::read_change(std::vector<written_block> *written) {
    std::vector<std::uint8_t> change(sector_size);
    // The first sector alone tells how long the change is. Changes from before a restart may still
    // lie here intact, and only their generation gives them away.
    if (!get(next_sector_, change) || bytes::load_le32(&change[at_magic]) != change_magic ||
        bytes::load_le32(&change[at_generation]) != generation_ ||
        bytes::load_le32(&change[change_at_number]) != next_change_)
        return false;
    const std::uint32_t blocks = bytes::load_le32(&change[change_at_blocks]);
    // The checksum hasn't been tested yet, so the count may be garbage. The limit keeps the blocks
    // to be read at 32 MiB.
    if (blocks > most_blocks) return false;
    const std::size_t data = list_sectors(blocks) * sector_size;
    change.resize(data + blocks * sector_size);
    // Reads the whole change, first sector included. A change that was cut off while being written
    // fails here, and none of its blocks are handed out.
    if (!get(next_sector_, change) || bytes::load_le32(&change[change_at_sum]) != sum_of(change))
        return false;
    for (std::size_t i = 0; i < blocks; ++i) {
        written_block &each = written->emplace_back();
        each.number = bytes::load_le32(&change[change_at_list + 4 * i]);
        std::copy_n(&change[data + i * sector_size], sector_size, each.data.begin());
    }
    // Moves on only after a valid change, so at the end this is the place behind the last good
    // one.
    next_sector_ += static_cast<std::uint32_t>(change.size() / sector_size);
    ++next_change_;
    return true;
}

int block_journal::read(std::vector<written_block> *written, std::uint32_t *first_sum) {
    written->clear();
    file_block header;
    if (!get(0, header)) return -OS_EIO;
    generation_ = bytes::load_le32(&header[at_generation]);
    if (bytes::load_le32(&header[at_magic]) != header_magic ||
        bytes::load_le32(&header[header_at_sum]) != crc32_buf(header.data(), header_at_sum)) {
        // No valid header means an empty journal, not an error. The caller gets no changes, and
        // first_sum stays as it was.
        generation_ = fs_random32(); // unlike that of any change that lies here
        return 0;
    }
    next_sector_ = 1;
    next_change_ = 0;
    *first_sum = bytes::load_le32(&header[header_at_first_block]);
    // A damaged change ends the reading even if others lie behind it, because a later one must not
    // be applied without those before it.
    while (read_change(written)) {
    }
    return 0;
}

bool block_journal::has_room(std::size_t blocks) const {
    // An empty journal starts at sector 1 and takes up to 507 blocks: their list fills 4 sectors,
    // and 1 + 4 + 507 = 512.
    return next_sector_ + list_sectors(blocks) + blocks <= usual_sectors;
}

int block_journal::append(std::span<const block_change> changes) {
    const std::size_t data = list_sectors(changes.size()) * sector_size;
    std::vector<std::uint8_t> change(data + changes.size() * sector_size);
    bytes::store_le32(&change[at_magic], change_magic);
    bytes::store_le32(&change[at_generation], generation_);
    bytes::store_le32(&change[change_at_number], next_change_);
    bytes::store_le32(&change[change_at_blocks], static_cast<std::uint32_t>(changes.size()));
    for (std::size_t i = 0; i < changes.size(); ++i) {
        bytes::store_le32(&change[change_at_list + 4 * i], changes[i].number);
        std::ranges::copy(*changes[i].data, &change[data + i * sector_size]);
    }
    // Comes last, since it covers all the other fields, the list, the blocks and the zeros between
    // them.
    bytes::store_le32(&change[change_at_sum], sum_of(change));
    // After a failure the place and the number stay as they were, so the change doesn't count as
    // stored.
    if (const int status = put(next_sector_, change); status < 0) return status;
    next_sector_ += static_cast<std::uint32_t>(change.size() / sector_size);
    ++next_change_;
    return 0;
}

int block_journal::restart(const file_block &first_block) {
    file_block header{};
    bytes::store_le32(&header[at_magic], header_magic);
    // Going from generation 7 to 8 voids the changes of 7 with the write of one sector.
    bytes::store_le32(&header[at_generation], ++generation_);
    // Lets a later opening tell whether the file beside the journal is still the one it was
    // started for.
    bytes::store_le32(&header[header_at_first_block],
                      crc32_buf(first_block.data(), first_block.size()));
    bytes::store_le32(&header[header_at_sum], crc32_buf(header.data(), header_at_sum));
    next_sector_ = 1;
    next_change_ = 0;
    return put(0, header);
}
