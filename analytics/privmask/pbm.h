// Bitmaps in PBM files of the kind "P4", whose rows may be run-length coded. For threads.
#pragma once

#include <optional>
#include <string>
#include <string_view>

inline constexpr int pbm_most_pixels = 4096; // a side

struct pbm_bitmap {
    int width = 0;
    int height = 0;
    std::string rows; // a bit for each pixel, the first one in bit 7; whole bytes for each row

    std::size_t stride() const { return (static_cast<std::size_t>(width) + 7) / 8; }
    std::size_t size() const { return stride() * static_cast<std::size_t>(height); }
};

constexpr bool pbm_is_size(int width, int height) {
    return width >= 1 && height >= 1 && width <= pbm_most_pixels && height <= pbm_most_pixels;
}

// None when the file can't be read or isn't whole; the log says why.
std::optional<pbm_bitmap> pbm_read(const std::string &path);
// 0, or -1 with the reason in os_error().
int pbm_write(const std::string &path, const pbm_bitmap &bitmap, std::string_view comment,
              bool coded);
