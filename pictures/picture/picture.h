// The header that stands before every picture, in memory, in the image store and on the way to
// other units, and what follows it: comment text, image data and a block of mask bitmaps.
//
// The members of pic_struct lie as in stored files, so a header is copied to and from bytes as it
// is; only other units get and send it in network order. For every context.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

// ---------------------------------------------------------------- the header

inline constexpr std::uint32_t PIC_VERSION = 0xDECADE11;
// Still read. Its image data is always PIC_BARE_JPEG, whatever its type says.
inline constexpr std::uint32_t PIC_OLD_VERSION = 0xDECADE10;

enum pic_type : std::uint32_t {
    PIC_BARE_JPEG = 1, // a bit: entropy-coded data, whose JFIF header is made from this header
    PIC_WHOLE_JFIF = 2,
};

enum pic_flags : std::uint32_t {
    PIC_REQUEST_BITS = 0x000000E0,    // three bits from whoever asked for the picture
    PIC_FROM_FILE = 0x00002000,       // it was loaded from a JPEG file
    PIC_FROM_OTHER_UNIT = 0x00004000, // these two are for monitors
    PIC_FROM_REPLAY = 0x00008000,
    PIC_HAS_MASKS = 0x00010000, // a mask block follows the image data
};

enum pic_format : std::int32_t {
    PIC_MODE_JPEG_422 = 0,
    PIC_MODE_JPEG_411 = 1,
    PIC_MODE_MPEG4_P = 2, // without a group-of-VOP header
    PIC_MODE_MPEG4_I = 3,
    PIC_MODE_MPEG4_GOV_P = 4,
    PIC_MODE_MPEG4_GOV_I = 5,
    PIC_MODE_RAW_422I = 6,
    PIC_MODE_H264_I = 7,
    PIC_MODE_H264_P = 8,
    PIC_MODE_XML = 9,
    PIC_MODE_XML_ALL_CAMS = 10,
    PIC_MODE_SVARS = 11,
    PIC_MODE_SVARS_ALL_CAMS = 12,
};

struct pic_struct {
    std::uint32_t version = PIC_VERSION;
    std::uint32_t type = 0;          // pic_type
    std::int32_t camera = 0;         // from 1
    std::int32_t vid_format = 0;     // pic_format
    std::int32_t comment_length = 0; // bytes of text between header and image data
    std::int32_t size = 0;           // bytes of image data
    std::int32_t capacity = 0;       // bytes that the producer had for it
    std::int32_t request_tag = 0;
    std::int32_t q_factor = 0; // 1 to 255; -1 unknown
    std::uint32_t active_detectors = 0;
    std::uint32_t flags = 0;        // pic_flags
    std::uint32_t time = 0;         // UTC seconds since 1970; 0 unknown
    std::uint32_t milliseconds = 0; // free-running; modulo 1000 those within the second
    char quality[4] = {};           // "HI", "MED", "LO" or "c2f"
    char title[31] = {};
    char alarm_text[31] = {}; // ends with a NUL only when there is room for one
    std::uint16_t source_width = 0;
    std::uint16_t source_height = 0;
    std::uint16_t width = 0;
    std::uint16_t height = 0;
    std::uint16_t geometry[2] = {}; // 0 for a whole frame
    char locale[30] = {};
    std::int32_t utc_offset = 0; // minutes
    std::uint32_t active_alarms = 0;
};

inline constexpr std::size_t pic_header_size = 168;
static_assert(sizeof(pic_struct) == pic_header_size);
static_assert(offsetof(pic_struct, quality) == 52 && offsetof(pic_struct, title) == 56 &&
              offsetof(pic_struct, alarm_text) == 87 && offsetof(pic_struct, source_width) == 118 &&
              offsetof(pic_struct, locale) == 130 && offsetof(pic_struct, utc_offset) == 160);

// Headers as stored, at any address.
pic_struct pic_header_load(std::span<const std::uint8_t, pic_header_size> bytes);
void pic_header_store(std::span<std::uint8_t, pic_header_size> bytes, const pic_struct &picture);

// To network order just before sending; back once on arrival.
void pic_header_hton(pic_struct *picture);
void pic_header_ntoh(pic_struct *picture);

// Size, time, locale and the alarms and detectors of now; the rest stays.
void pic_header_stamp(pic_struct *picture, std::int32_t size);
// Told by those who watch alarms and detectors whenever they change.
void pic_set_active_alarms(std::uint32_t alarms);
void pic_set_active_detectors(std::uint32_t detectors);

constexpr bool pic_is_bare_jpeg(const pic_struct &picture) {
    return picture.version == PIC_OLD_VERSION || (picture.type & PIC_BARE_JPEG) != 0;
}

// 0 JPEG, 1 and 3 MPEG-4 (3 with groups of VOPs), 4 H.264, 5 the codec of format 13; -1 for what
// no codec makes.
int vid_format_to_codec_class(std::int32_t vid_format);
inline bool pic_is_jpeg(const pic_struct &picture) {
    return vid_format_to_codec_class(picture.vid_format) == 0;
}
// Most of its pictures build on those before them.
inline bool pic_is_video(const pic_struct &picture) {
    return vid_format_to_codec_class(picture.vid_format) > 0;
}
// Whether a decoder can begin with it.
bool is_key_picture(const pic_struct &picture);

// ---------------------------------------------------------------- what follows the header

struct pic_parts {
    std::span<const std::uint8_t> comment;
    std::span<const std::uint8_t> data;
    std::span<const std::uint8_t> masks; // up to the end of what was given; empty without the flag
};

// `behind` is what follows the header, up to its end. Nothing when the header's lengths go beyond.
std::optional<pic_parts> pic_find_parts(const pic_struct &picture,
                                        std::span<const std::uint8_t> behind);

// From the first byte of the image data to the mask block behind it.
constexpr std::size_t pic_mask_offset(std::size_t data_size) {
    return (data_size + 3) & ~std::size_t{3};
}

// ---------------------------------------------------------------- mask bitmaps

inline constexpr std::size_t most_pic_masks = 32;

struct pic_masks {
    std::size_t total = 0; // bytes of the whole block
    std::size_t count = 0;
    std::array<std::span<const std::uint8_t>, most_pic_masks> masks{}; // binary PBM files
};

// The number of masks in the block; 0 when there are none or the block isn't sound.
int pic_parse_mask_block(std::span<const std::uint8_t> block, pic_masks *found);

// The masks of a picture, if it has any. When its block isn't sound, the flag is cleared, so that
// later readers don't try again.
int pic_get_pbm_masks(pic_struct *picture, std::span<const std::uint8_t> block, pic_masks *found);
