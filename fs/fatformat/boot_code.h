// What a PC that starts from one of these volumes runs. It says so and asks for another disk.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

namespace fat {

inline constexpr unsigned boot_code_offset = 54; // behind the fields of FAT12 and FAT16

inline constexpr std::array<std::uint8_t, 41> boot_code{
    0xFA,                         // cli
    0x33, 0xC0,                   // xor ax, ax
    0x8E, 0xD0, 0xBC, 0x00, 0x7C, // stack below 7C00
    0x8E, 0xD8, 0xFB,             // data in segment 0, sti
    0xCD, 0x13,                   // reset the disk
    0xBE, 0x5F, 0x7C,             // the first text
    0x73, 0x03, 0xBE, 0xA8, 0x7C, // or, when that failed, the second
    0xAC, 0x08, 0xC0, 0x74, 0x09, // each character up to the end
    0xB4, 0x0E, 0xBB, 0x07, 0x00, 0xCD, 0x10, 0xEB, 0xF2, 0x32, 0xE4, 0xCD, 0x16, // wait for a key
    0xCD, 0x19,                                                                   // start again
};

// Right behind the code, each with its end.
inline constexpr std::array<std::string_view, 2> boot_texts{
    "\r\nNon-System disk or disk error\r\nReplace and strike any key when ready\r\n",
    "\r\nDisk Boot failure\r\n"};

} // namespace fat
