// The unit's own printf, and hex text. The logger and the direct debug output use this formatter,
// so that what they show doesn't depend on a C library and never asks for memory.
//
// Works in every context. It differs from the C library's where the unit's texts rely on it: "%p"
// is upper-case hexadecimal without "0x", a sign flag also counts for strings, a half is rounded
// up ("%.0f" of 0.5 is "1"), and an unknown conversion shows "???".
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <span>

// Gives the text to `put`, character by character; returns their number. A text that reaches
// limit - 5 characters is cut there and ends in "...\n". A limit of 0 is none.
int xformat(const char *format, void (*put)(int character, void *data), void *data,
            std::va_list arguments, std::size_t limit) __attribute__((format(printf, 1, 0)));

// The same into a buffer, with an end mark and without ever writing past it. The length.
int xvsprintf(std::span<char> buffer, const char *format, std::va_list arguments,
              std::size_t limit = 0) __attribute__((format(printf, 2, 0)));
int xsprintf(std::span<char> buffer, const char *format, ...) __attribute__((format(printf, 2, 3)));

// ---------------------------------------------------------------- hex text
//
// Each writes upper-case digits with an end mark and returns the length. The destination holds 3
// characters a byte and one more.

std::size_t hex_label_str(char *text, std::uint32_t value); // 4 digits, or 8 from 0x10000 on
std::size_t hex_byte_str(char *text, std::uint8_t value);

enum class hex_unit {
    bytes = 0,          // b0 b1 b2 b3
    words16 = 1,        // as 16-bit numbers of this processor
    words32 = 2,        // as 32-bit numbers of this processor
    bytes2_swapped = 3, // b1b0 b3b2
    bytes4_swapped = 4, // b3b2b1b0
    bytes2 = 5,         // b0b1 b2b3
    bytes4 = 6,         // b0b1b2b3
};

// A blank follows every unit. An incomplete last unit shows the bytes that it has.
std::size_t hex_units_str(char *text, std::span<const std::uint8_t> bytes, hex_unit unit);

// What isn't printable shows as ".".
std::size_t ascii_column_str(char *text, std::span<const std::uint8_t> bytes);

// 16 bytes a line: label, units, characters. The first line's label is `label`.
void log_hex_dump(int level, const void *data, std::uint32_t label, std::size_t length,
                  hex_unit unit = hex_unit::bytes);
void stream_hex_dump(std::FILE *stream, const void *data, std::uint32_t label, std::size_t length,
                     hex_unit unit = hex_unit::bytes);
