/*
 * Turns partition records into the bytes of a GPT header, an entries' array and a protective MBR,
 * and back, all in buffers that the caller reads and writes. For a new table, new_slot_count gives
 * the slots, build_entries fills them, and crc_of over that array has to be in entries_crc before
 * write_header runs. For loading, read_header vets the header alone, so comparing entries_crc with
 * the array falls to the caller before fill_from_entries. Tables count in units and the record in
 * bytes, so positions are multiplied by `unit` on the way in. Nothing is kept between calls.
 */
#include "fs/partitions/gpt.h"

#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <cstring>

#include <zlib.h>

namespace partitions {

namespace {

constexpr std::size_t crc_offset = 16;
constexpr std::size_t name_offset = 56;
// The name field has 36 units. Stopping at 35 leaves the last one zero, so a written name always
// ends.
constexpr std::size_t longest_name = 35;
constexpr std::uint64_t required_partition = 1; // attribute bit
constexpr std::uint32_t most_mbr_units = 0xFFFFFFFF;
// 2048 entries of 128 bytes. read_header refuses more, which bounds the array that a header can
// ask for.
constexpr std::size_t largest_array = 0x40000;

// The CRC covers its own field as zero, so the sum is taken over a copy and the caller's block
// stays as it is. `size` bytes must be readable at `block`, and at least 20 for the field itself.
std::uint32_t header_crc(const std::uint8_t *block, std::size_t size) {
    std::vector<std::uint8_t> copy(block, block + size);
    bytes::store_le32(&copy[crc_offset], 0);
    return crc_of(copy);
}

// Several GUIDs fall together here, so a type can't be turned back into the GUID it came from.
int type_of(const guid_record &type) {
    if (type == guid_basic_data || type == guid_reserved) return PART_FAT32;
    return type == guid_linux_data ? PART_LINUX : PART_OTHER;
}

// Each unit outside ASCII becomes one '*', so a character stored as a surrogate pair shows as two.
// The result is for showing: writing it back loses the original letters.
std::string narrow_name(const std::uint8_t *units) {
    std::string name;
    for (std::size_t i = 0; i < longest_name; ++i) {
        const std::uint16_t unit = bytes::load_le16(units + 2 * i);
        if (unit == 0) break;
        name += unit < 128 ? static_cast<char>(unit) : '*';
    }
    return name;
}

// Works byte by byte, so a two-byte UTF-8 letter becomes two stars. It writes no terminator and
// relies on the entry being zeroed beforehand.
void widen_name(std::uint8_t *units, const std::string &name) {
    for (std::size_t i = 0; i < std::min(name.size(), longest_name); ++i) {
        const auto letter = static_cast<unsigned char>(name[i]);
        bytes::store_le16(units + 2 * i, letter < 128 ? letter : '*');
    }
}

} // namespace

// The inner crc32 call with a null buffer yields zlib's starting value, which is also the result
// for empty data.
std::uint32_t crc_of(std::span<const std::uint8_t> data) {
    return static_cast<std::uint32_t>(
        crc32(crc32(0, nullptr, 0), data.data(), static_cast<uInt>(data.size())));
}

// Never fewer slots than entries, which build_entries needs. With 5 entries and no earlier slots
// the result is 128; a loaded table that had 256 keeps 256.
int new_slot_count(const partition_info &info) {
    return std::max({info.slots, static_cast<int>(info.entries.size()), gpt_least_entries});
}

// The headers themselves aren't compared, since own_unit and other_unit are meant to differ
// between two copies.
bool same_entries(const gpt_copy &a, const gpt_copy &b) {
    return a.header.entries == b.header.entries && a.header.entry_size == b.header.entry_size &&
           a.array == b.array;
}

// Fills only the first 512 bytes; on a device with larger blocks the caller has to clear the rest.
void write_header(std::uint8_t *block, const gpt_header &header) {
    std::memset(block, 0, gpt_header_size);
    std::memcpy(block, "EFI PART", 8);
    bytes::store_le32(block + 8, 0x00010000);
    // The stated size is the full 512 bytes, so the CRC takes in the zeros after byte 91.
    // read_header sums as many bytes as stand here, so this and the size given to header_crc must
    // change together.
    bytes::store_le32(block + 12, gpt_header_size);
    bytes::store_le64(block + 24, static_cast<std::uint64_t>(header.own_unit));
    bytes::store_le64(block + 32, static_cast<std::uint64_t>(header.other_unit));
    bytes::store_le64(block + 40, static_cast<std::uint64_t>(header.first_usable));
    bytes::store_le64(block + 48, static_cast<std::uint64_t>(header.last_usable));
    guid_to_disk(block + 56, header.disk);
    bytes::store_le64(block + 72, static_cast<std::uint64_t>(header.entries_unit));
    bytes::store_le32(block + 80, header.entries);
    bytes::store_le32(block + 84, header.entry_size);
    bytes::store_le32(block + 88, header.entries_crc);
    // Has to come last, as it sums the fields stored above.
    bytes::store_le32(block + crc_offset, header_crc(block, gpt_header_size));
}

std::optional<gpt_header> read_header(const std::uint8_t *block, std::size_t available,
                                      std::int64_t unit, const log_names &names) {
    const auto refuse = [&](const char *format, auto... values) {
        log_printf(LOG_DEBUG, format, names.prefix, values...);
        return std::nullopt;
    };
    // The signature has no terminator, so %8.8s keeps the log from running on into the block.
    if (std::memcmp(block, "EFI PART", 8) != 0)
        return refuse("%s: Incorrect header signature %8.8s\n",
                      reinterpret_cast<const char *>(block));
    const std::uint32_t size = bytes::load_le32(block + 12);
    // The last field ends at byte 92. The upper bound has to be checked before header_crc copies
    // that many bytes.
    if (size < 92 || size > available) return refuse("%s: Incorrect header size %u\n", size);
    gpt_header header;
    header.own_unit = static_cast<std::int64_t>(bytes::load_le64(block + 24));
    header.other_unit = static_cast<std::int64_t>(bytes::load_le64(block + 32));
    header.first_usable = static_cast<std::int64_t>(bytes::load_le64(block + 40));
    header.last_usable = static_cast<std::int64_t>(bytes::load_le64(block + 48));
    header.disk = guid_from_disk(block + 56);
    header.entries_unit = static_cast<std::int64_t>(bytes::load_le64(block + 72));
    header.entries = bytes::load_le32(block + 80);
    header.entry_size = bytes::load_le32(block + 84);
    header.entries_crc = bytes::load_le32(block + 88);
    // A header must name the unit it was read from, so the first copy's bytes found at the second
    // copy's place are refused even with a good CRC.
    if (header.own_unit != unit)
        return refuse("%s: Incorrect header My%s %lld, should be %lld\n", names.position,
                      static_cast<long long>(header.own_unit), static_cast<long long>(unit));
    const std::uint32_t crc = header_crc(block, size);
    if (bytes::load_le32(block + crc_offset) != crc)
        return refuse("%s: Incorrect header CRC 0x%X, should be 0x%X\n",
                      bytes::load_le32(block + crc_offset), crc);
    // Multiplied in 64 bits: two large 32-bit factors could otherwise wrap to a small product and
    // pass the limit.
    const std::uint64_t array = std::uint64_t{header.entries} * header.entry_size;
    if (header.entry_size < 72 || header.entry_size % 8 != 0 || header.entry_size > available ||
        header.entries == 0 || array > largest_array)
        return refuse("%s: Invalid PT entry size %u or invalid entry count %u\n", header.entry_size,
                      header.entries);
    return header;
}

std::optional<std::vector<std::uint8_t>> build_entries(const partition_info &info, int slots,
                                                       const usable_room &room,
                                                       const log_names &names) {
    const auto places = place(info.entries, room, names);
    if (!places) return std::nullopt;
    // `slots` must be at least the number of entries, as the loop indexes by entry. Zeroed slots
    // matter: a zero type marks a slot as unused, and names rely on the zeros after them.
    std::vector<std::uint8_t> array(static_cast<std::size_t>(slots) * gpt_entry_size);
    for (std::size_t i = 0; i < info.entries.size(); ++i) {
        const auto [first, count] = (*places)[i];
        if (count == 0) continue;
        const partition_entry &wanted = info.entries[i];
        std::uint8_t *entry = &array[i * gpt_entry_size];
        // Linux gets its own GUID only in a room with only_aligned. Elsewhere it is written as
        // basic data, which type_of reads back as PART_FAT32.
        guid_to_disk(entry, room.only_aligned && wanted.type == PART_LINUX ? guid_linux_data
                                                                           : guid_basic_data);
        // New on each build, so two builds of one record differ. Both copies of a table, and
        // entries_crc, need the same array.
        guid_to_disk(entry + 16, uuid_generate());
        bytes::store_le64(entry + 32, static_cast<std::uint64_t>(first));
        // The last unit is inclusive: 2048 units from 2048 end at 4095. fill_from_entries adds the
        // 1 back.
        bytes::store_le64(entry + 40, static_cast<std::uint64_t>(first + count - 1));
        // The bit can also come in through `attributes`; clearing `bootable` alone doesn't remove
        // it.
        bytes::store_le64(entry + 48,
                          wanted.attributes | (wanted.bootable ? required_partition : 0));
        widen_name(entry + name_offset, wanted.name);
    }
    return array;
}

namespace {

bool is_usable(const gpt_header &header, std::int64_t unit, const char *which,
               const log_names &names) {
    const auto refuse = [&](const char *relation, std::int64_t limit) {
        log_printf(LOG_DEBUG, "%s: Invalid %s %s (must be %s %lld)\n", names.prefix, which,
                   names.position, relation, static_cast<long long>(limit));
        return false;
    };
    if (unit < header.first_usable) return refuse(">=", header.first_usable);
    return unit <= header.last_usable || refuse("<=", header.last_usable);
}

} // namespace

// Entries keep their slot's index, so unused slots in the middle stay as empty entries and only
// those at the end are dropped; info.slots still tells the full count. One bad entry sets the
// status, but the others are filled in all the same.
int fill_from_entries(partition_info &info, const gpt_copy &table, std::int64_t unit,
                      std::int64_t absolute_start, const log_names &names) {
    const gpt_header &header = table.header;
    int status = 0;
    info.table = partition_table::gpt;
    info.disk = header.disk;
    info.slots = static_cast<int>(header.entries);
    info.entries.assign(header.entries, {});
    for (std::size_t i = 0; i < header.entries; ++i) {
        // Steps by the table's own entry size, which may not be 128. The array must hold entries
        // times entry_size bytes.
        const std::uint8_t *entry = &table.array[i * header.entry_size];
        const guid_record type = guid_from_disk(entry);
        if (guid_is_zero(type)) continue;
        const auto first = static_cast<std::int64_t>(bytes::load_le64(entry + 32));
        const auto last = static_cast<std::int64_t>(bytes::load_le64(entry + 40));
        partition_entry &found = info.entries[i];
        // The name runs from byte 56 to 128. With shorter entries, reading it would run into the
        // next slot or past the array.
        found.name = header.entry_size >= gpt_entry_size ? narrow_name(entry + name_offset) : "";
        found.guid = guid_from_disk(entry + 16);
        found.attributes = bytes::load_le64(entry + 48);
        log_printf(LOG_DEBUG, "%s: partition %d, start %s %llu, end %s %llu, attr 0x%llX\n\r",
                   names.prefix, static_cast<int>(i), names.position, 0ULL + first, names.position,
                   0ULL + last, 0ULL + found.attributes);
        log_printf(LOG_DEBUG, "%s: part name <%s>, guid %s, type %s\n", names.prefix,
                   found.name.c_str(), guid_to_text(found.guid).c_str(),
                   guid_to_text(type).c_str());
        // Worked out before the condition so that a bad start is logged even when the end is bad
        // too.
        const bool starts = is_usable(header, first, "start", names);
        if (!is_usable(header, last, "end", names) || !starts || last < first) {
            status = -OS_EBADFORMAT;
            continue; // the slot stays empty: nobody gets a window on nonsense
        }
        found.start = first * unit;
        found.absolute_start = found.start + absolute_start;
        found.size = (last - first + 1) * unit;
        found.type = type_of(type);
        found.bootable = (found.attributes & required_partition) != 0;
    }
    while (!info.entries.empty() && info.entries.back().size == 0) info.entries.pop_back();
    // Counts from first_usable at first. The second try below starts after the array: entries at
    // unit 2 taking 16384 bytes, in units of 512, put it at unit 34.
    find_hole(info, header.first_usable * unit, unit, names);
    // Linux's tools don't call the room before the first partition usable; nobody uses it either.
    if (info.hole_size == 0)
        find_hole(info, header.entries_unit * unit + round_up(std::ssize(table.array), unit), unit,
                  names);
    return status;
}

// Sets only the bytes it names. The caller hands in a block whose table is zeroed, or
// is_protective_mbr may refuse the leftovers in the state byte or the other three slots.
void write_protective_mbr(std::uint8_t *block, std::int64_t units) {
    std::uint8_t *entry = block + mbr_table;
    entry[2] = 2; // the second sector
    entry[4] = PART_GPT_PROTECTIVE;
    entry[5] = entry[6] = entry[7] = 0xFF;
    bytes::store_le32(entry + 8, 1);
    // The entry covers all but unit 0: 1000000 units give 999999. Larger disks are capped at what
    // 32 bits hold.
    bytes::store_le32(
        entry + 12, static_cast<std::uint32_t>(std::min<std::int64_t>(units - 1, most_mbr_units)));
    block[mbr_signature] = 0x55;
    block[mbr_signature + 1] = 0xAA;
}

bool is_protective_mbr(const std::uint8_t *block, std::int64_t units, const log_names &names) {
    const std::uint8_t *const signature = block + mbr_signature;
    if (signature[0] != 0x55 || signature[1] != 0xAA) {
        log_printf(LOG_DEBUG, "%s: Protective MBR signature invalid, sig[0] = %X, sig[1] = %X\n",
                   names.prefix, signature[0], signature[1]);
        return false;
    }
    const std::uint8_t *const entry = block + mbr_table;
    const std::uint32_t start = bytes::load_le32(entry + 8);
    const std::uint32_t size = bytes::load_le32(entry + 12);
    const std::int64_t expected = std::min<std::int64_t>(units - 1, most_mbr_units);
    // Many PCs write the largest number, however small the disk is.
    if (entry[0] != 0 || entry[4] != PART_GPT_PROTECTIVE || start != 1 ||
        (size != expected && size != most_mbr_units)) {
        log_printf(LOG_DEBUG,
                   "%s: PMBR partition invalid, state %d type 0x%X start_lba %u size_lba %u\n",
                   names.prefix, entry[0], entry[4], start, size);
        log_printf(LOG_DEBUG, "%s: (expected %d 0x%X 1 %lld)\n", names.prefix, 0,
                   unsigned{PART_GPT_PROTECTIVE}, static_cast<long long>(expected));
        return false;
    }
    // Real MBR partitions beside the protective entry make the table count as not protective.
    const auto type = [entry](std::size_t slot) { return entry[slot * mbr_entry_size + 4]; };
    if (type(1) == 0 && type(2) == 0 && type(3) == 0) return true;
    log_printf(LOG_DEBUG, "%s: Invalid entries in PMBR, type[1] 0x%X type[2] 0x%X type[3] 0x%X\n",
               names.prefix, type(1), type(2), type(3));
    return false;
}

} // namespace partitions
