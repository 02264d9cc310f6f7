// The packets in which pictures, sound and messages travel through streams, and so between units: a
// header of 20 bytes, then what the type says. All numbers are little-endian. For every context.
#pragma once

#include "pictures/picture/picture.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

inline constexpr std::uint32_t stream_packet_magic = 0xAB12EF89;
inline constexpr std::size_t stream_packet_header_size = 20;

enum stream_packet_type : std::uint32_t {
    STREAM_PICTURE = 0, // pic_struct as stored, text, image data
    STREAM_SOUND = 1,   // aud_header (store/records), samples
    STREAM_CAMERA = 5,  // what the camera offers: a picture of the format PIC_MODE_XML
    STREAM_PICTURE_2 = 7,
    STREAM_SHARED_PICTURE = 8, // with the name of a stream before it
    STREAM_PICTURE_3 = 9,
    STREAM_MOTION = 10,         // vmd_zone_results (analytics/motion)
    STREAM_ACTIVITY = 11,       // vmd_activity_results
    STREAM_POSTED_PICTURE = 12, // of streams/localstreams
};
enum stream_packet_flags : std::uint32_t {
    STREAM_FOR_US = 1,    // to be used by the unit that reads it
    STREAM_FOR_OTHERS = 2 // to be passed on to other units
};

struct stream_packet {
    std::uint32_t type = STREAM_PICTURE;
    std::uint32_t flags = STREAM_FOR_US;
    int camera = -1; // from 1; -1 for none
    std::span<const std::uint8_t> payload;
};

// The packet that `record` begins with; nothing when it is none.
std::optional<stream_packet> stream_packet_parse(std::span<const std::uint8_t> record);
std::vector<std::uint8_t> stream_packet_make(const stream_packet &packet);

// A picture in a packet of its own. Masks go with the flag PIC_HAS_MASKS.
std::vector<std::uint8_t> stream_picture_packet(std::uint32_t flags, const pic_struct &picture,
                                                std::string_view comment,
                                                std::span<const std::uint8_t> data,
                                                std::span<const std::uint8_t> masks = {});

// ---------------------------------------------------------------- pictures of network cameras

// As the camera sent it: a whole JPEG file, or a coded picture of a video.
struct network_picture {
    int camera = 0;     // from 1
    int vid_format = 0; // PIC_MODE_JPEG_411, PIC_MODE_H264_I ... (pictures/picture)
    int width = 0;
    int height = 0;
    std::span<const std::uint8_t> data;
};

// The same with the header and text that this unit's own pictures have, taken now.
std::vector<std::uint8_t> stream_network_packet(const network_picture &picture);
// Gives it to everybody who wants that camera, past all streams. 0 or -1.
int hand_out_network_picture(const network_picture &picture);
