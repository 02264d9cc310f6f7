// Lays a fresh FAT volume out on a whole device, with its parts where the medium likes them.
//
// A power cut at any moment leaves either no volume at all or an empty, whole one: the first sector
// is emptied first and written last.
#pragma once

#include "fs/fat/boot.h"
#include "fs/fat/medium.h"

#include <cstdint>
#include <optional>

namespace fat {

// `label` may be null or empty. Says how far it is on the calling thread's output. 0 or minus an
// error number.
int _rtfs_format(medium &disk, const char *label);

// ---------------------------------------------------------------- the plan

struct format_wish {
    const char *drive = ""; // for the log
    std::uint64_t sectors = 0;
    std::uint32_t alignment = 0; // what the medium prefers, in bytes
    unsigned fats = 2;
};

// Sizes and places, without names and numbers. Nothing for a device that is too small.
std::optional<boot_record> plan_volume(const format_wish &wish);

} // namespace fat
