#include "runtime/text/text.h"
#include "vout/port/port.h"

#include <array>

const char *vo_decode_status_text(int status) {
    static constexpr std::array texts = {"SUCCESS",
                                         "Unspecified decode error",
                                         "Segment not visible in this screen layout",
                                         "No format information for this segment",
                                         "Failed to allocate a framestore request structure",
                                         "Framestore request failed",
                                         "Invalid channel number"};
    return status <= 0 && status > -static_cast<int>(texts.size())
               ? texts[static_cast<std::size_t>(-status)]
               : nullptr;
}

int vo_print_priv_zone(int x1, int y1, int x2, int y2, std::string &text) {
    if (x1 == x2 || y1 == y2) return 0;
    const std::string line = str_printf("PrivZone:%0.2f,%0.2f,%0.2f,%0.2f\r\n", x1 / 10.0,
                                        y1 / 10.0, x2 / 10.0, y2 / 10.0);
    text += line;
    return static_cast<int>(line.size());
}
