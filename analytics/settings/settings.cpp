/*
 * Keeps the settings of the picture analysis in words that the variable registry reads and writes,
 * and hands them out as plain structures with defaults filled in and limits kept.
 * va_variables_create() registers the words by address; va_settings_of() then gathers one camera's
 * words whenever it is asked. Commits and resets are events: callbacks collect them as one bit for
 * each camera, and the va_take functions hand each bit out once. va_tell_size() works the other
 * way round: it moves stored corners into the picture and marks the variables concerned as
 * changed.
 */
#include "analytics/settings/internal.h"

#include "capture/allocation/allocation.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>

namespace {

using analytics::per_camera;

// ---------------------------------------------------------------- storage

struct storage {
    sv_word run{0};
    // One bit for each camera, the lowest for camera 1: 255 has all eight switched on until
    // another mask is set.
    sv_word enabled{255};
    sv_word forensics{0};
    sv_word reset{0};
    per_camera paused{};
    per_camera movement{}, segmentation{};
    per_camera cycle{}, stable{}, adaptive{}, updates{}, samples{};
    per_camera near_row{}, near_width{}, near_height{}, far_row{}, far_width{}, far_height{};
    per_camera scale_mode{}, track_option{};
    per_camera width{}, height{};
    sv_word count{analytics_cameras};
};
// The registry is given pointers into this object, so it has to live as long as the program.
storage set;

// The order counts: is_wire() reads rows 0 and 1 by number, and va_tell_size() takes rows 2 to 5
// for the corners. New rows belong below those; registering and copying follow the table by
// themselves.
constexpr analytics::region_setting region_rows[] = {
    {"va_capability", &region_settings::capability, "0: no region, 3: may be a wire, else an area"},
    {"va_mode", &region_settings::mode, "1: things left or taken away, 2: a wire"},
    {"va_tl_x", &region_settings::tl_x, "Left edge, or where the wire begins, in pixels"},
    {"va_tl_y", &region_settings::tl_y, "Upper edge, or where the wire begins"},
    {"va_br_x", &region_settings::br_x, "Right edge, or where the wire ends"},
    {"va_br_y", &region_settings::br_y, "Lower edge, or where the wire ends"},
    {"va_object_scale", &region_settings::scale,
     "Objects are measured in 1: pixels, 2: per cent of the region"},
    {"va_min_object_size", &region_settings::min_size,
     "The smallest object that counts; 200 pixels keep out rain and leaves"},
    {"va_max_object_size", &region_settings::max_size, "The largest one; 0 refuses all"},
    {"va_min_object_anchor_y", &region_settings::min_row,
     "The row of the picture where the smallest was drawn"},
    {"va_max_object_anchor_y", &region_settings::max_row,
     "The row of the picture where the largest was drawn"},
    {"va_min_w_ratio", &region_settings::min_w,
     "Width and height of two shapes: objects lie "
     "between them. 0: any shape"},
    {"va_min_h_ratio", &region_settings::min_h, "Height of the first shape"},
    {"va_max_w_ratio", &region_settings::max_w, "Width of the second shape"},
    {"va_max_h_ratio", &region_settings::max_h, "Height of the second shape"},
    {"va_tripwire_proximity", &region_settings::proximity,
     "Pixels around the wire in which somebody is followed; 60 suits most"},
};
constexpr std::size_t region_row_count = std::size(region_rows);

using region_words = analytics::words<analytics_regions>;
// By camera, then row, then region, so that one row of a camera is an unbroken array and can be
// registered as a single indexed variable.
std::array<std::array<region_words, region_row_count>, analytics_cameras> regions;

// Bits as bit_of() makes them, set by the callbacks and cleared when they are taken. Two requests
// for a camera before that count as one.
std::atomic<std::uint32_t> commits{0}, resets{0};

// The number has to be in range already: 0 would wrap round to a huge index.
std::size_t at(int camera) {
    return static_cast<std::size_t>(camera - 1);
}
bool is_camera(int camera) {
    return camera >= 1 && camera <= analytics_cameras;
}
// Camera 3 gives 4. A number out of range gives 0, so tests against a mask fail and setting or
// clearing changes nothing; callers that only handle masks need no check of their own.
std::uint32_t bit_of(int camera) {
    return is_camera(camera) ? 1U << (camera - 1) : 0;
}

// Wires may be drawn in any direction.
bool is_wire(int camera, std::size_t k) {
    const auto &own = regions[at(camera)];
    return own[0][k] == 3 && own[1][k] == REGION_WIRE; // capability and mode
}

// ---------------------------------------------------------------- registering

void create_region_settings(int camera) {
    for (std::size_t i = 0; i < region_row_count; ++i) {
        // Camera 1 gets va_tl_x_01, and its elements are the regions: va_tl_x_01[2] is the left
        // edge of the third one.
        const std::string name = str_printf("%s_%02d", region_rows[i].name, camera);
        const sv_definition row[] = {{name.c_str(), SV_UNSIGNED | SV_INDEXED,
                                      regions[at(camera)][i].data(), 4, analytics_regions, nullptr,
                                      region_rows[i].help}};
        sv_register(SV_ANALYTICS, row);
    }
    // Gives the variables a place for their values; what has an effect is the bit that the
    // callback sets. Static, because the registry uses the address after this function has
    // returned.
    static std::array<sv_word, analytics_cameras> committed;
    const std::string name = str_printf("va_channel_commit_%02d", camera);
    const sv_definition row[] = {
        {name.c_str(), SV_UNSIGNED | SV_NO_STORE, &committed[at(camera)], 4, 1,
         [](const sv_change &change) {
             // A lambda without captures can't know the loop's camera, so the number is read back
             // from the end of the name: "03" gives 3, and bit_of() turns that into 4. The text
             // here has to match the format above.
             const auto index =
                 std::atoi(change.variable->name + std::strlen("va_channel_commit_"));
             commits |= bit_of(index);
         },
         "Set when the camera's regions are complete: corners beyond the picture come inside"}};
    sv_register(SV_ANALYTICS, row);
}

void create_control_settings() {
    // Variables with `each` have one element for each camera, so their arrays must hold `size`
    // words.
    constexpr int one = SV_UNSIGNED, each = SV_UNSIGNED | SV_INDEXED, passing = SV_NO_STORE;
    constexpr int size = analytics_cameras;
    // The callback of va_reset adds its bits to those still waiting: 1 and then 2 leave 3, so the
    // second request doesn't displace the first.
    const sv_definition table[] = {
        {"va_run", one | passing, &set.run, 4, 1, nullptr, "Pictures are analysed"},
        {"va_channels", one | passing | SV_READ_ONLY, &set.count, 4, 1, nullptr,
         "How many cameras can be analysed"},
        {"va_channel_enabled_mask", one, &set.enabled, 4, 1, nullptr,
         "Mask of the cameras that are analysed"},
        {"va_forensics", one | passing, &set.forensics, 4, 1, nullptr,
         "Mask of the cameras whose recordings are searched"},
        {"va_pause", each | passing, set.paused.data(), 4, size, nullptr,
         "Said in the pictures' texts, for each camera"},
        {"va_reset", one | passing, &set.reset, 4, 1,
         [](const sv_change &change) { resets |= static_cast<std::uint32_t>(change.number); },
         "Mask of the cameras that begin anew: their background is learnt, their wires count from "
         "0, "
         "a pause ends"},
        {"va_object_movement", each, set.movement.data(), 4, size, nullptr,
         "Pixels that an object may move from one picture to the next; 0: 50"},
        {"va_segmentation_threshold", each, set.segmentation.data(), 4, size, nullptr,
         "Grey levels that tell an object from the background; up to 10: 18"},
        {"va_mm_bkg_time", each, set.cycle.data(), 4, size, nullptr,
         "Seconds between backgrounds that are compared; 0: 15"},
        {"va_mm_bkg_stable_threshold", each, set.stable.data(), 4, size, nullptr,
         "Grey levels that a resting pixel may change; 0: 8"},
        {"va_mm_adaptive_threshold", each, set.adaptive.data(), 4, size, nullptr,
         "Grey levels by which backgrounds differ, 7 to 126; else 10"},
        {"va_mm_bkg_update_count", each, set.updates.data(), 4, size, nullptr,
         "Pictures that make a background; 0: 8"},
        {"va_mm_bkg_stable_numthreshold", each, set.samples.data(), 4, size, nullptr,
         "How many of these a pixel has to rest; 0: 5"},
        {"va_cal_cam_near_anchor", each, set.near_row.data(), 4, size, nullptr,
         "A row of the picture near the camera, ..."},
        {"va_cal_cam_near_xscale", each, set.near_width.data(), 4, size, nullptr,
         "... and how wide a person is there, in pixels"},
        {"va_cal_cam_near_yscale", each, set.near_height.data(), 4, size, nullptr,
         "How high a person is there"},
        {"va_cal_cam_far_anchor", each, set.far_row.data(), 4, size, nullptr,
         "A row far away, ..."},
        {"va_cal_cam_far_xscale", each, set.far_width.data(), 4, size, nullptr,
         "... and how wide a person is there"},
        {"va_cal_cam_far_yscale", each, set.far_height.data(), 4, size, nullptr,
         "How high a person is there"},
        {"va_cal_cam_scale_mode", each, set.scale_mode.data(), 4, size, nullptr,
         "1: sizes of objects follow that perspective"},
        {"va_cal_cam_track_option", each, set.track_option.data(), 4, size, nullptr,
         "1: objects stand where their lower edge is, else where their middle is"},
        {"va_horizontal_resolution", each | passing, set.width.data(), 4, size, nullptr,
         "Width of each camera's analysed pictures"},
        {"va_vertical_resolution", each | passing, set.height.data(), 4, size, nullptr,
         "Height of each camera's analysed pictures"},
    };
    sv_register(SV_ANALYTICS, table);
}

// With 50 and a limit of 10000, 0 gives 50, 70 stays and 20000 gives 10000. The limit is applied
// before the cast, so that huge numbers can't turn negative.
int or_default(std::uint32_t value, int otherwise, std::uint32_t most) {
    return value == 0 ? otherwise : static_cast<int>(std::min(value, most));
}

background_settings background_of(std::size_t camera) {
    constexpr std::uint32_t most_updates = 255; // their sum has 16 bits
    background_settings made;
    made.cycle_seconds = or_default(set.cycle[camera], 15, 86400);
    made.stable_threshold = or_default(set.stable[camera], 8, 255);
    // Values out of range aren't moved to the nearest limit but replaced: both 5 and 200 give 10.
    const std::uint32_t difference = set.adaptive[camera];
    made.difference_threshold =
        difference >= 7 && difference <= 126 ? static_cast<int>(difference) : 10;
    const std::uint32_t updates = set.updates[camera], samples = set.samples[camera];
    // The two numbers are only valid together, since a pixel can't rest in more pictures than are
    // taken. If one is 0 or they don't fit, both fall back: 4 pictures with 6 samples become 8 and
    // 5. Both have the same upper limit, so cutting them down keeps their order.
    const bool fit = updates != 0 && samples != 0 && samples <= updates;
    made.update_count = fit ? or_default(updates, 8, most_updates) : 8;
    made.least_samples = fit ? or_default(samples, 5, most_updates) : 5;
    // 10 and less mean the default, so 11 is the lowest threshold that can be chosen; 300 becomes
    // 255.
    const std::uint32_t threshold = set.segmentation[camera];
    made.foreground_threshold = threshold <= 10 ? 18 : or_default(threshold, 18, 255);
    return made;
}

} // namespace

// Has to run before anything here that names a variable to the registry, such as va_run_request()
// or va_pause_set().
void va_variables_create() {
    create_control_settings();
    for (int camera = 1; camera <= analytics_cameras; ++camera) create_region_settings(camera);
    analytics::create_kept_settings();
}

// The caller gets a copy and can work through a whole picture with it, whatever is set meanwhile.
// A number that is no camera gives the structure's own defaults.
analysis_settings va_settings_of(int camera) {
    analysis_settings made;
    if (!is_camera(camera)) return made;
    const std::size_t own = at(camera);
    made.background = background_of(own);
    // Each row of the table names the field that it fills, so a new setting of a region needs its
    // field and its row, but no change here.
    for (std::size_t i = 0; i < region_row_count; ++i)
        for (std::size_t k = 0; k < analytics_regions; ++k)
            made.regions[k].*region_rows[i].field = regions[own][i][k];
    made.view = {set.near_row[own], set.near_width[own], set.near_height[own],
                 set.far_row[own],  set.far_width[own],  set.far_height[own]};
    made.scales_sizes = set.scale_mode[own] == 1;
    made.stands_on_foot = set.track_option[own] == 1;
    made.movement = or_default(set.movement[own], 50, 10000);
    // A mask of 0 means that nothing was chosen for the camera, and the structure's defaults for
    // both kinds of detection stay.
    const std::uint32_t features = feature_camera_mask(camera);
    if (features != 0) { // an installer has chosen what runs there
        made.finds_objects = (features & FEATURE_OBJECT) != 0;
        made.finds_crossings = (features & FEATURE_TRIPWIRE) != 0;
    }
    return made;
}

bool va_is_running() {
    return set.run != 0;
}

void va_run_request() {
    log_printf(LOG_DEBUG, "ANALYTICS: run_analytics\n");
    // Goes through the registry by name instead of writing set.run directly, as a client's request
    // would.
    set_sysvar("va_run", "1");
}

bool va_camera_is_enabled(int camera) {
    return (set.enabled & bit_of(camera)) != 0;
}

bool va_is_looking(int camera) {
    // The cheap tests come first, so the settings are only gathered for a camera that is analysed
    // at all.
    return va_is_running() && va_camera_is_enabled(camera) &&
           std::ranges::any_of(va_settings_of(camera).regions,
                               [](const region_settings &each) { return each.capability != 0; });
}

bool va_has_wire(int camera) {
    const analysis_settings all = va_settings_of(camera);
    // A wire that begins and ends in the same point has no length and can't be crossed, so it
    // doesn't count. That is also the case while its four corners are still 0.
    return all.finds_crossings && std::ranges::any_of(all.regions, [](const region_settings &each) {
               return each.capability == 3 && each.mode == REGION_WIRE &&
                      (each.tl_x != each.br_x || each.tl_y != each.br_y);
           });
}

bool va_is_paused(int camera) {
    return is_camera(camera) && set.paused[at(camera)] != 0;
}

void va_pause_set(int camera, bool paused) {
    const char *const what = paused ? "PAUSE" : "RUN";
    if (camera == -1)
        log_printf(LOG_DEBUG, "ANALYTICS: %s all channels\n", what);
    else
        log_printf(LOG_DEBUG, "ANALYTICS: %s channel %d\n", what, camera);
    // A number that is neither -1 nor a camera matches in no round, so no word is written.
    for (int each = 1; each <= analytics_cameras; ++each)
        if (camera == -1 || camera == each) set.paused[at(each)] = paused ? 1 : 0;
    // Told once and after the loop, since va_pause is one variable for all cameras and its
    // elements should be complete by then.
    sv_post_change("va_pause");
}

bool va_is_forensic(int camera) {
    return (set.forensics & bit_of(camera)) != 0;
}

void va_tell_size(int camera, int width, int height) {
    if (!is_camera(camera)) return;
    const auto w = static_cast<std::uint32_t>(width), h = static_cast<std::uint32_t>(height);
    // exchange() returns the former value, so the variables are marked only if the size really
    // differs, although this may be called again and again.
    if (set.width[at(camera)].exchange(w) != w) sv_mark_changed("va_horizontal_resolution");
    if (set.height[at(camera)].exchange(h) != h) sv_mark_changed("va_vertical_resolution");

    // Corners are counted as rows of region_rows: left, upper, right and lower, in this order.
    constexpr std::size_t first_corner = 2; // in region_rows
    const struct {
        std::size_t row;
        std::uint32_t size;
        bool begins;
    } corners[] = {{first_corner, w, true},
                   {first_corner + 1, h, true},
                   {first_corner + 2, w, false},
                   {first_corner + 3, h, false}};
    for (const auto &[row, size, begins] : corners) {
        bool is_changed = false;
        for (std::size_t k = 0; k < analytics_regions; ++k) {
            sv_word &value = regions[at(camera)][row][k];
            // Rows and columns count from 0, so in a picture 352 wide 351 is the last one inside
            // and 352 is already beyond.
            if (value < size) continue;
            // With a width of 352, an area from 400 to 400 becomes 0 to 351: its beginning goes to
            // the far side, for otherwise it would shrink to a line at the edge. Both ends of a
            // wire go to the nearest edge instead, because either may be the right or lower one.
            value = begins && !is_wire(camera, k) ? 0 : size - 1;
            is_changed = true;
        }
        // The words were written directly, so the registry has to be told, once for each variable
        // and not for each region.
        if (!is_changed) continue;
        const std::string name = str_printf("%s_%02d", region_rows[row].name, camera);
        log_printf(LOG_DEBUG, "REGIONS: corners of %s lay beyond the picture\n", name.c_str());
        sv_mark_changed(name.c_str());
    }
}

bool va_take_commit(int camera) {
    // Fetching and clearing are one step, so a commit that arrives at the same time is either
    // taken now or kept for the next call, and two callers can't both get it.
    return (commits.fetch_and(~bit_of(camera)) & bit_of(camera)) != 0;
}

bool va_take_reset(int camera) {
    // Past this line the camera is known to be in range, because others have no bit; at() below
    // relies on that.
    if ((resets.fetch_and(~bit_of(camera)) & bit_of(camera)) == 0) return false;
    // The bit also goes from the visible setting, which then shows only requests that are still
    // waiting.
    set.reset &= ~bit_of(camera);
    if (set.paused[at(camera)].exchange(0) != 0) sv_mark_changed("va_pause");
    return true;
}
