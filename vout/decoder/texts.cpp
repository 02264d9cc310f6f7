// Names and times over the pictures. They are drawn into the text plane when they change.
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
#include <utility>

namespace decoder {

namespace {

constexpr int cell_width = osd_fonts[0].width;
constexpr int cell_height = osd_fonts[0].height;
constexpr int title_size = 64;

std::array<sv_word, vout_framestores> text_enable;
std::array<sv_word, vout_framestores> title_x;
std::array<sv_word, vout_framestores> title_y;
char **titles = nullptr; // with the variables locked
std::atomic<bool> title_is_due{true};

// ---------------------------------------------------------------- drawing

osd_cells taken; // by others; guarded by the first channel's record, as all that is drawn here

void draw_cells(int column, int row, std::u32string_view text, osd_colour background) {
    if (text.empty()) return;
    osd_draw_text(0, {.x = static_cast<std::uint16_t>(column),
                      .row = static_cast<std::int16_t>(row),
                      .bg = background,
                      .count = static_cast<std::uint16_t>(text.size()),
                      .text = text.data()});
}

void draw(const text_line &where, std::u32string_view text, osd_colour background) {
    const int column = (where.x + cell_width - 1) / cell_width;
    const int row = (where.y + cell_height - 1) / cell_height;
    const bool is_cut = row >= taken.row && row < taken.row + taken.rows;
    const int length = static_cast<int>(text.size());
    const int end = is_cut ? std::clamp(taken.column - column, 0, length) : length;
    const int rest = is_cut ? std::clamp(taken.column + taken.columns - column, 0, length) : length;
    draw_cells(column, row, text.substr(0, static_cast<std::size_t>(end)), background);
    draw_cells(column + rest, row, text.substr(static_cast<std::size_t>(rest)), background);
}

// A character that isn't drawn would leave the one before in its place.
std::u32string letters_of(const text_line &line) {
    std::u32string letters = utf8_to_codepoints(line.text);
    std::ranges::replace_if(
        letters, [](char32_t each) { return osd_find_glyph(each) == nullptr; }, U'?');
    return letters;
}

void replace(text_line &line, text_line next) {
    if (line == next) return;
    const std::u32string before = letters_of(line);
    const std::u32string now = letters_of(next);
    if (line.x != next.x || line.y != next.y || now.size() < before.size())
        draw(line, std::u32string(before.size(), U' '), OSD_TRANSPARENT);
    draw(next, now, OSD_BLACK);
    line = std::move(next);
}

// ---------------------------------------------------------------- what stands over a picture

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
    std::string text(utf8_cut(about.site, 16));
    text += str_printf(text.empty() ? "%d" : ":%2d", about.camera);
    if (layout == 0) text.append(" ").append(utf8_cut(about.title, 16));
    if (layout <= 1) text += about.kind;
    return text;
}

void draw_lines(int channel, const channel_state &state, segment_state &one, const caption &about) {
    if (channel != 0) return; // the text plane is the first monitor's
    const vout_mode_geometry area = voutconfig_get_config(channel);
    const int x = area.start_pixel + one.place.x;
    const int y = area.start_line + one.place.y;
    const int room = std::max(one.place.width / cell_width - 1, 0);
    const auto fit = [room](const std::string &text) {
        return std::string(utf8_cut(text, static_cast<std::size_t>(room)));
    };
    // Half a date would read as another one.
    constexpr int whole_time = 17;
    const char *const format = room >= whole_time ? "%H:%M:%S %d/%m/%y" : "%H:%M:%S";
    const std::string time = about.local_time > 0 ? time_text(about.local_time, format) : "";
    // Within the segment, whose edges may lie within a row of text.
    const int last_row = (y + one.place.height) / cell_height - 1;
    replace(one.lines[0], {fit(name_in(state.layout, about)), x, y});
    replace(one.lines[1], {fit(time), x, last_row * cell_height});
}

// ---------------------------------------------------------------- settings

void on_title(const sv_change &) {
    title_is_due = true;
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
    if (channel != 0 || titles == nullptr || !title_is_due.exchange(false)) return;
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
    // Before the output runs there is nothing to draw into.
    if ((!title.empty() || !state.title.text.empty()) && osd_initialise(0) != 0) {
        title_is_due = true;
        return;
    }
    const int column = within(title_x[0], area.width / cell_width);
    const int row = within(title_y[0], area.height / cell_height - 1); // below stand times
    replace(state.title,
            {title, area.start_pixel + cell_width * column, area.start_line + cell_height * row});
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

void erase_lines(int channel, const channel_state &state, segment_state &one) {
    draw_lines(channel, state, one, {});
}

} // namespace decoder

void decoder_redraw_texts(int channel) {
    auto *const shared = decoder::find_channel(channel);
    if (shared == nullptr) return;
    const auto state = shared->lock();
    for (decoder::segment_state &one : state->segments) one.lines = {};
    state->title = {};
    decoder::title_is_due = true;
    decoder::post_texts_changed();
}

void decoder_keep_off(const osd_cells &cells) {
    const auto state = decoder::find_channel(0)->lock();
    decoder::taken = cells;
    const auto draw_again = [](const decoder::text_line &line) {
        decoder::draw(line, decoder::letters_of(line), OSD_BLACK);
    };
    for (const decoder::segment_state &one : state->segments)
        std::ranges::for_each(one.lines, draw_again);
    draw_again(state->title);
}
