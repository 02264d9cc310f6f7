#include "runtime/format/format.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <bit>

static_assert(std::endian::native == std::endian::little, "words are shown last byte first");

namespace {

constexpr std::size_t bytes_per_line = 16;

struct unit_layout {
    std::size_t size;
    bool last_byte_first;
};

unit_layout layout_of(hex_unit unit) {
    switch (unit) {
    case hex_unit::words16:
    case hex_unit::bytes2_swapped: return {2, true};
    case hex_unit::words32:
    case hex_unit::bytes4_swapped: return {4, true};
    case hex_unit::bytes2: return {2, false};
    case hex_unit::bytes4: return {4, false};
    default: return {1, false};
    }
}

char *put_byte(char *text, std::uint8_t value) {
    constexpr char digits[] = "0123456789ABCDEF";
    *text++ = digits[value >> 4];
    *text++ = digits[value & 15];
    return text;
}

std::size_t finish(char *begin, char *end) {
    *end = 0;
    return static_cast<std::size_t>(end - begin);
}

template <typename Line>
void dump(const void *data, std::uint32_t label, std::size_t length, hex_unit unit, Line &&line) {
    std::span rest(static_cast<const std::uint8_t *>(data), length);
    while (!rest.empty()) {
        const auto bytes = rest.first(std::min(rest.size(), bytes_per_line));
        char label_text[9];
        char units[3 * bytes_per_line + 1];
        char characters[bytes_per_line + 1];
        hex_label_str(label_text, label);
        hex_units_str(units, bytes, unit);
        ascii_column_str(characters, bytes);
        line(label_text, units, characters);
        rest = rest.subspan(bytes.size());
        label += bytes_per_line;
    }
}

} // namespace

std::size_t hex_label_str(char *text, std::uint32_t value) {
    char *end = text;
    for (int shift = value < 0x10000 ? 8 : 24; shift >= 0; shift -= 8)
        end = put_byte(end, static_cast<std::uint8_t>(value >> shift));
    return finish(text, end);
}

std::size_t hex_byte_str(char *text, std::uint8_t value) {
    return finish(text, put_byte(text, value));
}

std::size_t hex_units_str(char *text, std::span<const std::uint8_t> bytes, hex_unit unit) {
    const unit_layout layout = layout_of(unit);
    char *end = text;
    while (!bytes.empty()) {
        const auto part = bytes.first(std::min(bytes.size(), layout.size));
        for (std::size_t i = 0; i < part.size(); ++i)
            end = put_byte(end, part[layout.last_byte_first ? part.size() - 1 - i : i]);
        *end++ = ' ';
        bytes = bytes.subspan(part.size());
    }
    return finish(text, end);
}

std::size_t ascii_column_str(char *text, std::span<const std::uint8_t> bytes) {
    char *const end = std::transform(bytes.begin(), bytes.end(), text, [](std::uint8_t byte) {
        return byte >= 32 && byte <= 126 ? static_cast<char>(byte) : '.';
    });
    return finish(text, end);
}

void log_hex_dump(int level, const void *data, std::uint32_t label, std::size_t length,
                  hex_unit unit) {
    dump(data, label, length, unit, [&](const char *at, const char *units, const char *characters) {
        log_printf(level, "%s  %s %s\r\n", at, units, characters);
    });
}

void stream_hex_dump(std::FILE *stream, const void *data, std::uint32_t label, std::size_t length,
                     hex_unit unit) {
    dump(data, label, length, unit, [&](const char *at, const char *units, const char *characters) {
        std::fprintf(stream, "%s  %s %s\r\n", at, units, characters);
    });
}
