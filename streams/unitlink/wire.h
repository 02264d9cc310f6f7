// What units say to each other: commands, and the bytes in which packets travel. All numbers are
// little-endian.
#pragma once

#include "cameras/resolution/resolution.h"
#include "net/interfaces/interfaces.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace unitlink {

// Peers know these.
inline constexpr int command_port = 50002;    // TCP: one command a connection
inline constexpr int data_port = 50000;       // TCP: packets to whoever connects
inline constexpr int udp_data_port = 39000;   // UDP: packets to whoever asked for them
inline constexpr int udp_answer_port = 39001; // UDP: what has arrived, and what hasn't

// ---------------------------------------------------------------- commands

enum command : std::uint32_t {
    CMD_STREAM_REQUEST = 0,
    CMD_TEXT_IN_IMAGE = 1,
    CMD_CAPABILITY = 2,
    CMD_SETUP_ACTIVITY = 4,
    CMD_SETUP_VMD = 5,
    CMD_KEEP_ALIVE = 6,
    CMD_UDP_RESEND = 7, // by UDP only
    CMD_RELAY_DRIVE = 8,
};

inline constexpr std::size_t command_header_size = 12;
inline constexpr std::size_t most_command_body = 1024;
inline constexpr std::size_t identity_size = 8; // who sends it: a hardware address, a remark
inline constexpr std::size_t capability_size = 512;

struct command_header {
    std::uint32_t type = 0;
    std::uint32_t size = 0; // of the body
    bool is_valid = false;  // the number that marks it is there
};
command_header load_header(std::span<const std::uint8_t, command_header_size> from);

// What older units say nothing of, and don't look at: two bytes behind the hardware address.
struct command_remarks {
    bool relay_works = false; // its state is 1 while it works: one that rests closed opens
    bool is_reminder = false; // of an order that the other unit knows, unless it has restarted
};

// Header, body and the sender's identity.
std::vector<std::uint8_t> make_command(command type, std::span<const std::uint8_t> body,
                                       const mac_address &sender, command_remarks remarks = {});
// From the end of a body that has room for them.
mac_address identity_of(std::span<const std::uint8_t> body);
command_remarks remarks_of(std::span<const std::uint8_t> body);

// ---------------------------------------------------------------- numbers of streams

// Those that others may ask for, in their own numbers; the rest belongs to each unit itself.
// cameras/resolution also knows how two units count the same streams: what one calls 2 is 12 to the
// other, and back.
inline bool is_for_others(int stream) {
    return compress_res_class(stream) == 1;
}

// ---------------------------------------------------------------- packets as bytes

// In front of each packet, whose length is a multiple of four.
inline constexpr std::size_t record_head_size = 16;
std::array<std::uint8_t, record_head_size> record_head(std::size_t length);

// Finds the packets in the bytes that arrive. Where they don't begin with one, or some are missing,
// it goes on with the next whole packet.
class packet_reader {
  public:
    explicit packet_reader(std::size_t longest) : longest_(longest) {}

    // Takes what belongs to the present packet, and returns how much that was.
    std::size_t take(std::span<const std::uint8_t> bytes);
    // Where its rest may be put at once, and that so much was. Empty between packets.
    std::span<std::uint8_t> rest();
    void came(std::size_t length) { filled_ += length; }

    bool is_whole() const { return !packet_.empty() && filled_ == packet_.size(); }
    std::vector<std::uint8_t> &packet() { return packet_; }
    // Done with it, or bytes are missing here.
    void next();

  private:
    bool begins_packet() const;

    static constexpr std::size_t look_size = record_head_size + 4; // with the packet's own mark
    const std::size_t longest_;
    std::array<std::uint8_t, look_size> look_{};
    std::size_t seen_ = 0; // bytes of `look_`
    std::vector<std::uint8_t> packet_;
    std::size_t filled_ = 0;
};

} // namespace unitlink
