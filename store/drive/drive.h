// The drive below a folder, reached past its file system: whoever flushes it or reads from it this
// way doesn't keep others from their files.
#pragma once

#include "fs/devices/devices.h"

#include <string>

class store_drive {
  public:
    store_drive() = default;
    explicit store_drive(const std::string &path);
    explicit operator bool() const { return device_ != nullptr; }

    bool is_write_protected() const;
    // 0 when everything that was written before is on the medium, or minus an error number.
    int flush() const;
    // Whole sectors: 0 or minus an error number.
    int read(std::uint64_t address, std::size_t count, void *buffer) const;
    int clear_sector(std::uint64_t address) const;

  private:
    fs_open_device device_;
};
