// Channel profiles: numbered pairs of pace and quality, from which every camera can choose one for
// each half hour of the day, for normal times and for events.
#include "store/profiles/internal.h"
#include "store/profiles/settings.h"

#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"

#include <algorithm>

namespace profiles {

namespace {

constexpr int most_profiles = 8; // numbered from 1
constexpr int half_hours = 48;   // of a day
constexpr int title_size = 32;

// With a quality of 0 the size or bit rate decides, and those stay as the global profile has them.
struct channel_profile {
    sv_int jpeg_ms{400};
    sv_int jpeg_quality{0};
    sv_int mpeg_ms{200};
    sv_int mpeg_quality{0};
};
std::array<channel_profile, most_profiles> channel_profiles;
sv_int gov_length{25};
sv_int compression{PROFILE_JPEG};

// A camera's choice: a profile's number; 0: as the global profiles say.
using day_plan = std::array<sv_int, half_hours>;
// The first index is the state, 0 or 1, and the second the half hour, where 0 begins at midnight
// local time.
struct camera_plan {
    std::array<day_plan, 2> unset; // normal times, events
    std::array<day_plan, 2> in_override;
};
// It lasts as long as the program, because the registered variables point into it.
std::array<camera_plan, profile_cameras> plans;

std::size_t half_hour_now() {
    constexpr std::int64_t day = 24 * 60 * 60;
    const std::int64_t local = std::int64_t{timer_wall_seconds()} + sys_utc_offset();
    // The remainder is negative when local time is, so a day is added before dividing. At second
    // 3600 with an offset of -18000, local time is -14400, which becomes 72000 and half hour 40,
    // that is 20:00.
    return static_cast<std::size_t>((local % day + day) % day / (30 * 60));
}

// Each variable stands for a whole day plan of 48 values, the very ones that
// apply_channel_profile() looks up. The names count cameras from 1: camera 0 has
// channel_cam01_unset_bgrd_prof.
void create_camera_settings(int group, int camera) {
    camera_plan &own = plans.at(static_cast<std::size_t>(camera));
    const int number = camera + 1;
    const std::string unset = str_printf("channel_cam%02d_unset_bgrd_prof", number);
    const std::string unset_event = str_printf("channel_cam%02d_unset_evt_prof", number);
    const std::string over = str_printf("channel_cam%02d_over_bgrd_prof", number);
    const std::string over_event = str_printf("channel_cam%02d_over_evt_prof", number);
    constexpr int array = SV_SIGNED | SV_INDEXED_WHOLE;
    const sv_definition table[] = {
        {unset.c_str(), array, own.unset[0].data(), 4, half_hours, nullptr,
         "The channel profile of the camera for each half hour of the day; 0: none"},
        {unset_event.c_str(), array, own.unset[1].data(), 4, half_hours, nullptr,
         "The same for events"},
        {over.c_str(), array, own.in_override[0].data(), 4, half_hours, nullptr,
         "The same for a unit in override"},
        {over_event.c_str(), array, own.in_override[1].data(), 4, half_hours, nullptr,
         "The same for events in override"},
    };
    sv_register(group, table);
    sv_create_string_array(group, str_printf("channel_cam%02d_prof_titles", number).c_str(),
                           most_profiles, title_size, 0, nullptr, nullptr,
                           "Names of the channel profiles");
}

} // namespace

void create_channel_settings() {
    const int group = create_sysvar_group("record_configuration");
    // Profile 3 is entry 2 of the array, with names such as channel_prof03_jpeg_ms.
    for (int number = 1; number <= most_profiles; ++number) {
        channel_profile &own = channel_profiles.at(static_cast<std::size_t>(number - 1));
        const std::string name = str_printf("channel_prof%02d_", number);
        const std::string names[] = {name + "jpeg_ms", name + "jpeg_quality", name + "mpeg_ms",
                                     name + "mpeg_quality"};
        const sv_definition table[] = {
            {names[0].c_str(), SV_SIGNED, &own.jpeg_ms, 4, 1, nullptr,
             "Milliseconds from one JPEG picture to the next; 0: no pictures"},
            {names[1].c_str(), SV_SIGNED, &own.jpeg_quality, 4, 1, nullptr,
             "Its Q factor, 1 to 255; 0: whatever meets the size"},
            {names[2].c_str(), SV_SIGNED, &own.mpeg_ms, 4, 1, nullptr, "The same for streams"},
            {names[3].c_str(), SV_SIGNED, &own.mpeg_quality, 4, 1, nullptr,
             "1 (best) to 31; 0: whatever meets the bit rate"},
        };
        sv_register(group, table);
    }
    // These two are shared by all eight profiles, so the compression can't differ from one half
    // hour's profile to another's.
    const sv_definition table[] = {
        {"channel_prof_gop_ratio", SV_SIGNED, &gov_length, 4, 1, nullptr,
         "Pictures from one key picture to the next, of all channel profiles"},
        {"channel_prof_rec_comp_type", SV_SIGNED, &compression, 4, 1, nullptr,
         "Their compression. 0: JPEG, 1: MPEG-4, 3: MPEG-4 in groups of pictures, 4: H.264"},
    };
    sv_register(group, table);
    // At least one camera gets settings, even when none is configured, and no more than `plans`
    // has room for.
    for (int camera = 0; camera < std::clamp(hw_config.cameras, 1, profile_cameras); ++camera)
        create_camera_settings(group, camera);
}

// Overwrites pace, quality, compression and key picture distance, and keeps resolution, bit rate
// and JPEG size. With no channel profile chosen, or a number that there isn't, `profile` stays as
// it came. The camera and the state have to be in range, since at() throws otherwise.
void apply_channel_profile(int camera, int state, bool in_override, collection_profile &profile) {
    camera_plan &own = plans.at(static_cast<std::size_t>(camera));
    // A reference to the setting itself, because a bad number is reset in place.
    sv_int &chosen = (in_override ? own.in_override : own.unset)
                         .at(static_cast<std::size_t>(state))
                         .at(half_hour_now());
    // It is read once, so that the checks and the index below see the same value even if the
    // setting is changed meanwhile.
    const int number = chosen;
    if (number == 0) return;
    if (number < 0 || number > most_profiles) {
        log_printf(LOG_DEBUG,
                   "CHANNEL_PROFS: Error - cam %d current %s prof out of range, resetting to "
                   "profile zero. \n",
                   camera + 1, state == 0 ? "background" : "Event");
        // With the setting at 0 the next call returns early, so the message isn't repeated for
        // this half hour until a bad number is set again.
        chosen = 0;
        return;
    }
    const channel_profile &set = channel_profiles.at(static_cast<std::size_t>(number - 1));
    profile.compression = compression;
    profile.gov_length = gov_length;
    profile.jpeg_interval = set.jpeg_ms;
    profile.mpeg_interval = set.mpeg_ms;
    // The scales differ, 1 to 255 for JPEG and 1 (the best) to 31 for streams, so the value has to
    // come from the member that fits the compression.
    profile.quality = compression == PROFILE_JPEG ? set.jpeg_quality : set.mpeg_quality;
}

} // namespace profiles
