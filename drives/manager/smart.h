// Inside drives/manager: what a disk's SMART data say.
#pragma once

#include "fs/devices/devices.h"

#include <array>
#include <cstdint>
#include <cstdio>
#include <span>
#include <vector>

struct smart_attribute {
    int id = 0;
    std::uint16_t flags = 0;
    int value = 0;
    int worst = 0;
    std::array<std::uint8_t, 6> raw{}; // the most significant byte last
    int reserved = 0;

    std::uint64_t number() const;
};
std::vector<smart_attribute> smart_attributes(const fs_smart_data &data);

// 100 for a disk as new, 0 for one that is worn out.
int smart_health(const fs_smart_data &data);

// For people, in lines that end in "\r\n".
void smart_print(std::FILE *stream, const fs_smart_data &data);
