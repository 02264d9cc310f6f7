// The RAM disk "DR0": a small, fast scratch device. What it holds is gone after a restart.
//
// For threads. The drive set-up installs it, resizes it through FS_RAM_RESIZE and puts a file
// system on it like on any disk.
#pragma once

#include "fs/devices/devices.h"

inline constexpr std::uint32_t FS_RAM_RESIZE = 0x40082200; // ram_disk_size

// 0 pages are 32 of 1 KiB. The contents are lost, whatever the new size is.
struct ram_disk_size {
    std::uint32_t pages = 0;
    std::uint32_t page_size = 0; // bytes, rounded up to whole sectors
};

// 0 or minus an error number. There is only disk 0; installing it again clears it.
int ram_disk_install(int disk_num);
