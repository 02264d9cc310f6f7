// The settings that nearly every service reads: the unit's name and time zone, its cameras with
// their titles, what it may send, and when a picture counts as dark or flat.
//
// core_variables_init fills the record with its defaults and registers its variables, before any
// other service creates its own. Any thread reads the record's numbers; texts may be set while
// somebody reads them, who then takes an sv_guard.
#pragma once

#include "board/hwconfig/hwconfig.h"
#include "sysvars/registry/sysvars.h"

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

inline constexpr int most_cameras = 64;
inline constexpr int most_zones = 32;
inline constexpr int most_audio_titles = 36;

// A set of cameras or alarms as variables show it: item n + 1 is bit n, the low word comes first.
struct sv_mask {
    std::array<sv_word, 2> words{};

    std::uint64_t get() const { return std::uint64_t{words[1]} << 32 | words[0]; }
    void set(std::uint64_t mask) {
        words[0] = static_cast<std::uint32_t>(mask);
        words[1] = static_cast<std::uint32_t>(mask >> 32);
    }
};

using per_camera = std::array<sv_word, most_cameras>;

struct zone_settings {
    sv_word state{0};
    std::array<sv_word, 3> words{2, 10, 0}; // the zones' own
    sv_mask cameras;
};

struct safe_config_record {
    sv_int utc_offset{0};  // seconds
    sv_int current_dst{0}; // seconds of it that are daylight saving
    char locale[31] = "";
    char unit_name[41] = "";
    char video_standard[5] = "PAL";
    char model[9] = "Unknown";

    char camera_titles[most_cameras][31] = {};
    char zone_titles[most_zones][32] = {};
    char audio_titles[most_audio_titles][32] = {};
    std::array<zone_settings, most_zones> zones;
    per_camera camera_numbers{};
    per_camera camera_types{}; // 0 none or an IP camera, 2 analogue
    sv_mask live_cameras;
    sv_mask second_cameras;
    sv_mask timer_recording;
    sv_mask second_recording;

    sv_mask low_light_detect;
    sv_mask low_contrast_detect;
    per_camera light_level{};
    per_camera contrast_level{};
    per_camera low_light_level{};
    per_camera low_contrast_level{};

    // Bytes up to which a picture counts as small, medium and large.
    sv_word low_size{6000};
    sv_word med_size{12000};
    sv_word high_size{20000};
    sv_word picture_width{640};
    sv_word picture_height{480};

    // A port is 0 within the unit, 1 the first network port, 2 the second.
    sv_word tx_rate{1000};
    sv_word tx_rate_eth1{0};
    sv_word tx_image_buffers{3};
    sv_word tx_image_buffers_eth1{3};
    std::array<sv_word, 2> mtu{1500, 1500};
    sv_word retransmit_ticks{25};

    sv_word run_secs{0};
    sv_word total_secs{0};
    sv_word start_julian{0};
    sv_word last_julian{0};
    sv_word log_connections{0};
    std::array<sv_word, 2> term_on{};

    // Words that services give their own meaning to.
    std::array<sv_int, 4> marks{-1, -1, -1, -1};
    std::array<sv_word, 2> sizes{20000, 12000};
    std::array<sv_word, 3> levels{100, 255, 96}; // the last one is 1 with IP cameras
    std::array<sv_word, 3> times{180, 2, 60};
    std::array<sv_word, 2> widths{160, 160};
    sv_word state_bits{0}; // 16 of them

    char event_database[16] = "dbase/alarm.dbf";
    char formpages[32] = "frmpages";
    char webpages[32] = "webpages";
};
extern safe_config_record safe_config;

void core_variables_init();
// Only the defaults that depend on the board: the video standard, sizes, time-outs and pages.
void core_board_defaults();

// ---------------------------------------------------------------- the unit

std::int32_t sys_utc_offset(); // seconds
inline std::int32_t sys_utc_offset_secs() {
    return sys_utc_offset();
}
const char *sys_unit_name();
const char *sys_locale();

// Where a picture of that name lies among the web pages: "/hdd0/webpages/images/camfail.jpg".
std::string sys_picture_path(std::string_view name);

// Tells clients in "sys_features" what the hardware can do: after a change of
// hw_config.capabilities.
void sys_features_update();

// ---------------------------------------------------------------- cameras, counted from 0

const char *sys_camera_title(int camera);

// How many there are in all, those on the network included: 0 to most_cameras.
int sys_camera_count();
// This unit's cameras.
std::uint64_t sys_cam_mask();
// Those of them that are switched on: users see them, and their failures count.
inline std::uint64_t sys_nonlive_cam_mask() {
    return sys_cam_mask() & safe_config.live_cameras.get();
}
void sys_state_bit_set(int bit, bool on);       // of safe_config.state_bits
void sys_set_terminated(std::uint64_t cameras); // "term_on", which survives restarts
void sys_second_cam_mask_set(int camera, bool on);

void sys_set_light_level(int camera, std::uint32_t level);
void sys_set_contrast_level(int camera, std::uint32_t level);
bool sys_is_low_contrast(int camera);
// Notes the present answer; 1 when it isn't the one noted before, else 0.
int sys_update_low_contrast(int camera);

enum sys_recording_kind { SYS_TIMER_RECORDING = 1, SYS_SECOND_RECORDING = 2 };
void sys_set_cam_mask(std::uint64_t cameras, int kind);

// What recording does for this module. Its service sets a record that stays.
struct sys_recording_calls {
    void (*evaluate_cameras)() = [] {};
    int (*record_mode)(int camera) = [](int) { return 0; };
    int (*timer_active)(int camera) = [](int) { return 0; };
    int (*timer_mode)(int camera) = [](int) { return 0; };
};
void sys_set_recording_calls(const sys_recording_calls *calls);
int sys_cam_record_mode(int camera);
int sys_timer_rec_active(int camera);
int sys_timer_record_mode(int camera);

// ---------------------------------------------------------------- sending

std::uint32_t sys_tx_rate(int port); // 0: no limit
std::uint32_t sys_tx_image_buffers(int port);

// What the network does for this module, likewise. Interfaces are "eth0" and "eth1".
struct sys_network_calls {
    int (*set_mtu)(const char *interface, std::uint32_t mtu) = [](const char *, std::uint32_t) {
        return -1;
    };
    int (*get_mtu)(const char *interface) = [](const char *) { return -1; }; // or the size
};
void sys_set_network_calls(const sys_network_calls *calls);

// `eth` is 0 or 1. Sizes out of range are replaced; 0, or what the interface answered.
int sys_mtu_set(int eth, std::uint32_t mtu);
std::uint32_t sys_mtu(int eth); // 0 when the interface doesn't say

// Milliseconds, in steps of 10.
void sys_retransmit_time_set(std::uint32_t ms);
std::uint32_t sys_retransmit_time();
