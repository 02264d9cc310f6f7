// The mark of exported and archived files: an MD5 digest over some of a file's bytes, by which a
// change is noticed later. Threads only.
#pragma once

#include <array>
#include <cstdint>

using watermark = std::array<std::uint8_t, 16>;

// Every `step`th byte counts, from the beginning of each block of 32 KiB. 0, or -1 when the file
// can't be read or there is no such step.
int watermark_hash_file(const char *path, int step, watermark *digest);
