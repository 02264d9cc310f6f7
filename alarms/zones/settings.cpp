// The zones' settings.
#include "alarms/zones/internal.h"

#include "cameras/vidfncs/vidfncs.h"
#include "drives/services/services.h"
#include "runtime/text/text.h"
#include "store/services/services.h"

namespace zones {

// The variables that zones_settings_init() registers point into this record.
settings_record settings;

namespace {

sv_word count{most};
// Pointers into safe_config.zone_titles: the variable "alarm_title" and zone_title() share that
// memory.
std::array<char *, most> titles{};
// Null until zones_settings_init() has run, so mail_size() mustn't be called before.
char **mail_sizes = nullptr;

// As a new unit has them: each zone belongs to the detector of its number.
void choose_defaults() {
    for (std::size_t zone = 0; zone < most; ++zone) {
        const zone_settings &given = safe_config.zones[zone];
        settings.before[zone] = given.words[0].load();
        settings.duration[zone] = given.words[1].load();
        settings.mode[zone] = given.words[2].load();
        settings.cameras_low[zone] = given.cameras.words[0].load();
        settings.cameras_high[zone] = given.cameras.words[1].load();
        // The detector of the same number: the third zone, index 2, gets 1 << 2 = 4. The shift
        // needs `most` to be no more than 32.
        settings.one_of[zone] = 1U << zone;
        settings.protection[zone] = 86400;
        // With mode 1 the first relay has attempts 0 to 2 and, if it fails, the second one those
        // from 3 on, or sooner when slow attempts have used up three seconds. After ten attempts
        // the zone gives up.
        settings.relay_mode[zone] = 1;
        settings.relay_attempts[zone] = 10;
        settings.relay_first_attempts[zone] = 3;
        titles.at(zone) = safe_config.zone_titles[zone];
    }
}

// A new mask may begin or end zones though no input has moved, so all are looked at again.
void look_again(const sv_change &) {
    zone_reevaluate_all();
}

void write_zones(int, std::string &text, std::uint32_t *) {
    // The mask in decimal: with zones 1 and 3 active it says 5.
    text += str_printf("Active-zones: %u\r\n", settings.active.load());
}

} // namespace

std::string mail_size(int zone) {
    // Numbers outside the settings, such as those of zones that handlers raise, get the usual
    // size.
    if (zone < 1 || zone > most) return "MED";
    // Held until the copy is made: the text belongs to the variable, which may change.
    const sv_guard held;
    const std::string size = mail_sizes[zone - 1];
    return size.empty() ? "MED" : size;
}

} // namespace zones

using namespace zones;

std::string zone_title(int zone) {
    if (zone < 1 || zone > zones::most) return "";
    // The returned string is a copy made under the guard, so the caller needs none.
    const sv_guard held;
    return safe_config.zone_titles[zone - 1];
}

void zones_settings_init() {
    // Comes before sv_register(), so that the variables have their defaults and the titles their
    // pointers when the table names them.
    choose_defaults();
    constexpr int list = SV_UNSIGNED | SV_INDEXED;
    constexpr int all = zones::most;
    const sv_definition table[] = {
        {"alarm_title", SV_STRING | SV_INDEXED, titles.data(), sizeof safe_config.zone_titles[0],
         all, nullptr, "Names of the zones"},
        {"alarm_mode", list, settings.mode.data(), 4, all, look_again,
         "What each zone does, the sum of 1: an event, 2 or 4: its cameras record their event "
         "profile, 8: reports to the centre, 32: pictures at once, 64: they are protected, 256: "
         "relays, 512: a message is played, 0x2000000: a mail, 0x800: with a picture, 32768: sets "
         "the system, 524288: sets it to override, "
         "131072: begins the time to unset it, 0x20000000: ends all recording, and the next time "
         "restarts the unit, 0x1000000: no effect; only while it is unset: 1048576, set: 2097152, "
         "in override: 4194304; not while it is being set: 0x8000000"},
        {"alm_preview", list, settings.before.data(), 4, all, look_again,
         "Seconds from before each alarm that belong to it"},
        {"alm_seq_duration", list, settings.duration.data(), 4, all, nullptr,
         "Seconds after its beginning that belong to it at least"},
        {"zone_and", list, settings.all_of.data(), 4, all, look_again,
         "Each zone is active while all detectors of this mask are"},
        {"zone_or", list, settings.one_of.data(), 4, all, look_again, "And one of these"},
        {"zone_or_2", list, settings.one_of_others.data(), 4, all, look_again, "And one of these"},
        {"zone_not", list, settings.none_of.data(), 4, all, look_again, "And none of these"},
        {"zone_base", list, settings.base.data(), 4, all, look_again,
         "What these masks are about. 0: detectors, 1 to 3: that word of system_zone_input_mask, "
         "4: "
         "cameras with an alarm by motion whose vmd_mode has 0x400"},
        {"zone_cams_lo", list, settings.cameras_low.data(), 4, all, look_again,
         "Mask of each zone's cameras, 1 to 32"},
        {"zone_cams_hi", list, settings.cameras_high.data(), 4, all, look_again, "33 to 64"},
        {"alm_zones", SV_UNSIGNED | SV_READ_ONLY | SV_NO_STORE, &count, 4, 1, nullptr,
         "How many zones there are"},
        {"zone_active", SV_UNSIGNED | SV_READ_ONLY | SV_NO_STORE, &settings.active, 4, 1, nullptr,
         "Mask of the active zones"},
        {"alm_image_protection", list, settings.protection.data(), 4, all, nullptr,
         "Seconds for which pictures of each zone's alarms are protected"},
        {"zone_relay_mode", list, settings.relay_mode.data(), 4, all, nullptr,
         "For relays of other devices that fail. 0: both by turns, 1: the first one, then the "
         "second, "
         "2: both"},
        {"zone_relay_iterations", list, settings.relay_attempts.data(), 4, all, nullptr,
         "Attempts, one a second"},
        {"zone_relay_primary_count", list, settings.relay_first_attempts.data(), 4, all, nullptr,
         "How many of them go to the first one"},
        {"system_zone_input_mask", SV_UNSIGNED | SV_INDEXED_WHOLE | SV_NO_STORE,
         settings.inputs.data(), 4, 3, look_again,
         "Inputs that the unit sets itself: 1 and 2 for a write-once store that gets full, 4 for a "
         "security event, 6 for a failed disk, 65 when no more pictures can be protected"},
    };
    sv_register(SV_ZONES, table);
    // Registered apart from the table, since its strings have no place yet: the call creates them
    // and returns the array that mail_size() reads.
    mail_sizes = sv_create_string_array(SV_ZONES, "alm_mail_res", all, 8, SV_STRING | SV_INDEXED,
                                        nullptr, nullptr,
                                        "Size of mailed pictures: \"TN\", 176 pixels wide, \"LO\", "
                                        "\"MED\" or \"HI\", the full picture");
    create_handler_settings();
    vidfncs_set_comment_writer(COMMENT_ACTIVE_ZONES, write_zones);
    // The store and the drives call through these pointers and so needn't know of zones.
    store_calls.set_zone_input = zone_set_system_input;
    // Inputs count from 0 here and from 1 in the text of system_zone_input_mask, where the failed
    // disk is 6.
    constexpr int failed_disk = 5;
    drive_calls.disk_failure = [](bool failing) { zone_set_system_input(failed_disk, failing); };
}

void zones_start() {
    // The reader of the pipe may raise a zone as soon as it runs, so it starts after the actions.
    start_actions();
    start_messages();
    zones::add_commands();
}
