// Dates and times as directory entries keep them: local time, in steps of two seconds.
#pragma once

#include <cstdint>
#include <ctime>

namespace fat {

struct dos_stamp {
    std::uint16_t date = 0;
    std::uint16_t time = 0;
};

dos_stamp rtfs_dos_now();

// Seconds since 1970 of the same figures, without regard to time zones; -1 after 2105.
std::int64_t rtfs_dos_to_time(dos_stamp stamp);

} // namespace fat
