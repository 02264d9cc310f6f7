// Makes whole pictures of the RTP packets of a camera. Where a packet is missing everything is left
// out up to the next key picture, so that nobody sees or records a torn one.
//
// One thread feeds a receiver.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

enum class rtp_payload { h264, mpeg4, jpeg };

struct rtp_picture {
    // H.264 with start codes of four bytes, key pictures begin with their parameter sets; whole
    // JPEG files.
    std::span<const std::uint8_t> data;
    bool is_key = false;
    std::uint32_t timestamp = 0; // in the stream's clock
    int width = 0, height = 0;
};

struct rtp_counts {
    std::uint32_t packets = 0, lost = 0, out_of_order = 0, duplicate = 0, pictures = 0;
    std::uint64_t bytes = 0;
};

class rtp_receiver {
  public:
    struct stream {
        rtp_payload codec = rtp_payload::h264;
        int payload_type = 97;
        // What every key picture begins with, where the camera only told it beforehand: parameter
        // sets with start codes, or MPEG-4's headers.
        std::vector<std::uint8_t> begin = {};
        int width = 0, height = 0; // of JPEG pictures whose packets can't tell it
        // A picture to which no other one refers may be missing alone.
        bool goes_on_after_lost_b = true;
        bool has_one_source = false; // nobody else could have sent the packets
    };
    using picture_function = std::function<void(const rtp_picture &picture)>;

    rtp_receiver(stream wanted, picture_function take);

    // The packet's source is checked once one is known: the camera's answer names it, or the first
    // packet does.
    void expect_source(std::uint32_t source) {
        source_ = source;
        knows_source_ = true;
    }
    void packet(std::span<const std::uint8_t> packet);

    const rtp_counts &counts() const { return counts_; }
    std::uint32_t source() const { return source_; }
    // The first other one, whose packets were dropped.
    const std::optional<std::uint32_t> &wrong_source() const { return wrong_source_; }
    std::uint32_t highest_sequence() const { return cycles_ | last_; }
    // How unevenly packets arrive, in the stream's clock.
    std::uint32_t jitter() const { return jitter_16_ / 16; }

  private:
    // What is known of the picture that is being put together.
    struct picture_facts {
        bool has_data = false;      // of the picture itself
        bool is_key = false;        // a receiver can begin with it
        bool is_closed = false;     // and nothing behind it refers to what was before
        bool is_b = false;          // refers to pictures on both sides
        bool is_referred_to = true; // by others
    };

    bool is_next(std::uint16_t sequence);
    void note_arrival(std::uint32_t timestamp);
    void lose();
    void pass_gap(bool is_same_picture, std::span<const std::uint8_t> payload);
    bool begins_picture(std::span<const std::uint8_t> payload) const;

    void add_h264(std::span<const std::uint8_t> payload);
    void begin_unit(std::uint8_t head);
    void end_unit();
    void note_slice(std::span<const std::uint8_t> unit);
    void add_jpeg(std::span<const std::uint8_t> payload);

    void finish();
    void finish_jpeg();
    void finish_video();
    void look_at_mpeg4();
    bool learn_begin();

    const stream stream_;
    const picture_function take_;
    rtp_counts counts_;
    std::uint32_t source_ = 0;
    bool knows_source_ = false;
    std::optional<std::uint32_t> wrong_source_;
    bool has_gap_ = false; // before the present packet
    bool has_last_ = false;
    std::uint16_t last_ = 0;
    std::uint32_t cycles_ = 0;
    std::uint32_t last_transit_ = 0, jitter_16_ = 0; // 16 times the jitter

    std::vector<std::uint8_t> picture_;
    std::vector<std::uint8_t> own_begin_; // parameter sets that came with it
    picture_facts facts_;
    std::uint32_t timestamp_ = 0;
    bool is_under_way_ = false;   // its end hasn't come yet
    bool is_broken_ = false;      // it won't be whole
    std::size_t unit_ = 0;        // where the present unit begins
    bool is_in_fragment_ = false; // of one unit

    std::vector<std::uint8_t> begin_; // as last heard of
    bool waits_for_key_ = true;
    bool skips_b_ = false; // they refer to what is missing
    int width_ = 0, height_ = 0;
    std::size_t jpeg_head_ = 0;             // bytes that were made for the present picture
    std::vector<std::uint8_t> jpeg_tables_; // of the last picture that brought its own
};

// "config=" or "sprop-parameter-sets=" of a camera's description, as a receiver wants it.
std::vector<std::uint8_t> rtp_begin_of(rtp_payload codec, const std::string &text);
