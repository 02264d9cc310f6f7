/*
 * Turns the 1024-byte text that tells who owns a disk's partitions into a structure and back, and
 * disk names into addresses. Reading asks the shelf first and searches the start of the disk for a
 * copy only if the shelf has nothing to say; aoe_read_ownership then gives that copy back to the
 * shelf. Writing goes to the shelf and then to the copy, if the text names a suitable sector. No
 * state is kept between calls: each opens the device anew.
 */
#include "drives/aoemon/ownership.h"

#include "drives/services/services.h"
#include "fs/devices/devices.h"
#include "fs/partitions/partitions.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <charconv>
#include <cstring>

namespace {

// The length is given because the NUL is part of the signature; without it the view would end
// before that.
constexpr std::string_view signature("QV_AOE1\0", 8);
constexpr std::size_t text_size = 1024;
constexpr std::size_t head_size = 32;
constexpr std::size_t owner_size = 32;
// An entry is 4 bytes of time, 6 of address and 22 of name, which makes the 32 of owner_size.
constexpr std::size_t name_size = 22;
constexpr std::int64_t sector = 512;

// Treated like an empty text: the real one is looked for on the disk.
constexpr std::string_view kept_on_disk = "ABC";

template <typename Number> bool take_digits(std::string_view text, int base, Number &value) {
    const char *const end = text.data() + text.size();
    return std::from_chars(text.data(), end, value, base).ptr == end;
}

// Names come from the network, and are shown on consoles.
std::string printable(std::string_view text) {
    std::string shown(text.substr(0, text.find('\0')));
    std::ranges::replace_if(
        shown, [](char c) { return c < ' ' || c > '~'; }, '.');
    return shown;
}

struct room {
    std::int64_t start = 0;
    std::int64_t size = 0;
};
// An unreadable table gives a room of size 0, in which no copy fits.
room room_before_partitions(const std::string &device) {
    partition_info table;
    if (read_partitions(device.c_str(), &table) != 0) return {};
    return {table.hole_start, table.hole_size};
}

// Any other sector may belong to somebody's file.
bool is_place_for_copy(const std::string &device, std::uint32_t number) {
    constexpr std::uint32_t last = 128;
    // Even sectors from 2 to 128 are the places that find_copy looks at, 1024 to 65536 bytes into
    // the disk. The two have to agree, or a copy would be written that nobody finds.
    if (number == 0 || number > last || number % 2 != 0) return false;
    const room free = room_before_partitions(device);
    const std::int64_t start = number * sector;
    return start >= free.start &&
           start + static_cast<std::int64_t>(text_size) <= free.start + free.size;
}

// 0 also when there is none.
int find_copy(dte *device, aoe_text *found) {
    constexpr auto step = static_cast<std::int64_t>(text_size);
    std::string block(text_size, '\0');
    for (std::int64_t at = step; at <= 64 * step; at += step) {
        const auto moved = fs_device_read(device, at, block.size(), block.data());
        // A short read means the disk ends here, which is no error: there is just no copy.
        if (moved != step) return moved < 0 ? static_cast<int>(moved) : 0;
        const auto ownership = aoe_decode(block);
        // A copy has to name the place where it stands: one that says sector 2 counts only at byte
        // 1024. This passes over a text that merely lies about in other data.
        if (!ownership || ownership->copy_sector * sector != at) continue;
        *found = {block, true};
        break;
    }
    return 0;
}

fs_open_device open(const std::string &name, int *status) {
    fs_open_device device(fs_device_open(name.c_str(), status));
    if (device == nullptr)
        log_printf(LOG_DEBUG, "AOE_MON: Unable to open device %s for access\n", name.c_str());
    return device;
}

int write_text(const std::string &name, const std::string &text) {
    int status = 0;
    const fs_open_device device = open(name, &status);
    if (device == nullptr) return status;
    std::string written = text;
    status = fs_device_ioctl(device.get(), FS_DEV_WRITE_CONFIG, &written);
    if (status < 0) {
        log_printf(LOG_DEBUG, "AOE_MON: Unable to write configuration string to device %s\n",
                   name.c_str());
        return status;
    }
    // The text itself says where its copy belongs. With sector 0, or one that no longer lies
    // before the partitions, only the shelf keeps it, and that is a success.
    const auto ownership = aoe_decode(text);
    if (!ownership || !is_place_for_copy(name, ownership->copy_sector)) return 0;
    const auto moved =
        fs_device_write(device.get(), ownership->copy_sector * sector, text.size(), text.data());
    // A short write is an error even though the shelf already has the new text.
    if (moved == static_cast<std::int64_t>(text.size())) return 0;
    log_printf(LOG_DEBUG, "AOE_MON: Unable to write the copy of the string to device %s\n",
               name.c_str());
    return moved < 0 ? static_cast<int>(moved) : -OS_EIO;
}

} // namespace

// ---------------------------------------------------------------- addresses

std::string aoe_address::device() const {
    // 3 letters, 12 and 4 hex digits and 3 decimal ones make the 22 characters that of() expects.
    // Shelf 1, slot 2 ends in "0001002".
    std::string name = "AOE";
    for (const std::uint8_t byte : shelf_address) name += uint_to_hex_str(byte, 2);
    return name + uint_to_hex_str(shelf, 4) + int_to_dec_str(slot, 3);
}

std::optional<aoe_address> aoe_address::of(std::string_view device) {
    constexpr std::size_t length = 22;
    if (device.size() != length || !device.starts_with("AOE")) return std::nullopt;
    aoe_address found;
    bool is_good = true;
    for (std::size_t i = 0; i < found.shelf_address.size(); ++i)
        is_good &= take_digits(device.substr(3 + 2 * i, 2), 16, found.shelf_address.at(i));
    is_good &= take_digits(device.substr(15, 4), 16, found.shelf);
    is_good &= take_digits(device.substr(19, 3), 10, found.slot);
    return is_good ? std::optional(found) : std::nullopt;
}

bool aoe_address::is_valid() const {
    // Zeros are no address, and the lowest bit of the first byte marks a group address in
    // Ethernet, which no single shelf can have.
    return shelf_address != eeprom_mac{} && (shelf_address[0] & 1) == 0;
}

bool aoe_is_disk_name(const std::string &name) {
    const auto address = aoe_address::of(name);
    return address && address->is_valid();
}

// ---------------------------------------------------------------- the text

bool aoe_owner::is_free() const {
    return unit == eeprom_mac{};
}
bool aoe_owner::is_unusable() const {
    return std::ranges::all_of(unit, [](std::uint8_t byte) { return byte == 0xFF; });
}
bool aoe_owner::is_this_unit() const {
    return unit == eeprom_cal.eth0_mac;
}

// The count comes from the disk as a byte and can be up to 255; loops over the owners rely on this
// bound.
int aoe_ownership::partitions() const {
    return std::min(count, aoe_most_partitions);
}

std::string aoe_encode(const aoe_ownership &ownership) {
    std::string text(text_size, '\0');
    signature.copy(text.data(), signature.size());
    text[8] = static_cast<char>(ownership.partitions());
    std::memcpy(&text[10], ownership.writer.data(), ownership.writer.size());
    bytes::store_be32(&text[16], ownership.time);
    bytes::store_be32(&text[20], ownership.copy_sector);
    for (std::size_t i = 0; i < ownership.owners.size(); ++i) {
        const aoe_owner &owner = ownership.owners.at(i);
        char *const entry = &text[head_size + i * owner_size];
        bytes::store_be32(entry, owner.time);
        std::memcpy(entry + 4, owner.unit.data(), owner.unit.size());
        // At most 21 characters, so the zero-filled text leaves a NUL at the end.
        owner.name.copy(entry + 10, name_size - 1);
    }
    return text;
}

std::optional<aoe_ownership> aoe_decode(std::string_view text) {
    if (text.size() != text_size || !text.starts_with(signature)) return std::nullopt;
    aoe_ownership found;
    // Through an unsigned byte, because char may be signed: 200 would otherwise become -56.
    found.count = static_cast<std::uint8_t>(text[8]);
    std::memcpy(found.writer.data(), &text[10], found.writer.size());
    found.time = bytes::load_be32(&text[16]);
    found.copy_sector = bytes::load_be32(&text[20]);
    for (std::size_t i = 0; i < found.owners.size(); ++i) {
        aoe_owner &owner = found.owners.at(i);
        const std::string_view entry = text.substr(head_size + i * owner_size, owner_size);
        owner.time = bytes::load_be32(entry.data());
        std::memcpy(owner.unit.data(), &entry[4], owner.unit.size());
        // The name ends at the first NUL, or with the entry if there is none.
        owner.name = printable(entry.substr(10));
    }
    return found;
}

aoe_owner aoe_this_unit() {
    return {timer_wall_seconds(), eeprom_cal.eth0_mac,
            drive_calls.unit_name().substr(0, name_size - 1)};
}

// ---------------------------------------------------------------- on the disk

int aoe_read_text(const std::string &name, aoe_text *found) {
    int status = 0;
    const fs_open_device device = open(name, &status);
    if (device == nullptr) return status;
    found->text.clear();
    status = fs_device_ioctl(device.get(), FS_DEV_READ_CONFIG, &found->text);
    if (status < 0) {
        log_printf(LOG_DEBUG, "AOE_MON: Unable to read configuration string from device %s\n",
                   name.c_str());
        return status;
    }
    if (!found->text.empty() && found->text != kept_on_disk) return 0;
    return find_copy(device.get(), found);
}

std::optional<aoe_ownership> aoe_read_ownership(const std::string &device, int *status) {
    aoe_text found;
    *status = aoe_read_text(device, &found);
    if (*status < 0) return std::nullopt;
    // Whether the shelf takes it back doesn't matter here: the owners are known from the copy
    // either way.
    if (found.is_copy) write_text(device, found.text);
    auto ownership = aoe_decode(found.text);
    // An empty text ends up here too, so callers can tell a disk without our text from one that
    // doesn't answer.
    if (!ownership) *status = -OS_EBADFORMAT;
    return ownership;
}

// Takes a copy, so the caller's writer and time stay as they were.
int aoe_write_ownership(const std::string &device, aoe_ownership ownership) {
    ownership.writer = eeprom_cal.eth0_mac;
    ownership.time = timer_wall_seconds();
    return write_text(device, aoe_encode(ownership));
}

std::uint32_t aoe_choose_copy_sector(const std::string &device) {
    constexpr auto size = static_cast<std::int64_t>(text_size);
    const room free = room_before_partitions(device);
    // The next multiple of 1024 after the start, even if the start is one itself: 512 gives 1024,
    // sector 2, and 1024 gives 2048, sector 4. A room from 0 therefore leaves sector 0 alone.
    const std::int64_t start = free.start + size - free.start % size;
    const auto number = static_cast<std::uint32_t>(start / sector);
    return is_place_for_copy(device, number) ? number : 0;
}

bool aoe_wants_copy(const std::string &device) {
    aoe_text found;
    if (aoe_read_text(device, &found) < 0) return false;
    // The shelf keeps no text and the disk has no copy yet, so it needs one. Another system's text
    // gets none.
    if (found.text.empty() || found.text == kept_on_disk) return true;
    const auto ownership = aoe_decode(found.text);
    return ownership && ownership->copy_sector != 0;
}
