// Inside the MT9D131 driver: the sensor's registers, and the variables of its own firmware behind
// two of them. Every call takes the sensor's lock.
#pragma once

#include <cstdint>

namespace mt9d131 {

// The high byte of a register's number is its page. Reading gives -1 when the sensor is silent.
int read(unsigned number);
void write(unsigned number, unsigned value);

struct variable {
    std::uint8_t firmware_part;
    std::uint8_t offset;
    std::uint8_t size; // bytes: 1, 2 or 4
};
int get(const variable &which);
void set(const variable &which, int value);

inline constexpr variable sequencer_mode{1, 2, 1};
inline constexpr variable sequencer_command{1, 3, 1};
inline constexpr variable capture_mode{1, 32, 1};
enum command { preview = 1, refresh = 5, refresh_mode = 6 };

inline constexpr variable exposure_target{2, 6, 1};
inline constexpr variable lowest_index{2, 13, 1};
inline constexpr variable highest_index{2, 14, 1};
inline constexpr variable current_brightness{2, 28, 1};
inline constexpr variable exposure_index{2, 31, 1};
inline constexpr variable virtual_gain{2, 32, 2};
inline constexpr variable integration{2, 41, 2};

inline constexpr variable output_width{7, 3, 2};
inline constexpr variable output_height{7, 5, 2};
inline constexpr variable crop_width{7, 17, 2};
inline constexpr variable crop_height{7, 21, 2};

void add_commands();

} // namespace mt9d131
