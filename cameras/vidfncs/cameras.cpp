// Which cameras there are and which are switched on, how they are called, and how large their
// pictures should be.
#include "board/hwconfig/hwconfig.h"
#include "cameras/vidfncs/aliases.h"
#include "cameras/vidfncs/internal.h"
#include "cameras/vidfncs/vidfncs.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <array>

using namespace vidfncs;

namespace {

// ---------------------------------------------------------------- modes
//
// "cam_mode" and "live_cam" say the same in two ways: a camera that is on has a mode and its bit.

sv_word &mode_of(int camera) {
    return safe_config.camera_types.at(static_cast<std::size_t>(camera - 1));
}

bool is_on(int camera, std::uint32_t mode) {
    return camera <= count_inputs() ? mode != CAMERA_OFF : mode >= CAMERA_IP;
}

void modes_changed() {
    mask64 live = 0;
    for (int camera = 1; camera <= most_cameras; ++camera) {
        sv_word &mode = mode_of(camera);
        if (camera > sys_camera_count() || !is_on(camera, mode)) mode = CAMERA_OFF;
        if (mode != CAMERA_OFF) mask64_set_bit(live, static_cast<unsigned>(camera - 1));
    }
    const bool is_news = safe_config.live_cameras.get() != live;
    safe_config.live_cameras.set(live);
    if (is_news) sv_post_change("live_cam");
    apply_to_inputs();
}

// ---------------------------------------------------------------- aliases

std::array<sv_int, most_cameras> aliases; // "alias_number"; -1 was never set
sv_mask alias_cameras;                    // "alias_mask"
sv_int alias_base{0};
sv_int last_alias{0}; // "alias_last_cam"

std::array<std::int32_t, most_cameras> present_aliases() {
    std::array<std::int32_t, most_cameras> numbers{};
    std::ranges::copy(aliases, numbers.begin());
    return numbers;
}

void aliases_changed(const sv_change &) {
    const auto numbers = present_aliases();
    const alias_range range = range_of(numbers);
    alias_cameras.set(range.cameras);
    alias_base = range.first;
    last_alias = range.last;
}

void alias_mask_changed(const sv_change &) {
    std::array<std::int32_t, most_cameras> numbers{};
    const auto cameras = static_cast<std::size_t>(sys_camera_count());
    last_alias = number_cameras(alias_cameras.get(), std::max(alias_base.load(), 1),
                                std::span(numbers).first(cameras));
    if (numbers == present_aliases()) return;
    std::ranges::copy(numbers, aliases.begin());
    sv_post_change("alias_number");
}

// ---------------------------------------------------------------- counts and sizes

sv_word all_count{0};
sv_word input_count{0};
sv_word ip_count{0};
sv_word record_size{20000}; // "rec_size"

constexpr int smallest_target = 6000;
constexpr int largest_target = 24576;

} // namespace

namespace vidfncs {

int count_inputs() {
    return std::min(sys_camera_count(), hw_config.camera_inputs);
}

void create_camera_settings() {
    std::ranges::fill(aliases, -1);
    all_count = static_cast<std::uint32_t>(sys_camera_count());
    input_count = static_cast<std::uint32_t>(count_inputs());
    ip_count = static_cast<std::uint32_t>(hw_config.ip_cameras);
    static std::array<char *, most_cameras> titles;
    for (std::size_t i = 0; i < titles.size(); ++i) titles[i] = safe_config.camera_titles[i];

    constexpr int fixed = SV_UNSIGNED | SV_NO_STORE | SV_READ_ONLY;
    constexpr int mask = SV_UNSIGNED | SV_INDEXED_WHOLE;
    const int each = std::max(sys_camera_count(), 1);
    const auto apply_modes = [](const sv_change &) { modes_changed(); };
    const sv_definition table[] = {
        {"sys_cams", fixed, &all_count, 4, 1, nullptr, "How many cameras there are"},
        {"sys_local_cams", fixed, &input_count, 4, 1, nullptr, "How many of them are this unit's"},
        {"sys_ip_cams", fixed, &ip_count, 4, 1, nullptr, "How many of them are in the network"},
        {"c_title", SV_STRING | SV_INDEXED, titles.data(), sizeof safe_config.camera_titles[0],
         each, nullptr, "Title of each camera"},
        {"cam_mode", SV_UNSIGNED | SV_INDEXED, &safe_config.camera_types, 4, each, apply_modes,
         "0: the camera is off, 1: on, with its alternate input, 2: on, 3: an IP camera, 4: of "
         "another unit, 5: another stream"},
        {"live_cam", mask | SV_NO_STORE | SV_READ_ONLY, &safe_config.live_cameras, 4, 2, nullptr,
         "Mask of the cameras that are switched on"},
        {"alias_number", SV_SIGNED | SV_INDEXED_WHOLE, &aliases, 4, each, aliases_changed,
         "The number by which users call each camera; 0 or below: none"},
        {"alias_mask", mask | SV_NO_STORE, &alias_cameras, 4, 2, alias_mask_changed,
         "Mask of the cameras that are called by numbers from \"alias_base\" on"},
        {"alias_base", SV_SIGNED | SV_NO_STORE, &alias_base, 4, 1, alias_mask_changed,
         "The lowest of those numbers"},
        {"alias_last_cam", SV_SIGNED | SV_NO_STORE | SV_READ_ONLY, &last_alias, 4, 1, nullptr,
         "The highest of them"},
        {"rec_size", SV_UNSIGNED, &record_size, 4, 1, nullptr,
         "Size of a recorded picture, in bytes"},
    };
    sv_register(SV_SYSTEM, table);
}

} // namespace vidfncs

std::string vidfncs_get_camera_title(int camera) {
    const sv_guard held;
    return sys_camera_title(camera - 1);
}

int vidfncs_get_camera_alias(int camera) {
    if (camera < 1 || camera > most_cameras) return 0;
    return std::max(aliases[static_cast<std::size_t>(camera - 1)].load(), 0);
}

void vidfncs_set_live_cameras(mask64 cameras) {
    for (int camera = 1; camera <= sys_camera_count(); ++camera) {
        sv_word &mode = mode_of(camera);
        if (!mask64_test_bit(cameras, static_cast<unsigned>(camera - 1)))
            mode = CAMERA_OFF;
        else if (mode == CAMERA_OFF)
            mode = camera <= count_inputs() ? CAMERA_ON : CAMERA_IP;
    }
    modes_changed();
    sv_post_change("cam_mode");
}

int vidfncs_camera_mode(int camera) {
    return camera >= 1 && camera <= most_cameras ? static_cast<int>(mode_of(camera)) : CAMERA_OFF;
}

// ---------------------------------------------------------------- scripts

void vid_set_camera_title(int camera, std::string_view title) {
    if (camera < 1 || camera > sys_camera_count()) return;
    const std::string name = "c_title[" + std::to_string(camera - 1) + "]";
    set_sysvar(name.c_str(), std::string(title.substr(0, 29)).c_str());
}

void vid_set_camera_mode(int mode, mask64 cameras) {
    const bool is_mode = mode >= CAMERA_OFF && mode <= CAMERA_STREAM;
    for (int camera = 1; camera <= sys_camera_count(); ++camera) {
        if (!mask64_test_bit(cameras, static_cast<unsigned>(camera - 1))) continue;
        sv_word &own = mode_of(camera);
        if (is_mode)
            own = static_cast<std::uint32_t>(mode);
        else if (camera <= count_inputs())
            own = CAMERA_ON;
        else if (own == CAMERA_OFF)
            own = CAMERA_IP;
    }
    modes_changed();
    sv_post_change("cam_mode");
}

void vid_set_target_size(std::string_view kind, int bytes) {
    const struct {
        std::string_view kind;
        sv_word &size;
        const char *name;
    } sizes[] = {{"REC", record_size, "rec_size"},
                 {"HI", safe_config.high_size, "high_size"},
                 {"MED", safe_config.med_size, "med_size"},
                 {"LO", safe_config.low_size, "low_size"}};
    for (const auto &each : sizes) {
        if (strnicmp(kind, each.kind, each.kind.size()) != 0) continue;
        each.size = static_cast<std::uint32_t>(std::clamp(bytes, smallest_target, largest_target));
        sv_post_change(each.name);
        return;
    }
    log_printf(LOG_DEBUG, "VIDEO_BG: attempting to set target size for non-existant type (%s)\n",
               std::string(kind).c_str());
}

void vid_set_record_mode(std::string_view mode) {
    const std::string name = str_upper_copy(mode);
    constexpr std::uint32_t high = 20000;
    constexpr std::uint32_t medium = 12000;
    constexpr std::uint32_t low = 6000;
    if (name != "HI" && name != "MED" && name != "LO")
        log_printf(LOG_DEBUG, "VIDEO_BG: attempting to set non-existant screen mode (%s)\n",
                   name.c_str());
    record_size = name == "LO" ? low : name == "MED" ? medium : high;
    sv_post_change("rec_size");
}
