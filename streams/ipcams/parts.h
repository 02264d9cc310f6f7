// Inside streams/ipcams: takes apart what web servers of cameras send, however they do it: one
// picture, a multipart answer whose parts tell their lengths or don't, or JPEG files one after the
// other.
//
// All of it is a stranger's. Nothing here takes more memory than the largest picture needs.
#pragma once

#include "pictures/bitstream/bitstream.h"
#include "streams/packets/packets.h"
#include "vout/connections/input.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace ipcams {

class part_reader {
  public:
    // `is_raw`: JPEG files without anything between them.
    part_reader(stream_input &input, std::size_t largest, bool is_raw)
        : input_(input), largest_(largest), is_raw_(is_raw) {}

    // Waits for the next part that holds something. False once the answer has ended, or when it
    // can't be followed any further.
    bool next();
    // Of that part, until the next call.
    std::span<const std::uint8_t> content() const { return content_; }

  private:
    struct header {
        bool is_multipart = false; // what follows has parts
        std::optional<std::size_t> length;
    };
    std::optional<header> read_header();
    void take_field(header &found, const std::string &line);
    bool begins_with_part();
    bool read_body(const header &part);
    bool read_up_to_boundary();
    bool read_jpeg();
    bool pass_over(std::size_t length);

    stream_input &input_;
    const std::size_t largest_;
    const bool is_raw_;
    std::string boundary_;
    bool has_begun_ = false;
    bool is_behind_boundary_ = false;
    std::vector<std::uint8_t> content_;
};

// Where the JPEG file that the data begins with ends, once that is known. The data may grow between
// two calls; what was looked at isn't again.
class jpeg_end {
  public:
    // 0: not yet. Nothing: it is no such file.
    std::optional<std::size_t> find(std::span<const std::uint8_t> data);

  private:
    std::size_t at_ = 0; // of the next segment, or within the picture's data
    bool is_in_scan_ = false;
};

// Tells what the parts of one connection are.
class picture_finder {
  public:
    // As the camera coded it. Nothing for what is no picture, and for a video's before its first
    // key picture. Valid until the next call.
    std::optional<network_picture> find(std::span<const std::uint8_t> content);

  private:
    std::optional<network_picture> find_video(std::span<const std::uint8_t> content);

    frame_size video_size_;
    std::vector<std::uint8_t> begin_; // headers that the camera sent once, for every key picture
    std::vector<std::uint8_t> with_begin_;
};

// Joins pictures that come in fragments, each behind a header of the camera's own that tells
// nothing: a picture begins where a JPEG file or MPEG-4 does.
class fragment_joiner {
  public:
    using take_picture = std::function<void(std::span<const std::uint8_t> picture)>;
    explicit fragment_joiner(std::size_t largest) : largest_(largest) {}

    void add(std::span<const std::uint8_t> fragment, const take_picture &take);

  private:
    const std::size_t largest_;
    std::vector<std::uint8_t> picture_;
    jpeg_end end_;
};

} // namespace ipcams
