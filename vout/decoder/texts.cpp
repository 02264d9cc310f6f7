// Names and times over the pictures.
#include "vout/decoder/internal.h"

#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"
#include "vout/osd/font.h"
#include "vout/osd/osd.h"

#include <algorithm>
#include <cstring>

namespace decoder {

namespace {

// The first font sets the grid: columns and rows of text count in these cells, segments in pixels
// and lines.
constexpr int cell_width = osd_fonts[0].width;
constexpr int cell_height = osd_fonts[0].height;
constexpr int title_size = 64;

std::array<sv_word, vout_framestores> text_enable;
std::array<sv_word, vout_framestores> title_x;
std::array<sv_word, vout_framestores> title_y;
// Null until register_titles() has run, which draw_title() checks.
char **titles = nullptr; // with the variables locked

// ---------------------------------------------------------------- what stands over a picture

std::string_view first_letters(std::string_view text, std::size_t count) {
    // Counts letters, not bytes: rest moves on by one letter a time, and what it has left behind
    // is the result. No letter of several bytes is cut, and a text shorter than count comes back
    // whole.
    std::string_view rest = text;
    while (count-- > 0 && !rest.empty()) utf8_next(rest);
    return text.substr(0, text.size() - rest.size());
}

// Site and title are borrowed, so their owners must live until describe() has returned; it keeps
// copies of what it makes of them.
struct caption {
    std::string_view site;
    int camera = 0;
    std::string_view title;
    const char *kind = "";
    std::int64_t local_time = 0; // 0: none
};

// Where there is more room, there is more to read.
std::string name_in(int layout, const caption &about) {
    if (about.camera == 0) return {};
    std::string text(first_letters(about.site, 16));
    // Site "Shop", camera 3, title "Door" and kind " (MPG)" give "Shop: 3 Door (MPG)" in layout 0,
    // "Shop: 3 (MPG)" in layout 1 and "Shop: 3" in higher ones. Without a site, the name begins
    // with the bare number.
    text += str_printf(text.empty() ? "%d" : ":%2d", about.camera);
    if (layout == 0) text.append(" ").append(first_letters(about.title, 16));
    if (layout <= 1) text += about.kind;
    return text;
}

struct free_cells {
    int column;
    std::size_t count;
};

// What a segment has for a line of text, beside segments that lie in front of it.
free_cells find_room(int channel, const channel_state &state, const vout_segment &own, int row) {
    const vout_mode_geometry area = voutconfig_get_config(channel);
    // Rows count from the start of the raster, segments from the start of its visible area.
    const int y = row * cell_height - area.start_line;
    int x = own.x;
    const int mode = voutconfig_get_active_mode(channel);
    // A smaller plane lies further in front, so a segment in plane 0 has nothing to avoid and the
    // loop is skipped.
    const int count = own.plane > 0 ? voutconfig_get_layout_segments(channel, state.layout) : 0;
    for (int segment = 0; segment < count; ++segment) {
        vout_segment other;
        if (voutconfig_get_segment(mode, state.layout, segment, &other) == 0 &&
            other.plane < own.plane && other.x <= x && x < other.x + other.width &&
            other.y < y + cell_height && y < other.y + other.height)
            x = other.x + other.width;
    }
    // The column is rounded up and one cell is given away for it, so the line ends within the
    // segment. With cells of 12 pixels, start_pixel 0, x 100 and width 200, it begins in column 9,
    // at pixel 108, and has 15 cells, up to pixel 288 of 300. Where x has passed the right edge,
    // no cell is left and the text becomes empty.
    return {(area.start_pixel + x + cell_width - 1) / cell_width,
            static_cast<std::size_t>(std::max((own.x + own.width - x) / cell_width - 1, 0))};
}

// Draws what describe() has stored, so that texts can be worked out before their picture is there.
void show(segment_state &one) {
    const osd_layer layer = one.place.plane > 0 ? OSD_NAMES : OSD_NAMES_IN_FRONT;
    for (std::size_t i = 0; i < one.lines.size(); ++i)
        one.lines[i].show(layer, one.texts[i].column, one.texts[i].row, one.texts[i].text);
}

// Stores the name for the top row and the time for the bottom row, each cut to its room, and draws
// nothing.
void describe(int channel, const channel_state &state, segment_state &one, const caption &about) {
    const vout_segment &place = one.place;
    const int y = voutconfig_get_config(channel).start_line + place.y;
    const int first_row = (y + cell_height - 1) / cell_height;
    const free_cells top = find_room(channel, state, place, first_row);
    const std::string name = name_in(state.layout, about);
    one.texts[0] = {top.column, first_row, std::string(first_letters(name, top.count))};

    // Within the segment, whose edges may lie within a row of text.
    const int last_row = (y + place.height) / cell_height - 1;
    const free_cells bottom = find_room(channel, state, place, last_row);
    // Half a date would read as another one.
    constexpr std::size_t whole_time = 17;
    const char *const format = bottom.count >= whole_time ? "%H:%M:%S %d/%m/%y" : "%H:%M:%S";
    const std::string time = about.local_time > 0 ? time_text(about.local_time, format) : "";
    one.texts[1] = {bottom.column, last_row, std::string(first_letters(time, bottom.count))};
}

// ---------------------------------------------------------------- settings

void on_title(const sv_change &) {
    post_texts_changed();
}

// Nobody but this unit draws the texts.
void on_enable(const sv_change &change) {
    // The exchange puts the 1 back whatever was written, and a written 0 is refused as well.
    if (text_enable.at(static_cast<std::size_t>(change.index)).exchange(1) == 0) sv_refuse();
}

} // namespace

void register_titles() {
    // The words get their defaults before the table hands them to the registry.
    for (sv_word &each : text_enable) each = 1;
    for (sv_word &each : title_y) each = 33;
    titles = sv_create_string_array(SV_VIDOUT, "output_titles", vout_framestores, title_size, 0,
                                    on_title, nullptr, "A text on each monitor");
    constexpr int number = SV_UNSIGNED | SV_INDEXED;
    const sv_definition table[] = {
        {"decoder_text_enable", number | SV_NO_STORE, text_enable.data(), 4, vout_framestores,
         on_enable, "1: pictures carry names and times"},
        {"output_title_x", number, title_x.data(), 4, vout_framestores, on_title,
         "The column in which it begins, of 12 pixels"},
        {"output_title_y", number, title_y.data(), 4, vout_framestores, on_title,
         "Its row, of 16 lines; a row below the picture stands for the lowest, above the times"},
    };
    sv_register(SV_VIDOUT, table);
}

void draw_title(int channel, channel_state &state) {
    if (channel != 0 || titles == nullptr) return;
    const vout_mode_geometry area = voutconfig_get_config(channel);
    // Limits a setting to the last cell. Of 720 pixels in cells of 12, columns 0 to 59 remain. Of
    // 576 lines in rows of 16, less the one for the times, rows 0 to 34 remain, so the default 33
    // fits; with 480 lines it becomes 28. An area without cells gives 0.
    const auto within = [](std::uint32_t wanted, int cells) {
        return static_cast<int>(
            std::min(wanted, static_cast<std::uint32_t>(std::max(cells, 1) - 1)));
    };
    std::string title;
    {
        // Held just for the copy, since the string may change in another thread; the drawing goes
        // on without the lock.
        const sv_guard guard;
        title = titles[0];
    }
    const int column = within(title_x[0], area.width / cell_width);
    const int row = within(title_y[0], area.height / cell_height - 1); // below stand times
    state.title.show(OSD_TITLE, (area.start_pixel + cell_width - 1) / cell_width + column,
                     (area.start_line + cell_height - 1) / cell_height + row, title);
}

// The text plane is the first monitor's.

void describe_picture(int channel, int segment, channel_state &state,
                      const decoder_picture &picture) {
    if (channel != 0) return;
    segment_state &one = state.segments.at(static_cast<std::size_t>(segment));
    const pic_struct &header = *picture.header;
    // The lines of the picture before would otherwise stay over the file's.
    if ((header.flags & PIC_FROM_FILE) != 0) return erase_lines(one);
    // A title that fills its field has no zero at the end, so the search stops at the field's
    // size.
    const std::string_view title(header.title, strnlen(header.title, sizeof header.title));
    // An offset of 60 adds 3600. A header without a time keeps 0 below, without the offset, as the
    // sum would pass for a real time.
    const std::int64_t offset = std::int64_t{header.utc_offset} * 60;
    describe(channel, state, one,
             {.site = picture.site != nullptr ? picture.site : "",
              .camera = header.camera,
              .title = title,
              .kind = pic_is_jpeg(header) ? " (JPG)" : " (MPG)",
              .local_time = header.time > 0 ? header.time + offset : 0});
    // The texts are stored in either case; without a picture yet, show_texts() draws them later.
    if (has_picture(channel, segment)) show(one);
}

void describe_live(int channel, channel_state &state) {
    if (channel != 0) return;
    for (segment_state &one : state.segments) {
        if (!one.is_live || one.shows_file) continue;
        // Copies, taken under the lock, to which the caption's views point while describe() works
        // without it.
        std::string site;
        std::string title;
        {
            const sv_guard guard;
            site = sys_unit_name();
            // Cameras count from 1, their titles from 0.
            title = sys_camera_title(one.camera - 1);
        }
        describe(channel, state, one,
                 {.site = site,
                  .camera = one.camera,
                  .title = title,
                  .local_time = local_time_now(sys_utc_offset())});
    }
}

void show_texts(int channel, channel_state &state) {
    // Another channel fails the condition at once, so its segments are left alone.
    for (int segment = 0; channel == 0 && segment < most_vout_segments; ++segment)
        if (has_picture(channel, segment))
            show(state.segments.at(static_cast<std::size_t>(segment)));
}

void erase_lines(segment_state &one) {
    // Forgotten as well as hidden, or the next show() would bring them back.
    one.texts = {};
    for (osd_line &each : one.lines) each.hide();
}

} // namespace decoder
