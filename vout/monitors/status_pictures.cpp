/*
 * Finds the picture for the name of a status file: the stored file if it loads, else a drawn text
 * for the names listed here, else nothing. To draw, the text is split into lines, is_ink decides
 * for each pixel whether a letter covers it, and jfif_load brings the painted result into the form
 * that a loaded file has.
 */
#include "fs/posix/posix.h"
#include "pictures/jfif/jfif.h"
#include "sysvars/core/core.h"
#include "vout/monitors/internal.h"
#include "vout/osd/font.h"

#include <algorithm>

namespace {

// What the pictures say that this unit draws itself. "|" begins a new line; a line has room for
// fourteen letters.
constexpr std::pair<std::string_view, std::string_view> own_texts[] = {
    {"connecting.jpg", "Connecting"},
    {"connected.jpg", "Connected"},
    {"failedcon.jpg", "Can't connect"},
    {"lostcon.jpg", "Connection|lost"},
    {"slaveclosed.jpg", "Closed by the|other unit"},
    {"hostclosed.jpg", "Disconnected"},
    {"notconn.jpg", "Not connected"},
    {"camfail.jpg", "Camera failed"},
    {"noimage.jpg", "No picture"},
};

constexpr int width = 352;
constexpr int height = 288;
constexpr int scale = 4; // of the letters' pixels
// Fourteen letters take 14 * 6 * 4 = 336 of the 352 pixels; fifteen would need 360.
constexpr int letter_width = 6;
constexpr int letter_height = 8;
constexpr int line_height = (letter_height + 2) * scale;

std::vector<std::string_view> lines_of(std::string_view text) {
    std::vector<std::string_view> lines;
    for (;;) {
        const std::size_t end = text.find('|');
        lines.push_back(text.substr(0, end));
        if (end == std::string_view::npos) return lines;
        text.remove_prefix(end + 1);
    }
}

bool is_ink(std::string_view line, int x, int y) {
    // Centres the line: "Connected" is 9 * 24 = 216 pixels wide and begins at 68. The rows of the
    // gap below the letters are never ink.
    const int begin = (width - static_cast<int>(line.size()) * letter_width * scale) / 2;
    if (x < begin || y >= letter_height * scale) return false;
    const int column = (x - begin) / scale;
    const auto letter = static_cast<std::size_t>(column / letter_width);
    const osd_glyph *const glyph =
        letter < line.size() ? osd_find_glyph(static_cast<char32_t>(line[letter])) : nullptr;
    // The lowest bit of a glyph's row is its leftmost column.
    return glyph != nullptr &&
           (glyph->rows.at(static_cast<std::size_t>(y / scale)) >> column % letter_width & 1) != 0;
}

std::vector<std::uint8_t> draw(std::string_view text) {
    constexpr jfif_colour paper = {24, 28, 32};
    constexpr jfif_colour ink = {200, 206, 212};
    const std::vector<std::string_view> lines = lines_of(text);
    const int top = (height - static_cast<int>(lines.size()) * line_height) / 2;
    return jfif_paint(width, height, [&](int x, int y) {
        const int line = y >= top ? (y - top) / line_height : -1;
        const bool is_text =
            line >= 0 && line < static_cast<int>(lines.size()) &&
            is_ink(lines[static_cast<std::size_t>(line)], x, (y - top) % line_height);
        return is_text ? ink : paper;
    });
}

} // namespace

std::vector<std::uint8_t> vout_status_picture(std::string_view file) {
    const std::string path = sys_picture_path(file);
    std::vector<std::uint8_t> stored;
    posix::stat_record details{};
    if (posix::stat(path.c_str(), &details) == 0 && jfif_load_file(path.c_str(), &stored) == 0)
        return stored;
    const auto own =
        std::ranges::find(own_texts, file, &std::pair<std::string_view, std::string_view>::first);
    // A load that failed may have left something behind.
    stored.clear();
    if (own != std::end(own_texts)) jfif_load(draw(own->second), &stored);
    return stored;
}
