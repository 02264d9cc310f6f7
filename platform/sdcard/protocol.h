// The language of SD and MMC cards: commands, status bits, and the fields of their registers.
#pragma once

#include <array>
#include <cstdint>

namespace sdcard {

enum command_index : unsigned {
    go_idle = 0,
    mmc_send_op_cond = 1,
    all_send_cid = 2,
    relative_address = 3, // an SD card chooses it, an MMC card is given one
    switch_function = 6,
    select_card = 7, // with another address: deselects
    send_if_cond = 8,
    mmc_send_ext_csd = 8,
    send_csd = 9,
    stop_transmission = 12,
    send_status = 13,
    set_block_length = 16,
    read_single = 17,
    read_multiple = 18,
    mmc_set_block_count = 23,
    write_single = 24,
    write_multiple = 25,
    application_command = 55, // the next one is of the list below

    app_set_bus_width = 6,
    app_send_op_cond = 41,
    app_send_scr = 51,
};

inline constexpr std::uint32_t block_size = 512;

// The operating conditions: 2.7 to 3.6 V, and the answer's or the question's flag bits.
inline constexpr std::uint32_t op_cond_voltages = 0x00ff8000;
inline constexpr std::uint32_t op_cond_high_capacity = 0x40000000;
inline constexpr std::uint32_t op_cond_ready = 0x80000000;

// 2.7 to 3.6 V, and a pattern that the card sends back.
inline constexpr std::uint32_t if_cond_check = 0x1aa;

enum status_bit : std::uint32_t {
    out_of_range = 1U << 31,
    address_error = 1U << 30,
    block_length_error = 1U << 29,
    erase_sequence_error = 1U << 28,
    erase_parameter_error = 1U << 27,
    write_protected = 1U << 26,
    card_locked = 1U << 25,
    lock_error = 1U << 24,
    crc_error = 1U << 23,
    illegal_command = 1U << 22,
    ecc_failed = 1U << 21,
    controller_error = 1U << 20,
    unknown_error = 1U << 19,
    ready_for_data = 1U << 8,
};
inline constexpr std::uint32_t status_errors = 0xfff80000 & ~card_locked;

enum class card_state : std::uint32_t { idle, ready, identification, standby, transfer };
constexpr card_state state_of(std::uint32_t status) {
    return static_cast<card_state>(status >> 9 & 15);
}

// ---------------------------------------------------------------- registers

// CID and CSD as the card sends them, bit 127 first.
using card_register = std::array<std::uint8_t, 16>;

struct register_field {
    unsigned low;
    unsigned width; // at most 32
};

constexpr std::uint32_t get_field(const card_register &from, register_field field) {
    std::uint32_t value = 0;
    for (unsigned bit = field.low + field.width; bit-- > field.low;)
        value = value << 1 | (from[15 - bit / 8] >> bit % 8 & 1U);
    return value;
}

constexpr void set_field(card_register &in, register_field field, std::uint32_t value) {
    for (unsigned bit = field.low; bit < field.low + field.width; ++bit, value >>= 1)
        if ((value & 1) != 0)
            in[15 - bit / 8] = static_cast<std::uint8_t>(in[15 - bit / 8] | 1U << bit % 8);
}

inline constexpr register_field csd_structure{126, 2};
inline constexpr register_field csd_mmc_version{122, 4};
inline constexpr register_field csd_command_classes{84, 12};
inline constexpr register_field csd_read_block_length{80, 4}; // an exponent, like the next
inline constexpr register_field csd_write_block_length{22, 4};
inline constexpr register_field csd_size{62, 12};
inline constexpr register_field csd_size_multiplier{47, 3};
inline constexpr register_field csd_high_capacity_size{48, 22};
inline constexpr register_field csd_write_protection{12, 2};

} // namespace sdcard
