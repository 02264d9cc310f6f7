// How a blank disk is divided.
#pragma once

#include "drives/setup/setup.h"
#include "fs/partitions/partitions.h"

// `capacity` in bytes. A size of -1 is the rest of the disk.
partition_info drv_partition_plan(const std::string &device, const drv_config &config,
                                  std::int64_t capacity);
