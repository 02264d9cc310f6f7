// The picture sizes that the unit knows, by the codes that settings, picture headers and other
// units use for them, and the size of a full picture, which the user chooses.
//
// Any thread may look up. The settings are created by `compress_res_init`; before it the sizes are
// the defaults.
#pragma once

#include <cstdint>
#include <string_view>

inline constexpr int most_streams = 32; // of a camera, each with a size of its own

// ---------------------------------------------------------------- codes

enum res_code : int {
    RES_4CIF = 0, // the full size
    RES_2CIF = 1, // full width, half the lines
    RES_CIF = 2,
    RES_QCIF = 3,
    RES_VGA = 4,
    RES_SVGA = 5,
    RES_UXGA = 6,
    RES_QVGA = 7,
    RES_QQVGA = 8,
    RES_XGA = 9,
    RES_XGA_PLUS = 10,
    RES_SXGA_PLUS = 11,
    RES_QXGA = 12,
    RES_WIDE_288 = 13,
    RES_WIDE_576 = 14,
    RES_HD_720 = 15,
    RES_HD_1080 = 16,
    RES_NONE = 17, // has no size
    RES_WIDE_432 = 18,
    RES_WIDE_144 = 19,
    RES_MOTION = 20, // what motion detection looks at
    RES_CODES = 21,
};

// The three letters of a code in picture headers; null for other codes.
const char *compress_res_name(int code);
// -1 when no code has that name.
int compress_res_from_name(const char *name);
// As users write it, "4CIF" to "VMD"; empty for other codes.
std::string_view imgrequest_resolution_name(int code);

// The size of a picture of that code; -1 x -1 when it has none. Returns the code. The width is a
// multiple of 8.
int compress_res_size(int code, int *width, int *height);
// The same for the codes from RES_VGA on. The width is a multiple of 16. Returns the code less 4.
int compress_res_size_ext(int code, int *width, int *height);

// The code that suits a picture of that size best.
int compress_res_from_size(int width, int height, bool interlaced);

// Where a picture of that code stands in a whole frame.
struct res_window {
    int width;
    int total_lines;
    int first_line;
    int vertical_offset;
};
res_window compress_res_window(int code);

// ---------------------------------------------------------------- between units

// What a link to another unit says for a code: its class, and the code as it travels. Swapping
// twice gives the code again.
int compress_res_class(int code);
int compress_res_code_swap(int code);
// Whether pictures of that code are compressed at all.
bool compress_res_accepted(int code);

// ---------------------------------------------------------------- settings

// Full pictures by video standard, PAL then NTSC: "sys_hres" and "sys_vres".
std::uint32_t sys_hres(bool ntsc);
std::uint32_t sys_vres(bool ntsc);

// Creates the settings above and those by which a user chooses among fixed sizes. Before "stored
// settings".
void compress_res_init();
// Creates "codec_version" and "framestore_version", which tell the coprocessor's firmware. Needs
// the remote calls.
void compress_versions_init();

// ---------------------------------------------------------------- output timing

// What the video output is programmed with. Lines are those of a field where the mode has two.
struct output_timing {
    int total_pixels; // of a line, with blanking
    int total_lines;  // of a frame, with blanking
    int active_pixels;
    int active_lines;
    std::uint32_t control;
    bool half_start; // the horizontal start counts pairs of pixels
};
// Null for a mode that doesn't exist. `hertz`: 50 or 60 fields a second, where a mode knows both.
const output_timing *compress_output_timing(int mode, int hertz);
