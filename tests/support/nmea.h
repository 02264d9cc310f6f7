// A receiver's line: "GPRMC,..." with its "$" and checksum.
#pragma once

#include "runtime/text/text.h"

#include <string>
#include <string_view>

inline std::string with_checksum(std::string_view sentence) {
    unsigned sum = 0;
    for (const char each : sentence) sum ^= static_cast<unsigned char>(each);
    return "$" + std::string(sentence) + "*" + uint_to_hex_str(sum, 2);
}
