// The display driver: composes the segments' pictures, their private areas and the text plane into
// whole frames and gives them to the video port, field by field.
//
// The task "Display" alone draws, always into a frame that isn't shown. Any thread may call.
#pragma once

#include "pictures/dispbuff/dispbuff.h"
#include "vout/framestore/framestore.h"

#include <cstdint>

inline constexpr int display_segments = 32;

// Of DISP_BUFF::display_mode.
enum display_mode_bits : std::uint32_t {
    DISPLAY_CLEAR = 0x80,          // no picture: the segment turns black
    DISPLAY_UNTIMED = 0x200,       // shown at once, whatever its timestamp
    DISPLAY_DEINTERLACE = 0x10000, // its two fields were taken one after the other
};

enum display_field : int { DISPLAY_FIELD_0 = 0, DISPLAY_FIELD_1 = 1, DISPLAY_ANY_FIELD = 2 };

// Starts the output in the geometry's standard, or in the next best one. 0 or -1.
[[nodiscard]] int display_init(int port, const vout_mode_geometry &geometry);

// Shows a picture, which is Cb Y Cr Y, in a segment as soon as it is due. The display takes the
// caller's record, also when it refuses with -1.
int display_enqueue(int port, DISP_BUFF *buffer, int segment, int field);

// Shows a picture in place of all others, which go on behind it, until it is null again. The
// display takes the record.
void display_show_alone(DISP_BUFF *buffer);

// Waits until the monitor has what is due of all that was given to the display before.
void display_wait_shown();

// An area of the segment that is covered beside those of the pictures themselves; none: all 0.
void display_set_privacy_zone(int segment, const disp_area &area);

// The text plane has changed. Every context.
void display_request_refresh();

// What the audio output is playing; timed pictures keep step with it.
void display_set_audio_timestamp(std::uint32_t milliseconds);

// What the output shows now: width and lines of the whole frame, 0 before the start.
struct display_size {
    int width = 0;
    int lines = 0;
    int standard = 0; // vout_standard
    bool interlaced = false;
};
display_size display_current_size();
