// Inside fs/update: the trailer at the end of a stored file, and copying between files with one.
#pragma once

#include "fs/posix/posix.h"

#include <array>
#include <cstdint>
#include <optional>

inline constexpr std::uint32_t update_trailer_size = 12;

enum class update_state : std::uint32_t {
    sealed = 0x55704400,  // complete; a companion still has to be copied over its file
    applied = 0xAA8FBBFF, // the companion's file has the same contents
};

struct update_trailer {
    std::uint32_t length = 0; // of the data, which begins the file
    std::uint16_t data_sum = 0;

    std::array<std::uint8_t, update_trailer_size> encode(update_state state) const;
};

// All return 0 or minus an error number. An open descriptor is left at any position.

// The trailer of a sealed file whose data is undamaged; none for any other file.
int update_read_trailer(int fd, std::optional<update_trailer> &trailer);

// The sum over the first `length` bytes.
int update_sum_data(int fd, std::uint32_t length, std::uint16_t &sum);

// The first `length` bytes.
int update_copy(int from, int to, std::uint32_t length);

int update_write_zeros(int fd, std::int64_t from, std::int64_t to);

// Ends a file that begins with the trailer's data: zeros up to its old size, so that it never gives
// room back, then the trailer. Everything is on the medium afterwards.
int update_seal(int fd, const update_trailer &trailer);

// Marks a sealed companion as copied.
int update_mark_applied(int fd, const update_trailer &trailer);
