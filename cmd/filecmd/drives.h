// What the commands for disks share: devices by the names that operators use.
#pragma once

#include "fs/api/api.h"
#include "fs/devices/devices.h"

#include <cstdint>
#include <string>
#include <vector>

inline constexpr std::uint32_t any_storage = 0x10000000; // a type mask

// Every device of the type with its partitions below it.
std::vector<fs_device_record> devices_with_partitions(std::uint32_t type);
std::string mounted_at(const std::string &device);

// The device that an operator means by "/hdd0", "hdd0:" or "DH0"; empty when there is none.
std::string find_device(std::string name, std::uint32_t type = any_storage);
// Shows the devices, has one chosen and tells what is mounted from it. Empty without a choice.
std::string choose_device(std::uint32_t type);
bool confirm_twice(const char *question);

// What is mounted from the device or lies on it, deepest first.
std::vector<fs_mount_record> mounts_on(const std::string &device);
bool unmount_device(const std::string &device);
