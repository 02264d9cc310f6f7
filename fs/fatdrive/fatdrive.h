// FAT12, FAT16 and FAT32: the file-system type "FAT" of the file layer.
//
// Cards and disks written here can be read in any PC and the other way round. What was closed or
// flushed survives a power cut, and a cut at any other moment leaves a volume that mounts by itself
// (docs/formats/fat.md). Everything is reached through fs/posix and fs/api.
#pragma once

#include <cstdio>

// Once, at start-up.
void fat_filesys_register();

// The checker for a device, whether a volume on it is mounted or not; a mounted one waits
// meanwhile. Says what it does and mends on `out`. 0, or minus a number of fs/chkdsk/chkdsk.h.
int init_checkdisk(const char *device, std::FILE *out);
