// What a RAM disk holds after a start: the copies on the NAND device are compared, and put together
// where a power cut or a bad block left them different.
#include "fs/nandram/memory.h"

#include "runtime/logger/logger.h"

#include <algorithm>
#include <new>
#include <optional>

namespace nandram {

namespace {

using version_numbers = std::vector<std::uint32_t>;

const char *name_of(copy_number copy) {
    return copy == primary ? "primary" : "mirror";
}

// Nothing is less than any number.
std::optional<std::uint64_t> write_count(const std::optional<superblock> &described) {
    return described ? std::optional(described->write_count) : std::nullopt;
}

std::optional<superblock> find_superblock(const backing &nand, copy_number copy,
                                          std::uint32_t sequence, std::uint32_t shift) {
    const std::uint32_t position = nand.place().superblock(copy) + shift;
    std::vector<std::uint8_t> block(nand.place().block_size);
    if (const int status = nand.read(position, block); status < 0) {
        log_printf(LOG_DEBUG,
                   "NAND_RAMDISK: read_superblock_info, read fail for superblock copy %u, status "
                   "%d\n",
                   copy, status);
        return std::nullopt;
    }
    if (const char *fault = find_fault(block, nand.place(), copy, position); fault != nullptr) {
        if (shift == 0)
            log_printf(LOG_DEBUG, "NAND_RAMDISK: verify_superblock_info, %s invalid for copy %u\n",
                       fault, copy);
        return std::nullopt;
    }
    superblock found = read_superblock(block, nand.place());
    if (found.format_sequence == sequence) return found;
    log_printf(LOG_DEBUG,
               "NAND_RAMDISK: read_superblock_info, superblock copy %u device format seq disagrees "
               "(%u expected %u)\n",
               copy, found.format_sequence, sequence);
    return std::nullopt;
}

} // namespace

struct found_copies {
    std::array<std::optional<superblock>, 2> described;
    std::array<version_numbers, 2> versions; // now
    bool are_displaced = false;

    bool has(copy_number copy, std::uint32_t block) const {
        return described[copy] && described[copy]->versions[block] == versions[copy][block];
    }
    copy_number newest() const {
        return write_count(described[mirror]) > write_count(described[primary]) ? mirror : primary;
    }
    bool is_new() const { return !described[primary] && !described[mirror]; }
    bool are_in_step() const {
        return !is_new() && write_count(described[primary]) == write_count(described[mirror]);
    }
};

namespace {

// A device that doesn't answer isn't taken for an empty one, whose blocks may be overwritten.
int find_copies(const backing &nand, found_copies &found) {
    std::uint32_t sequence = 0;
    int status = nand.read_sequence(&sequence);
    for (const copy_number each : both_copies)
        if (status == 0) status = nand.read_versions(each, &found.versions[each]);
    if (status < 0) return status;

    const auto find_at = [&](std::uint32_t shift) {
        return std::array{find_superblock(nand, primary, sequence, shift),
                          find_superblock(nand, mirror, sequence, shift)};
    };
    const auto newest_count = [](const auto &described) {
        return std::max(write_count(described[primary]), write_count(described[mirror]));
    };
    found.described = find_at(0);
    // Older units kept the superblocks one block further on, the last one in somebody else's part
    // of the device. They are read there and written where they belong.
    auto displaced = find_at(1);
    found.are_displaced = newest_count(displaced) > newest_count(found.described);
    if (found.are_displaced) found.described = std::move(displaced);
    return 0;
}

void tell(const found_copies &found) {
    if (found.are_displaced)
        log_printf(LOG_DEBUG,
                   "NAND_RAMDISK: legacy format detected, adjusting superblock address\n");
    if (found.is_new())
        log_printf(LOG_DEBUG,
                   "NAND_RAMDISK: assuming initial install of ramdisk, contents undefined\n");
    else if (!found.are_in_step())
        log_printf(LOG_DEBUG,
                   "NAND_RAMDISK: load_block_buffers, %s data copy newer than %s copy, which will "
                   "sync to it\n",
                   name_of(found.newest()), name_of(other(found.newest())));
}

} // namespace

int backed_memory::load() {
    bytes_.reset(new (std::nothrow) std::uint8_t[size()]());
    if (bytes_ == nullptr) return -OS_ENOMEM;
    found_copies found;
    if (const int status = find_copies(nand_, found); status < 0) return status;
    tell(found);
    for (const auto &each : found.described) {
        if (!each) continue;
        write_count_ = std::max(write_count_, each->write_count);
        read_count_ = std::max(read_count_.load(), each->read_count);
    }

    const std::uint32_t blocks = nand_.place().data_blocks();
    for (copy_state &each : copies_) each.lacks.assign(blocks, false);
    for (std::uint32_t number = 0; number < blocks; ++number) load_block(number, found);
    for (copy_state &each : copies_) {
        each.is_current = std::ranges::find(each.lacks, true) == each.lacks.end();
        each.needs_superblock |= found.are_displaced;
        // What a new disk happens to hold isn't worth storing.
        is_dirty_ |= each.needs_superblock && !found.is_new();
    }
    // The mirror's superblock has a free place to go to, the primary one's is still in use.
    if (found.are_displaced) {
        copies_[primary].is_current = true;
        copies_[mirror].is_current = false;
    }
    flush(); // what fails now is repeated
    return 0;
}

void backed_memory::load_block(std::uint32_t number, const found_copies &found) {
    const copy_number newest = found.newest();
    const bool elsewhere = !found.has(newest, number) && found.has(other(newest), number);
    const copy_number source = elsewhere ? other(newest) : newest;
    const copy_number spare = other(source);
    if (!found.has(source, number)) copies_[source].needs_superblock = true;
    if (!found.has(spare, number) || !found.are_in_step()) change(spare, number);

    const auto read = [&](copy_number copy) {
        const int status = nand_.read(nand_.place().data(copy) + number, block(number));
        if (status < 0)
            log_printf(LOG_DEBUG, "NAND_RAMDISK: read failed for block %u %s copy (status %d)\n",
                       number, name_of(copy), status);
        return status >= 0;
    };
    if (read(source)) return;
    if (read(spare)) {
        change(source, number);
        return;
    }
    log_printf(LOG_DEBUG, "NAND_RAMDISK: block %u, data is undefined\n", number);
    std::ranges::fill(block(number), std::uint8_t{0});
}

} // namespace nandram
