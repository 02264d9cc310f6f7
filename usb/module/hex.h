// Programs for the vehicle module, as Intel HEX files bring them.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

inline constexpr std::uint32_t module_program_size = 0xE000; // the boot loader lies behind it

// A byte of the module's flash: below 0 where the program has nothing.
using module_program = std::vector<std::int16_t>;

// Empty when the file is damaged, cut off or reaches into the boot loader; `fault` then tells why.
module_program hex_read(std::string_view text, std::string &fault);

// The parts of a program as they are sent one by one: no more than 2048 bytes, without a gap. The
// program's beginning comes last: a module that is pulled out before has nothing to start, and
// stays in its boot loader.
struct program_block {
    std::uint32_t first = 0;
    std::vector<std::uint8_t> bytes;
};
std::vector<program_block> hex_blocks(const module_program &program);
