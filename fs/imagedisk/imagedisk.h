// Image files as disks of the device table: the cards and disks of the machine, and images that a
// test or a tool made.
//
// For threads. A flush returns when the host has the data on its own disk. A file "hdd0.health"
// beside the image says what the disk tells of its health.
#pragma once

#include "fs/devices/devices.h"

#include <string>

struct image_disk_info {
    std::uint32_t type = FS_TYPE_DISK | FS_TYPE_FIXED | 0x10000; // on the disks' own bus
    std::uint16_t unit = 0;
    std::uint32_t alignment = 4096; // preferred, in bytes
    std::string product = "IMAGE DISK";
};

// Installs the image under a device name. The file isn't made and keeps its size. 0 or minus an
// error number: -OS_ENOMEDIUM when it can't be opened.
int image_disk_install(const char *name, const std::string &path, const image_disk_info &info = {});

// The disks that are plugged into the machine: "hdd0" becomes the device "DH0". Cards come by their
// slots.
void image_disks_install_all();
