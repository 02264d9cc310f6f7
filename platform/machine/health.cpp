/*
 * Builds a drive's 512-byte SMART block from its text file, which is read anew at each call.
 */
#include "platform/machine/health.h"

#include "platform/machine/machine.h"

#include <fstream>
#include <numeric>

namespace machine {

std::optional<std::array<std::uint8_t, 512>> smart_data(const std::string &drive) {
    std::ifstream file(home() + "/" + drive + ".health");
    if (!file) return std::nullopt;
    constexpr std::size_t most_attributes = 30, entry_size = 12;
    std::array<std::uint8_t, 512> data{0x10};
    unsigned attribute = 0;
    std::uint64_t value = 0;
    for (std::size_t i = 0; i < most_attributes && file >> attribute >> value; ++i) {
        // Entries of 12 bytes start at 2: the second at 14, the 30th at 350.
        std::uint8_t *entry = &data[2 + i * entry_size];
        entry[0] = static_cast<std::uint8_t>(attribute);
        entry[1] = 0x32;           // counted all the time
        entry[3] = entry[4] = 100; // the best mark, now and ever
        // Lowest byte first: 300 becomes 44, 1 and four zeros.
        for (unsigned byte = 0; byte < 6; ++byte)
            entry[5 + byte] = static_cast<std::uint8_t>(value >> 8 * byte);
    }
    // Makes all 512 bytes add up to 0 modulo 256; the last is still 0 while they are summed.
    data[511] = static_cast<std::uint8_t>(-std::accumulate(data.begin(), data.end(), 0));
    return data;
}

} // namespace machine
