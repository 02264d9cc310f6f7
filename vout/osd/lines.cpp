// Lines of several modules in the text plane. Only cells that change are drawn.
#include "vout/osd/internal.h"

#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "vout/config/config.h"
#include "vout/osd/font.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <utility>
#include <vector>

namespace {

// Of the largest raster.
constexpr int most_columns = 160;
constexpr int most_rows = 68;

using cells = std::array<char32_t, most_columns>; // 0 lets the picture through

// The comparison takes in every field, so showing the same again is recognised and draws nothing,
// unless the plane was lost.
struct line {
    const osd_line *owner = nullptr;
    osd_layer layer{};
    int column = 0;
    int row = 0;
    std::u32string text{};
    bool operator==(const line &) const = default;
};

// `lines` stays sorted by layer, which the binary search in osd_line::show needs. `drawn` mirrors
// what the plane holds, so it is right only until the plane is cleared or replaced.
struct line_plane {
    std::vector<line> lines; // from the back
    std::array<cells, most_rows> drawn{};
    bool is_hidden = false;
};

os_guarded<line_plane> &shared_plane() {
    static auto &only = *new os_guarded<line_plane>("osd lines"); // the tasks never end
    return only;
}

// Outside the lock, because refresh_all holds that lock while osd_initialise may end up in
// osd_lines_lost.
std::atomic<bool> is_lost{true}; // what was drawn, or there was no plane yet

// The text is one run from draw_changes: not empty, and either all letters or all 0. Zeros become
// spaces on a transparent ground, which wipes the cells.
void draw(int row, int column, std::u32string text) {
    const bool is_text = text.front() != 0;
    if (!is_text) std::ranges::fill(text, U' ');
    osd_draw_text(0, {.x = static_cast<std::uint16_t>(column),
                      .row = static_cast<std::int16_t>(row),
                      .bg = is_text ? OSD_BLACK : OSD_TRANSPARENT,
                      .count = static_cast<std::uint16_t>(text.size()),
                      .text = text.data()});
}

void draw_changes(int row, const cells &wanted, cells &drawn) {
    const auto changes = [&](int n, bool is_text) {
        return wanted[n] != drawn[n] && (wanted[n] != 0) == is_text;
    };
    // Each run is drawn by one call with one background, so it ends where a cell is unchanged or
    // where text turns into nothing. With "Gate" drawn and "Gxte" wanted, only the run from 1 to 2
    // goes out.
    for (int begin = 0; begin < most_columns; ++begin) {
        const bool is_text = wanted[begin] != 0;
        int end = begin;
        while (end < most_columns && changes(end, is_text)) ++end;
        if (end == begin) continue;
        draw(row, begin, {wanted.begin() + begin, wanted.begin() + end});
        begin = end - 1;
    }
    drawn = wanted;
}

// A character that isn't drawn would leave the one before in its place.
std::u32string letters_of(std::string_view text) {
    std::u32string letters = utf8_to_codepoints(text);
    std::ranges::replace_if(
        letters, [](char32_t each) { return osd_find_glyph(each) == nullptr; }, U'?');
    return letters;
}

void refresh(line_plane &all, int row) {
    if (row < 0 || row >= most_rows) return;
    cells wanted{};
    // From the back, so that a line in front overwrites the cells it shares. While hidden nothing
    // is copied, and the row is wiped.
    for (const line &each : all.lines) {
        if (all.is_hidden || each.row != row) continue;
        const int begin = std::clamp(each.column, 0, most_columns);
        const auto room = static_cast<std::size_t>(most_columns - begin);
        std::ranges::copy(each.text.substr(0, room), wanted.begin() + begin);
    }
    draw_changes(row, wanted, all.drawn[row]);
}

void refresh_all(line_plane &all) {
    if (osd_initialise(0) != 0) return; // the next line that is shown tries again
    // After osd_initialise, which may set the flag itself, and before the drawing, so that a loss
    // in the meantime isn't forgotten.
    is_lost = false;
    all.drawn = {};
    for (int row = 0; row < most_rows; ++row) refresh(all, row);
}

} // namespace

osd_line::~osd_line() {
    hide();
}

void osd_line::show(osd_layer layer, int column, int row, std::string_view text) {
    const line next{this, layer, column, row, letters_of(text)};
    const auto all = shared_plane().lock();
    const auto found = std::ranges::find(all->lines, this, &line::owner);
    // A copy, as the erase below invalidates `found`. Row -1 makes refresh return at once for a
    // line that wasn't shown before.
    const line before = found != all->lines.end() ? *found : line{.owner = this, .row = -1};
    const bool is_new = next.text.empty() ? !before.text.empty() : next != before;
    if (is_new) {
        if (found != all->lines.end()) all->lines.erase(found);
        // After the entries of its own layer, so the line changed last is in front within that
        // layer.
        const auto behind = std::ranges::upper_bound(all->lines, layer, {}, &line::layer);
        if (!next.text.empty()) all->lines.insert(behind, next);
    }
    // With no line to show, the plane isn't started and the flag stays set for later.
    if (is_lost && !all->lines.empty()) return refresh_all(*all);
    if (!is_new) return;
    // Both rows, as a line that moves uncovers what lay behind it. For the same row the second
    // call finds nothing changed.
    refresh(*all, before.row);
    refresh(*all, next.row);
}

void osd_status_line_show(const char *text) {
    static auto &line = *new osd_line;
    constexpr int rows_below = 2; // the lowest pictures' times, and the title
    const vout_mode_geometry area = voutconfig_get_config(0);
    const osd_font &cell = osd_fonts[0];
    const int row = (area.start_line + area.height) / cell.height - 1 - rows_below;
    line.show(OSD_STATUS, (area.start_pixel + cell.width - 1) / cell.width, row,
              utf8_cut(text, static_cast<std::size_t>(area.width / cell.width)));
}

void osd_hide_lines(bool hidden) {
    const auto all = shared_plane().lock();
    all->is_hidden = hidden;
    for (int row = 0; row < most_rows; ++row) refresh(*all, row);
}

void osd_lines_lost() {
    is_lost = true;
}
