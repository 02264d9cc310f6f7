// Inside vout/connections: takes apart what the picture functions of units send, whatever the peer
// chose: a multipart answer, one answer after the other, or blocks (docs/formats/streams.md).
//
// All of it is a stranger's: lengths, cameras and texts are checked here, and a picture's header
// tells afterwards what its data is.
#pragma once

#include "pictures/bitstream/bitstream.h"
#include "pictures/picture/picture.h"
#include "store/records/records.h"
#include "vout/connections/input.h"

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

inline constexpr std::size_t most_stream_record = 16 << 20; // more is no picture
inline constexpr int most_stream_cameras = 64;

enum class stream_event {
    picture,
    sound,
    closed, // the peer ended the stream
    lost,   // in the middle of something, or what comes is no stream of pictures
};

class stream_reader {
  public:
    explicit stream_reader(stream_input &input) : input_(input) {}

    // Waits. What it finds is valid until the next call.
    stream_event next();

    // Camera 0 when the peer didn't say. Comment and data follow the header.
    const pic_struct &picture() const { return picture_; }
    std::span<const std::uint8_t> content() const { return content_; }
    const std::string &site() const { return site_; }

    const aud_header &sound() const { return sound_; }
    std::span<const std::uint8_t> coded_sound() const { return coded_sound_; }

  private:
    // Nothing: the stream goes on.
    using result = std::optional<stream_event>;
    struct part {
        std::string type;       // in small letters
        std::string parameters; // of the type
        std::optional<std::size_t> length;
    };
    struct camera_state {
        std::string title;
        frame_size size{704, 256};
    };

    bool read(std::size_t length, const std::string &what);
    result read_part();
    result read_header(part &found);
    bool read_body(const part &what);
    result read_block();

    // What was read stands in content_.
    result take_part(const part &what);
    result take_jfif();
    result take_record();
    result take_text();
    result take_xml();
    result take_info();
    result take_minimal_picture(int camera);
    result take_video();
    result take_sound();
    result take_minimal_sound();
    result give(std::uint32_t type);

    void note_site(std::string_view text);
    camera_state &state_of(int camera);

    stream_input &input_;
    std::string boundary_;
    bool has_blocks_ = false;
    bool has_told_type_ = false; // that the stream has more than we know

    pic_struct picture_;
    std::vector<std::uint8_t> content_;
    std::vector<std::uint8_t> video_; // waits for its text, which is a part of its own
    frame_size part_size_{};          // of video in parts; told only when it changes
    std::string site_;
    std::array<camera_state, most_stream_cameras + 1> cameras_{};

    aud_header sound_;
    std::span<const std::uint8_t> coded_sound_;
};
