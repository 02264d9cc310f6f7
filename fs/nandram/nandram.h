// RAM disks that outlive the power: held in memory, and kept twice on a managed NAND device. What
// changed is stored once a minute at most, ten seconds after a flush and at once by FS_DEV_SYNC; a
// power cut leaves the disk as it was stored last, never a mixture.
//
// The partitions of a NAND device become such disks (fs/partitions). Functions return 0 or minus an
// error number. For threads.
#pragma once

#include "fs/devices/devices.h"

#include <cstdint>
#include <limits>
#include <string>
#include <vector>

// A part of the NAND device, in bytes. By default all of it.
struct nand_ramdisk_extent {
    std::int64_t start = 0;
    std::int64_t length = std::numeric_limits<std::int64_t>::max();
    bool operator==(const nand_ramdisk_extent &) const = default;
};

// "nandRAM0" is disk 0 of the device "nand0", "nandRAM0B" is disk 1.
std::string nand_ramdisk_name(const std::string &nand, int number);
inline constexpr int nand_ramdisk_most = 26; // on one NAND device

int nand_ramdisk_install(const std::string &nand, int number, const nand_ramdisk_extent &extent);

// The installed disks of a NAND device, also of one that has gone.
std::vector<std::string> nand_ramdisk_list(const std::string &nand);

// Control codes of these disks.
inline constexpr std::uint32_t FS_NAND_RAM_LOAD = 0x4018001F;   // nand_ramdisk_load
inline constexpr std::uint32_t FS_NAND_RAM_LOADED = 0x80180020; // nand_ramdisk_load

// Another extent brings other contents; the same one keeps them. Unloading stores what has changed,
// frees the memory and lets go of the NAND device: after an error the changes are lost.
enum nand_ramdisk_load_flags : std::uint32_t { NAND_RAM_UNLOAD = 0x1, NAND_RAM_DISCARD = 0x4 };
struct nand_ramdisk_load {
    std::uint32_t flags = 0;
    nand_ramdisk_extent extent;
};
