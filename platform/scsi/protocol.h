// The language of SCSI devices: commands, and what their sense data tells of a failure.
#pragma once

#include <cstdint>

namespace scsi {

enum command : std::uint8_t {
    test_unit_ready = 0x00,
    request_sense = 0x03,
    inquiry = 0x12,
    mode_sense_6 = 0x1a,
    start_stop_unit = 0x1b,
    prevent_removal = 0x1e,
    read_capacity_10 = 0x25,
    read_10 = 0x28,
    write_10 = 0x2a,
    synchronize_cache_10 = 0x35,
    get_configuration = 0x46,
    read_16 = 0x88,
    write_16 = 0x8a,
    service_action_in_16 = 0x9e,
    ata_pass_through_12 = 0xa1,

    // Of disc writers.
    read_disc_information = 0x51,
    read_track_information = 0x52,
    reserve_track = 0x53,
    send_opc_information = 0x54, // calibrates the laser
    mode_select_10 = 0x55,
    mode_sense_10 = 0x5a,
    close_track_or_session = 0x5b,
    read_buffer_capacity = 0x5c,
    send_cue_sheet = 0x5d,
    blank = 0xa1,
    set_cd_speed = 0xbb,
    send_disc_structure = 0xbf,
};
inline constexpr std::uint8_t read_capacity_16 = 0x10; // the service action

inline constexpr std::uint8_t ata_identify = 0xec;
inline constexpr std::uint8_t ata_smart = 0xb0;

// Sense key, additional code and its qualifier.
struct sense {
    std::uint8_t key = 0;
    std::uint8_t code = 0;
    std::uint8_t qualifier = 0;
};
inline constexpr sense no_medium{2, 0x3a, 0};
inline constexpr sense medium_error{3, 0x11, 0};
inline constexpr sense invalid_command{5, 0x20, 0};
inline constexpr sense out_of_range{5, 0x21, 0};
inline constexpr sense invalid_field{5, 0x24, 0};
inline constexpr sense write_protected{7, 0x27, 0};

} // namespace scsi
