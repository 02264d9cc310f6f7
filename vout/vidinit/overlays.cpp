// What lies over the monitor's picture while the temporary display runs: the network settings, or a
// pattern by which the monitor is adjusted.
#include "runtime/commands/commands.h"
#include "runtime/sync/guarded.h"
#include "runtime/threads/threads.h"
#include "vout/config/config.h"
#include "vout/decoder/decoder.h"
#include "vout/osd/osd.h"
#include "vout/vidinit/internal.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <span>
#include <string>
#include <utility>
#include <vector>

namespace {

struct overlays {
    bool is_temporary = false;
    bool wants_settings = false;
    text_lines settings; // as they are shown
    bool has_pattern = false;
};
os_guarded<overlays> the_overlays("overlays");

constexpr std::int16_t first_row = 8;
constexpr int column = 6;

osd_cells cells_of(const text_lines &lines) {
    std::size_t longest = 0;
    for (const std::u32string &line : lines) longest = std::max(longest, line.size());
    return {.column = column,
            .row = first_row,
            .columns = static_cast<int>(longest),
            .rows = static_cast<int>(lines.size())};
}

void draw(const text_lines &lines, osd_colour background) {
    std::int16_t row = first_row;
    for (const std::u32string &line : lines)
        osd_draw_text(0, {.x = column,
                          .row = row++,
                          .bg = background,
                          .count = static_cast<std::uint16_t>(line.size()),
                          .text = line.data()});
}

// Other texts stay.
void show_network_info(overlays &now, text_lines lines) {
    if (lines == now.settings) return;
    for (std::u32string &line : now.settings) line.assign(line.size(), U' ');
    draw(now.settings, OSD_TRANSPARENT);
    decoder_keep_off(cells_of(lines)); // a camera's name would change the addresses
    draw(lines, OSD_BLACK);
    now.settings = std::move(lines);
}

// ---------------------------------------------------------------- patterns

struct bar {
    int end; // in 704ths of the picture's width
    std::uint8_t luma, cb, cr;
};
// White, yellow, cyan, green, magenta, red, blue and black of full strength.
constexpr std::array<bar, 8> colour_bars = {{{88, 235, 128, 128},
                                             {176, 210, 16, 146},
                                             {264, 170, 166, 16},
                                             {352, 145, 54, 34},
                                             {440, 106, 202, 222},
                                             {528, 81, 90, 240},
                                             {616, 41, 240, 110},
                                             {704, 16, 128, 128}}};
constexpr std::array<bar, 4> grey_bars = {
    {{180, 16, 128, 128}, {360, 89, 128, 128}, {540, 162, 128, 128}, {704, 235, 128, 128}}};

void draw_bars(std::span<const bar> bars, int parts_of_height) {
    const vout_mode_geometry area = voutconfig_get_config(0);
    const int pairs = area.width / 2;
    std::vector<osd_run> runs;
    for (int line = 0; line < area.height / parts_of_height; ++line)
        for (int begin = 0; const bar &each : bars) {
            const int end = pairs * each.end / bars.back().end;
            const std::uint32_t luma = each.luma;
            runs.push_back({each.cb | luma << 8 | std::uint32_t{each.cr} << 16 | luma << 24,
                            static_cast<std::uint32_t>(end - begin)});
            begin = end;
        }
    osd_get_ops().cwtext_draw_rl_graphic(0, runs.data(), area.start_pixel, area.start_line,
                                         2 * pairs, area.height / parts_of_height);
}

struct pattern {
    const char *name;     // in what is said when it goes
    const char *finished; // once it is there
    std::span<const bar> bars;
    std::array<const char *, 2> sizes; // whole and half of the height, where there is one
};
constexpr pattern colours = {
    "Colour Bars", "colourbars", colour_bars, {"Colour Bars ON", "Colour Bars ON half screen"}};
constexpr pattern greys = {"Greyscale", "greyscale", grey_bars, {"Greyscale ON", nullptr}};

int run(const pattern &wanted, const tn_session &session) {
    std::array<char, 11> name;
    int mode = 0;
    std::FILE *const console = OS_THREAD_STDOUT_GET();
    if (std::sscanf(session.line, "%10s %d", name.data(), &mode) < 2) {
        std::fprintf(console, "Wants a number: 1 ON, %s0 OFF\r\n",
                     wanted.sizes[1] != nullptr ? "2 half screen, " : "");
        return 0;
    }
    const auto now = the_overlays.lock();
    if (mode < 1 || mode > 2 || wanted.sizes.at(static_cast<std::size_t>(mode - 1)) == nullptr) {
        std::fprintf(console, "VIDINIT: %s OFF\r\n", wanted.name);
        if (!std::exchange(now->has_pattern, false)) return 0;
        osd_clear(0);
        decoder_redraw_texts(0);
        if (now->wants_settings) show_network_info(*now, network_info());
    } else if (now->is_temporary) {
        std::fprintf(console, "VIDINIT: %s\r\n",
                     wanted.sizes.at(static_cast<std::size_t>(mode - 1)));
        decoder_keep_off({});
        osd_clear(0);
        now->settings.clear();
        now->has_pattern = true;
        draw_bars(wanted.bars, mode);
        std::fprintf(console, "CAL: %s completed\r\n", wanted.finished);
    } else {
        std::fprintf(console, "VIDINIT: %s only while \"vidinit_timeout\" runs after a start\r\n",
                     wanted.name);
    }
    return 0;
}

} // namespace

void begin_overlays() {
    const auto now = the_overlays.lock();
    now->is_temporary = true;
    now->wants_settings = vidinit_chosen.banner != 0;
}

void refresh_network_settings() {
    const auto now = the_overlays.lock();
    if (now->wants_settings && !now->has_pattern) show_network_info(*now, network_info());
}

void hide_network_settings() {
    const auto now = the_overlays.lock();
    now->wants_settings = false;
    show_network_info(*now, {});
}

void end_overlays() {
    hide_network_settings();
    the_overlays.lock()->is_temporary = false;
}

void add_pattern_commands() {
    tn_cmd_add(
        "GREYSCALE", [](tn_session *session) { return run(greys, *session); },
        "Output 4 Bar Greyscale\r\n");
    tn_cmd_add(
        "COLOURBARS", [](tn_session *session) { return run(colours, *session); },
        "Output 100% Colour Bars\r\n");
}
