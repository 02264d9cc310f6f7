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

constexpr int cell_width = osd_fonts[0].width;
constexpr int cell_height = osd_fonts[0].height;
constexpr int title_size = 64;

std::array<sv_word, vout_framestores> text_enable;
std::array<sv_word, vout_framestores> title_x;
std::array<sv_word, vout_framestores> title_y;
char **titles = nullptr; // with the variables locked

// ---------------------------------------------------------------- what stands over a picture

std::string_view first_letters(std::string_view text, std::size_t count) {
    std::string_view rest = text;
    while (count-- > 0 && !rest.empty()) utf8_next(rest);
    return text.substr(0, text.size() - rest.size());
}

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
    text += str_printf(text.empty() ? "%d" : ":%2d", about.camera);
    if (layout == 0) text.append(" ").append(first_letters(about.title, 16));
    if (layout <= 1) text += about.kind;
    return text;
}

// Where a segment has room for a line of text, and for how many letters.
struct text_place {
    int column;
    int row;
    std::size_t room;
};

// Beside segments that lie in front of it.
text_place find_room(int channel, const channel_state &state, const vout_segment &own, int row) {
    const vout_mode_geometry area = voutconfig_get_config(channel);
    const int y = row * cell_height - area.start_line;
    int x = own.x;
    const int mode = voutconfig_get_active_mode(channel);
    const int count = own.plane > 0 ? voutconfig_get_layout_segments(channel, state.layout) : 0;
    for (int segment = 0; segment < count; ++segment) {
        vout_segment other;
        if (voutconfig_get_segment(mode, state.layout, segment, &other) == 0 &&
            other.plane < own.plane && other.x <= x && x < other.x + other.width &&
            other.y < y + cell_height && y < other.y + other.height)
            x = other.x + other.width;
    }
    return {(area.start_pixel + x + cell_width - 1) / cell_width, row,
            static_cast<std::size_t>(std::max((own.x + own.width - x) / cell_width - 1, 0))};
}

void draw_lines(int channel, const channel_state &state, segment_state &one, const caption &about) {
    if (channel != 0) return; // the text plane is the first monitor's
    const vout_segment &place = one.place;
    const osd_layer layer = place.plane > 0 ? OSD_NAMES : OSD_NAMES_IN_FRONT;
    const int y = voutconfig_get_config(channel).start_line + place.y;
    const text_place top = find_room(channel, state, place, (y + cell_height - 1) / cell_height);
    const std::string name = name_in(state.layout, about);
    one.lines[0].show(layer, top.column, top.row, first_letters(name, top.room));

    // Within the segment, whose edges may lie within a row of text.
    const int last_row = (y + place.height) / cell_height - 1;
    const text_place bottom = find_room(channel, state, place, last_row);
    // Half a date would read as another one.
    constexpr std::size_t whole_time = 17;
    const char *const format = bottom.room >= whole_time ? "%H:%M:%S %d/%m/%y" : "%H:%M:%S";
    const std::string time = about.local_time > 0 ? time_text(about.local_time, format) : "";
    one.lines[1].show(layer, bottom.column, bottom.row, first_letters(time, bottom.room));
}

// ---------------------------------------------------------------- settings

void on_title(const sv_change &) {
    post_texts_changed();
}

// Nobody but this unit draws the texts.
void on_enable(const sv_change &change) {
    if (text_enable.at(static_cast<std::size_t>(change.index)).exchange(1) == 0) sv_refuse();
}

} // namespace

void register_titles() {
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
    const auto within = [](std::uint32_t wanted, int cells) {
        return static_cast<int>(
            std::min(wanted, static_cast<std::uint32_t>(std::max(cells, 1) - 1)));
    };
    std::string title;
    {
        const sv_guard guard;
        title = titles[0];
    }
    const int column = within(title_x[0], area.width / cell_width);
    const int row = within(title_y[0], area.height / cell_height - 1); // below stand times
    state.title.show(OSD_TITLE, (area.start_pixel + cell_width - 1) / cell_width + column,
                     (area.start_line + cell_height - 1) / cell_height + row, title);
}

void describe_picture(int channel, const channel_state &state, segment_state &one,
                      const decoder_picture &picture) {
    const pic_struct &header = *picture.header;
    if ((header.flags & PIC_FROM_FILE) != 0) return draw_lines(channel, state, one, {});
    const std::string_view title(header.title, strnlen(header.title, sizeof header.title));
    const std::int64_t offset = std::int64_t{header.utc_offset} * 60;
    draw_lines(channel, state, one,
               {.site = picture.site != nullptr ? picture.site : "",
                .camera = header.camera,
                .title = title,
                .kind = pic_is_jpeg(header) ? " (JPG)" : " (MPG)",
                .local_time = header.time > 0 ? header.time + offset : 0});
}

void describe_live(int channel, channel_state &state) {
    if (channel != 0) return;
    for (segment_state &one : state.segments) {
        if (!one.is_live || one.shows_file) continue;
        std::string site;
        std::string title;
        {
            const sv_guard guard;
            site = sys_unit_name();
            title = sys_camera_title(one.camera - 1);
        }
        draw_lines(channel, state, one,
                   {.site = site,
                    .camera = one.camera,
                    .title = title,
                    .local_time = local_time_now(sys_utc_offset())});
    }
}

void erase_lines(segment_state &one) {
    for (osd_line &each : one.lines) each.hide();
}

} // namespace decoder
