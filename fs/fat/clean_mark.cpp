/*
 * Reads and sets the mark that tells whether a volume was left in order, in the boot sector's
 * state byte or, on FAT32, in table entry 1.
 */
#include "fs/fat/clean_mark.h"

namespace fat {

namespace {

constexpr cluster clean_bit = 0x08000000;
constexpr std::uint8_t in_use_bit = 0x01;

} // namespace

int read_clean_mark(fat_table &table, const boot_record &boot, bool &clean) {
    clean = (boot.state & in_use_bit) == 0;
    if (!boot.is_fat32()) return 0;
    const std::int64_t entry = table.get(1);
    // A failed read counts as not clean.
    clean = entry >= 0 && (entry & clean_bit) != 0;
    return entry < 0 ? static_cast<int>(entry) : 0;
}

int write_clean_mark(medium &disk, fat_table &table, boot_record &boot, bool clean) {
    if (!boot.is_fat32()) {
        // The record changes along with the medium, so a later store_boot writes the same state.
        boot.state =
            static_cast<std::uint8_t>(clean ? boot.state & ~in_use_bit : boot.state | in_use_bit);
        return disk.change_byte(0, boot_state_offset(boot), boot.state);
    }
    const std::int64_t entry = table.get(1);
    if (entry < 0) return static_cast<int>(entry);
    // The entry's other bits are kept.
    const auto value = static_cast<cluster>(clean ? entry | clean_bit : entry & ~clean_bit);
    const int status = table.put(1, value);
    return status < 0 ? status : table.write_back();
}

} // namespace fat
