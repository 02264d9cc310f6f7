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
