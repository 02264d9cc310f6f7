// Free clusters: which one comes next, and how many there are.
//
// What is taken here isn't reachable from any directory yet, so it may go to the medium at any
// time. What is given back must no longer be reachable there.
#pragma once

#include "fs/fat/table.h"

#include <cstdint>
#include <optional>

namespace fat {

struct run {
    cluster first = 0;
    std::uint32_t count = 0;
    cluster end() const { return first + count; }
};

class free_space {
  public:
    free_space(medium &disk, fat_table &table) : disk_(disk), table_(table) {}

    // Reads the hints that FAT32 keeps in a sector of their own.
    void open(const layout &volume, const boot_record &boot);

    // Up to `wanted` clusters in a row, chained and ended. `last` is the file's last cluster or 0.
    // An empty run when the volume is full.
    int take(cluster last, std::uint32_t wanted, run &taken);
    // One for a directory, near a cluster of it or of its parent.
    int take_for_directory(cluster near, cluster &taken);
    // These, which must be free.
    int take_run(const run &wanted);
    // The first run of so many free clusters from `start` on; -OS_ENOSPC when there is none.
    int find_run(cluster start, std::uint32_t count, run &found);

    int give_back(cluster number);
    // The cluster and everything behind it.
    int give_back_chain(cluster first);

    // FAT32 keeps the number of free clusters in a sector of its own. It is only true there while
    // nobody changes the volume: before the first change it goes, so that nobody trusts a wrong one
    // after a power cut, and an unmount stores it again.
    int drop_stored_count();
    int store_count();

    std::optional<std::uint32_t> known() const;

    // A count that lets others work in between: what they take and give back below `position` is
    // corrected at the end.
    bool counting() const { return position_ != 0; }
    void count_reached(cluster position) { position_ = position; }
    void count_ended(std::optional<std::uint32_t> found);

  private:
    struct range {
        cluster begin, end;
    };
    int find(const range &where, cluster &found);
    template <std::size_t count>
    int find_in(const std::array<range, count> &ranges, cluster &found);
    void account(cluster number, int change);
    int write_info(std::uint32_t count);

    medium &disk_;
    fat_table &table_;
    layout volume_;
    cluster boundary_ = first_cluster; // directories are kept below, files above
    cluster next_ = first_cluster;     // where the search for a file's clusters begins
    cluster full_below_ = first_cluster;
    std::optional<std::uint32_t> known_;

    cluster position_ = 0;
    std::int64_t correction_ = 0;

    std::uint32_t info_sector_ = 0; // 0: none
    std::uint32_t info_position_ = 0;
    sector_buffer info_{};
};

} // namespace fat
