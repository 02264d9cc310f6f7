// The part of a managed NAND device that keeps a RAM disk.
#pragma once

#include "fs/devices/devices.h"
#include "fs/nandram/superblock.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace nandram {

class backing {
  public:
    // From byte `start` on; nothing, with the reason in `status`, when the device can't keep a RAM
    // disk there.
    static std::optional<backing> open(const std::string &nand, std::int64_t start,
                                       std::int64_t length, int *status);

    const extent &place() const { return place_; }
    dte *device() const { return device_.get(); }
    std::uint32_t device_blocks() const { return device_blocks_; }

    // 0 or minus an error number.
    int read(std::uint32_t block, std::span<std::uint8_t> data) const;
    int write(std::uint32_t block, std::span<const std::uint8_t> data) const;
    int read_sequence(std::uint32_t *sequence) const;
    // The version numbers of a copy's data blocks.
    int read_versions(copy_number copy, std::vector<std::uint32_t> *versions) const;

  private:
    fs_open_device device_;
    extent place_;
    std::uint32_t device_blocks_ = 0;
};

} // namespace nandram
