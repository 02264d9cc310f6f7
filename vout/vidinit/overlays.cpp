// What lies over the monitor's picture while the temporary display runs: the network settings, or a
// pattern by which the monitor is adjusted.
#include "board/hwconfig/hwconfig.h"
#include "runtime/commands/commands.h"
#include "runtime/sync/guarded.h"
#include "runtime/threads/threads.h"
#include "vout/display/display.h"
#include "vout/osd/osd.h"
#include "vout/vidinit/internal.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>
#include <deque>
#include <span>
#include <string>
#include <utility>
#include <vector>

namespace {

struct overlays {
    bool is_temporary = false;
    bool wants_settings = false;
    bool has_pattern = false;
    std::deque<osd_line> settings;
};
os_guarded<overlays> the_overlays("overlays");

void show_network_info(overlays &now, const std::vector<std::string> &lines) {
    constexpr int column = 6;
    constexpr int first_row = 8;
    now.settings.resize(lines.size());
    for (std::size_t i = 0; i < lines.size(); ++i)
        now.settings[i].show(OSD_SETTINGS, column, first_row + static_cast<int>(i), lines[i]);
}

// ---------------------------------------------------------------- patterns

struct bar {
    int end; // its last pixel's, and 1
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

// Television's whole lines, but for the margins that every monitor hides; other outputs get as much
// of theirs.
DISP_BUFF *make_pattern(std::span<const bar> bars, int parts_of_height) {
    constexpr int width = 704;
    constexpr int whole_width = 720;
    const int whole_height = hw_config.ntsc ? 480 : 576;
    const int height = hw_config.ntsc ? 480 : 512;
    const display_size output = display_current_size();
    const auto place = [](int all, int part, int whole) { return all * part / whole & ~1; };
    DISP_BUFF *const made = dispbuff_allocate_size(std::size_t{2} * width * height);
    if (made == nullptr) return nullptr;
    made->width = width;
    made->lines = height / parts_of_height;
    made->stride = 2 * width;
    made->shown = {
        .x = place(output.width, whole_width - width, 2 * whole_width),
        .y = place(output.lines, whole_height - height, 2 * whole_height),
        .width = place(output.width, width, whole_width),
        .lines = place(output.lines, height, whole_height) / parts_of_height,
    };
    for (int y = 0; y < made->lines; ++y)
        for (int x = 0; x < width; x += 2) {
            const bar &at = *std::ranges::upper_bound(bars, x, {}, &bar::end);
            const std::array<std::uint8_t, 4> pair = {at.cb, at.luma, at.cr, at.luma};
            std::memcpy(made->img_buff + y * made->stride + 2 * x, pair.data(), pair.size());
        }
    return made;
}

void hide_pattern(overlays &now) {
    if (!std::exchange(now.has_pattern, false)) return;
    display_show_alone(nullptr);
    osd_hide_lines(false);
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
        hide_pattern(*now);
    } else if (now->is_temporary) {
        DISP_BUFF *const picture = make_pattern(wanted.bars, mode);
        if (picture == nullptr) return 0;
        std::fprintf(console, "VIDINIT: %s\r\n",
                     wanted.sizes.at(static_cast<std::size_t>(mode - 1)));
        osd_hide_lines(true);
        display_show_alone(picture);
        now->has_pattern = true;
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
    if (now->wants_settings) show_network_info(*now, network_info());
}

void hide_network_settings() {
    const auto now = the_overlays.lock();
    now->wants_settings = false;
    show_network_info(*now, {});
}

void end_overlays() {
    hide_network_settings();
    const auto now = the_overlays.lock();
    now->is_temporary = false;
    hide_pattern(*now);
}

void add_pattern_commands() {
    tn_cmd_add(
        "GREYSCALE", [](tn_session *session) { return run(greys, *session); },
        "Output 4 Bar Greyscale\r\n");
    tn_cmd_add(
        "COLOURBARS", [](tn_session *session) { return run(colours, *session); },
        "Output 100% Colour Bars\r\n");
}
