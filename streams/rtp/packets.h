// How coded pictures are cut into RTP packets.
#pragma once

#include "pictures/picture/picture.h"
#include "streams/rtp/rtp.h"

#include <array>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

// What a source has sent so far.
struct rtp_sent {
    std::uint32_t source = 0; // its number
    std::uint32_t packets = 0;
    std::uint32_t bytes = 0;
};

class rtp_packetiser {
  public:
    rtp_packetiser(rtp_codec codec, std::uint32_t source);

    // Header and payload of one packet; false ends the picture. The payload stays until the next
    // picture, as long as this one does.
    using sender = std::function<bool(std::span<const std::uint8_t> head,
                                      std::span<const std::uint8_t> payload)>;
    // `width` and `height` are for the header that MPEG-4's key pictures need.
    void send(std::span<const std::uint8_t> picture, std::uint32_t milliseconds, int width,
              int height, const sender &send);

    rtp_codec codec() const { return codec_; }
    const rtp_sent &counts() const { return counts_; }

  private:
    static constexpr std::size_t head_size = 12;

    void send_h264(std::span<const std::uint8_t> picture, const sender &send);
    bool send_unit(std::span<const std::uint8_t> unit, bool is_last, const sender &send);
    void send_mpeg4(std::span<const std::uint8_t> picture, const sender &send);
    bool emit(std::span<const std::uint8_t> prefix, std::span<const std::uint8_t> payload,
              bool is_last, const sender &send);

    const rtp_codec codec_;
    rtp_sent counts_;
    std::uint16_t sequence_;
    std::uint32_t timestamp_ = 0;
    std::array<std::uint8_t, head_size + 2> head_{};
    std::vector<std::uint8_t> with_configuration_;
};

rtp_codec rtp_codec_in(const pic_struct &picture);
// Whether a receiver can begin with it.
bool rtp_is_key(const rtp_packetiser &packets, std::span<const std::uint8_t> picture);

// The clock of pictures.
inline constexpr std::uint32_t rtp_clock_khz = 90;

// A sender report with the source's name: what its counts are, and when by the wall's clock the
// moment of `timestamp` was. By that players put pictures and sound together.
std::array<std::uint8_t, 48> rtp_sender_report(const rtp_sent &from, std::uint32_t timestamp,
                                               std::uint64_t wall_ms);
// Nothing more comes from that source, and players needn't wait for it.
std::array<std::uint8_t, 16> rtp_goodbye(std::uint32_t source);
