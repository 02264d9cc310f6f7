// "voutconfig.ini": modes that an installer adds. docs/formats/monitors.md describes it.
#include "vout/config/internal.h"

#include "runtime/inifile/inifile.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <cstdlib>
#include <span>

namespace voutconfig {

namespace {

// Upper bounds for what a file may ask. Larger values are cut to them, not refused.
constexpr int widest = 1920;
constexpr int highest = 1200;
constexpr int largest_aspect = 10000;

// A word's place here is its number in `vout_standard`, from "pal" = 0 to "vga1600x1200" = 13, so
// the two lists must keep the same order.
constexpr std::string_view standards[] = {
    "pal",        "ntsc",        "safe",         "hd480p",      "hd576p",
    "hd720p",     "hd1080i",     "hd1080p",      "vga640x480",  "vga800x480",
    "vga800x600", "vga1024x768", "vga1280x1024", "vga1600x1200"};
// Here too the place is the value stored: "nlast" gives field 4 and "half" gives scale 2.
constexpr std::string_view fields[] = {"even", "odd", "any", "last", "nlast"};
constexpr std::string_view scales[] = {"full", "twothird", "half", "third", "quarter"};

std::string unquoted(std::string_view text) {
    return std::string(str_strip_chars(text, " \t\"'"));
}

// `strtol` skips leading spaces and stops at the first character that isn't a digit. Text without
// a number counts as 0 before the limits apply, and 99999 with a limit of 1200 becomes 1200.
// Quotes aren't skipped, so a quoted number has to go through `unquoted` first.
int number(const std::string &text, int least, int most) {
    return static_cast<int>(
        std::clamp(std::strtol(text.c_str(), nullptr, 10), long{least}, long{most}));
}

// 0 for an unknown word.
int keyword(std::span<const std::string_view> words, const std::string &text) {
    const auto found = std::find(words.begin(), words.end(), unquoted(text));
    return found != words.end() ? static_cast<int>(found - words.begin()) : 0;
}

int standard_from(const std::string &text) {
    const std::string value = unquoted(text);
    // Digits alone are taken as the number of the standard, cut to 0 to 13. Anything else, an
    // empty value too, is looked up as a word, and an unknown one ends as PAL.
    return !value.empty() && str_is_digits(value) ? number(value, VOUT_PAL, VOUT_VGA_1600)
                                                  : keyword(standards, value);
}

// ---------------------------------------------------------------- layouts

vout_segment segment_from(std::span<const std::string, 9> parts) {
    // One limit serves for both directions, as the size of the picture may not be known yet. `fit`
    // cuts the values to the real area later.
    const auto pixels = [&](std::size_t i) { return number(parts[i], 0, widest); };
    return {
        .x = pixels(0),
        .y = pixels(1),
        .width = pixels(2),
        .height = pixels(3),
        .title_x = pixels(4),
        .title_y = pixels(5),
        .field = keyword(fields, parts[6]),
        .scale = keyword(scales, parts[7]),
        .plane = number(parts[8], 0, 1),
    };
}

// Name, number of segments, nine values for each. False when it has no segment.
bool parse_layout(const std::string &value, layout &made) {
    const std::vector<std::string> parts = str_split(value, ',');
    if (parts.size() < 2) return false;
    // Leaves one of the 12 bytes for the end mark, cutting by UTF-8 characters.
    made.name = utf8_cut(unquoted(parts[0]), layout_name_size - 1);
    // 30 becomes 24; a negative number or a word becomes 0, which makes the whole layout fail
    // below.
    const auto count = static_cast<std::size_t>(number(parts[1], 0, vout_most_segments));
    made.segments.assign(count, {.width = 0, .height = 0}); // what the line doesn't tell is hidden
    std::span rest(parts.begin() + 2, parts.end());
    for (vout_segment &segment : made.segments) {
        // Each turn uses up nine values. With one to eight left, this segment gets the defaults,
        // 100 x 100 at the corner, and the loop ends; with none left it stays hidden. Values
        // beyond the last segment are ignored.
        if (rest.size() < 9) {
            if (!rest.empty()) segment = {};
            break;
        }
        segment = segment_from(rest.first<9>());
        rest = rest.subspan(9);
    }
    return count > 0;
}

// A layout that can't be read or has no room is logged and dropped; the mode goes on with the
// others.
void add_layout(mode &made, const std::string &value) {
    layout found;
    if (!parse_layout(value, found)) {
        log_printf(LOG_ERROR, "VOUTCONFIG: parse_ini_file, parse_layout failed\n");
    } else if (made.layouts.size() == vout_most_layouts) {
        log_printf(LOG_ERROR, "VOUTCONFIG: No room for layout \"%s\"\n", found.name.c_str());
    } else {
        log_printf(LOG_DEBUG, "VOUTCONFIG: parse_ini_file, found layout[%zu]\n",
                   made.layouts.size());
        made.layouts.push_back(std::move(found));
    }
}

// Segments lie within the active area, which may be told after them.
void fit(vout_segment &segment, const vout_mode_geometry &area) {
    // The position is cut first, so that the room left for the size can't be negative. In an area
    // 704 wide, x = 1000 becomes 704 and the width 0.
    segment.x = std::min(segment.x, area.width);
    segment.y = std::min(segment.y, area.height);
    segment.width = std::min(segment.width, area.width - segment.x);
    segment.height = std::min(segment.height, area.height - segment.y);
}

// ---------------------------------------------------------------- modes

struct number_key {
    // Sought anywhere within the key, not compared with the whole of it.
    std::string_view name;
    int vout_mode_geometry::*value;
    // The least is 0 for all of them.
    int most;
};
// The first row that occurs in the key wins, and rows come before the other keys. A new name must
// therefore not be part of a key that means something else.
constexpr number_key numbers[] = {
    {"width", &vout_mode_geometry::width, widest},
    {"height", &vout_mode_geometry::height, highest},
    {"start_pixel", &vout_mode_geometry::start_pixel, widest},
    {"start_line", &vout_mode_geometry::start_line, highest},
    {"display_aspect_x", &vout_mode_geometry::display_aspect_x, largest_aspect},
    {"display_aspect_y", &vout_mode_geometry::display_aspect_y, largest_aspect},
    {"pixel_aspect_x", &vout_mode_geometry::pixel_aspect_x, largest_aspect},
    {"pixel_aspect_y", &vout_mode_geometry::pixel_aspect_y, largest_aspect},
};

// Lines without "=" are passed over. As the key only has to contain the word, spaces around it do
// no harm. A number told twice keeps its last value, while each layout line adds one more.
void parse_line(const std::string &line, mode &made) {
    const std::size_t equals = line.find('=');
    if (equals == std::string::npos) return;
    log_printf(LOG_DEBUG, "VOUTCONFIG:parse_line : %s\n", line.c_str());
    // A view into `line`, which outlives it here.
    const std::string_view key = std::string_view(line).substr(0, equals);
    const std::string value = line.substr(equals + 1);
    const auto names = [&](std::string_view word) { return key.find(word) != key.npos; };
    for (const number_key &each : numbers)
        if (names(each.name)) {
            made.geometry.*each.value = number(value, 0, each.most);
            return;
        }
    if (names("video_mode")) {
        made.geometry.standard = standard_from(value);
    } else if (names("interlaced")) {
        made.geometry.interlaced = number(value, 0, 1) != 0;
    } else if (names("layout")) {
        add_layout(made, value);
    }
}

mode parse_mode(const ini_section &section) {
    log_printf(LOG_DEBUG, "VOUTCONFIG: parse_ini_file, parsing config \"%s\"\n",
               section.name.c_str());
    mode made;
    made.name = utf8_cut(section.name, mode_name_size - 1);
    // All lines are read before any segment is fitted, since `area` refers to the geometry that
    // they fill.
    for (const std::string &line : section.lines) parse_line(line, made);
    const vout_mode_geometry &area = made.geometry;
    for (layout &each : made.layouts)
        for (vout_segment &segment : each.segments) fit(segment, area);
    // Also true when there were layout lines but none could be used.
    if (made.layouts.empty()) {
        log_printf(LOG_DEBUG,
                   "VOUTCONFIG: parse_ini_file, No layouts found for config \"%s\" adding "
                   "defaults\n",
                   made.name.c_str());
        // Only standards 5 to 7 count as wide. VGA modes take the standard layouts, whatever their
        // shape.
        const bool wide = area.standard >= VOUT_720P && area.standard <= VOUT_1080P;
        made.layouts = wide ? wide_layouts(area.width, area.height)
                            : standard_layouts(area.width, area.height);
    }
    return made;
}

// A backslash at its end joins a line with the next one, past comments.
std::string joined_lines(std::string_view text) {
    std::string joined;
    for (const std::string &line : text_lines(text)) {
        // Nothing is added for a comment, so a line left open by a backslash is still open after
        // it.
        if (line.starts_with('#')) continue;
        const bool goes_on = line.ends_with('\\');
        // Without the line end the next line follows directly: "1,\" and "352" give "1,352".
        joined += goes_on ? line.substr(0, line.size() - 1) : line + "\n";
    }
    return joined;
}

} // namespace

// New modes go behind those already in `modes`, whose numbers stay as they are. At twelve the
// remaining sections are left unread.
void parse_ini_file(std::string_view text, std::vector<mode> &modes) {
    log_printf(LOG_DEBUG, "VOUTCONFIG: parse_ini_file, mode_count is %zu, max allowable is %d\n",
               modes.size(), vout_most_modes);
    for (const ini_section &section : ini_sections(joined_lines(text))) {
        if (modes.size() >= vout_most_modes) return;
        modes.push_back(parse_mode(section));
    }
}

} // namespace voutconfig
