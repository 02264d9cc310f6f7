// The settings of motion zones and their alarms.
#include "analytics/vmd/internal.h"

#include "board/hwconfig/hwconfig.h"
#include "runtime/text/text.h"

namespace vmd {

// The variables registered below point into this, so a change of a setting is seen here at once.
// What follows from it waits for the next pass of "VMD_CLI".
alarm_settings settings;

namespace {

// The camera's number, then eight values for each zone.
constexpr std::size_t zone_values = 8;
using channel = std::array<sv_int, 1 + vmd_zones * zone_values>;
// Zone 1 has the values 1 to 8 of its camera, zone 2 those from 9 to 16, and so on.
std::array<channel, vmd_most_cameras> channels;
// Bit 0 is camera 1. The handler of the settings sets bits and follow_zone_settings() takes them,
// perhaps in another thread, hence the atomic. One word has room for 32 cameras.
std::atomic<std::uint32_t> changed_channels{0};

sv_word unused_duration{10}, unused_before{2}, unused_protection{86400};
sv_int zone_count{vmd_zones}, width{vmd_width}, height{vmd_height};
sv_word channel_count{0};

// Four rows of four, with a little room between them.
void set_usual_zones(channel &own, int camera) {
    own[0] = camera;
    for (int zone = 0; zone < vmd_zones; ++zone) {
        // The zone with index 5 lies in column 1 of row 1: left 20, top 16, right 38, bottom 30.
        // Two columns and two rows stay free before the next zone begins.
        const int x = zone % 4 * 20;
        const int y = zone / 4 * 16;
        // The order is that of the setting's description, and follow_zone_settings() hands the
        // values on by position. Change all three together.
        const int values[] = {x, y, x + 18, y + 14, VMD_MOVES, 20, 20, 0};
        for (std::size_t i = 0; i < zone_values; ++i)
            own.at(1 + static_cast<std::size_t>(zone) * zone_values + i) = values[i];
    }
}

// Wakes "VMD_CLI", which would otherwise notice only when its wait of a second is over.
void changed(const sv_change &) {
    look_again();
}

// One handler serves the variables of all cameras. It knows which one changed by the address of
// the values.
void channel_changed(const sv_change &change) {
    for (std::size_t i = 0; i < channels.size(); ++i)
        if (change.variable->value == static_cast<void *>(&channels.at(i)))
            changed_channels |= 1U << i;
    // Only after the bit is set: a pass that was woken earlier could find nothing and leave the
    // change to the next one.
    look_again();
}

} // namespace

// Expects 1 to vmd_most_cameras, as vmd_settings_init() ensures. With more, at() would throw.
void create_alarm_settings(int cameras) {
    height = hw_config.ntsc ? 60 : vmd_height;
    channel_count = static_cast<std::uint32_t>(cameras);
    const sv_definition table[] = {
        {"vmd_active", SV_UNSIGNED | SV_INDEXED | SV_NO_STORE, &settings.active, 4, 2, nullptr,
         "Cameras with an alarm by motion; bit 0 is camera 1"},
        {"vmd_enable", SV_UNSIGNED | SV_INDEXED, &settings.enabled, 4, 2, changed,
         "Cameras whose motion zones are watched; bit 0 is camera 1"},
        {"vmd_mode", SV_UNSIGNED | SV_INDEXED, &settings.modes, 4, cameras, changed,
         "What motion before each camera does: 1 event, 2 second recording, 4 event recording, 8 "
         "report, 0x20 a picture, 0x40 protects pictures, 0x80 preset, 0x100 relay, 0x200 message, "
         "0x400 counts for zones (zone_base), 0x800 archives, 0x1000 mail, 0x2000 guard's monitor, "
         "0x20000 no effect; when: 0x10 always, 0x4000 unset, 0x8000 set, 0x10000 override"},
        {"vmd_pulse_ext", SV_UNSIGNED, &settings.extension, 4, 1, nullptr,
         "Seconds from the last motion to the alarm's end"},
        {"vmd_relay", SV_SIGNED | SV_INDEXED, &settings.relays, 4, cameras, nullptr,
         "The relay of each camera's alarm"},
        {"vmd_audio", SV_SIGNED | SV_INDEXED, &settings.messages, 4, cameras, nullptr,
         "The message that each camera's alarm plays"},
        {"vmd_mail_res", SV_STRING, settings.mail_size, sizeof settings.mail_size, 1, nullptr,
         "Size of mailed pictures: \"TN\", 176 pixels wide, \"LO\", \"MED\" or \"HI\", the full "
         "picture"},
        {"vmd_scripted", SV_SIGNED, &settings.scripted, 4, 1, changed,
         "1: a script does what alarms by motion do"},
        {"va_disable_db_events", SV_UNSIGNED, &settings.without_events, 4, 1, nullptr,
         "1: what analytics read off makes no events of its own"},
        {"vmd_alm_duration", SV_UNSIGNED | SV_NOT_BUILT, &unused_duration, 4, 1, nullptr,
         "Seconds of an alarm"},
        {"vmd_pre_alarm", SV_UNSIGNED | SV_NOT_BUILT, &unused_before, 4, 1, nullptr,
         "Seconds before an alarm"},
        {"vmd_protection", SV_UNSIGNED | SV_NOT_BUILT, &unused_protection, 4, 1, nullptr,
         "Seconds for which pictures stay protected"},
        {"vmd_zones", SV_SIGNED | SV_READ_ONLY, &zone_count, 4, 1, nullptr, "Zones of a camera"},
        {"vmd_channels", SV_UNSIGNED | SV_READ_ONLY, &channel_count, 4, 1, nullptr,
         "Cameras that may have zones"},
        {"vmd_width", SV_SIGNED | SV_READ_ONLY | SV_NO_STORE, &width, 4, 1, nullptr,
         "Width of the picture in which zones lie"},
        {"vmd_height", SV_SIGNED | SV_READ_ONLY | SV_NO_STORE, &height, 4, 1, nullptr,
         "Its height"},
    };
    sv_register(SV_VMD, table);
    for (int camera = 1; camera <= cameras; ++camera) {
        const auto index = static_cast<std::size_t>(camera - 1);
        set_usual_zones(channels.at(index), camera);
        // Marked although nobody changed it, so that the first pass hands on the usual zones even
        // where no setting is stored.
        changed_channels |= 1U << index;
        const std::string name = str_printf("vmd_chan%d", camera);
        const sv_definition own[] = {
            {name.c_str(), SV_SIGNED | SV_INDEXED_WHOLE, &channels.at(index), 4,
             static_cast<int>(channels.at(index).size()), channel_changed,
             "The camera's number, then for each of its zones: left, top, right, bottom, type (1 "
             "moves, 2 changes, 3 stays, 4 drifts), percent by which a pixel changes, percent of "
             "the pixels, seconds"},
        };
        sv_register(SV_VMD, own);
    }
}

void follow_zone_settings() {
    // Takes and clears the bits in one step. A change that comes during the loop sets its bit
    // again and is followed in the next pass.
    const std::uint32_t fresh = changed_channels.exchange(0);
    for (std::size_t i = 0; i < channels.size(); ++i) {
        if ((fresh >> i & 1) == 0) continue;
        // All zones of the camera are set anew, even if one value changed. This is where zones set
        // by a script are lost.
        for (std::size_t zone = 0; zone < vmd_zones; ++zone) {
            // Skips the camera's number: for the second zone, index 1, the values begin at 1 + 1 *
            // 8 = 9.
            const sv_int *const at = &channels.at(i).at(1 + zone * zone_values);
            // The leading 0 stands in the place of `enabled`, which vmd_zone_set() ignores: the
            // settings of a zone never switch it on or off. Places outside the picture are limited
            // there, too.
            vmd_zone_set(static_cast<int>(i) + 1, static_cast<int>(zone) + 1,
                         {0, at[0], at[1], at[2], at[3], at[4], at[5], at[6], at[7]});
        }
    }
}

} // namespace vmd
