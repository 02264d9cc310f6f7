#include "cmd/datacapture/fields.h"

#include <algorithm>
#include <cstdint>

namespace {

char kind_of(const daemon_field &field) {
    return field.type.size() > 1 ? field.type[1] : '\0';
}

std::size_t size_of(const daemon_field &field) {
    return static_cast<std::size_t>(field.size);
}

// Big-endian, and negative when its first bit says so.
std::int32_t number_in(std::string_view bytes) {
    std::uint32_t value = !bytes.empty() && (bytes[0] & 0x80) != 0 ? ~std::uint32_t{0} : 0;
    for (const char each : bytes) value = value << 8 | static_cast<std::uint8_t>(each);
    return static_cast<std::int32_t>(value);
}

// What the field shows; nothing for a type that this unit doesn't know, whose column stays empty.
std::string as_text(std::string_view bytes, const daemon_field &field) {
    switch (kind_of(field)) {
    case 'h': return std::to_string(number_in(bytes.substr(0, 2)));
    case 'd': return std::to_string(number_in(bytes.substr(0, 4)));
    case 's': return '"' + std::string(bytes.substr(0, bytes.find('\0'))) + '"';
    default: return {};
    }
}

} // namespace

std::size_t fields_within(std::span<const daemon_field> fields, std::size_t packet_size) {
    std::size_t count = 0;
    for (const daemon_field &each : fields) {
        if (each.size < 1 || size_of(each) > packet_size) break;
        packet_size -= size_of(each);
        ++count;
    }
    return count;
}

void reverse_numbers(std::string &packet, std::span<const daemon_field> fields) {
    auto at = packet.begin();
    for (const daemon_field &each : fields) {
        const auto end = at + each.size;
        if (kind_of(each) != 's') std::reverse(at, end);
        at = end;
    }
}

std::string fields_as_text(std::string_view packet, std::span<const daemon_field> fields) {
    std::string line;
    for (const daemon_field &each : fields) {
        const std::string_view bytes = packet.substr(0, size_of(each));
        packet.remove_prefix(bytes.size());
        line += as_text(bytes, each) + ',';
    }
    if (line.empty()) return "\n";
    line.back() = '\n';
    return line;
}
