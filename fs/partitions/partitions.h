// Partition tables, and the devices that partitions become: a disk "DH0" with two partitions brings
// "DH0A" and "DH0B" into the device table, each a window on the disk.
//
// Disks carry a GPT or an MBR; managed NAND devices pack a table of their own into whole blocks,
// and their partitions become RAM disks. Functions return 0 or minus an error number. For threads.
#pragma once

#include "fs/guid/guid.h"

#include <cstdint>
#include <string>
#include <vector>

enum class partition_table : int { none = 0, mbr = 1, gpt = 2 };

// The types that this unit makes or treats in a way of their own.
enum partition_type : int {
    PART_FAT32 = 12,
    PART_FAT16 = 14,
    PART_EXTENDED = 15,
    PART_LINUX = 131,
    PART_GPT_PROTECTIVE = 238,
    PART_OTHER = 255,
};

struct partition_entry {
    std::int64_t start = 0;          // bytes; on writing, 0 asks for a place
    std::int64_t absolute_start = 0; // on the physical medium
    std::int64_t size = 0;           // bytes; on writing, negative asks for the rest; 0: empty slot
    int type = 0;
    bool bootable = false; // in a GPT: required
    std::string device;    // the device that shows the partition; empty when there is none
    guid_record guid;      // GPT
    std::uint64_t attributes = 0;
    std::string name; // at most 35 characters
};

struct partition_info {
    partition_table table = partition_table::none;
    guid_record disk;
    int slots = 0;                        // of the table on the disk
    std::vector<partition_entry> entries; // by slot, up to the last used one
    // Unused room before the first partition.
    std::int64_t hole_start = 0;
    std::int64_t hole_size = 0;
};

// Reads the table; no device changes.
int read_partitions(const char *device, partition_info *info);
// Writes a new table. Everything on the device is lost.
int make_partitions(const char *device, const partition_info &info);
// Reads the table and brings the partitions' devices in line with it.
int load_partitions(const char *device, partition_info *info);
// Takes the partitions' devices out of use.
int unload_partitions(const char *device);
