// On-screen text and graphics: a plane over the monitor's picture, into which everybody draws
// through one table of operations. Which back end draws depends on the board and is decided at the
// first use.
//
// Threads draw, several at a time. The device is the video output's, 0.
#pragma once

#include "pictures/dispbuff/dispbuff.h"

#include <cstddef>
#include <cstdint>
#include <string_view>

// ---------------------------------------------------------------- what is drawn

enum osd_colour : std::uint8_t {
    OSD_BLACK = 0,
    OSD_BLUE = 1,
    OSD_GREEN = 2,
    OSD_CYAN = 3,
    OSD_RED = 4,
    OSD_MAGENTA = 5,
    OSD_YELLOW = 6,
    OSD_WHITE = 7,
    OSD_GREY = 8,
    OSD_TRANSPARENT = 255, // as a background only
};

// Text in cells of 12 pixels by 16 lines; the large font takes two by two of them.
struct osd_text {
    std::uint16_t x = 0; // column
    std::int16_t row = 0;
    std::uint8_t fg = OSD_WHITE;
    std::uint8_t bg = OSD_BLACK;
    bool inverted = false;
    std::uint16_t font = 0;  // 1 is the large one
    std::uint16_t count = 0; // of characters
    const char32_t *text = nullptr;
};

// A graphic is a sequence of these; each line begins with a new one.
struct osd_run {
    std::uint32_t value; // two pixels, Cb Y Cr Y from the lowest byte
    std::uint32_t count; // of such pairs
};

// ---------------------------------------------------------------- drawing

// Chooses and starts the back end. 0, or -1 when it can't start. Everything below does it by
// itself.
int osd_initialise(int device);

// 0, or -1 when the last character couldn't be drawn; characters that the font lacks are left out.
int osd_draw_text(int device, const osd_text &text);
int osd_clear(int device);

enum osd_command : int {
    OSD_TEXT_ORIGIN = 0,     // x, y: added to every text's position
    OSD_SET_TRANSPARENT = 1, // colour, rgb
    OSD_SCREEN_POSITION = 3, // x, y: added to every graphic's position
    OSD_GET_POSITION = 5,    // int *x, int *y
    OSD_SCREEN_FILL = 6,     // colour; not for planes in memory
    OSD_NO_FLUSH = 7,        // 1: the hardware shows the plane, nobody has to be told of changes
    OSD_PRIVACY_ZONE = 8,    // segment, x0 << 16 | y0, x1 << 16 | y1, block width << 16 | height
    OSD_HALT = 9,            // 1: graphics are ignored; 0: drawn again
};
// 0, or -1 for a command that the back end doesn't know.
int osd_general_cmd(int device, int command, std::intptr_t a = 0, std::intptr_t b = 0,
                    std::intptr_t c = 0, std::intptr_t d = 0);

// Pixels of this colour are transparent in graphics from now on.
int osd_set_transparent(int device, std::uint32_t colour, std::uint32_t rgb);

// ---------------------------------------------------------------- lines of several modules

// From the back. Where lines meet, the one in front is seen, and the other one comes back when it
// goes.
enum osd_layer : int {
    OSD_NAMES,          // over pictures, and their times
    OSD_NAMES_IN_FRONT, // the same over a picture in a picture
    OSD_TITLE,          // of the monitor
    OSD_STATUS,         // messages
    OSD_SETTINGS,       // of the network
};

// A line of text over the first monitor's pictures, as long as it lives.
class osd_line {
  public:
    osd_line() = default;
    ~osd_line();
    osd_line(const osd_line &) = delete;
    osd_line &operator=(const osd_line &) = delete;

    // In cells, in UTF-8. Also draws again what was lost with the plane.
    void show(osd_layer layer, int column, int row, std::string_view text);
    void hide() { show({}, 0, 0, ""); }
};

// The monitor's line for messages, in a row that names, times and titles leave free. Empty: none.
void osd_status_line_show(const char *text);

// As long as the monitor shows something that nothing may lie over.
void osd_hide_lines(bool hidden);

// ---------------------------------------------------------------- for the display driver

// The plane in memory, a whole frame of the output's raster; null when there is none. It has
// `activePixelsPerLine` times `bytes_per_pixel` bytes a line (vout/port).
std::byte *osd_soft_buffer(int device);

struct osd_display {
    // The plane has changed; it is to be shown with the next field.
    void (*request_refresh)() = nullptr;
    void (*set_privacy_zone)(int segment, const disp_area &area) = nullptr;
};
// Until then nobody is asked.
void osd_set_display(const osd_display &calls);

// ---------------------------------------------------------------- back ends

// An empty slot isn't supported: -1.
struct osd_ops {
    int (*initialise)(int device) = nullptr;
    bool (*is_initialised)() = nullptr;
    int (*cwtext_draw_char)(int device, const osd_text &text) = nullptr;
    int (*clear_all)(int device) = nullptr;
    int (*clear_box)(int device, int x, int y, int width, int height) = nullptr;
    int (*ioctl)(int device) = nullptr;
    int (*cwt_general_cmd)(int device, int command, std::intptr_t a, std::intptr_t b,
                           std::intptr_t c, std::intptr_t d) = nullptr;
    // One word a pixel; `stride` bytes from line to line.
    int (*cwtext_draw_graphic)(int device, int x, int y, const std::uint32_t *pixels, int width,
                               int height, int stride) = nullptr;
    int (*cwtext_draw_rl_graphic)(int device, const osd_run *runs, int x, int y, int width,
                                  int height) = nullptr;
    int (*draw_rl_graphic_8bit)(int device, const osd_run *runs, int x, int y, int width,
                                int height) = nullptr;
    int (*set_transparent)(int device, std::uint32_t colour, std::uint32_t rgb) = nullptr;
    int (*draw_box)(int device, bool software, int box, int luma, int cb, int cr, int x1, int y1,
                    int x2, int y2) = nullptr;
    int (*clear_box_hw)(int device, bool software, int box) = nullptr;
    int (*set_box_frame)(int x, int y, int x2, int y2) = nullptr;
};
// The back end in use, after osd_initialise.
const osd_ops &osd_get_ops();
