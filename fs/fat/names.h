// Names of files on a FAT volume: which are allowed, the short names that go with them, and how
// long ones are stored. Everything here works without a volume.
//
// Names are 8-bit and compared without regard to the case of a to z.
#pragma once

#include "fs/fat/slot.h"

#include <cstddef>
#include <string>
#include <string_view>

namespace fat {

inline constexpr std::size_t longest_name = 63;
inline constexpr unsigned name_piece = 13; // characters in one slot of a long name
inline constexpr std::uint8_t last_piece = 0x40;

// What open, mkdir and their like accept as one component of a path.
bool is_valid_component(std::string_view name);
bool is_valid_long_name(std::string_view name);
// Needs no long name beside it.
bool is_valid_short_name(std::string_view name);

bool same_name(std::string_view a, std::string_view b);
std::size_t hash_of(std::string_view name);
// Trailing dots and spaces don't count.
std::string_view significant(std::string_view name);

// "NAME.EXT"; a character that no path can hold reads '_'.
std::string shown(const short_name &name);

short_name plain_short_name(std::string_view name);
// "LONGFI~1.TXT" for number 1.
short_name numbered_short_name(std::string_view name, unsigned number);
// The number in such a name, 0 without one.
unsigned number_in(const short_name &name);

// The slots that a long name takes, without the short entry behind them.
unsigned pieces_of(std::string_view name);
std::uint8_t checksum(const short_name &name);
// Piece 1 is the one right before the short entry.
void store_piece(slot into, std::string_view name, unsigned piece, std::uint8_t sum);
// Adds a piece's characters to `name`, piece 1 first. False when the unit can't spell them.
bool read_piece(slot from, std::string &name);

// '*' and '?' for listings; "*" and "*.*" match every name.
bool matches(std::string_view pattern, std::string_view name);

} // namespace fat
