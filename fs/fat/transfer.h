// The data of an open file. Counts, positions, or minus an error number.
#pragma once

#include "fs/fat/volume.h"

#include <cstddef>
#include <cstdint>

struct fs_region;

namespace fat {

inline constexpr std::uint64_t largest_file = 0xFFFFFFFF;

std::int64_t read_file(volume &drive, node &file, std::uint32_t position, void *buffer,
                       std::size_t length);
// All of it or nothing: -OS_ENOSPC leaves the file as it was.
std::int64_t write_file(volume &drive, node &file, std::uint32_t position, const void *buffer,
                        std::size_t length);

// Longer by `count` bytes, which hold whatever lies there. When the volume is too full the file
// takes what there is.
int extend_file(volume &drive, node &file, std::uint64_t count);
// Longer by clusters in a row, the first ones from the wanted place on. `address` is where they
// begin on the device, in bytes.
int extend_contiguous(volume &drive, node &file, std::uint64_t size, std::uint64_t wanted_address,
                      std::uint64_t &address);

std::uint64_t address_of(const volume &drive, cluster first);
// The number of pieces that the file lies in; as many are stored as there is room for.
std::int64_t list_extents(volume &drive, node &file, fs_region *regions, std::size_t capacity);

} // namespace fat
