// What the parts of this module share.
#pragma once

#include "alarms/events/events.h"
#include "alarms/relays/relays.h"
#include "alarms/zones/zones.h"
#include "sysvars/core/core.h"

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

namespace zones {

inline constexpr int most = most_zones;
inline constexpr int handler_zones = 100; // those of handlers are this and more
inline constexpr int handlers = 16;

using zone_words = std::array<sv_word, most>;

// ---------------------------------------------------------------- settings

struct settings_record {
    zone_words mode{}, before{}, duration{};
    zone_words all_of{}, one_of{}, one_of_others{}, none_of{}, base{};
    zone_words cameras_low{}, cameras_high{};
    zone_words protection{};
    zone_words relay_mode{}, relay_attempts{}, relay_first_attempts{};
    std::array<sv_word, 3> inputs{}; // that services set
    sv_word cameras_in_motion{0};
    sv_word active{0};

    mask64 cameras(std::size_t zone) const {
        return mask64{cameras_high[zone]} << 32 | cameras_low[zone];
    }
};
extern settings_record settings;

constexpr std::uint32_t records_event = ZONE_RECORD_RATE | ZONE_RECORD_PROFILE;

std::string mail_size(int zone); // of pictures: "HI", "MED", "LO" or "TN"

// ---------------------------------------------------------------- a zone while it is active

struct preset_move {
    int camera = 0;
    int preset = 0;
    int delay = 0; // seconds until the camera is there
};

// What its mode says is done for it when it becomes active, and undone afterwards.
struct activation {
    int zone = 0; // from 1, or handler_zones and more
    std::string handler;
    std::uint32_t message_id = 0;
    bool counts_each = false, is_titled = false; // as its request says
    std::uint32_t mode = 0;
    std::string title, level;
    int camera = 0; // the first one, from 1
    mask64 cameras = 0;
    std::uint32_t before = 0;
    std::uint32_t duration = 0;
    std::uint32_t protection = 0;

    std::array<relay_id, 2> relays;                    // a number of 0 is none
    std::uint32_t relay_delay = 0, relay_duration = 0; // milliseconds
    std::uint32_t relay_mode = 1, relay_attempts = 10, relay_first_attempts = 3;
    std::array<preset_move, 4> presets;
    int sound = 0, sound_channel = 0, sound_volume = 0;
    std::string sound_file; // among the messages; without one of that name they go by that number
    std::string script;
    std::string event_title;
    int event_camera = 0;
    std::string mail_address, mail_subject, mail_body, mail_picture;
    std::string upload_host, upload_user, upload_password, upload_folder, upload_file;
    std::string response_ip;
    std::string text; // what its message says besides

    std::uint32_t detectors = 0; // that were active
    std::uint32_t time = 0;      // UTC seconds
    std::int32_t utc_offset = 0;
    std::uint64_t begin = 0;  // milliseconds since the start
    std::uint64_t end_at = 0; // 0: somebody tells
    std::atomic<bool> has_ended{false};
    bool is_left_out = false;   // nothing but recording is done for it
    bool is_from_start = false; // it was so when the unit came up
    bool is_old = false;        // the global output for alarms knows of it

    // Those of "ZONE_ACT".
    bool is_entry_route = false;
    int name_on_monitors = -1; // its line there

    // Those of "ZONE_TELL".
    kept_event_ptr event;
    std::uint64_t protected_until = 0; // milliseconds since the start
    std::uint32_t protected_from = 0;  // UTC seconds, by the clock of then
    std::uint32_t protection_number = 0;
};
using activation_ptr = std::shared_ptr<activation>;

// ---------------------------------------------------------------- the active ones

// Raises a zone of a handler, or renews it. False when there are too many.
bool raise(const activation_ptr &zone);
void end(int zone, std::uint32_t message_id);
bool is_camera_needed(int camera, std::uint32_t mode);
std::vector<activation_ptr> active_ones();

// ---------------------------------------------------------------- "ZONE_ACT", "ZONE_TELL"

void start_actions();
// In the order of the calls. Never waits.
void begin_actions(const activation_ptr &zone);
void end_actions(const activation_ptr &zone);

// Those of zones_use_pictures. The path of a picture of the zone's first camera, or "".
extern std::string (*take_picture)(const activation &zone);
extern void (*show_on_monitors)(activation &zone, bool on);
extern void (*follow_motion)(); // once a second
void switch_relays_on(const activation_ptr &zone);
void switch_relays_off(const activation_ptr &zone);

// ---------------------------------------------------------------- handlers

void create_handler_settings();
// -1 without one of that name.
int find_handler(std::string_view name);
// With what the handler's settings say. Null without that handler.
activation_ptr make_handler_zone(std::string_view name);
// Whether any of them may record: seconds from before, or 0.
std::uint32_t handler_seconds_before();
void add_commands();
void start_messages();

// The name of a script or a sound leads nowhere else than to their folder.
bool is_file_name(std::string_view name);

} // namespace zones
