#include "vehicle/gps/internal.h"

#include "cameras/vidfncs/vidfncs.h"
#include "cmd/services/services.h"
#include "net/ipv4/ipv4.h"

#include <array>

namespace gps {

settings_record settings;

namespace {

ip_address multicast_group{};

// Of position reports by text message, which go by these names.
sv_word period{0};
sv_word enable{0};

// Of services that nobody has built: they keep their values.
sv_int create_track{0}, track_distance{0};
sv_word distance{0}, use_ev_logging{0};

const sv_definition table[] = {
    {"gps_enable", SV_UNSIGNED, &enable, 4, 1, nullptr,
     "1: the unit's position is sent by text message every `gps_period` minutes"},
    {"gps_period", SV_UNSIGNED, &period, 4, 1, nullptr,
     "Minutes between two text messages with the unit's position, 0 for none"},

    {"gps_route", SV_SIGNED, &settings.route, 4, 1, nullptr,
     "The route in `routes.ini` whose zones are told, from 0"},
    {"gps_radius", SV_SIGNED, &settings.radius, 4, 1, nullptr,
     "Metres around a zone that still belong to it, where `routes.ini` gives none"},
    {"gps_offtrack", SV_UNSIGNED, &settings.offtrack, 4, 1, nullptr,
     "Metres from the way between two waypoints that still belong to it"},

    {"gps_mcast_ip_address", SV_IP_STRING, multicast_group.data(), 4, 1, multicast_changed,
     "Sentences also come from the network: the multicast group, or the address of the one machine "
     "that sends them to the unit"},
    {"gps_mcast_port_no", SV_SIGNED, &settings.mcast_port, 4, 1, multicast_changed,
     "The UDP port for that, 0 for none"},
    {"gps_mcast_ttl", SV_SIGNED, &settings.mcast_ttl, 4, 1, multicast_changed,
     "Routers that multicast may pass"},

    {"gps_update_frequency", SV_UNSIGNED, &settings.update_frequency, 4, 1, nullptr,
     "The clock follows GPS time every so many seconds, 0 for never"},
    {"gps_update_frequency_syncback", SV_UNSIGNED, &settings.syncback, 4, 1, nullptr,
     "1: also where it has to go back"},
    {"gps_sync_on_startup", SV_UNSIGNED, &settings.sync_on_startup, 4, 1, nullptr,
     "1: the clock is set by GPS time after the start"},
    {"gps_sync_on_startup_tout", SV_UNSIGNED, &settings.sync_on_startup_tout, 4, 1, nullptr,
     "Seconds after the start in which that may happen"},
    {"gps_sync_on_shutdown", SV_UNSIGNED, &settings.sync_on_shutdown, 4, 1, nullptr,
     "1: the clock is set by GPS time when the unit goes down"},

    {"gps_string_logging", SV_UNSIGNED, &settings.string_logging, 4, 1, nullptr,
     "Sentences to keep in the file `logs/gps.log`, the sum of 1: RMC, 2: GGA, 4: GSA, 8: VTG and "
     "RMT, 16: GSV"},
    {"gps_log_entries", SV_UNSIGNED, &settings.log_entries, 4, 1, nullptr,
     "So many sentences are kept there; a new number empties the file"},
    {"gps_trk_period", SV_SIGNED, &settings.track_period, 4, 1, nullptr,
     "Seconds between two points of a track, which `gps track` in the console makes"},
    {"gps_simulation", SV_SIGNED | SV_NO_STORE, &settings.simulation, 4, 1, nullptr,
     "44716: positions that the receiver isn't sure of count, too, until the unit restarts"},
    {"gps_idebug", SV_UNSIGNED, &settings.idebug, 4, 1, nullptr,
     "1: the log tells what is wrong with sentences"},

    {"gps_create_track", SV_SIGNED | SV_NOT_BUILT, &create_track, 4, 1, nullptr,
     "Asks for a track"},
    {"gps_distance", SV_UNSIGNED | SV_NOT_BUILT, &distance, 4, 1, nullptr, "Distance travelled"},
    {"gps_trk_distance", SV_SIGNED | SV_NOT_BUILT, &track_distance, 4, 1, nullptr,
     "Distance between two points of a track"},
    {"gps_use_ev_logging", SV_UNSIGNED | SV_NOT_BUILT, &use_ev_logging, 4, 1, nullptr,
     "Sentences go to a log of the vehicle; they stay in `logs/gps.log`"},
};

} // namespace

std::string multicast_address() {
    const sv_guard held;
    return multicast_group == ip_none ? "" : ip_text(multicast_group);
}

} // namespace gps

void gps_settings_init() {
    cmd_calls.make_gps_track = gps_make_track;
    gps::create_told_variables();
    sv_register(SV_GPS, gps::table);
    vidfncs_set_comment_writer(COMMENT_GPS, gps::write_comment, gps::write_remote_comment);
}
