// What the files of the display driver share.
//
// Producers put pictures into the segments' queues (queues.cpp). The task "Display" (display.cpp)
// takes those that are due (layers.cpp), draws them into the hidden frame (drawing.cpp) and gives
// that to the screen (screen.cpp), which brings it to the monitor as a whole.
#pragma once

#include "pictures/codecs/codecs.h"
#include "vout/display/display.h"
#include "vout/port/port.h"

#include <atomic>
#include <cstdint>

namespace displaying {

// Of DISP_BUFF::display_mode: the picture is one field's.
enum : std::uint32_t { only_field_0 = 0x1000'0000, only_field_1 = 0x2000'0000 };

// ---------------------------------------------------------------- queues

void enqueue(DISP_BUFF &buffer, int segment);

// What makes the segment black, before any picture; null for nothing.
DISP_BUFF *take_clear(int segment);
// Null when nothing is due. Pictures that were overtaken are let go.
DISP_BUFF *take_due(int segment);

struct statistics {
    int collected = 0;
    int skipped = 0;
};
statistics take_statistics();

// ---------------------------------------------------------------- drawing

visual_context context();

void draw(int segment, const DISP_BUFF &buffer, const image_descriptor &frame, bool interlaced);
// Covers areas that became private while their pictures stay. True when there were some.
bool cover_new_areas(const image_descriptor &frame);

void paint_black(const image_descriptor &frame, const disp_area &area);

void register_settings();

// ---------------------------------------------------------------- layers

// Draws all that is due, each segment behind those that lie over it. True when there was something.
bool draw_due_pictures(const image_descriptor &frame, bool interlaced);

// ---------------------------------------------------------------- what the console chooses

enum field_mode : int {
    fields_by_picture = 0,
    fields_together = 1,
    top_field = 2,
    bottom_field = 3
};

struct choices {
    std::atomic<int> fields{fields_by_picture};
    std::atomic<bool> updates{true};
};
extern choices chosen;

void add_commands();

// ---------------------------------------------------------------- the screen

// Shows the standard's raster; false when there is none, no driver for it or no memory. What was
// on the monitor stays there when only its connector has changed.
bool open_screen(int standard);
void close_screen();

// The frame that is drawn into, once the monitor has got what was drawn before.
const image_descriptor &wait_for_frame();
// Whether the port was held up and the monitor didn't get it: it is to be published again, since
// nothing else may come.
bool frame_was_missed();
// Whether text reaches the monitor only as part of a frame.
bool screen_mixes_text();
// Follows display_show_alone. True when that has changed since the last call.
bool follow_lone_picture();
// It is whole, and may be shown.
void publish_frame();

// A copy of what is on the monitor. Null without a screen.
image_descriptor *copy_screen();

} // namespace displaying
