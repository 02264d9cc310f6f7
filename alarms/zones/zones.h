// Zones: conditions over detectors, motion and the system's own inputs. What a zone does when it
// becomes active stands in its mode: events, recording, relays, reports and more.
//
// Zones 1 to 32 follow their inputs; handlers raise further ones by message. Any thread.
#pragma once

#include "runtime/numbers/numbers.h"

#include <cstdint>
#include <string>
#include <string_view>

// The settings, before the stored ones are read.
void zones_settings_init();
// Starts "ZONE_ACT", "ZONE_TELL" and "ZONE_GEN". After relays, before detectors.
void zones_start();
// Before that: zones show themselves on the monitors, and mail pictures.
void zones_use_pictures();

// For alarms by motion: a picture of this moment in a file, "" when there is none, and the camera
// that the guard's monitor shows while no zone wants another one there, 0 for none. An alarm that
// begins is shown also where he has dismissed the camera's last one.
std::string zones_picture_for_mail(int camera, const std::string &size, const std::string &title);
void zones_show_motion(int camera, bool begins);

enum zone_mode : std::uint32_t {
    ZONE_EVENT = 0x1,
    ZONE_RECORD_RATE = 0x2,
    ZONE_RECORD_PROFILE = 0x4,
    ZONE_REPORT = 0x8,
    ZONE_EVENT_ALWAYS = 0x10,
    ZONE_PICTURES = 0x20,
    ZONE_PROTECT = 0x40,
    ZONE_PTZ = 0x80,
    ZONE_RELAYS = 0x100,
    ZONE_SOUND = 0x200,
    ZONE_PICTURE_REPORT = 0x800,
    ZONE_SPOT_MONITOR = 0x1000,
    ZONE_SETS_SYSTEM = 0x8000,
    ZONE_ENTRY_INITIATOR = 0x20000,
    ZONE_SELECTS_CAMERA = 0x40000,
    ZONE_OVERRIDES_SYSTEM = 0x80000,
    ZONE_WHILE_UNSET = 0x100000,
    ZONE_WHILE_SET = 0x200000,
    ZONE_WHILE_OVERRIDE = 0x400000,
    ZONE_OVERLAY = 0x800000,
    ZONE_STATUS_FLAG = 0x1000000,
    ZONE_MAIL = 0x2000000,
    ZONE_NOT_WHILE_SETTING = 0x8000000,
    ZONE_SYSTEM_DOWN = 0x20000000,
};

std::uint32_t zones_active();
std::string zone_title(int zone);

// Whoever holds a zone active, whatever its inputs say. It ends when none of them does any more.
enum class zone_holder : std::uint8_t { scripts, syslog };
void zone_set_active(int zone, zone_holder by);
void zone_clear(int zone, zone_holder by);
// After whatever zones depend on has changed; `changed` names detectors that may have been short.
void zone_reevaluate_all(std::uint32_t changed = 0);

// For "ALARM", which looks at the zones after each change and once a second.
void zones_evaluate(std::uint32_t shorts);
// Contacts can be read that nobody could read since the start: what they say first isn't news.
void zones_start_anew();
// Ends those that begin the time to enter. Where their door is open, the next look begins them
// anew.
void zones_end_routes();

// Cameras, the first one in bit 0, with an alarm by motion that counts for zones.
void zones_set_motion(std::uint32_t cameras);
// An input of the zones that services set, from 0.
void zone_set_system_input(int input, bool on);

// Services that see things themselves raise a zone through their handler ("Analytics", "ANPR",
// "Keyword", "AlmRecv"...). What isn't given comes from the handler's settings.
struct zone_request {
    bool active = true;
    int primary_camera = 0; // from 1
    mask64 cameras = 0;
    std::uint32_t duration = 0; // seconds
    std::string title;
    std::string level;
    std::string response_ip;
    int relay = 0;
    std::string relay_name;
    int message_id = 0;
    // While a zone of this id is active, another title raises one of its own, and so does each
    // request without a title. Beyond four the latest one goes on. Not where they have no duration.
    bool counts_each = false;
};
// 0, or -1 when there is no such handler or no room.
int zone_gen_trigger_direct(const zone_request &request, std::string_view text,
                            std::string_view handler);
