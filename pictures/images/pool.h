// The records behind images. They are never given back to the system, so whatever a stale pointer
// leads to is still a record, and a second release is noticed.
#pragma once

#include "pictures/images/images.h"

#include <array>
#include <atomic>
#include <cstdint>
#include <map>
#include <mutex>
#include <string>

namespace images {

inline constexpr std::uint32_t magic = 0x25102007;

struct record : img_struct {
    std::atomic<int> holders{0}; // 0: free

    std::uint8_t *block = nullptr; // what the spans show
    pic_struct *header = nullptr;  // at the block's beginning once there is one
    pic_struct first_header{};     // until then

    std::mutex network_lock;
    std::atomic<bool> has_network_header{false};
    std::array<std::uint8_t, pic_header_size> network_header{};

    std::mutex shared_lock;
    std::map<std::uint64_t, std::string> shared; // its texts stay where they are
};

inline record &of(const img_struct *img) {
    // An img_struct is always the beginning of a record.
    return static_cast<record &>(const_cast<img_struct &>(*img));
}

// A free record, as it was left. Null when there is no memory.
record *take();
void give_back(record &img);

} // namespace images
