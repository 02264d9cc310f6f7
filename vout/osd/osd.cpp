/*
 * Passes each drawing call to the back end for the board's display chip, or without such a chip to
 * the one that draws in memory. It also keeps the display driver's callbacks behind a lock and
 * hands out copies, so that they can be called without holding it.
 */
#include "vout/osd/osd.h"

#include "board/hwconfig/hwconfig.h"
#include "runtime/sync/guarded.h"
#include "vout/osd/internal.h"
#include "vout/osd/tw2836.h"

namespace {
os_guarded<osd_display> display("OSD_DISPLAY");
}

void osd_set_display(const osd_display &calls) {
    *display.lock() = calls;
}
osd_display osd_get_display() {
    return *display.lock();
}

const osd_ops &osd_get_ops() {
    return hw_config.display_chip ? tw2836_osd : bosd_soft;
}

int osd_initialise(int device) {
    return osd_get_ops().initialise(device);
}

int osd_draw_text(int device, const osd_text &text) {
    return osd_get_ops().cwtext_draw_char(device, text);
}

int osd_clear(int device) {
    const int result = osd_get_ops().clear_all(device);
    // Only after the clearing: set earlier, the mark could be used up by a redraw that the
    // clearing then wipes.
    osd_lines_lost();
    return result;
}

int osd_general_cmd(int device, int command, std::intptr_t a, std::intptr_t b, std::intptr_t c,
                    std::intptr_t d) {
    return osd_get_ops().cwt_general_cmd(device, command, a, b, c, d);
}

int osd_set_transparent(int device, std::uint32_t colour, std::uint32_t rgb) {
    return osd_get_ops().set_transparent(device, colour, rgb);
}
