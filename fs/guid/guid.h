// GUIDs of disks and partitions, and the error numbers behind the status codes of disk drivers.
#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <string>

// In memory: the first three numbers are what their disk bytes read most significant byte first,
// which is not how GPT tables write them. Constants below are kept that way, so that comparing
// and storing need no exceptions.
struct guid_record {
    std::uint32_t time_low = 0;
    std::uint16_t time_mid = 0;
    std::uint16_t time_hi_and_version = 0;
    std::uint8_t clock_seq_hi_and_reserved = 0;
    std::uint8_t clock_seq_low = 0;
    std::array<std::uint8_t, 6> node{};

    auto operator<=>(const guid_record &) const = default;
};

void guid_to_disk(std::uint8_t *bytes, const guid_record &guid);
guid_record guid_from_disk(const std::uint8_t *bytes);
std::string guid_to_text(const guid_record &guid);
// An unused partition entry has this one.
bool guid_is_zero(const guid_record &guid);

// Partition types.
inline constexpr guid_record guid_basic_data{
    0xA2A0D0EB, 0xE5B9, 0x3344, 0x87, 0xC0, {0x68, 0xB6, 0xB7, 0x26, 0x99, 0xC7}};
inline constexpr guid_record guid_reserved{
    0x16E3C9E3, 0x5C0B, 0xB84D, 0x81, 0x7D, {0xF9, 0x2D, 0xF0, 0x02, 0x15, 0xAE}};
inline constexpr guid_record guid_linux_data{
    0xAF3DC60F, 0x8384, 0x7247, 0x8E, 0x79, {0x3D, 0x69, 0xD8, 0x47, 0x7D, 0xE4}};

// A new one, different from every other; made of the time and the unit's MAC address. For threads.
guid_record uuid_generate();

// Minus an error number of runtime/threads/errors.h, or 0, for a disk driver's own status.
int disk_status_to_errno(int status);
