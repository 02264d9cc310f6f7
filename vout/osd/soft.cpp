// The back end that draws into a plane in memory, which the video port shows over the picture.
#include "platform/chip/chip.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "vout/osd/font.h"
#include "vout/osd/internal.h"
#include "vout/port/port.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <cstring>
#include <optional>

namespace {

// Pixels come in pairs, Cb Y Cr Y from the lowest byte. A pair of zeros lets the picture through,
// so that this stands for a caller's own 0.
constexpr std::uint32_t opaque_zero = 0x01000100;

struct ycc {
    std::uint8_t y, cb, cr;
};
// Indexed by osd_colour, from OSD_BLACK to OSD_GREY. OSD_TRANSPARENT has no entry, so it has to be
// sorted out before the table is read.
constexpr std::array<ycc, 9> colours = {{{16, 128, 128},
                                         {41, 240, 110},
                                         {145, 54, 34},
                                         {170, 166, 16},
                                         {81, 90, 240},
                                         {106, 202, 222},
                                         {210, 16, 146},
                                         {235, 128, 128},
                                         {128, 128, 128}}};

// R G B and 255, as outputs with such pixels want it: black is 0 there, as in the pictures.
std::uint32_t as_rgb(int luma, int blue, int red) {
    // Luma 16 is black and 235 is white: 1.164 * 219 = 254.9, so 255. Colours can leave the range,
    // as the blue of OSD_RED does with -1, and are clamped.
    const double grey = 1.164 * (luma - 16);
    const auto level = [](double value) {
        return static_cast<std::uint32_t>(std::clamp(std::lround(value), 0L, 255L));
    };
    return 0xff000000 | level(grey + 2.017 * (blue - 128)) << 16 |
           level(grey - 0.813 * (red - 128) - 0.391 * (blue - 128)) << 8 |
           level(grey + 1.596 * (red - 128));
}

// The size and colour space are those the memory was allocated with, which may differ from the
// output's current ones. The lock of the_plane guards all of it.
struct plane {
    std::byte *pixels = nullptr;
    int width = 0;
    int height = 0;
    vo_colour_space colour_space = VO_YCBCR;
    int text_x = 0;
    int text_y = 0;
    int graphic_x = 0; // even
    int graphic_y = 0;
    std::optional<std::uint32_t> transparent; // in graphics

    int line_bytes() const { return width * (colour_space == VO_RGB ? 4 : 2); }
    // Compares with what is left instead of adding, so that a large width can't overflow. A cell
    // of 12 fits at 708 of 720 but not at 709.
    bool contains(int x, int y, int w, int h) const {
        return x >= 0 && y >= 0 && w >= 0 && h >= 0 && w <= width - x && h <= height - y;
    }

    // `x` is even.
    void put(int x, int y, std::uint32_t pair) {
        // Nothing is checked here: callers test with contains or has_room first, since a pair
        // beyond the plane would overwrite other memory.
        std::byte *const line = pixels + std::ptrdiff_t{y} * line_bytes();
        if (colour_space != VO_RGB) {
            std::memcpy(line + 2 * x, &pair, sizeof pair);
            return;
        }
        const auto byte = [pair](int n) { return static_cast<int>(pair >> 8 * n & 0xff); };
        // Both pixels share the chroma in bytes 0 and 2. A pair of zeros stays zero, as as_rgb
        // would add the 255 on top and cover the picture.
        const std::array<std::uint32_t, 2> both =
            pair == 0
                ? std::array<std::uint32_t, 2>{}
                : std::array{as_rgb(byte(1), byte(0), byte(2)), as_rgb(byte(3), byte(0), byte(2))};
        std::memcpy(line + 4 * x, both.data(), sizeof both);
    }
    void put_graphic(int x, int y, std::uint32_t pair) {
        // The transparent colour is tested first: a caller who sets it to 0 gets holes for its
        // zeros, and otherwise opaque_zero.
        put(x, y, pair == transparent ? 0 : pair == 0 ? opaque_zero : pair);
    }
    void clear() { std::memset(pixels, 0, static_cast<std::size_t>(line_bytes()) * height); }
};

os_guarded<plane> the_plane("ocount");
// Atomic, as draw_runs and change_plane read these two without holding the plane's lock.
std::atomic<bool> halted{false};
std::atomic<bool> no_flush{false};

// A plane as large as the output's whole frame. Once the output runs, it reads the one that it got.
bool prepare(plane &here) {
    // Copied in one piece, so that the fields belong to one raster. Interrupts are masked only for
    // the copy, not while memory is allocated and cleared.
    const vo_device output = [] {
        const kernel::interrupt_mask masked; // the raster may be changing
        return *vo_get_device(0);
    }();
    const int height = output.activeLinesPerField * (output.interlaced ? 2 : 1);
    const bool fits = here.width == output.activePixelsPerLine && here.height == height &&
                      here.colour_space == output.colour_space;
    // While the output runs, a plane that no longer fits is kept, and drawing stays within the old
    // size, which `here` still has.
    if (here.pixels != nullptr && (fits || output.running)) return true;
    if (height == 0) return false; // the output has no raster yet
    // Freed first, so that the arena needn't hold the old and the new plane at once. If the new
    // one can't be had, `pixels` is null and the next call tries again.
    chip::arena_free(here.pixels);
    here.width = output.activePixelsPerLine;
    here.height = height;
    here.colour_space = output.colour_space;
    here.pixels = static_cast<std::byte *>(
        chip::arena_allocate(static_cast<std::size_t>(here.line_bytes()) * height));
    if (here.pixels == nullptr) {
        log_printf(LOG_ERROR, "TEXT: Error allocating OSD buffer\r\n");
        return false;
    }
    here.clear();
    // This runs under the plane's lock, and at times under that of the lines too, so it may only
    // set a mark.
    osd_lines_lost();
    log_printf(LOG_DEBUG,
               "BOSD_SOFT: bosd_initialise_soft %d x %d, stride %d bytes (%d bpp), cspace %d\n",
               here.width, height, here.line_bytes(), output.bytes_per_pixel, here.colour_space);
    return true;
}

// 0, or -1 without a plane or when `draw` says so.
template <typename Draw> int change_plane(Draw &&draw) {
    {
        const auto here = the_plane.lock();
        if (!prepare(*here) || !draw(*here)) return -1;
    }
    // The lock is free again here, so the display may call osd_soft_buffer from its callback,
    // which takes the same lock.
    const osd_display display = osd_get_display();
    if (!no_flush && display.request_refresh != nullptr) display.request_refresh();
    return 0;
}

// ---------------------------------------------------------------- text

void draw_glyph(plane &here, const osd_font &font, const osd_glyph &glyph, const osd_text &text,
                int left, int top) {
    const ycc ink = colours[text.fg];
    // A ground of zeros makes zero pairs, which let the picture through.
    const ycc ground = text.bg == OSD_TRANSPARENT ? ycc{} : colours[text.bg];
    for (int y = 0; y < font.height; ++y) {
        const std::uint32_t bits = font.row(glyph, y) ^ (text.inverted ? ~0U : 0U);
        for (int x = 0; x < font.width; x += 2) {
            // Two bits, one for each pixel of the pair. They are equal in both fonts, whose glyph
            // pixels are two or four wide, so the shared chroma suits both.
            const std::uint32_t pair = bits >> x & 3;
            const ycc &colour = pair != 0 ? ink : ground;
            const std::uint32_t first = (pair & 1) != 0 ? ink.y : ground.y;
            const std::uint32_t second = (pair & 2) != 0 ? ink.y : ground.y;
            here.put(left + x, top + y,
                     colour.cb | first << 8 | std::uint32_t{colour.cr} << 16 | second << 24);
        }
    }
}

bool draw_character(plane &here, const osd_text &text, int index, int x, int y) {
    const char32_t code = text.text[index];
    const osd_glyph *const glyph = osd_find_glyph(code);
    if (glyph == nullptr) {
        log_printf(LOG_DEBUG, "TEXT: Couldn't get character %d from unicode (%lu,%d)\r\n", index,
                   static_cast<unsigned long>(code), -1);
        return false;
    }
    const osd_font &font = osd_fonts[text.font];
    if (!here.contains(x, 0, font.width, 0)) {
        log_printf(LOG_DEBUG, "TEXT: Bad x_pos (%d)\r\n", x);
        return false;
    }
    if (!here.contains(0, y, 0, font.height)) {
        log_printf(LOG_DEBUG, "TEXT: Bad y_pos (%d)\r\n", y);
        return false;
    }
    draw_glyph(here, font, *glyph, text, x, y);
    return true;
}

int draw_text(int, const osd_text &text) {
    if (text.font >= osd_fonts.size() || text.text == nullptr) return -1;
    if (text.fg >= colours.size()) {
        log_printf(LOG_DEBUG, "TEXT: Bad fg_col (%d)\r\n", text.fg);
        return -1;
    }
    if (text.bg >= colours.size() && text.bg != OSD_TRANSPARENT) {
        log_printf(LOG_DEBUG, "TEXT: Bad (int)bg_col (%d, %d)\r\n", text.bg, OSD_GREY);
        return -1;
    }
    // Overwritten by each character, so the last one decides the result; with a count of 0 it
    // stays true.
    bool drawn = true;
    const int result = change_plane([&](plane &here) {
        const osd_font &cell = osd_fonts[0];
        // Columns and rows count in small cells in either font; only the step from letter to
        // letter follows the font. A character that fails still takes its step, so the rest keep
        // their places.
        int x = here.text_x + cell.width * text.x;
        const int y = here.text_y + cell.height * text.row;
        for (int n = 0; n < text.count; ++n, x += osd_fonts[text.font].width)
            drawn = draw_character(here, text, n, x, y);
        return true;
    });
    return drawn ? result : -1;
}

// ---------------------------------------------------------------- graphics

bool has_room(const plane &here, int x, int y, int width, int height) {
    // graphic_x is even, so testing `x` alone keeps the sum even, as put needs it.
    if (here.contains(here.graphic_x + x, here.graphic_y + y, width, height) && x % 2 == 0)
        return true;
    log_printf(LOG_DEBUG,
               "BOSD_SOFT: cwtext_draw_rl_graphic, illegal coordinates origin %d,%d topleft %d,%d "
               "size  %d,%d\n",
               here.graphic_x, here.graphic_y, x, y, width, height);
    return false;
}

int draw_runs(int, const osd_run *runs, int x, int y, int width, int height) {
    if (halted) return 0;
    return change_plane([&](plane &here) {
        if (!has_room(here, x, y, width, height)) return false;
        // `runs` goes on from line to line without starting over, and what is left of a cut run is
        // dropped: with a width of 6, counts of 1000, 1, 1, 1 fill two lines.
        for (int line = 0; line < height; ++line)
            for (int done = 0; done < width; ++runs) {
                // It wouldn't move `done` on, and the loop would run past the caller's table.
                if (runs->count == 0) return false;
                // A run that leads over the end of its line is cut there.
                const auto left = static_cast<std::uint32_t>(width - done + 1) / 2;
                // For a width of 5 `left` starts at 3, so the last pair reaches one pixel past the
                // width.
                for (std::uint32_t n = std::min(runs->count, left); n > 0; --n, done += 2)
                    here.put_graphic(here.graphic_x + x + done, here.graphic_y + y + line,
                                     runs->value);
            }
        return true;
    });
}

int draw_pixels(int, int x, int y, const std::uint32_t *pixels, int width, int height, int stride) {
    return change_plane([&](plane &here) {
        if (!has_room(here, x, y, width, height)) return false;
        for (int line = 0; line < height; ++line, pixels += stride / 4)
            for (int n = 0; n + 1 < width; n += 2) {
                // Cb and Y come from the first pixel, Cr and Y from the second. A last pixel
                // without a partner isn't drawn.
                const std::uint32_t pair = (pixels[n] & 0xffff) | (pixels[n + 1] & 0xffff0000);
                here.put_graphic(here.graphic_x + x + n, here.graphic_y + y + line, pair);
            }
        return true;
    });
}

int clear_box(int, int x, int y, int width, int height) {
    return change_plane([&](plane &here) {
        if (x % 2 != 0) log_printf(LOG_DEBUG, "TEXT: Uneven x position (%d)\r\n", x);
        // The box is in the plane's own coordinates; neither origin is added.
        if (x % 2 != 0 || !here.contains(x, y, width, height)) return false;
        for (int line = y; line < y + height; ++line)
            for (int at = x; at < x + width; at += 2) here.put(at, line, 0);
        return true;
    });
}

int clear_all(int) {
    return change_plane([](plane &here) {
        here.clear();
        return true;
    });
}

// ---------------------------------------------------------------- the rest

int set_transparent(int, std::uint32_t colour, std::uint32_t) {
    log_printf(LOG_DEBUG, "BOSD_SOFT: transparent = 0x%08X\n", colour);
    the_plane.lock()->transparent = colour;
    return 0;
}

int set_privacy_zone(int segment, std::intptr_t from, std::intptr_t to) {
    // The upper half is signed, so 0xfff0 there is -16; the lower half is taken as 0 to 65535.
    const auto x = [](std::intptr_t corner) { return static_cast<std::int16_t>(corner >> 16); };
    const auto y = [](std::intptr_t corner) { return static_cast<int>(corner & 0xffff); };
    const osd_display display = osd_get_display();
    if (display.set_privacy_zone == nullptr) return 0;
    // Corners that share a column or a line stand for no zone, which is passed on as an empty
    // area. Otherwise both corners belong to it, hence the + 1.
    const bool is_empty = x(from) == x(to) || y(from) == y(to);
    display.set_privacy_zone(
        segment, is_empty ? disp_area{}
                          : disp_area{x(from), y(from), x(to) - x(from) + 1, y(to) - y(from) + 1});
    return 0;
}

int command(int device, int which, std::intptr_t a, std::intptr_t b, std::intptr_t c,
            std::intptr_t) {
    const int first = static_cast<int>(a);
    const int second = static_cast<int>(b);
    switch (which) {
    case OSD_TEXT_ORIGIN: {
        const auto here = the_plane.lock();
        // 48 and 16 are added to the caller's origin, and x is made even for put: 5 gives 52.
        here->text_x = (first + 48) & ~1;
        here->text_y = second + 16;
        return 0;
    }
    case OSD_SET_TRANSPARENT:
        return set_transparent(device, static_cast<std::uint32_t>(a),
                               static_cast<std::uint32_t>(b));
    case OSD_SCREEN_POSITION: {
        log_printf(LOG_DEBUG,
                   "BOSD_SOFT: cwt_general_cmd, CWT_CMD_ABSOLUTE_SCREEN_POSITION %d, %d\n", first,
                   second);
        const auto here = the_plane.lock();
        here->graphic_x = first & ~1;
        here->graphic_y = second;
        return 0;
    }
    case OSD_GET_POSITION: {
        // `a` and `b` carry the addresses of two ints of the caller, and the lock makes x and y
        // come from the same setting.
        const auto here = the_plane.lock();
        *reinterpret_cast<int *>(a) = here->graphic_x;
        *reinterpret_cast<int *>(b) = here->graphic_y;
        return 0;
    }
    case OSD_NO_FLUSH: no_flush = first != 0; return 0;
    case OSD_PRIVACY_ZONE: return set_privacy_zone(first, b, c);
    case OSD_HALT:
        halted = first != 0;
        log_printf(LOG_DEBUG,
                   first != 0 ? "BOSD_SOFT: ** osd halted **\n" : "BOSD_SOFT: ** osd resumed **\n");
        return 0;
    // 2 and 4 are accepted without effect. OSD_SCREEN_FILL ends here too and gives -1.
    default: return which == 2 || which == 4 ? 0 : -1; // of other back ends
    }
}

int initialise(int) {
    return prepare(*the_plane.lock()) ? 0 : -1;
}

} // namespace

std::byte *osd_soft_buffer(int) {
    const auto here = the_plane.lock();
    // Creates the plane if need be. The pointer outlives the lock: it holds until prepare replaces
    // the plane, which it doesn't do while the output runs.
    return prepare(*here) ? here->pixels : nullptr;
}

const osd_ops bosd_soft = {
    .initialise = initialise,
    .is_initialised = [] { return the_plane.lock()->pixels != nullptr; },
    .cwtext_draw_char = draw_text,
    .clear_all = clear_all,
    .clear_box = clear_box,
    .ioctl = initialise,
    .cwt_general_cmd = command,
    .cwtext_draw_graphic = draw_pixels,
    .cwtext_draw_rl_graphic = draw_runs,
    .set_transparent = set_transparent,
};
