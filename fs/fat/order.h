// Every change that a power cut must not leave half done, in the order in which it goes to the
// medium. docs/formats/fat.md tells the same step by step.
//
//   growing    data, then the table, then the entry
//   shrinking  the entry, then the table
//   moving     the volume marked as in use, both entries marked, the new entry, the old one gone
//
// Between two steps the medium settles. So whatever stops the unit leaves at worst clusters that
// belong to nobody, which the checker takes back. Results are 0 or minus an error number.
#pragma once

#include "fs/fat/volume.h"

#include <cstdint>
#include <span>
#include <string_view>

namespace fat {

// The volume counts as in use from the first of these on until the last kind of work has ended. The
// medium knows before `begin_work` returns; what was done before `end_work` has to be settled.
[[nodiscard]] int begin_work(volume &drive, unfinished_work kind);
[[nodiscard]] int end_work(volume &drive, unfinished_work kind);

// So many bytes that would belong to nobody after a power cut are worth a check.
inline constexpr std::uint32_t worth_a_check = 1 << 20;

// What the table holds in memory goes to the medium.
[[nodiscard]] int write_table(volume &drive);
// The same, and it is safe there.
[[nodiscard]] int settle_table(volume &drive);

// The file's data, its new clusters and its entry, in this order. After it they survive anything.
[[nodiscard]] int store_file(volume &drive, node &file);
[[nodiscard]] int store_all_files(volume &drive);
// The same for a file that was made for later. A service that marks the volume makes thousands of
// them and is told at the end of its work that all are safe: until then the checker mends them, and
// nothing settles.
[[nodiscard]] int store_new_file(volume &drive, node &file);

// Before a file takes clusters, up to `length`: much of them would belong to nobody after a cut.
[[nodiscard]] int before_growing(volume &drive, const node &file, std::uint32_t length);
// After clusters were given back that no entry ever led to.
[[nodiscard]] int after_growing(volume &drive);

// The entry loses what lies behind `size`, and then the clusters become free.
[[nodiscard]] int shorten_file(volume &drive, node &file, std::uint32_t size);

// Makes the entry of an empty file.
[[nodiscard]] int create_file(volume &drive, directory &parent, std::string_view name,
                              std::uint8_t attributes, entry &made);
// Those before the first error stay.
[[nodiscard]] int create_directories(volume &drive, directory &parent,
                                     std::span<const std::string_view> names);
// The entry goes, and then its clusters become free.
[[nodiscard]] int remove_entry(volume &drive, directory &parent, const entry &gone);
// To another name, another directory or both. Nothing in between is ever missing.
[[nodiscard]] int move_entry(volume &drive, directory &from, const entry &old, directory &to,
                             std::string_view name);

} // namespace fat
