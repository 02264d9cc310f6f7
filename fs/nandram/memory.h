// The contents of a RAM disk, with two copies on its NAND device.
//
// A power cut at any moment leaves one copy whole, with the contents of the last flush or of the
// one before it. So the only whole copy isn't touched before the other one is complete.
#pragma once

#include "fs/nandram/backing.h"
#include "runtime/sync/sync.h"

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

namespace nandram {

struct found_copies; // what a start finds on the device

class backed_memory {
  public:
    explicit backed_memory(backing nand) : nand_(std::move(nand)) {}

    // Reads the newest whole contents and brings a copy that is behind up to date. Once, before
    // everything else. -OS_ENOMEM, or what the device answered.
    int load();

    const backing &nand() const { return nand_; }
    std::size_t size() const {
        return std::size_t{nand_.place().data_blocks()} * nand_.place().block_size;
    }
    const std::uint8_t *bytes() const { return bytes_.get(); }

    // Without data it writes zeros. `readers` is held where bytes really change.
    void write(std::size_t offset, const void *data, std::size_t size, os_mutex &readers);
    void count_read() { ++read_count_; }
    std::uint64_t write_count() const { return write_count_; }
    std::uint64_t read_count() const { return read_count_; }

    // Stores what has changed. After an error it is still to be stored.
    int flush();

  private:
    struct copy_state {
        std::vector<bool> lacks; // by block
        bool needs_superblock = false;
        bool is_current = true; // it alone would give back what was stored last
    };

    std::span<std::uint8_t> block(std::uint32_t number) {
        const std::size_t size = nand_.place().block_size;
        return {&bytes_[number * size], size};
    }
    void change(copy_number copy, std::uint32_t number) {
        copies_[copy].lacks[number] = true;
        copies_[copy].needs_superblock = true;
    }
    void load_block(std::uint32_t number, const found_copies &found);
    int store(copy_number copy);
    int store_superblock(copy_number copy);

    backing nand_;
    std::unique_ptr<std::uint8_t[]> bytes_;
    std::array<copy_state, 2> copies_;
    bool is_dirty_ = false;
    std::uint64_t write_count_ = 0;
    std::atomic<std::uint64_t> read_count_{0};
};

} // namespace nandram
