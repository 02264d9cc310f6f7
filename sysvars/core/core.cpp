#include "sysvars/core/core.h"

#include "board/eeprom/eeprom.h"
#include "board/rtc/rtc.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>

safe_config_record safe_config;

namespace {

constinit sv_mask own_cameras; // "sys_cam_mask"
sv_word features{0};           // "sys_features"

// ---------------------------------------------------------------- defaults

void name_cameras() {
    const int detected = sys_camera_count();
    std::uint64_t live = 0;
    for (int i = 0; i < most_cameras; ++i) {
        const auto camera = static_cast<std::size_t>(i);
        const bool analogue = i < hw_config.camera_inputs;
        safe_config.camera_numbers[camera] = static_cast<std::uint32_t>(i + 1);
        safe_config.camera_types[camera] = analogue ? 2 : 0;
        if (analogue) live |= std::uint64_t{1} << i;
        if (i < detected)
            strncpy_term(safe_config.camera_titles[i], "Camera " + std::to_string(i + 1));
    }
    safe_config.live_cameras.set(detected == 1 ? 1 : live);
}

void name_zones() {
    const int cameras = sys_camera_count();
    for (int i = 0; i < most_zones; ++i) {
        strncpy_term(safe_config.zone_titles[i], "Zone " + std::to_string(i + 1));
        const std::uint64_t camera = cameras > 0 ? std::uint64_t{1} << i % cameras : 0;
        safe_config.zones[static_cast<std::size_t>(i)].cameras.set(camera);
    }
    for (int i = 0; i < most_audio_titles; ++i)
        strncpy_term(safe_config.audio_titles[i], "Audio" + std::to_string(i + 1));
}

constexpr unsigned termination_words[] = {18, 17}; // the low one first

void read_battery_words() {
    for (std::size_t i = 0; i < 2; ++i) {
        std::uint32_t word = 0;
        rtc_var_read(termination_words[i], &word);
        safe_config.term_on[i] = word;
    }
}

// All of them for a board with 64 or more.
std::uint64_t first_cameras(int count) {
    return count >= 64 ? ~std::uint64_t{0} : (std::uint64_t{1} << count) - 1;
}

void compute_own_cameras() {
    own_cameras.set(first_cameras(hw_config.cameras));
    log_printf(LOG_DEBUG, "SAFE: sys cam mask 0x%x:0x%x, cameras %d\n", own_cameras.words[1].load(),
               own_cameras.words[0].load(), hw_config.cameras);
}

// ---------------------------------------------------------------- variables

void create_variables() {
    constexpr int measured = SV_UNSIGNED | SV_READ_ONLY;
    constexpr int array = SV_UNSIGNED | SV_INDEXED;
    constexpr int awaited = array | SV_NOT_BUILT;
    const int each = std::max(sys_camera_count(), 1);
    safe_config_record &c = safe_config;
    const sv_definition table[] = {
        {"contrast_level", awaited | SV_NO_STORE, &c.contrast_level, 4, each, nullptr,
         "Measured contrast of each camera's picture"},
        {"current_dst", SV_SIGNED | SV_NO_STORE | SV_READ_ONLY, &c.current_dst, 4, 1, nullptr,
         "Seconds of daylight saving, 0 in standard time"},
        {"formpages", SV_STRING, c.formpages, sizeof c.formpages, 1, nullptr,
         "Folder of the pages with forms"},
        {"high_size", SV_UNSIGNED, &c.high_size, 4, 1, nullptr,
         "Size of a large picture, in bytes"},
        {"last_julian", measured, &c.last_julian, 4, 1, nullptr,
         "When the unit was last seen running, in seconds since 1970"},
        {"light_level", measured | SV_INDEXED | SV_NOT_BUILT, &c.light_level, 4, each, nullptr,
         "Measured light of each camera's picture"},
        {"log_connections", SV_UNSIGNED, &c.log_connections, 4, 1, nullptr,
         "What is logged of connections: 2 anonymous logins, 8 logins; 4 does nothing"},
        {"low_contrast_detect_enable", awaited, &c.low_contrast_detect, 4, 2, nullptr,
         "Mask of the cameras that report low contrast"},
        {"low_light_detect_enable", awaited, &c.low_light_detect, 4, 2, nullptr,
         "Mask of the cameras that report low light"},
        {"low_contrast_level", awaited, &c.low_contrast_level, 4, each, nullptr,
         "Contrast up to which a camera reports it"},
        {"low_light_level", awaited, &c.low_light_level, 4, each, nullptr,
         "Light up to which a camera reports it"},
        {"low_size", SV_UNSIGNED, &c.low_size, 4, 1, nullptr, "Size of a small picture, in bytes"},
        {"med_size", SV_UNSIGNED, &c.med_size, 4, 1, nullptr, "Size of a medium picture, in bytes"},
        {"run_secs", measured, &c.run_secs, 4, 1, nullptr, "Seconds since the start"},
        {"total_secs", measured, &c.total_secs, 4, 1, nullptr, "Seconds of all runs"},
        {"start_julian", measured, &c.start_julian, 4, 1, nullptr,
         "When the unit started, in seconds since 1970"},
        {"sys_features", SV_UNSIGNED | SV_NO_STORE | SV_READ_ONLY, &features, 4, 1, nullptr,
         "What this unit's hardware can do: a mask"},
        {"sys_cam_mask", array | SV_NO_STORE | SV_READ_ONLY, &own_cameras, 4, 2, nullptr,
         "Mask of this unit's cameras"},
        {"term_on", SV_UNSIGNED | SV_INDEXED_WHOLE | SV_READ_ONLY, &c.term_on, 4, 2, nullptr,
         "Mask of the terminated camera inputs"},
        {"tx_image_buffers", SV_UNSIGNED, &c.tx_image_buffers, 4, 1, nullptr,
         "Pictures waiting to be sent to each viewer"},
        {"tx_image_buffers_eth1", SV_UNSIGNED, &c.tx_image_buffers_eth1, 4, 1, nullptr,
         "The same on the second network port"},
        {"tx_rate", SV_UNSIGNED, &c.tx_rate, 4, 1, nullptr,
         "Most that each viewer of pictures is sent, in KB a second, 0 for no limit"},
        {"tx_rate_eth1", SV_UNSIGNED, &c.tx_rate_eth1, 4, 1, nullptr,
         "The same on the second network port"},
        {"vid_std", SV_STRING | SV_NO_STORE, c.video_standard, sizeof c.video_standard, 1, nullptr,
         "PAL or NTSC"},
        {"webpages", SV_STRING, c.webpages, sizeof c.webpages, 1, nullptr, "Folder of the pages"},
    };
    sv_register(SV_SYSTEM, table);
}

} // namespace

void core_board_defaults() {
    constexpr std::uint32_t widest_frame = 1500;
    strncpy_term(safe_config.video_standard, hw_config.ntsc ? "NTSC" : "PAL");
    safe_config.picture_width = hw_config.default_picture_width > 0
                                    ? static_cast<std::uint32_t>(hw_config.default_picture_width)
                                    : 640;
    safe_config.picture_height = 480;
    for (sv_word &mtu : safe_config.mtu) mtu = widest_frame;
    safe_config.retransmit_ticks = os_ticks_per_second() / 4;
    strncpy_term(safe_config.formpages, "frmpages");
    strncpy_term(safe_config.webpages, "webpages");
}

void core_variables_init() {
    strncpy_term(safe_config.unit_name, eeprom_boot.site_name);
    if (hw_config.ip_cameras > 0) safe_config.levels[2] = 1;
    core_board_defaults();
    name_cameras();
    name_zones();
    read_battery_words();
    compute_own_cameras();
    create_variables();
    sys_features_update();
}

void sys_set_terminated(std::uint64_t cameras) {
    const bool has_more_than_a_word = sys_camera_count() > 32;
    for (std::size_t i = 0; i < 2; ++i) {
        const auto word = static_cast<std::uint32_t>(cameras >> 32 * i);
        safe_config.term_on[i] = word;
        if (i == 0 || has_more_than_a_word) rtc_var_write(termination_words[i], word);
    }
    sv_mark_changed("term_on");
}

void sys_features_update() {
    constexpr std::uint32_t always = 0x10000; // clients know this generation by it
    constexpr std::uint32_t option = 0x4000;  // it is fitted to some boards of a kind
    const bool has_option = (eeprom_cal.build_options[1] & 8) != 0;
    features = (hw_config.capabilities & 0xFFFF) | (has_option ? option : 0) | always;
    sv_post_change("sys_features");
}

std::uint64_t sys_cam_mask() {
    if (own_cameras.get() == 0) compute_own_cameras();
    return own_cameras.get();
}
