/*
 * Turns the description of one copy into a block of bytes and back, and checks a block that was
 * read. The block has a head at its start, with the versions of the data blocks, and a tail at its
 * end; `superblock_fits` makes sure that they don't overlap. Numbers are little-endian at fixed
 * offsets. A reader calls `find_fault` first, as `read_superblock` takes the bytes as they are.
 */
#include "fs/nandram/superblock.h"

#include "runtime/bytes/bytes.h"
#include "runtime/numbers/numbers.h"

#include <cstddef>

namespace nandram {

namespace {

constexpr std::uint32_t head_signature = 0x3173726E; // "nrs1"
constexpr std::uint32_t tail_signature = 0x4E525330;
constexpr std::uint32_t format_version = 1;

// From the start of the block.
enum head_offset : std::size_t {
    // These offsets and those of the tail are the format on the device: moving one makes stored
    // disks unreadable.
    head_signature_at = 0,
    head_version_at = 4,
    head_blocks_at = 8,
    sequence_at = 140,
    versions_at = 144,
};

// From the start of the tail, which ends with the block: what is there was written completely.
constexpr std::size_t tail_size = 188;
enum tail_offset : std::size_t {
    copy_at = 0,
    write_count_at = 4,
    read_count_at = 12,
    superblocks_at = 20, // of both copies
    data_at = 28,        // of both copies
    block_size_at = 36,
    blocks_at = 40,
    head_sum_at = 172,
    tail_sum_at = 176,
    tail_version_at = 180,
    tail_signature_at = 184,
};

std::uint32_t head_sum(const std::uint8_t *head, const extent &place) {
    return crc32_buf(head, 4 * (std::size_t{place.data_blocks()} + 1));
}
// Covers only the copy number, so it has one fixed value for each copy.
std::uint32_t tail_sum(const std::uint8_t *tail) {
    return crc32_buf(tail + copy_at, 4);
}

} // namespace

bool superblock_fits(const extent &place) {
    // A block of 1024 bytes leaves 1024 - 144 - 188 = 692 bytes, enough for 173 versions. A part
    // without data blocks passes too, so callers have to refuse that themselves.
    return versions_at + 4 * std::size_t{place.data_blocks()} + tail_size <= place.block_size;
}

void write_superblock(std::span<std::uint8_t> block, const extent &place, copy_number copy,
                      const superblock &contents) {
    std::uint8_t *const head = block.data();
    bytes::store_le32(head + head_signature_at, head_signature);
    bytes::store_le32(head + head_version_at, format_version);
    bytes::store_le32(head + head_blocks_at, place.data_blocks());
    bytes::store_le32(head + sequence_at, contents.format_sequence);
    // There has to be one version for each data block of `place`: the number isn't stored from
    // here, and a longer list would run into the tail.
    for (std::size_t i = 0; i < contents.versions.size(); ++i)
        bytes::store_le32(head + versions_at + 4 * i, contents.versions[i]);

    std::uint8_t *const tail = head + block.size() - tail_size;
    bytes::store_le32(tail + copy_at, copy);
    bytes::store_le64(tail + write_count_at, contents.write_count);
    bytes::store_le64(tail + read_count_at, contents.read_count);
    for (const copy_number each : both_copies) {
        // Both copies carry the positions of both, so the arrays are indexed by copy number:
        // primary first, mirror 4 bytes on.
        bytes::store_le32(tail + superblocks_at + 4 * each, place.superblock(each));
        bytes::store_le32(tail + data_at + 4 * each, place.data(each));
    }
    bytes::store_le32(tail + block_size_at, place.block_size);
    bytes::store_le32(tail + blocks_at, place.data_blocks());
    // The checksums come after the fields they are made from.
    bytes::store_le32(tail + head_sum_at, head_sum(head, place));
    bytes::store_le32(tail + tail_sum_at, tail_sum(tail));
    bytes::store_le32(tail + tail_version_at, format_version);
    bytes::store_le32(tail + tail_signature_at, tail_signature);
}

const char *find_fault(std::span<const std::uint8_t> block, const extent &place, copy_number copy,
                       std::uint32_t position) {
    const std::uint8_t *const head = block.data();
    const std::uint8_t *const tail = head + block.size() - tail_size;
    const auto has = [](const std::uint8_t *at, std::uint32_t value) {
        return bytes::load_le32(at) == value;
    };
    // Compares both ends first, so a block that never was a superblock, or was written in part, is
    // told apart from one with wrong fields.
    if (!has(head + head_signature_at, head_signature) ||
        !has(tail + tail_signature_at, tail_signature))
        return "superblock signatures";
    if (!has(tail + tail_sum_at, tail_sum(tail))) return "SUPER1 checksum";
    if (!has(tail + head_sum_at, head_sum(head, place))) return "SUPER0 checksum";
    if (!has(head + head_blocks_at, place.data_blocks())) return "SUPER0 block_count";
    if (!has(tail + block_size_at, place.block_size)) return "SUPER1 block_size";
    if (!has(tail + copy_at, copy)) return "SUPER1 mirror_num";
    // Compared with where the block was really read and not with `place`, so a superblock in
    // another position can pass if it names that position.
    if (!has(tail + superblocks_at + 4 * copy, position)) return "SUPER1 superblock_lba";
    if (!has(tail + data_at + 4 * copy, place.data(copy))) return "SUPER1 datablock_lba";
    return nullptr;
}

superblock read_superblock(std::span<const std::uint8_t> block, const extent &place) {
    const std::uint8_t *const tail = block.data() + block.size() - tail_size;
    superblock found;
    found.write_count = bytes::load_le64(tail + write_count_at);
    found.read_count = bytes::load_le64(tail + read_count_at);
    found.format_sequence = bytes::load_le32(block.data() + sequence_at);
    // Number i belongs to the block `place.data(copy) + i`. The count comes from `place`, which
    // `find_fault` has compared with the one in the head.
    for (std::uint32_t i = 0; i < place.data_blocks(); ++i)
        found.versions.push_back(bytes::load_le32(block.data() + versions_at + 4 * i));
    return found;
}

} // namespace nandram
