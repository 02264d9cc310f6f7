#include "vout/osd/tw2836.h"

#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "vout/osd/font.h"
#include "vout/osd/tw2836_internal.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <memory>

namespace {

constexpr int device = 0;
constexpr int screen_width = 720;
constexpr int screen_height = 576;
constexpr int line_pairs = screen_width / 2;

// Pixels come in pairs, Cb Y Cr Y from the lowest byte; the chip takes the upper six bits of each
// luma for its colour. A pair of zeros lets the picture through, so that this stands for a caller's
// own 0.
constexpr std::uint32_t opaque_zero = 0x01000100;

// As luma, the chip's colours; the rest is what the kept picture needs.
constexpr std::array<std::array<std::uint8_t, 3>, 9> colours = {{{1, 128, 128},
                                                                 {8, 1, 1},
                                                                 {49, 212, 114},
                                                                 {41, 240, 110},
                                                                 {192, 90, 240},
                                                                 {205, 202, 222},
                                                                 {160, 40, 200},
                                                                 {255, 128, 128},
                                                                 {128, 128, 128}}};

using screen = std::array<std::array<std::uint32_t, line_pairs>, screen_height>;

struct kept_screen {
    std::unique_ptr<screen> drawn;
    std::unique_ptr<screen> sent; // what the chip shows
    int x = 0;                    // of graphics, even
    int y = 0;
    std::uint32_t transparent = 0;
    disp_area frame; // of software boxes
};
os_guarded<kept_screen> the_screen("ocount");
std::atomic<bool> halted{false};

bool fits(int x, int y, int width, int height) {
    return x >= 0 && y >= 0 && width >= 0 && height >= 0 && width <= screen_width - x &&
           height <= screen_height - y;
}

// ---------------------------------------------------------------- to the chip

std::uint8_t chip_pixel(std::uint32_t pair, int which) {
    return pair == 0 ? tw2836::transparent_pixel
                     : static_cast<std::uint8_t>(pair >> (8 + 16 * which) & 0xff) >> 2;
}

bool send_window(int x, int line, int entries) {
    using namespace tw2836;
    tw2836_reg_write(device, begin_column, x / 4);
    tw2836_reg_write(device, begin_line, line / 2);
    tw2836_reg_write(device, high_bits, line / 2 >> 8 << 2 | (line & 1) << 3 | (entries - 1) << 4);
    return run(device, command, write_window);
}

// Groups of four pixels that the chip shows already aren't sent again.
bool send_line(kept_screen &here, int line, int begin, int end) {
    using namespace tw2836;
    auto &drawn = (*here.drawn)[static_cast<std::size_t>(line)];
    auto &sent = (*here.sent)[static_cast<std::size_t>(line)];
    int entries = 0;
    for (int x = begin; x < end; x += 4) {
        const auto pair = static_cast<std::size_t>(x / 2);
        const bool changed = drawn[pair] != sent[pair] || drawn[pair + 1] != sent[pair + 1];
        if (changed) {
            for (int n = 0; n < 4; ++n)
                tw2836_reg_write(device, pixels + n,
                                 chip_pixel(drawn[pair + static_cast<std::size_t>(n / 2)], n % 2));
            if (!run(device, window_entry, entries)) return false;
            sent[pair] = drawn[pair];
            sent[pair + 1] = drawn[pair + 1];
            ++entries;
        }
        const bool is_last = x + 4 >= end;
        if (entries == 0 || (changed && entries < window_entries && !is_last)) continue;
        const int window_end = changed ? x + 4 : x;
        if (!send_window(window_end - 4 * entries, line, entries)) return false;
        entries = 0;
    }
    return true;
}

bool send(kept_screen &here, int x, int y, int width, int height) {
    const int begin = x & ~3;
    const int end = std::min((x + width + 3) & ~3, screen_width);
    for (int line = y; line < y + height; ++line)
        if (!send_line(here, line, begin, end)) {
            log_printf(LOG_ERROR, "TW2836_OSD: The chip doesn't answer\n");
            return false;
        }
    return true;
}

bool fill(kept_screen &here, std::uint32_t colour, int x, int y, int width, int height) {
    for (int line = y; line < y + height; ++line)
        for (auto *const kept : {here.drawn.get(), here.sent.get()}) {
            auto &row = (*kept)[static_cast<std::size_t>(line)];
            std::fill(row.begin() + x / 2, row.begin() + (x + width) / 2, colour);
        }
    return tw2836_fill(device, colour, x, y, width, height) == 0;
}

// ---------------------------------------------------------------- start

bool prepare(kept_screen &here) {
    if (here.drawn != nullptr) return true;
    here.drawn = std::make_unique<screen>();
    here.sent = std::make_unique<screen>();
    for (auto &row : *here.sent) row.fill(~0U); // the chip may show anything
    return send(here, 0, 0, screen_width, screen_height);
}

int clear_all(int) {
    const auto here = the_screen.lock();
    if (!prepare(*here)) return -1;
    for (auto &row : *here->drawn) row.fill(0);
    return send(*here, 0, 0, screen_width, screen_height) ? 1 : -1;
}

// ---------------------------------------------------------------- text and graphics

void draw_glyph(kept_screen &here, const osd_font &font, const osd_glyph &glyph,
                const osd_text &text, int left, int top) {
    using colour = std::array<std::uint8_t, 3>;
    const colour ink = colours[text.fg];
    const colour ground = text.bg == OSD_TRANSPARENT ? colour{} : colours[text.bg];
    for (int y = 0; y < font.height; ++y) {
        const std::uint32_t bits = font.row(glyph, y) ^ (text.inverted ? ~0U : 0U);
        for (int x = 0; x < font.width; x += 2) {
            const std::uint32_t pair = bits >> x & 3;
            const colour &chroma = pair != 0 ? ink : ground;
            const std::uint32_t first = (pair & 1) != 0 ? ink[0] : ground[0];
            const std::uint32_t second = (pair & 2) != 0 ? ink[0] : ground[0];
            (*here.drawn)[static_cast<std::size_t>(top + y)]
                         [static_cast<std::size_t>(left + x) / 2] =
                             chroma[1] | first << 8 | std::uint32_t{chroma[2]} << 16 | second << 24;
        }
    }
}

int draw_text(int, const osd_text &text) {
    const bool known = text.font < osd_fonts.size() && text.text != nullptr &&
                       text.fg < colours.size() &&
                       (text.bg < colours.size() || text.bg == OSD_TRANSPARENT);
    if (!known) return -1;
    const osd_font &font = osd_fonts[text.font];
    const auto here = the_screen.lock();
    if (!prepare(*here)) return -1;
    int x = here->x + 2 * text.x * font.width;
    const int y = here->y + (text.row + 1) * font.height;
    if (x >= screen_width) return -1;
    bool drawn = true;
    for (int n = 0; n < text.count; ++n, x += font.width) {
        const osd_glyph *const glyph = osd_find_glyph(text.text[n]);
        drawn = glyph != nullptr && fits(x, y, font.width, font.height);
        if (!drawn) continue;
        draw_glyph(*here, font, *glyph, text, x, y);
        drawn = send(*here, x, y, font.width, font.height);
    }
    return drawn ? 0 : -1;
}

bool has_room(const kept_screen &here, const char *who, int x, int y, int width, int height) {
    if (fits(here.x + x, here.y + y, width, height) && x % 2 == 0) return true;
    log_printf(LOG_DEBUG,
               "%s: cwtext_draw_rl_graphic, illegal coordinates origin %d,%d topleft %d,%d size  "
               "%d,%d\n",
               who, here.x, here.y, x, y, width, height);
    return false;
}

// Runs of pairs, or of four of the chip's own pixels. What leads over the end of the screen is
// refused.
int draw_runs(bool own_pixels, const osd_run *runs, int x, int y, int width, int height) {
    if (halted) return 0;
    const char *const who = own_pixels ? "BOSD_TW" : "TW2836_OSD";
    const int pixels_of_count = own_pixels ? 4 : 2;
    const auto here = the_screen.lock();
    if (!prepare(*here) || !has_room(*here, who, x, y, width, height)) return -1;
    const int left = here->x + x;
    const int top = here->y + y;
    for (int line = 0; line < height; ++line)
        for (int done = 0; done < width; ++runs) {
            const int room = screen_width - left - done;
            if (runs->count == 0 ||
                runs->count > static_cast<std::uint32_t>(room / pixels_of_count)) {
                log_printf(LOG_DEBUG, "%s: cwtext_draw_rl_graphic, line overrun %d (x=%d)\n", who,
                           top + line, left + done);
                return -1;
            }
            const std::uint32_t value = runs->value == here->transparent ? 0
                                        : runs->value == 0               ? opaque_zero
                                                                         : runs->value;
            const int length = static_cast<int>(runs->count) * pixels_of_count;
            auto &row = (*here->drawn)[static_cast<std::size_t>(top + line)];
            if (!own_pixels)
                std::fill_n(row.begin() + (left + done) / 2, length / 2, value);
            else if (!fill(*here, runs->value, left + done, top + line, length, 1))
                return -1;
            done += length;
        }
    return own_pixels || send(*here, left, top, width, height) ? 0 : -1;
}

// ---------------------------------------------------------------- boxes

constexpr int hardware_boxes = 4;
constexpr int box_register(int box, int place) { // of control, then x, width, y and height
    return 0x220 + 6 * box + (place == 0 ? 0 : place + 1);
}

bool draw_outline(kept_screen &here, const disp_area &box, std::uint32_t colour) {
    if (!fits(box.x, box.y, box.width, box.lines)) return false;
    const int left = std::max((box.x & ~3) - 4, 0);
    const int width = box.width & ~3;
    const int lines = std::min(2, box.lines);
    return fill(here, colour, left, box.y, width, lines) &&
           fill(here, colour, left, box.y + box.lines - lines, width, lines) &&
           fill(here, colour, left, box.y, std::min(4, width), box.lines) &&
           fill(here, colour, left + std::max(width - 4, 0), box.y, std::min(4, width), box.lines);
}

std::uint32_t outline_colour(int luma, int cb, int cr) {
    if ((luma >= 144 && luma <= 160 && cr == 34) || luma == 160) return 0x0c0c0c0c;
    if (luma >= 210 && cb <= 16) return 0x3c3c3c3c;
    if (luma <= 40) return 0x03030303;
    return luma < 235 ? 0x30303030 : 0x3f3f3f3f;
}

int draw_box(int, bool software, int box, int luma, int cb, int cr, int x1, int y1, int x2,
             int y2) {
    const auto here = the_screen.lock();
    const disp_area area{here->x + x1, here->y + y1, x2 - x1, y2 - y1};
    if (software) {
        if (box >= 0 && box < 256 && prepare(*here) &&
            draw_outline(*here, area, outline_colour(luma, cb, cr)))
            return 0;
        log_printf(LOG_DEBUG,
                   "BOSD_TW: bosd_draw_box_tw, illegal coordinates top left %d,%d size %d,%d\n",
                   area.x, area.y, area.width, area.lines);
        return -1;
    }
    if (box < 0 || box >= hardware_boxes) {
        log_printf(LOG_DEBUG, "BOSD_TW: bosd_draw_box_tw, Bad box number on draw_box (%d)\n", box);
        return -1;
    }
    const int places[] = {area.x, area.width, area.y, area.lines};
    for (int n = 0; n < 4; ++n) tw2836_reg_write(device, box_register(box, n + 1), places[n] / 4);
    return tw2836_reg_write(device, box_register(box, 0), 0xc2);
}

int clear_box(int, bool software, int box) {
    if (software) {
        const auto here = the_screen.lock();
        const bool known = box >= 0 && box < 256 && prepare(*here);
        return known && draw_outline(*here, here->frame, 0xffffffff) ? 0 : -1;
    }
    if (box >= 0 && box < hardware_boxes) return tw2836_reg_write(device, box_register(box, 0), 0);
    log_printf(LOG_DEBUG, "BOSD_TW: Bad box number on clear_box (%d)\n", box);
    return -1;
}

// ---------------------------------------------------------------- the rest

int set_transparent(int, std::uint32_t colour, std::uint32_t rgb) {
    log_printf(LOG_DEBUG, "BOSD_TW: transparent = 0x%08X, transparent_rgb = 0x%08X\n", colour, rgb);
    the_screen.lock()->transparent = colour;
    return 0;
}

int command(int which_device, int which, std::intptr_t a, std::intptr_t b, std::intptr_t,
            std::intptr_t) {
    const int first = static_cast<int>(a);
    switch (which) {
    case OSD_SET_TRANSPARENT:
        return set_transparent(which_device, static_cast<std::uint32_t>(a),
                               static_cast<std::uint32_t>(b));
    case OSD_SCREEN_POSITION: {
        const int second = static_cast<int>(b);
        log_printf(LOG_DEBUG, "BOSD_TW: cwt_general_cmd, CWT_CMD_ABSOLUTE_SCREEN_POSITION %d, %d\n",
                   first, second);
        const auto here = the_screen.lock();
        here->x = first & ~1;
        here->y = second;
        return 0;
    }
    case 4: return 1;
    case OSD_GET_POSITION: {
        const auto here = the_screen.lock();
        *reinterpret_cast<int *>(a) = here->x;
        *reinterpret_cast<int *>(b) = here->y;
        return 0;
    }
    case OSD_SCREEN_FILL: {
        log_printf(LOG_DEBUG, "BOSD_TW: cwt_general_cmd, CWT_CMD_SCREEN_FILL %d\n", first);
        const auto here = the_screen.lock();
        const bool filled = prepare(*here) && fill(*here, static_cast<std::uint32_t>(a), 0, 0,
                                                   screen_width, screen_height);
        return filled ? 0 : -1;
    }
    case OSD_HALT:
        halted = first != 0;
        log_printf(LOG_DEBUG,
                   first != 0 ? "BOSD_TW: ** osd halted **\n" : "BOSD_TW: ** osd resumed **\n");
        return 0;
    default: return -1;
    }
}

} // namespace

const osd_ops tw2836_osd = {
    .initialise = [](int) { return prepare(*the_screen.lock()) ? 0 : -1; },
    .is_initialised = [] { return the_screen.lock()->drawn != nullptr; },
    .cwtext_draw_char = draw_text,
    .clear_all = clear_all,
    .clear_box = [](int, int, int, int, int) { return -1; },
    .ioctl = [](int) { return -1; },
    .cwt_general_cmd = command,
    .cwtext_draw_graphic = [](int, int, int, const std::uint32_t *, int, int, int) { return -1; },
    .cwtext_draw_rl_graphic =
        [](int, const osd_run *runs, int x, int y, int width, int height) {
            return draw_runs(false, runs, x, y, width, height);
        },
    .draw_rl_graphic_8bit = [](int, const osd_run *runs, int x, int y, int width,
                               int height) { return draw_runs(true, runs, x, y, width, height); },
    .set_transparent = set_transparent,
    .draw_box = draw_box,
    .clear_box_hw = clear_box,
    .set_box_frame =
        [](int x, int y, int x2, int y2) {
            the_screen.lock()->frame = {x, y, x2 - x, y2 - y};
            return 0;
        },
};
