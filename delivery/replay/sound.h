// The sound that was recorded of a channel, next to the pictures that are replayed.
#pragma once

#include "store/records/records.h"

#include <cstdint>
#include <span>
#include <vector>

struct fs_read_control;

class recorded_sound {
  public:
    explicit recorded_sound(int channel); // from 0
    ~recorded_sound();
    recorded_sound(const recorded_sound &) = delete;
    recorded_sound &operator=(const recorded_sound &) = delete;

    // The next record that begins until a little after the shown picture, so that players have some
    // in hand. Empty for none; it stays until the next call.
    std::span<const std::uint8_t> next(std::uint32_t seconds, std::uint32_t milliseconds);

  private:
    bool read(std::int64_t until);

    const int channel_;
    fs_read_control *const store_;
    std::int64_t place_ = 0;  // of the store's handle, in milliseconds; 0: none
    bool is_waiting_ = false; // the record in the buffer, for its time
    std::int64_t shown_ = 0;  // the last picture
    std::vector<std::uint8_t> buffer_;
};
