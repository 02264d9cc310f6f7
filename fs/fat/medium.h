// The device below a volume, in sectors. Results are 0 or minus an error number.
#pragma once

#include "fs/devices/devices.h"
#include "fs/fat/boot.h"
#include "fs/fat/figure.h"

#include <cstdint>

namespace fat {

class medium {
  public:
    explicit medium(dte *device) : device_(device) {}

    int read(std::uint64_t sector, std::size_t count, void *buffer);
    // Without a buffer it writes zeros.
    int write(std::uint64_t sector, std::size_t count, const void *buffer);

    int change_byte(std::uint64_t sector, unsigned offset, std::uint8_t value);

    // What was written so far is on the medium when this returns, and so before anything that is
    // written later. The device may keep and reorder the writes in between as it likes.
    int settle();

    // After a transfer that failed because the device is gone, nothing is tried until the device
    // answers again.
    int check_alive();

    dte *device() const { return device_; }
    std::int64_t bytes_moved() const { return bytes_moved_; }

  private:
    int finish(std::int64_t moved, std::size_t count);

    dte *device_;
    bool lost_ = true; // until the first check
    bool unsettled_ = false;
    figure bytes_moved_;
};

} // namespace fat
