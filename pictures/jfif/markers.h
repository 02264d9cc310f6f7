// The second bytes of the markers in a JPEG file.
#pragma once

#include <cstdint>

namespace jfif {

enum marker : std::uint8_t {
    frame_mark = 0xC0,
    huffman_mark = 0xC4,
    start_mark = 0xD8,
    end_mark = 0xD9,
    scan_mark = 0xDA,
    quantisation_mark = 0xDB,
    restart_mark = 0xDD,
    application_mark = 0xE0, // to 0xEF
    comment_mark = 0xFE,
};

constexpr bool is_application(std::uint8_t mark) {
    return (mark & 0xF0) == application_mark;
}

enum sampling : std::uint8_t { sampling_2x1 = 0x21, sampling_2x2 = 0x22 };

} // namespace jfif
