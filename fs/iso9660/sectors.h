// Inside fs/iso9660: the sectors of directories that were read last.
#pragma once

#include "fs/devices/devices.h"
#include "fs/iso9660/records.h"

#include <array>
#include <cstdint>
#include <span>

namespace iso {

using sector_bytes = std::array<std::uint8_t, sector_size>;

// Guarded by its volume's lock.
class sector_cache {
  public:
    explicit sector_cache(dte *device) : device_(device) {}

    // Valid until the next read. Empty when the disc can't be read there.
    std::span<const std::uint8_t> read(std::uint32_t sector);
    void clear() { buffers_ = {}; }

  private:
    struct buffer {
        std::uint64_t last_used = 0; // 0: empty
        std::uint32_t sector = 0;
        sector_bytes bytes;
    };
    dte *device_;
    std::uint64_t clock_ = 0;
    std::array<buffer, 16> buffers_{};
};

} // namespace iso
