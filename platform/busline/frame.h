// How frames of the peripheral bus look on the line: DLE STX, the bytes with each DLE doubled, DLE
// ETX. The last byte makes the sum of all of them 0. Here a frame is what the devices have to say,
// without markers and sum.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace busline {

inline constexpr std::size_t longest_frame = 260;

// Every frame begins with these; the message's own bytes follow.
enum place : std::size_t {
    at_command = 0, // the message's type, with the flags below
    at_source = 1,
    at_source_part = 2,
    at_destination = 3, // 0: everybody
    at_destination_part = 4,
    header_size = 5,
};
// Of the command; the rest is the message's type.
inline constexpr unsigned wants_answer = 0x80;
inline constexpr unsigned is_answer = 0x40;
inline constexpr unsigned type_mask = 0x3f;

enum message_type : std::uint8_t {
    acknowledge = 0,
    refuse = 1,
    write_output = 2,
    request_io = 3,
    report_io = 4,
    input_change = 5,
    request_status = 6,
    report_status = 7,
    set_mode = 8,
    attach_request = 16,
    attach_accept = 17,
    detach_request = 18,
};

// What a board's status report says.
inline constexpr std::size_t status_size = 36;
enum board_status : std::size_t { at_board_flags = 0, at_board_version = 9 };
enum board_flag : std::uint8_t { no_inputs = 0x04, no_outputs = 0x20, has_16_bits = 0x40 };

// Finds frames among the bytes of a line.
class decoder {
  public:
    enum class result { incomplete, frame, error };
    result take(std::uint8_t byte);
    // Valid until the next byte.
    std::span<const std::uint8_t> frame() const { return {bytes_.data(), count_ - 1}; }

  private:
    enum class state { outside, inside } state_ = state::outside;
    bool escaped_ = false;
    std::size_t count_ = 0;
    std::uint8_t sum_ = 0;
    std::array<std::uint8_t, longest_frame + 1> bytes_{};
};

struct encoded {
    std::array<std::uint8_t, 2 * (longest_frame + 1) + 4> bytes;
    std::size_t size = 0;
};
// `frame` has at most `longest_frame` bytes.
encoded encode(std::span<const std::uint8_t> frame);

} // namespace busline
