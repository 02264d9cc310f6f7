#include "board/auxflash/auxflash.h"

#include "platform/machine/machine.h"

#include <algorithm>
#include <charconv>
#include <string>

namespace {

constexpr const char *partition = "aux";
constexpr std::uint8_t erased = 0xff;

using byte_list = std::vector<std::uint8_t>;

struct entry {
    std::size_t value; // where it begins
    std::size_t length;
    std::size_t end;
};

constexpr std::size_t padded(std::size_t length) {
    return (length + 3) / 4 * 4;
}

std::string header_of(std::size_t length) {
    return "A" + std::to_string(length) + "=";
}

// The entry at `at`; nothing where the log ends.
std::optional<entry> entry_at(const byte_list &area, std::size_t at) {
    const auto *text = reinterpret_cast<const char *>(area.data()) + at;
    const auto *limit = reinterpret_cast<const char *>(area.data()) + area.size();
    if (text == limit || *text != 'A') return std::nullopt;
    std::size_t length = 0;
    const auto [digits_end, error] = std::from_chars(text + 1, limit, length);
    if (error != std::errc() || digits_end == limit || *digits_end != '=') return std::nullopt;
    const auto header = static_cast<std::size_t>(digits_end + 1 - text);
    if (length > area.size() - at - header) return std::nullopt;
    return entry{at + header, length, std::min(at + padded(header + length), area.size())};
}

std::optional<byte_list> read_area() {
    const std::int64_t size = machine::flash_size(partition);
    if (size <= 0) return std::nullopt;
    byte_list area(static_cast<std::size_t>(size));
    if (machine::flash_read(partition, 0, area.data(), area.size()) != size) return std::nullopt;
    return area;
}

bool put(std::size_t at, const void *data, std::size_t length) {
    return machine::flash_write(partition, static_cast<std::uint32_t>(at), data, length) ==
           static_cast<int>(length);
}

} // namespace

std::optional<byte_list> aux_read() {
    const auto area = read_area();
    if (!area) return std::nullopt;
    byte_list latest;
    std::size_t at = 0;
    while (const auto found = entry_at(*area, at)) {
        const auto begin = area->begin() + static_cast<std::ptrdiff_t>(found->value);
        latest.assign(begin, begin + static_cast<std::ptrdiff_t>(found->length));
        at = found->end;
    }
    return latest;
}

// The header comes last: until it is complete, a power cut leaves the entry before it the latest.
bool aux_write(std::span<const std::uint8_t> value) {
    const auto area = read_area();
    const std::string header = header_of(value.size());
    const std::size_t needed = padded(header.size() + value.size());
    if (!area || needed > area->size()) return false;
    std::size_t at = 0;
    while (const auto found = entry_at(*area, at)) at = found->end;
    if (needed > area->size() - at) {
        // In one go, so that a power cut doesn't find the area empty.
        byte_list anew(area->size(), erased);
        std::ranges::copy(header, anew.begin());
        std::ranges::copy(value, anew.begin() + static_cast<std::ptrdiff_t>(header.size()));
        return put(0, anew.data(), anew.size());
    }
    return put(at + header.size(), value.data(), value.size()) &&
           put(at, header.data(), header.size());
}

bool aux_erase() {
    const std::int64_t size = machine::flash_size(partition);
    const byte_list blank(static_cast<std::size_t>(std::max<std::int64_t>(size, 0)), erased);
    return size > 0 && put(0, blank.data(), blank.size());
}
