/*
 * Finds out how much room is free and where it lies by reading the allocation table from the
 * device in pieces of up to 64 KiB. Both questions share one loop, which reads a piece while the
 * drive is held and releases it while the piece is looked through, so callers must come with the
 * drive held. The total is kept in the drive's `space` and counted only if it isn't known there;
 * the regions are read anew for each call.
 */
#include "fs/fatdrive/scan.h"

#include "fs/api/api.h"
#include "fs/fat/fat.h"
#include "runtime/interrupts/interrupts.h"

#include <algorithm>
#include <vector>

namespace fat {

namespace {

// A piece of the table, straight from the device: the cache has better things to hold.
class table_piece {
  public:
    explicit table_piece(const layout &where) : where_(where), bytes_(size) {}

    // The entries from `begin` on, as many as fit.
    int read(volume &drive, cluster begin) {
        begin_ = begin;
        // Counted in half bytes because a FAT12 entry has three of them. On FAT32 the second piece
        // begins with entry 16384, which is sector 128.
        const std::uint32_t first = begin * nibbles_per_entry(where_.type) / 2 / sector_size;
        const std::uint32_t sectors = std::min(size / sector_size, where_.fat_sectors - first);
        return drive.disk.read(where_.fat_start + first, sectors, bytes_.data());
    }
    cluster end() const {
        // FAT12's whole table fits in.
        const std::uint32_t most = size * 2 / nibbles_per_entry(where_.type);
        return std::min(where_.highest + 1, begin_ + most);
    }
    template <typename visitor> void each(visitor visit) const {
        // The first two entries of the table belong to no cluster.
        for (cluster number = std::max(begin_, first_cluster); number < end(); ++number)
            visit(number, common_form(where_.type, raw_entry(where_.type, bytes_.data(),
                                                             number - begin_)) == free_cluster);
    }

  private:
    static constexpr std::uint32_t size = 64 * 1024;
    layout where_;
    std::vector<std::uint8_t> bytes_;
    cluster begin_ = 0;
};

// Calls `visit(cluster, is_free)` for every cluster, with the drive released, and `read(end)` with
// the drive held after each piece was read.
template <typename visitor, typename listener>
int scan_table(volume &drive, drive_hold &hold, listener read, visitor visit) {
    table_piece piece(drive.where);
    for (cluster begin = 0; begin <= drive.where.highest; begin = piece.end()) {
        // The pieces bypass the cache, so changes to the table must be on the device first. Others
        // may have made new ones while the drive was released, hence before each piece.
        if (const int status = write_table(drive); status < 0) return status;
        if (const int status = piece.read(drive, begin); status < 0) return status;
        // Told before the drive is released, so that `space` knows how far the count has come when
        // others change the table.
        read(piece.end());
        hold.without([&] { piece.each(visit); });
    }
    return 0;
}

} // namespace

std::int64_t free_bytes(volume &drive, drive_hold &hold) {
    // Somebody else's count is waited for with the drive released, or it could never go on.
    constexpr int ticks = 2;
    while (drive.space.counting()) hold.without([] { OS_SLEEP(ticks); });
    if (!drive.space.known()) {
        std::uint32_t found = 0;
        drive.space.count_reached(first_cluster);
        const int status = scan_table(
            drive, hold, [&](cluster end) { drive.space.count_reached(end); },
            [&](cluster, bool is_free) { found += is_free ? 1 : 0; });
        // Also needed after a failure, to end the count that others may be waiting for.
        drive.space.count_ended(status < 0 ? std::nullopt : std::optional(found));
        if (status < 0) return status;
    }
    // Asked again instead of using `found`, which knows nothing of changes made during the count.
    return std::int64_t{drive.space.known().value_or(0)} * drive.where.cluster_bytes();
}

std::int64_t free_regions(volume &drive, drive_hold &hold, fs_region *regions, std::size_t capacity,
                          std::uint64_t minimum) {
    // At least 1, so that the empty run between two used clusters isn't taken for a region.
    const std::uint64_t wanted = std::max<std::uint64_t>(minimum, 1);
    std::size_t found = 0;
    run current;
    const auto finish = [&] {
        const std::uint64_t length = std::uint64_t{current.count} * drive.where.cluster_bytes();
        if (length >= wanted) {
            if (found < capacity) regions[found] = {address_of(drive, current.first), length};
            // Counts beyond `capacity` too, so the caller learns how many regions there are.
            ++found;
        }
        current = {};
    };
    const int status = scan_table(
        drive, hold, [](cluster) {},
        [&](cluster number, bool is_free) {
            if (!is_free) return finish();
            if (current.count++ == 0) current.first = number;
        });
    // A run that reaches the last cluster has no used one behind it to finish it.
    finish();
    return status < 0 ? status : static_cast<std::int64_t>(found);
}

} // namespace fat
