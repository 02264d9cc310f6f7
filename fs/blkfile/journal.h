// Inside fs/blkfile: the journal, a file of sectors that takes up one change of several blocks
// after the other, and begins anew once all of them are in place.
#pragma once

#include "fs/posix/descriptor.h"

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

using file_block = std::array<std::uint8_t, 512>;

struct block_change {
    std::uint32_t number = 0;
    const file_block *data = nullptr;
};

// Errors are minus an error number.
class block_journal {
  public:
    // Makes one where there is none.
    int open(const std::string &path);

    // What the whole changes in it write, in their order, and the sum of the file's first block
    // before them.
    struct written_block {
        std::uint32_t number;
        file_block data;
    };
    int read(std::vector<written_block> *written, std::uint32_t *first_sum);

    bool has_room(std::size_t blocks) const;
    // Safe from a power cut on return.
    int append(std::span<const block_change> changes);
    // Forgets them all. The file with its present first block is safe.
    int restart(const file_block &first_block);

  private:
    int put(std::uint32_t sector, std::span<const std::uint8_t> bytes);
    bool get(std::uint32_t sector, std::span<std::uint8_t> bytes);
    bool read_change(std::vector<written_block> *written);

    posix::descriptor file_;
    std::uint32_t generation_ = 0;
    std::uint32_t next_sector_ = 1;
    std::uint32_t next_change_ = 0;
};
