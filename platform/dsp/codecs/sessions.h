// Encoders and decoders as the unit's calls use them: what they remember from one picture to the
// next, and what they can forget while nobody uses them.
#pragma once

#include "platform/dsp/codecs/codec.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>

namespace dsp {

// What the library holds is freed after this time without a picture; the next one is a key picture.
inline constexpr std::int64_t rest_after_ms = 60'000;

class encoder_session {
  public:
    explicit encoder_session(const std::byte *record);

    // Encodes as the record says, and tells there how. The bytes written, or what encoders return
    // instead.
    int encode(const picture &image, scaler &pictures, std::byte *record);

    // When it may rest; 0 while it does.
    std::int64_t rest_at() const;
    void rest() { library_.reset(); }

  private:
    bool is_key(const std::byte *record) const;
    void follow_rate(const std::byte *record, int length);

    codec kind_;
    encoder_setup setup_;
    int gov_length_;
    std::unique_ptr<encoder> library_;
    std::int64_t used_ms_ = 0;
    int since_key_ = 0;       // pictures, the key picture included
    double rate_quality_ = 0; // 0: none yet
    double surplus_ = 0;      // bytes beyond the bit rate so far
};

// So many decoders of large videos may keep the pictures that the next ones build on, which take
// some 50 MB each. An eighth of the machine's memory at first; tests set it.
extern std::atomic<int> most_large_videos;

class decoder_session {
  public:
    explicit decoder_session(codec kind) : kind_(kind) {}

    // Null when there is no picture. Where there is no memory for another large video, it only
    // gives key pictures.
    const picture *decode(std::span<const std::uint8_t> coded, const jpeg_details &details);
    // Nobody needs the picture any more.
    void end_picture();

    std::int64_t rest_at() const;
    void rest();

  private:
    class large_video;

    codec kind_;
    std::unique_ptr<decoder> library_;
    std::shared_ptr<large_video> place_; // its own among them
    bool keeps_nothing_ = false;
    std::int64_t last_pixels_ = 0;
    std::int64_t used_ms_ = 0;
};

} // namespace dsp
