// What coded frames tell about themselves: key pictures and picture sizes of H.264 (Annex B, with
// start codes of four bytes) and MPEG-4, and the headers that an MPEG-4 stream begins with.
//
// Nothing is read beyond what is given. For every context.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

struct frame_size {
    int width = 0;
    int height = 0;
};

// ---------------------------------------------------------------- H.264

enum h264_frame_type : int { H264_KEY_PICTURE = 7, H264_OTHER_PICTURE = 8, H264_NO_PICTURE = -1 };

int h264_get_frame_type(std::span<const std::uint8_t> frame);
bool h264_is_key_frame(std::span<const std::uint8_t> frame);
bool h264_is_end_of_seq(std::span<const std::uint8_t> frame);
// From the start code of the sequence parameter set that the frame begins with; empty without one.
std::span<const std::uint8_t> h264_find_sps(std::span<const std::uint8_t> frame);
std::optional<frame_size> h264_get_size(std::span<const std::uint8_t> frame);

// Of one NAL unit, from its header byte on.
int h264_nal_frame_type(std::span<const std::uint8_t> nal);
bool h264_is_sps(std::span<const std::uint8_t> nal);
std::optional<frame_size> h264_parse_sps_size(std::span<const std::uint8_t> nal);

// ---------------------------------------------------------------- MPEG-4

enum mp4_frame_type : int { MP4_SEQUENCE = 3, MP4_OTHER_VOP = 4, MP4_I_VOP = 5, MP4_NO_FRAME = -1 };

int mp4_get_frame_type(std::span<const std::uint8_t> frame);
bool mp4_is_key_frame(std::span<const std::uint8_t> frame); // also one with a sequence header
bool mp4_is_vos_start(std::span<const std::uint8_t> frame);
bool mp4_is_vos_end(std::span<const std::uint8_t> frame);
std::optional<frame_size> mp4_parse_vol_size(std::span<const std::uint8_t> frame);

// The sequence, object and layer headers for a picture size: their length, 0 when `output` is too
// small. 64 bytes are enough.
int mp4_write_vos_vol_header(std::span<std::uint8_t> output, int width, int height);
