// On a device: 8 bytes of header, the directory of 8-byte entries, then a slot for each entry.
#include "board/nvm/nvm.h"

#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <numeric>
#include <optional>
#include <string_view>

// The span only refers to the devices; whoever sets it must keep them alive while records are read
// or written.
std::span<nvm_device> nvm_devices;

namespace {

constexpr std::uint32_t header_size = 8;
constexpr std::uint32_t entry_size = 8;
// Entries go to and from the device as raw bytes, so the structure in memory must have exactly the
// layout of the directory.
static_assert(sizeof(nvm_entry) == entry_size);

using short_name = std::array<char, 7>;

// Names are compared over all 7 characters, so the array starts zeroed to give short names equal
// tails.
short_name fold(std::string_view text) {
    short_name folded{};
    strncpy_lower(folded, text);
    return folded;
}

struct record_name {
    short_name device;
    short_name entry;
};

std::optional<record_name> parse(std::string_view text) {
    const std::size_t colon = text.find(':');
    // Without a colon, find() gives npos, which the second test refuses together with a colon at
    // the end: "eeprom0:" has 8 characters and its colon at 7.
    if (colon == 0 || colon >= text.size() - 1 || text.empty()) return {};
    return record_name{fold(text.substr(0, colon)), fold(text.substr(colon + 1))};
}

nvm_device *find_device(const short_name &name) {
    const auto found = std::ranges::find_if(
        nvm_devices, [&](const nvm_device &each) { return fold(each.name) == name; });
    return found != nvm_devices.end() ? &*found : nullptr;
}

bool bears(const nvm_entry &entry, const short_name &name) {
    return std::memcmp(entry.name, name.data(), name.size()) == 0;
}

std::uint32_t entry_place(const nvm_device &device, std::size_t n) {
    return device.base + header_size + static_cast<std::uint32_t>(n) * entry_size;
}

// With base 20, 3 entries and slots of 150 bytes, the directory starts at 28, slot 0 at 52 and
// slot 2 at 352.
std::uint32_t slot_place(const nvm_device &device, std::size_t n) {
    return entry_place(device, device.entries) + static_cast<std::uint32_t>(n) * device.slot_size;
}

// The sum wraps at 256. Passing the result so far as `before` lets load() add up a slot piece by
// piece.
std::uint8_t sum(std::span<const std::uint8_t> bytes, std::uint8_t before = 0) {
    return std::accumulate(bytes.begin(), bytes.end(), before);
}

// Zeros fill the rest of the slot. They add nothing to the sum, so store() can work out the
// checksum from the record alone. The bytes must not exceed the slot, or the subtraction for the
// rest would wrap; nvm_file_write() cuts them to fit.
int write_slot(const nvm_device &device, std::size_t n, std::span<const std::uint8_t> bytes) {
    const std::uint32_t place = slot_place(device, n);
    if (device.write(device.user, place, bytes.data(), bytes.size()) != 0) return NVM_WRITE_FAILED;
    const std::size_t rest = device.slot_size - bytes.size();
    if (rest > 0 &&
        device.fill(device.user, place + static_cast<std::uint32_t>(bytes.size()), 0, rest) != 0)
        return NVM_WRITE_FAILED;
    return 0;
}

// The first character makes an entry valid, so it comes last.
int write_entry(const nvm_device &device, std::size_t n, const nvm_entry &entry) {
    const std::uint32_t place = entry_place(device, n);
    const auto *const bytes = reinterpret_cast<const char *>(&entry);
    // The entry was free, so its first character on the device is still 0 until the second write.
    // A cut before that leaves it free.
    const bool written = device.write(device.user, place + 1, bytes + 1, entry_size - 1) == 0 &&
                         device.write(device.user, place, bytes, 1) == 0;
    return written ? 0 : NVM_WRITE_FAILED;
}

// The record first, then its entry, and only then the older entries go.
int store(nvm_device &device, const short_name &name, std::span<const std::uint8_t> bytes) {
    // Even a record that replaces another needs a free entry, because the old one stays until the
    // new one is complete. With all entries taken, rewriting an existing name gives NVM_FULL too.
    const auto free =
        std::ranges::find(device.directory, 0, [](const nvm_entry &each) { return each.name[0]; });
    if (free == device.directory.end()) return NVM_FULL;
    const auto n = static_cast<std::size_t>(free - device.directory.begin());
    if (const int status = write_slot(device, n, bytes); status != 0) return status;

    nvm_entry entry;
    std::copy(name.begin(), name.end(), entry.name);
    // The checksum brings the sum of the slot to 0 modulo 256: the characters "12345" add up to
    // 255, so it is 1.
    entry.checksum = static_cast<std::uint8_t>(-sum(bytes));
    // The copy in memory changes only after the device has taken the whole entry, so a failed
    // write leaves the slot free for the next attempt.
    if (const int status = write_entry(device, n, entry); status != 0) return status;
    *free = entry;

    // After a power cut there may be two.
    for (std::size_t other = 0; other < device.directory.size(); ++other) {
        if (other == n || !bears(device.directory[other], name)) continue;
        constexpr char unused = 0;
        // The new record is already valid here. If this write fails, both entries remain and a
        // read takes the one that comes first in the directory; the next successful store of that
        // name clears the leftovers.
        if (device.write(device.user, entry_place(device, other), &unused, 1) != 0)
            return NVM_WRITE_FAILED;
        device.directory[other].name[0] = 0;
    }
    return static_cast<int>(bytes.size());
}

// The checksum covers the whole slot, also what the caller doesn't want.
int load(const nvm_device &device, std::size_t n, std::span<std::uint8_t> bytes) {
    const std::uint32_t place = slot_place(device, n);
    if (device.read(device.user, place, bytes.data(), bytes.size()) != 0) return NVM_READ_FAILED;
    std::uint8_t total = sum(bytes);
    std::array<std::uint8_t, 128> scratch;
    // A read of 5 bytes from a slot of 150 leaves 145, which pass through the scratch buffer as
    // pieces of 128 and 17.
    for (std::size_t done = bytes.size(); done < device.slot_size;) {
        const auto piece =
            std::span(scratch).first(std::min(scratch.size(), device.slot_size - done));
        if (device.read(device.user, place + static_cast<std::uint32_t>(done), piece.data(),
                        piece.size()) != 0)
            return NVM_READ_FAILED;
        total = sum(piece, total);
        done += piece.size();
    }
    const std::uint8_t stored = device.directory[n].checksum;
    const auto computed = static_cast<std::uint8_t>(-total);
    if (stored == computed) return static_cast<int>(bytes.size());
    log_printf(LOG_DEBUG, "NVM_FILE: read checksum fail, stored = %2.2X, calc = %2.2X\n", stored,
               computed);
    // The caller's buffer has been filled by now, so its contents mean nothing after this error.
    return NVM_BAD_CHECKSUM;
}

// Finds the device that the name means: 0 or an error.
int resolve(const void *data, const char *name, std::size_t length, record_name &parsed,
            nvm_device *&device) {
    if (data == nullptr || name == nullptr || length == 0) return NVM_BAD_ARGUMENT;
    const auto parts = parse(name);
    if (!parts) return NVM_EMPTY_NAME;
    parsed = *parts;
    device = find_device(parsed.device);
    if (device == nullptr) return NVM_NO_DEVICE;
    // An empty directory stands for a device that nvm_start() hasn't read yet. Past this point the
    // callers can rely on `device` and `parsed`.
    return device->directory.empty() ? NVM_NOT_READY : 0;
}

} // namespace

int nvm_start(nvm_device &device) {
    // The directory is read into a local vector first, so a failed read leaves the device's
    // earlier state as it was.
    std::vector<nvm_entry> directory(device.entries);
    if (device.read(device.user, entry_place(device, 0), directory.data(),
                    directory.size() * entry_size) != 0)
        return NVM_READ_FAILED;
    device.directory = std::move(directory);
    return 0;
}

int nvm_file_write(const void *data, const char *name, std::size_t length) {
    record_name parsed;
    nvm_device *device = nullptr;
    if (const int error = resolve(data, name, length, parsed, device); error != 0) return error;
    // Data longer than a slot is cut off, and only the returned count tells: 200 bytes for a slot
    // of 150 give 150.
    return store(*device, parsed.entry,
                 {static_cast<const std::uint8_t *>(data),
                  std::min<std::size_t>(length, device->slot_size)});
}

int nvm_file_read(void *buffer, const char *name, std::size_t length) {
    record_name parsed;
    nvm_device *device = nullptr;
    if (const int error = resolve(buffer, name, length, parsed, device); error != 0) return error;
    const auto found = std::ranges::find_if(
        device->directory, [&](const nvm_entry &each) { return bears(each, parsed.entry); });
    if (found == device->directory.end()) return NVM_NO_ENTRY;
    return load(
        *device, static_cast<std::size_t>(found - device->directory.begin()),
        {static_cast<std::uint8_t *>(buffer), std::min<std::size_t>(length, device->slot_size)});
}
