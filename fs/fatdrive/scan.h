// How much is free, and where. Others use the drive while the table is being counted.
#pragma once

#include "fs/fatdrive/drives.h"

struct fs_region;

namespace fat {

// Minus an error number when the table can't be read.
std::int64_t free_bytes(volume &drive, drive_hold &hold);

// The number of free regions of at least `minimum` bytes; as many are stored as there is room for.
std::int64_t free_regions(volume &drive, drive_hold &hold, fs_region *regions, std::size_t capacity,
                          std::uint64_t minimum);

} // namespace fat
