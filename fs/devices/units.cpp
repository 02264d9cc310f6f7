/*
 * Hands out unit numbers 0 to 63 in each of eight groups, one bit per number, without a lock.
 */
#include "fs/devices/devices.h"

#include <array>
#include <bit>
#include <cstdio>

namespace {

std::array<std::atomic<std::uint64_t>, 8> taken_units;

} // namespace

// Takes the lowest free number: with bits 1011 taken it gives 2 and leaves 1111. When another
// thread was faster, the exchange reloads the bits and the search starts again.
int fs_devnum_alloc(unsigned group) {
    if (group >= taken_units.size()) return -1;
    std::uint64_t taken = taken_units[group];
    int number = 0;
    do {
        number = std::countr_one(taken);
        // A full group; shifting by 64 would be undefined.
        if (number == 64) return -1;
    } while (!taken_units[group].compare_exchange_weak(taken, taken | std::uint64_t{1} << number));
    return number;
}

void fs_devnum_free(int number, unsigned group) {
    if (group < taken_units.size() && number >= 0 && number < 64)
        taken_units[group] &= ~(std::uint64_t{1} << number);
}

// The buffer needs 8 bytes; longer names are cut to 7 characters.
void fs_cd_device_name(char *buffer, int number) {
    std::snprintf(buffer, 8, "CD%d", number);
}
