// For tests: a managed NAND device in memory, "nand0", that can refuse a block and shows what a
// power cut at any write leaves.
#pragma once

#include "fs/devices/devices.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

namespace testing_nand {

// Keeps each block with its bytes, a version and whether it can be read, and serves device calls
// through a table of plain functions that find this object in the device's state. Accepted writes
// also go into a list. Starting from the copy that record() takes, after_cuts() plays this list
// again and yields the contents that a power cut could leave, which a test can put into blocks.
class memory_nand {
  public:
    explicit memory_nand(std::size_t count, std::uint32_t size = 34 * 512)
        : block_size(size), blocks(count, block{std::string(size, '\xFF'), 0, true}) {
        install();
    }
    ~memory_nand() { fs_device_uninstall("nand0"); }
    // The device has a bare pointer to this object, which therefore can't be copied.
    memory_nand(const memory_nand &) = delete;
    memory_nand &operator=(const memory_nand &) = delete;

    int install() {
        static constexpr blkdev_ops ops{
            .read = [](dte &device, std::int64_t offset, std::size_t count, void *buffer,
                       int) { return of(device).read(offset, count, static_cast<char *>(buffer)); },
            .write =
                [](dte &device, std::int64_t offset, std::size_t count, const void *buffer, int) {
                    return of(device).write(offset, count, static_cast<const char *>(buffer));
                },
            .ioctl = [](dte &device, std::uint32_t code,
                        void *argument) { return of(device).control(code, argument); },
        };
        return fs_device_install("nand0", {.type = FS_TYPE_NAND, .state = this}, ops);
    }

    struct block {
        std::string bytes;
        // 0 until the first write, then the number of that write, counted over the whole device.
        std::uint32_t version = 0;
        bool is_readable = true;
    };
    const std::uint32_t block_size;
    std::vector<block> blocks;
    std::uint32_t sequence = 1;
    int refused_block = -1; // for writes

    // Call this before the writes of interest and before after_cuts(), which needs the copy as its
    // starting point. Changes made to blocks directly afterwards are not in the list.
    void record() {
        before_ = blocks;
        writes_.clear();
    }
    std::size_t written() const { return writes_.size(); }

    // What a power cut before, during and after each recorded write leaves. A block that is being
    // written is half erased, or can't be read.
    std::vector<std::vector<block>> after_cuts() const {
        std::vector<std::vector<block>> states{before_};
        std::vector<block> now = before_;
        for (const auto &[number, written] : writes_) {
            block torn = written;
            // The front half has the new bytes and the rest is 0xFF: with 17408-byte blocks, from
            // byte 8704 on. The torn block already carries its new version.
            torn.bytes.replace(block_size / 2, block_size / 2, block_size / 2, '\xFF');
            for (const bool is_readable : {true, false}) {
                torn.is_readable = is_readable;
                now[number] = torn;
                states.push_back(now);
            }
            // Completed before the next write is torn, so that each state has all earlier writes
            // whole.
            now[number] = written;
            states.push_back(now);
        }
        return states;
    }

  private:
    static memory_nand &of(dte &device) { return *static_cast<memory_nand *>(device.info.state); }

    std::int64_t read(std::int64_t offset, std::size_t count, char *buffer) const {
        for (std::size_t done = 0; done < count;) {
            const std::size_t at = static_cast<std::size_t>(offset) + done;
            // Reading past the last block gives a short count, or 0 when it starts there.
            if (at / block_size >= blocks.size()) return static_cast<std::int64_t>(done);
            const block &from = blocks[at / block_size];
            // Fails the whole read, even when earlier blocks were already copied to the buffer.
            if (!from.is_readable) return -OS_EIO;
            // With 17408-byte blocks, 1000 bytes at 17000 are 408 from block 0 and 592 from block
            // 1.
            const std::size_t part = std::min(count - done, block_size - at % block_size);
            std::memcpy(buffer + done, &from.bytes[at % block_size], part);
            done += part;
        }
        return static_cast<std::int64_t>(count);
    }
    // Only whole blocks.
    std::int64_t write(std::int64_t offset, std::size_t count, const char *buffer) {
        const auto number = static_cast<std::size_t>(offset) / block_size;
        if (offset % block_size != 0 || count != block_size || number >= blocks.size())
            return -OS_EINVAL;
        // A refused write changes nothing: the block keeps its bytes, no version is used up and
        // nothing is recorded.
        if (static_cast<int>(number) == refused_block) return -OS_EIO;
        // A block that couldn't be read becomes readable again by being written.
        blocks[number] = {std::string(buffer, count), ++last_version_, true};
        writes_.emplace_back(number, blocks[number]);
        return static_cast<std::int64_t>(count);
    }
    int control(std::uint32_t code, void *argument) const {
        switch (code) {
        case FS_DEV_READY: return 0;
        case FS_DEV_GET_WINDOW: *static_cast<fs_window *>(argument) = {}; return 0;
        case FS_DEV_MEDIA:
            *static_cast<fs_media_info *>(argument) = {
                blocks.size() * block_size, block_size, block_size,
                FS_MEDIA_PRESENT | FS_MEDIA_READABLE | FS_MEDIA_WRITABLE};
            return 0;
        case FS_NAND_FORMAT: *static_cast<fs_nand_format *>(argument) = {sequence}; return 0;
        case FS_NAND_VERSIONS: {
            auto &versions = *static_cast<fs_nand_versions *>(argument);
            for (std::size_t i = 0; i < versions.numbers.size(); ++i)
                if (versions.first_block + i < blocks.size())
                    versions.numbers[i] = blocks[versions.first_block + i].version;
            return 0;
        }
        default: return -OS_ENOTSUP;
        }
    }

    std::vector<block> before_;
    std::vector<std::pair<std::size_t, block>> writes_;
    std::uint32_t last_version_ = 0;
};

} // namespace testing_nand
