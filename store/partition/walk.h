// Inside store/partition: finding a file's records without its index.
#pragma once

#include "store/partition/partition.h"

#include <cstdint>
#include <optional>
#include <vector>

// Gives pieces of a file that is looked at from its beginning to its end.
class file_window {
  public:
    explicit file_window(const partition_file &file) : file_(file) {}
    // Null when they can't be read. They stay until the next call.
    const std::uint8_t *get(std::uint64_t offset, std::size_t count);

  private:
    bool fill(std::uint64_t start, std::uint64_t size);

    const partition_file &file_;
    std::vector<std::uint8_t> bytes_;
    std::uint64_t start_ = 0;
};

struct found_record {
    record_info info;
    idx_entry entry;
};

// The records up to `end`, a place in the data section. With `skips_damage` it goes on behind what
// can't be read: only where all up to `end` belongs to one recording.
class record_walk {
  public:
    record_walk(const partition_file &file, std::uint32_t end, bool skips_damage)
        : window_(file), end_(end), skips_damage_(skips_damage) {}

    std::optional<found_record> next();

  private:
    std::optional<found_record> look();
    bool find_next();

    file_window window_;
    std::size_t count_ = 0;
    std::uint32_t end_;
    bool skips_damage_;
    std::uint32_t at_ = par_first_record;
};
