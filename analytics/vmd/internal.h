#pragma once

#include "analytics/vmd/vmd.h"
#include "sysvars/core/core.h"

#include <cstddef>
#include <optional>
#include <span>
#include <string>

namespace vmd {

// Settings have changed, or a camera: "VMD_CLI" looks at all of them.
void look_again();

// ---------------------------------------------------------------- activity

void create_activity_settings(int cameras);
vmd_activity_config activity_config(int camera);
bool activity_is_alarm(int camera);
// A camera that turns shows nothing but movement.
void take_activity(int camera, const vmd_activity_results &results, bool is_inhibited);
void write_activity(int camera, std::string &text, std::uint32_t *flags);

// ---------------------------------------------------------------- zones

vmd_zone_configs zones_of(int camera);
void take_zones(int camera, const vmd_zone_results &results, bool is_inhibited);
// Those of a camera that is off or out of reach.
void end_unheard_zones(int camera);
void write_zones(int camera, std::string &text, std::uint32_t *flags);

// What the analytics of this unit and of others find.
void hear_analytics();

// ---------------------------------------------------------------- alarms

enum alarm_mode : std::uint32_t {
    DOES_EVENT = 0x1,
    DOES_SECOND_RECORDING = 0x2,
    DOES_EVENT_RECORDING = 0x4,
    DOES_REPORT = 0x8,
    ARMED_ALWAYS = 0x10,
    DOES_PICTURE = 0x20,
    DOES_PROTECT = 0x40,
    DOES_PRESET = 0x80,
    DOES_RELAY = 0x100,
    DOES_MESSAGE = 0x200,
    DOES_ZONES = 0x400,
    DOES_ARCHIVE = 0x800,
    DOES_MAIL = 0x1000,
    DOES_MONITOR = 0x2000,
    ARMED_UNSET = 0x4000,
    ARMED_SET = 0x8000,
    ARMED_OVERRIDE = 0x10000,
    DOES_STATUS_BIT = 0x20000,
};

struct alarm_settings {
    sv_mask active, enabled;
    std::array<sv_word, vmd_most_cameras> modes{};
    std::array<sv_int, vmd_most_cameras> relays{}, messages{};
    sv_word extension{5}; // seconds
    sv_word without_events{0};
    sv_int scripted{0};
    char mail_size[8] = "TN";
};
extern alarm_settings settings;

void create_alarm_settings(int cameras);
void follow_zone_settings();

struct finding {
    int camera = 0;
    vmd_trigger_kind kind = VMD_MOTION;
    int zone = 0; // 0: activity
    std::string text;
};
void trigger(finding found);
void start_alarms();

} // namespace vmd
