// The streams in which pictures reach viewers and other units: what each picture format and
// transmission mode puts on the wire. Live and recorded pictures travel alike.
//
// What stands before a picture's data is made once for all its viewers. A stream belongs to the
// thread that pushes it.
#pragma once

#include "delivery/ciphers/ciphers.h"
#include "pictures/images/images.h"
#include "store/records/records.h"
#include "web/http/http.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

// ---------------------------------------------------------------- what a viewer asks for

enum class picture_format { jfif, qv, jpeg, asf, mp4 };
enum class tx_mode { mime, mimenv, binary, minimal };

picture_format picture_format_from(std::string_view keyword); // "jfif" for an unknown one
tx_mode tx_mode_from(std::string_view keyword);               // "mime" for an unknown one
constexpr bool is_block_mode(tx_mode mode) {
    return mode == tx_mode::binary || mode == tx_mode::minimal;
}
// Streams without multipart boundaries.
bool suppresses_boundaries(picture_format format, tx_mode mode);

struct picture_stream_settings {
    picture_format format = picture_format::jfif;
    tx_mode mode = tx_mode::mime;
    bool key_pictures_only = false; // of MPEG-4 and H.264
    bool with_masks = false;        // the pictures' PBM masks follow them
    bool tells_titles = false;      // in information blocks, as live streams do
    cipher_ref cipher{};            // only for "jpeg" and "mp4" in blocks
};

// ---------------------------------------------------------------- sending

struct picture_stream;
struct picture_stream_end {
    void operator()(picture_stream *stream) const;
};
using picture_stream_owner = std::unique_ptr<picture_stream, picture_stream_end>;

// The push must outlive the stream.
picture_stream_owner picture_stream_begin(http_push &push, const picture_stream_settings &settings);

enum picture_stream_result : int {
    STREAM_SENT = 0,
    STREAM_LEFT_OUT = 1, // the viewer doesn't get this picture; the stream goes on
    STREAM_GONE = -1,    // the viewer has gone
};
// A picture with whatever belongs to it: information about changes before it, masks behind it.
int picture_stream_send(picture_stream &stream, const img_struct *img);
// An XML document: of a camera, from 1, or of all (0).
int picture_stream_send_xml(picture_stream &stream, int camera, std::string_view xml);
int picture_stream_send_audio(picture_stream &stream, const aud_header &header,
                              std::span<const std::uint8_t> coded);
// Only in blocks; elsewhere nothing happens.
int picture_stream_send_info(picture_stream &stream, int camera, std::string_view text);
int picture_stream_send_svars(picture_stream &stream, std::span<const std::uint8_t> data);

std::uint64_t picture_stream_bytes(const picture_stream &stream); // sent so far

// ---------------------------------------------------------------- pieces

// The content type with which a stream of blocks announces itself.
struct stream_announcement {
    std::string_view resolution = {};
    int width = 0;
    int height = 0;
    bool is_jpeg = true;
    std::int64_t kbps = 0;
    int pps = -1;                 // -1: not told
    std::string_view locale = {}; // empty: not told
};
std::string stream_content_type(const stream_announcement &stream);

inline constexpr std::size_t stream_block_header_size = 6;
enum stream_block_type : std::uint8_t {
    BLOCK_PICTURE = 0,
    BLOCK_JFIF = 1,
    BLOCK_MP4_KEY = 2,
    BLOCK_MP4_OTHER = 3,
    BLOCK_AUDIO = 4,
    BLOCK_MINIMAL_PICTURE = 6,
    BLOCK_MINIMAL_AUDIO = 7,
    BLOCK_INFO = 9,
    BLOCK_H264_KEY = 10,
    BLOCK_H264_OTHER = 11,
    BLOCK_XML = 12,
    BLOCK_PBM = 14,
    BLOCK_SVARS = 15,
};
// `channel` counts from 0.
std::string stream_block_header(stream_block_type type, int channel, std::size_t length);

// What differs between two pictures of a camera: "RECMODE 0:1;IMAGESIZE 352,288:704,576;".
std::string stream_info_changes(const pic_struct &before, const pic_struct &now);
