// The modes in which monitors can show pictures: the picture's place on the output, and up to ten
// layouts, each with segments for up to 24 cameras.
//
// Modes come from the board and from "voutconfig.ini"; the one chosen for each logical framestore
// is kept in "vo_conf.dat" and holds from the next start. Any thread may call; the first call
// builds the table.
#pragma once

#include "vout/framestore/framestore.h"

#include <string>

inline constexpr int vout_framestores = 18; // logical output framestores, from 0
inline constexpr int vout_most_modes = 12;
inline constexpr int vout_most_layouts = 10;  // of a mode
inline constexpr int vout_most_segments = 24; // of a layout

enum vout_standard : int {
    VOUT_PAL = 0,
    VOUT_NTSC = 1,
    VOUT_SAFE = 2, // what the plugged monitor can show
    VOUT_480P = 3,
    VOUT_576P = 4,
    VOUT_720P = 5,
    VOUT_1080I = 6,
    VOUT_1080P = 7,
    VOUT_VGA_640 = 8,
    VOUT_VGA_800X480 = 9,
    VOUT_VGA_800 = 10,
    VOUT_VGA_1024 = 11,
    VOUT_VGA_1280 = 12,
    VOUT_VGA_1600 = 13,
};

// Where a camera is shown, in pixels of the active area.
struct vout_segment {
    int x = 0;
    int y = 0;
    int width = 100;
    int height = 100;
    int title_x = 0; // within the segment
    int title_y = 0;
    int field = 0; // even, odd, any, last, nlast
    int scale = 0; // full, two thirds, half, third, quarter
    int plane = 0;
};

// `path` is the file with further modes, empty for none. Does nothing when called again.
void voutconfig_init(const std::string &path);
// In safe mode only modes that every monitor shows remain.
void voutconfig_restrict_modes(bool in_safe_mode);

// The mode that the framestore runs in.
int voutconfig_get_active_mode(int framestore);
vout_mode_geometry voutconfig_get_config(int framestore);
std::string voutconfig_mode_summary(int framestore); // empty for a bad number

// Segments of a layout of the active mode; -1 when there is no such layout.
int voutconfig_get_layout_segments(int framestore, int layout);
// 0, or -1 when there is no such segment.
[[nodiscard]] int voutconfig_get_segment(int mode, int layout, int segment, vout_segment *found);

// Chooses the mode for the next start.
void voutconfig_set_mode(int framestore, int mode);
