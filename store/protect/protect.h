// What keeps video from being overwritten, and what erases it early: protection until a time,
// partitions reserved for archiving, the age limits, and the write-once range. For threads.
#pragma once

#include "store/realms/realms.h"
#include "store/writer/writer.h"

#include <cstdint>

// ---------------------------------------------------------------- protection

inline constexpr std::int64_t fs_protect_for_ever = -1;

// Protects what the primary domain recorded between two times until `expiry`; 0 to 2 clears the
// protection of partitions that lie wholly inside. What is protected longer stays so. An `end` in
// the future also protects what is recorded until then; an event whose end isn't known yet has a
// number for this, 0 at first, and what it asked for last holds.
enum fs_protect_result : int {
    FS_PROTECTED = 0,
    FS_PROTECT_NOTHING = -1, // lies there yet
    FS_PROTECT_PART = -2,    // the others are more than may be protected
    FS_PROTECT_FAILED = -3,  // the drive didn't take it
};
int fs_protect(std::uint32_t start, std::uint32_t end, std::int64_t expiry,
               std::uint32_t *own = nullptr);
int fs_count_protected();

// ---------------------------------------------------------------- reserved partitions

fs_partition_id fs_get_reserved_partition(int index); // {-1, -1} beyond the last
// Moves a control that was opened without `open_ahead` to the next reserved partition and tells its
// index, from 0 at first. 0 or -1.
int fs_open_next_reserved_partition(int *index, fs_write_control *wc);

// ---------------------------------------------------------------- record domains

// Whether each domain also records the other's cameras.
bool fs_failsafe_check();

// ---------------------------------------------------------------- write-once

// A run, since a time, in which the primary domain has begun so many partitions: recording doesn't
// go over them. Their number is kept in BOOT_WORD_RUN_COUNT from then on. Below 0 ends the run.
void fs_set_write_once(std::uint32_t since, int begun);
inline constexpr int fs_all_begun = 2147483647; // whatever lies in its time
// Recording may go over them after all, or not any more.
void fs_keep_write_once(bool is_kept);
// Partitions that it can still begin, counted up to `limit` (below 0: all); -999 without a run.
int fs_write_once_files_to_go(int limit);
fs_partition_id fs_write_once_start(); // where the primary domain writes now
