// The modes as variables, from which web pages draw the layouts: arrays over all modes, over all
// layouts and over all segments.
#include "vout/config/internal.h"

#include "runtime/text/text.h"
#include "sysvars/registry/sysvars.h"

#include <array>

namespace voutconfig {

namespace {

// Pages may read these variables but not set them, and they aren't kept over a restart.
constexpr int told = SV_READ_ONLY | SV_NO_STORE;

template <std::size_t count> using words = std::array<std::int32_t, count>;

// Ties a variable to one number of the geometry. `shown` holds a copy for each mode, because a
// variable needs its values side by side in memory and the modes have them scattered.
struct mode_variable {
    const char *name;
    int vout_mode_geometry::*value;
    const char *help;
    words<vout_most_modes> shown{};
};
// `register_modes` goes through this list both to fill and to register, so a new row needs no
// other code. The variables point into it, so it has to stay for as long as the program runs.
std::array mode_variables{
    mode_variable{"vo_active_width", &vout_mode_geometry::width,
                  "Width of the picture in each mode"},
    mode_variable{"vo_active_height", &vout_mode_geometry::height,
                  "Lines of the picture in each mode"},
    mode_variable{"vo_start_pixel", &vout_mode_geometry::start_pixel,
                  "Where it begins in each line"},
    mode_variable{"vo_start_line", &vout_mode_geometry::start_line, "The line in which it begins"},
    mode_variable{"vo_video_mode", &vout_mode_geometry::standard,
                  "The standard of each mode, 0 to 13: docs/formats/monitors.md"},
    mode_variable{"vo_display_aspect_x", &vout_mode_geometry::display_aspect_x,
                  "Width of the monitor that each mode is for, against ..."},
    mode_variable{"vo_display_aspect_y", &vout_mode_geometry::display_aspect_y, "... its height"},
    mode_variable{"vo_pixel_aspect_x", &vout_mode_geometry::pixel_aspect_x,
                  "Width of a pixel in each mode, against ..."},
    mode_variable{"vo_pixel_aspect_y", &vout_mode_geometry::pixel_aspect_y, "... its height"},
};

// 12 x 10 = 120 layouts, and 120 x 24 = 2880 segments. Each mode and layout has its full room
// here, used or not, which keeps the index a simple sum.
constexpr std::size_t all_layouts = vout_most_modes * vout_most_layouts;
constexpr std::size_t all_segments = all_layouts * vout_most_segments;

// The same for one number of the segments.
struct segment_variable {
    const char *name;
    int vout_segment::*value;
    const char *help;
    words<all_segments> shown{};
};
// Field, scale and plane have no row here, so pages don't get them.
std::array segment_variables{
    segment_variable{"vo_layout_top_left_x", &vout_segment::x,
                     "Left edge of each segment: mode x 240 + layout x 24 + segment"},
    segment_variable{"vo_layout_top_left_y", &vout_segment::y, "Its top"},
    segment_variable{"vo_layout_width", &vout_segment::width, "Its width"},
    segment_variable{"vo_layout_height", &vout_segment::height, "Its height"},
    segment_variable{"vo_layout_title_x", &vout_segment::title_x,
                     "Where its title stands within it"},
    segment_variable{"vo_layout_title_y", &vout_segment::title_y, "... and in which line"},
};

// Entries without a mode or layout stay 0, and the count tells a reader where the real ones end.
words<vout_most_modes> layout_counts;
words<all_layouts> segment_counts;

// `place` is mode x 10 + layout. For mode 1, layout 2 it is 12, and segment 5 goes to 12 x 24 + 5
// = 293. A layout must not have more than 24 segments: the next ones would land in the following
// layout, which `at` notices only at the end of the array.
void copy_layout(const layout &source, std::size_t place) {
    segment_counts.at(place) = static_cast<std::int32_t>(source.segments.size());
    for (segment_variable &each : segment_variables)
        for (std::size_t i = 0; i < source.segments.size(); ++i)
            each.shown.at(place * vout_most_segments + i) = source.segments[i].*each.value;
}

// Names can't share the number arrays, so they are copied into string arrays made for the modes
// that exist.
void register_names(const std::vector<mode> &modes) {
    const int count = static_cast<int>(modes.size());
    char **names = sv_create_string_array(SV_VOUTCONFIG, "vo_name", count, mode_name_size, told,
                                          nullptr, nullptr, "Name of each mode");
    char **layouts = sv_create_string_array(
        SV_VOUTCONFIG, "vo_layout_name", count * vout_most_layouts, layout_name_size, told, nullptr,
        nullptr, "Name of each layout: mode x 10 + layout");
    // Without the arrays only the names are missing; the caller still registers the numbers.
    if (names == nullptr || layouts == nullptr) return;
    // Held to the end of the function, over all the copying below.
    const sv_guard guard;
    for (std::size_t i = 0; i < modes.size(); ++i) {
        // The size includes the end mark, so 23 bytes of a mode's name and 11 of a layout's fit.
        // Places for layouts that a mode doesn't have are left as they were made.
        strncpy_term({names[i], mode_name_size}, modes[i].name);
        for (std::size_t j = 0; j < modes[i].layouts.size(); ++j)
            strncpy_term({layouts[i * vout_most_layouts + j], layout_name_size},
                         modes[i].layouts[j].name);
    }
}

} // namespace

// Fills the arrays first and registers them afterwards, so that a variable has its values from the
// moment it can be read. More than twelve modes, or a place beyond the arrays, makes `at` throw
// instead of writing past the end.
void register_modes(const std::vector<mode> &modes) {
    for (std::size_t i = 0; i < modes.size(); ++i) {
        for (mode_variable &each : mode_variables) each.shown.at(i) = modes[i].geometry.*each.value;
        layout_counts.at(i) = static_cast<std::int32_t>(modes[i].layouts.size());
        for (std::size_t j = 0; j < modes[i].layouts.size(); ++j)
            copy_layout(modes[i].layouts[j], i * vout_most_layouts + j);
    }
    register_names(modes);

    // Static, as the table below hands out addresses that have to outlive this call.
    static std::uint32_t limits[] = {vout_most_modes, vout_most_layouts, vout_most_segments, 0};
    // Set apart from the list above, which is evaluated only in the first call.
    limits[3] = static_cast<std::uint32_t>(modes.size());
    const int count = static_cast<int>(modes.size());
    constexpr int number = SV_SIGNED | told;
    // The lengths go by the modes that exist and not by the room: six modes show 6 layout counts
    // and 60 segment counts, although there is space for 12 and 120.
    const sv_definition table[] = {
        {"vo_max_vout_configs", SV_UNSIGNED | told, &limits[0], 4, 1, nullptr,
         "Most modes of monitors"},
        {"vo_max_layouts_per_config", SV_UNSIGNED | told, &limits[1], 4, 1, nullptr,
         "Most layouts of a mode"},
        {"vo_max_segs_per_layout", SV_UNSIGNED | told, &limits[2], 4, 1, nullptr,
         "Most segments of a layout"},
        {"vo_max_modes", SV_UNSIGNED | told, &limits[3], 4, 1, nullptr, "Modes that there are"},
        {"vo_layout_count", number | SV_INDEXED, layout_counts.data(), 4, count, nullptr,
         "Layouts of each mode"},
        {"vo_layout_segments", number | SV_INDEXED, segment_counts.data(), 4,
         count * vout_most_layouts, nullptr, "Segments of each layout: mode x 10 + layout"},
    };
    sv_register(SV_VOUTCONFIG, table);
    // One table of a single row for each variable, as name, values and help come from the lists.
    for (mode_variable &each : mode_variables) {
        const sv_definition row[] = {
            {each.name, number | SV_INDEXED, each.shown.data(), 4, count, nullptr, each.help}};
        sv_register(SV_VOUTCONFIG, row);
    }
    // These are the longest arrays: 240 entries for each mode, 1440 for six modes.
    for (segment_variable &each : segment_variables) {
        const sv_definition row[] = {{each.name, number | SV_INDEXED, each.shown.data(), 4,
                                      count * vout_most_layouts * vout_most_segments, nullptr,
                                      each.help}};
        sv_register(SV_VOUTCONFIG, row);
    }
}

} // namespace voutconfig
