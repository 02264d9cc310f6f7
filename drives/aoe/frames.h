// The frames between this unit and the shelves, as they lie behind the Ethernet header.
#pragma once

#include "drives/ide/ide.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace aoe {

inline constexpr std::size_t sector = 512;
inline constexpr std::size_t ata_header = 22;
inline constexpr std::size_t longest_string = 1024;

enum class frame_kind : std::uint8_t { ata = 0, config = 1 };

struct frame_head {
    std::uint16_t shelf = 0xffff; // everybody's
    std::uint8_t slot = 0xff;
    frame_kind kind = frame_kind::config;
    std::uint32_t tag = 0;
};

// Shelves refuse to change a string by any other command.
enum class string_command : std::uint8_t { read = 0, set = 4 };

using frame = std::vector<std::uint8_t>;
frame config_frame(const frame_head &head, string_command command, std::string_view text = {});
// With the part of the command's data that begins there, when it goes to the drive.
frame ata_frame(const frame_head &head, const icb &command, std::size_t offset, std::size_t length);

struct answer {
    frame_head head;
    int refusal = 0;                    // the shelf's error number
    std::span<const std::uint8_t> body; // behind the head
};
std::optional<answer> parse_answer(std::span<const std::uint8_t> received);

// What a shelf tells about a disk.
struct disk_config {
    unsigned buffers = 0;
    unsigned firmware = 0;
    unsigned sectors = 0; // at most in a frame
    unsigned version = 0;
    std::string text;
};
std::optional<disk_config> parse_config(const answer &from);

// The registers and the data behind them.
struct ata_answer {
    ata_registers registers;
    std::span<const std::uint8_t> data;
};
std::optional<ata_answer> parse_ata(const answer &from, bool is_48_bit);

} // namespace aoe
