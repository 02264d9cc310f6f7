/*
 * Holds the settings of alarm reporting in static variables, registers them by address under their
 * public names and hands them out as values. reporting_vars_create fills the registry first; later
 * changes may run callbacks, and those that concern the centres or the resting relays only wake
 * the reporting task, which does the work in act_on_settings. Numbers are single sv_word values
 * that can be read without a lock, while texts are bare character buffers that the functions here
 * read under sv_guard. Arrays over alarms count from 0, but the zones passed to the public
 * functions count from 1.
 */
#include "alarms/reporting/settings.h"

#include "alarms/relays/relays.h"
#include "alarms/reporting/internal.h"
#include "alarms/reporting/reporting.h"
#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "board/systemstate/systemstate.h"
#include "cmd/services/services.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/core/core.h"
#include "sysvars/pending/pending.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <optional>
#include <utility>

namespace reporting {

namespace {

constexpr int alarms = 32;
using words = std::array<sv_word, alarms>;

// ---------------------------------------------------------------- the centres

char hosts[centres][256];
// Room for 32 characters and the closing zero. The table below passes sizeof, so the length is
// written only here.
char profiles[centres][33] = {"ether", "ether"};
sv_word ports[centres];
char arc_id[33];
char nat_ip[257];
sv_word nat_port;
sv_word brosk_console;
sv_word is_enabled;
sv_word mode;
sv_word hangup, responder[centres];

// For display only: retry_seconds gets the failures as a parameter and doesn't read this word.
sv_word retry_count;
sv_word most_retries{10};
// The minutes are just a way to set short_retry, which is what retry_seconds reads; the defaults
// agree, 5 * 60 = 300. Setting short_dial_retry_time directly leaves the minutes alone, and the
// next change of the minutes overwrites the seconds.
sv_word retry_minutes{5};
sv_word short_retry{300};
sv_word extended_retry{3600};

void on_retry_minutes(const sv_change &change) {
    log_printf(LOG_DEBUG, "ALM_DIAL: old_retry_time => %u minutes\n", short_retry.load() / 60);
    // Clamped before the multiplication, so that the product fits into 32 bits: at most 1'000'000
    // * 60 = 60'000'000. 7 minutes give 420 seconds; a negative number gives 0, which
    // retry_seconds raises to 1.
    short_retry =
        static_cast<std::uint32_t>(std::clamp<std::int64_t>(change.number, 0, 1'000'000)) * 60;
    log_printf(LOG_DEBUG, "ALM_DIAL: new_retry_time => %u seconds\n", short_retry.load());
    // short_retry was written here and not through the registry, which therefore has to be told by
    // name.
    sv_mark_changed("short_dial_retry_time");
}

// Set in the callback and cleared in act_on_settings, which may run in different tasks.
std::atomic<bool> arc_id_changed{false};

void on_arc_id(const sv_change &) {
    // The flag comes before the wake-up, else the woken task could look too early and sleep on
    // with the change undone.
    arc_id_changed = true;
    wake();
}

// ---------------------------------------------------------------- responses

sv_word entry_time{30}, exit_time{30}, exit_relay;
sv_word sequence_duration, sequence_pre;
sv_word preset_count{4};

// Indexed by zone - 1.
words cameras, camera_masks, sounds;
words relays, second_relays, relay_delays, relay_durations;
// The first index is the response, 0 to 3, the second the alarm, so that each row can be
// registered as a variable of its own.
std::array<words, 4> presets, ptz_cameras, ptz_delays;
// Null until register_texts has run.
char **levels, **scripts, **relay_names, **second_relay_names;

// 0 while this unit lacks it.
std::uint32_t camera_of(std::size_t alarm) {
    // Read once, so that the number compared is also the number returned. With 16 cameras, 16
    // stays 16 and 20 becomes 0.
    const std::uint32_t camera = cameras.at(alarm);
    return camera <= static_cast<std::uint32_t>(sys_camera_count()) ? camera : 0;
}

// What is loaded at a start stays: this unit may stand in for one with more cameras.
void on_camera(const sv_change &change) {
    // A negative index counts as 0; cast as it is, it would become huge and at() would throw.
    const auto alarm = static_cast<std::size_t>(std::max(change.index, 0));
    // Once the system is up, a camera that the unit lacks is stored as 0. Values loaded earlier
    // stay in the array, and camera_of hides them whenever they are read.
    if (system_up_state() == SYSTEM_UP) cameras.at(alarm) = camera_of(alarm);
}

// ---------------------------------------------------------------- the receiver

sv_word is_receiver_on;
sv_word receiver_port{2323};

// The change itself isn't looked at: act_on_settings compares the whole relay mask with the last
// one, so several changes before it runs do no harm.
void on_change(const sv_change &) {
    wake();
}

// ---------------------------------------------------------------- relays at rest

std::array<sv_word, 2> closed_at_rest;

// The second word is widened before the shift, since its bits would be lost in 32. Relay 1 is bit
// 0 of the first word, relay 33 bit 0 of the second and so bit 32 of the result.
mask64 relays_closed_at_rest() {
    return closed_at_rest[0] | mask64{closed_at_rest[1]} << 32;
}

// Each one that rests otherwise from now on. At the start they only go to their rest.
void toggle_relays() {
    // Empty until the first call has finished, which is how the loop tells the start from a later
    // change. It isn't locked, so calls mustn't overlap.
    static std::optional<mask64> before;
    const mask64 now = relays_closed_at_rest();
    // At the first call this is simply the mask of relays closed at rest. Later, going from relays
    // 1 and 2 to relays 2 and 3 leaves 1 and 3 as changed, while 2 isn't touched.
    const mask64 changed = before.value_or(0) ^ now;
    for (unsigned i = 0; i < 64; ++i) {
        if (!mask64_test_bit(changed, i)) continue;
        log_printf(LOG_DEBUG, "ALM_DIAL: call toggle_relay_state for relay %u\n", i + 1);
        const int relay = static_cast<int>(i) + 1;
        // At the start the relay is released, with the address of before standing for the one who
        // releases it; afterwards it is turned round from whatever state it has.
        before ? relay_turn_round(relay) : relay_release({"", relay}, &before, relay_use::works);
    }
    // Only after the loop, which needs the old state of before to choose its branch.
    before = now;
}

// ---------------------------------------------------------------- all of them

constexpr int number = SV_UNSIGNED;
constexpr int numbers = SV_UNSIGNED | SV_INDEXED;

// A row has the name, the type, the address, the bytes of an element, the number of elements, the
// callback and the help. The addresses must be those of static objects, and the element count must
// match the array behind it.
const sv_definition variables[] = {
    {"alarm_reporting", number, &is_enabled, 4, 1, on_change,
     "1: alarms are reported to the centres"},
    {"alarm_reporting_mode", number, &mode, 4, 1, nullptr,
     "What else is reported: 1 repetitive, 2 stuck, 4 tampered detectors, 8 starts of the unit"},
    {"alarm_host0", SV_STRING, hosts[0], sizeof hosts[0], 1, on_change,
     "First alarm receiving centre"},
    {"alarm_host1", SV_STRING, hosts[1], sizeof hosts[1], 1, on_change,
     "Centre that gets what the first one doesn't take"},
    {"alarm_port0", number, &ports[0], 4, 1, nullptr, "Its TCP port, 0 for 23"},
    {"alarm_port1", number, &ports[1], 4, 1, nullptr, "Its TCP port, 0 for 23"},
    {"alarm_profile0", SV_STRING, profiles[0], sizeof profiles[0], 1, nullptr,
     "How to reach the first centre: \"ether\", or a connection to dial"},
    {"alarm_profile1", SV_STRING, profiles[1], sizeof profiles[1], 1, nullptr,
     "How to reach the second centre"},
    {"alarm_arc_id", SV_STRING, arc_id, sizeof arc_id, 1, on_arc_id,
     "What the centres call this site"},
    {"nat_ip", SV_STRING, nat_ip, sizeof nat_ip, 1, nullptr,
     "Address at which the centre reaches the unit from outside"},
    {"nat_port", number, &nat_port, 4, 1, nullptr, "Its port there"},
    {"brosk_console_mode", number, &brosk_console, 4, 1, nullptr,
     "1: reports say that they are for a Brosk console"},

    {"dial_retry_count", number | SV_NO_STORE | SV_READ_ONLY, &retry_count, 4, 1, nullptr,
     "Attempts that failed since a centre was last reached"},
    {"dial_retry_limit", number, &most_retries, 4, 1, nullptr,
     "Attempts after which the longer time counts, 0 for never"},
    {"dial_retry_time", number, &retry_minutes, 4, 1, on_retry_minutes, "Minutes between attempts"},
    {"short_dial_retry_time", number, &short_retry, 4, 1, nullptr, "The same in seconds"},
    {"extended_dial_retry_time", number, &extended_retry, 4, 1, nullptr,
     "Seconds between attempts beyond the limit"},
    {"alarm_hangup", number | SV_NOT_BUILT, &hangup, 4, 1, nullptr,
     "How a dialled connection is ended"},
    {"alm_responder", numbers | SV_NOT_BUILT, responder, 4, centres, nullptr,
     "Who answers the alarms of each centre"},

    {"alarm_entry_time", number, &entry_time, 4, 1, nullptr, "Seconds for entering"},
    {"alarm_exit_time", number, &exit_time, 4, 1, nullptr, "Seconds for leaving"},
    {"alarm_exit_relay", number, &exit_relay, 4, 1, nullptr,
     "Relay that is on while people leave, 0 for none"},
    {"alarm_sequence_duration", number | SV_NOT_BUILT, &sequence_duration, 4, 1, nullptr,
     "Seconds of pictures for the centre"},
    {"alarm_sequence_pre", number | SV_NOT_BUILT, &sequence_pre, 4, 1, nullptr,
     "How many of them lie before the alarm"},
    {"zone_relay_norm_closed", numbers, closed_at_rest.data(), 4, 2, on_change,
     "Mask of the relays that are closed at rest, and open for zones' alarms, also those of other "
     "units. Motion, who leaves and the IP watchdog close them"},

    {"builtin_alm_recv", number, &is_receiver_on, 4, 1, on_change,
     "1: this unit is a centre for others, whose alarms raise the zone handler AlmRecv"},
    {"builtin_alm_recv_port", number, &receiver_port, 4, 1, on_change, "Its TCP port"},

    {"alarm_camera", numbers, cameras.data(), 4, alarms, on_camera, "Camera of each alarm"},
    {"acam_bitmask", numbers, camera_masks.data(), 4, alarms, nullptr,
     "Mask of the cameras of each alarm"},
    {"alarm_audio", numbers, sounds.data(), 4, alarms, nullptr,
     "Sound message of each alarm, 0 for none"},
    {"alarm_relay", numbers, relays.data(), 4, alarms, nullptr, "Relay of each alarm, 0 for none"},
    {"alarm_relay2", numbers, second_relays.data(), 4, alarms, nullptr,
     "Second relay of each alarm"},
    {"alarm_relay_delay", numbers, relay_delays.data(), 4, alarms, nullptr,
     "Milliseconds until the relays of each alarm switch"},
    {"alarm_relay_duration", numbers, relay_durations.data(), 4, alarms, nullptr,
     "Milliseconds for which they stay on, 0 for as long as the alarm lasts"},
    {"num_alarm_cam_presets", number, &preset_count, 4, 1, nullptr,
     "How many cameras each alarm turns, up to 4"},
};

// The first response has no number in its names.
void register_presets() {
    // Static, since the rows hold pointers into these strings, which stay valid after the return
    // only this way.
    static std::array<std::array<std::string, 3>, 4> names;
    for (std::size_t i = 0; i < names.size(); ++i) {
        // Gives alarm_preset, alarm_preset_1, alarm_preset_2 and alarm_preset_3, so the number in
        // a name is also the index into presets.
        const std::string end = i == 0 ? "" : "_" + std::to_string(i);
        names[i] = {"alarm_preset" + end, "alarm_ptz_cam" + end, "alarm_ptz_delay" + end};
        const sv_definition rows[] = {
            {names[i][0].c_str(), numbers, presets[i].data(), 4, alarms, nullptr,
             "Position to which each alarm turns a camera, 0 for none"},
            {names[i][1].c_str(), numbers, ptz_cameras[i].data(), 4, alarms, nullptr,
             "The camera that it turns"},
            {names[i][2].c_str(), numbers, ptz_delays[i].data(), 4, alarms, nullptr,
             "Seconds until that camera's pictures are taken"},
        };
        sv_register(SV_ALARMS, rows);
    }
}

// The registry provides the storage here, unlike for the variables in the table; the result may be
// null.
char **texts(const char *name, const char *help) {
    return sv_create_string_array(SV_ALARMS, name, alarms, 32, SV_STRING | SV_INDEXED, nullptr,
                                  nullptr, help);
}

void register_texts() {
    levels = texts("alarm_level", "Level of each alarm, as the centre shows it");
    // Seven characters are the six letters and the closing zero. The loop is skipped if the array
    // couldn't be created.
    for (int i = 0; levels != nullptr && i < alarms; ++i) std::copy_n("YELLOW", 7, levels[i]);
    scripts = texts("alarm_script", "Script of each alarm");
    relay_names = texts("alarm_relay_name", "Device that alarm_relay belongs to, the unit without");
    second_relay_names = texts("alarm_relay2_name", "Device that alarm_relay2 belongs to");
}

} // namespace

// The number must be 0 or 1, it isn't checked. The guard is held until both texts are copied into
// the result, so a change can't mix old and new characters.
centre_settings centre(int number) {
    const sv_guard hold;
    const auto at = static_cast<std::size_t>(number);
    // Read once, so that the value tested is the value returned. 0 and numbers beyond 65535, such
    // as 70000, give 23.
    const std::uint32_t port = ports[at];
    return {hosts[at], profiles[at], port == 0 || port > 65535 ? 23 : static_cast<int>(port)};
}

bool is_on() {
    return is_enabled != 0;
}

// With the defaults, 9 failures give 300 seconds and 10 give 3600. A limit of 0 never leads to the
// longer time.
std::uint32_t retry_seconds(std::uint32_t failures) {
    const std::uint32_t limit = most_retries;
    // At least one second, so that a time set to 0 doesn't make the caller try without a pause.
    return std::max<std::uint32_t>(limit != 0 && failures >= limit ? extended_retry : short_retry,
                                   1);
}

std::uint32_t retry_limit() {
    return most_retries;
}

void set_retry_count(std::uint32_t failures) {
    retry_count = failures;
}

// A port beyond 65535 becomes 65535, while 0 is passed on as it is.
receiver_settings receiver() {
    return {is_receiver_on != 0, static_cast<int>(std::min<std::uint32_t>(receiver_port, 65535))};
}

void take_recorded_arc_id() {
    const sv_guard hold;
    // A setting that was made wins; the record only fills an empty one.
    if (arc_id[0] == '\0') strncpy_term(arc_id, eeprom_boot.arc_id);
}

void act_on_settings() {
    // The flag is cleared before the text is read: a change that comes in between sets it again
    // and is handled by the next call, where clearing it afterwards would lose it.
    if (arc_id_changed.exchange(false)) pending_set_text(&eeprom_boot_data::arc_id, identity().arc);
    toggle_relays();
}

// All the texts are copied under one guard, so they belong to the same moment.
site_identity identity() {
    const sv_guard hold;
    // An empty name in the start-up record gives way to the unit's own name.
    const char *const site = eeprom_boot.site_name;
    return {site[0] != '\0' ? site : sys_unit_name(), arc_id, nat_ip,
            static_cast<int>(nat_port & 0xffff), brosk_console != 0};
}

} // namespace reporting

using namespace reporting;

// Must run before alarm_response can give more than an empty response, since the arrays of texts
// are created here.
void reporting_vars_create() {
    log_printf(LOG_DEBUG, "ALM_DIAL: create system variables for alarm dialling\n");
    sv_register(SV_ALARMS, variables);
    register_presets();
    register_texts();
    create_camera_settings();
    cmd_calls.delete_reports = lists_clear;
    // This record switches on all four kinds of extra reports, whatever mode started with.
    if (eeprom_boot.bs8418 != 0)
        mode = REPORT_REPETITIVE | REPORT_STUCK | REPORT_TAMPER | REPORT_STARTUP;
}

std::uint32_t reporting_mode() {
    return mode;
}
std::uint32_t alarm_entry_time() {
    return entry_time;
}
std::uint32_t alarm_exit_time() {
    return exit_time;
}
int alarm_exit_relay() {
    return static_cast<int>(exit_relay.load());
}

// With network boot the drive comes from the start-up record. Otherwise "list" gives
// "/SAFE_UPD/appdrive/etc/list".
std::string alarm_memory_path(std::string_view name) {
    const std::string drive = hw_config.network_boot ? eeprom_boot.nvrdrive : "appdrive";
    return "/SAFE_UPD/" + drive + "/etc/" + std::string(name);
}

// Relays count from 1 and bits from 0. The test for relay > 0 comes first, since 0 - 1 would
// become a huge bit number.
bool zone_relay_rests_closed(int relay) {
    return relay > 0 && mask64_test_bit(relays_closed_at_rest(), static_cast<unsigned>(relay - 1));
}

// The mask word reaches cameras 1 to 32, the single camera up to 64. Mask 5 and camera 40 on a
// unit with 40 cameras give 1, 3 and 40; a zone outside 1 to 32 gives none.
mask64 alarm_response_cameras(int zone) {
    if (zone < 1 || zone > alarms) return 0;
    const auto at = static_cast<std::size_t>(zone - 1);
    mask64 all = camera_masks[at];
    // Camera 0 stands for none and has no bit. Only this camera is checked against the number that
    // the unit has, the mask isn't.
    if (const std::uint32_t camera = camera_of(at); camera >= 1 && camera <= 64)
        mask64_set_bit(all, camera - 1);
    return all;
}

zone_response alarm_response(int zone) {
    // An unknown zone, or a call before the texts exist, gets a response with its default values.
    if (zone < 1 || zone > alarms || levels == nullptr) return {};
    const auto at = static_cast<std::size_t>(zone - 1);
    const auto as_int = [at](const words &from) { return static_cast<int>(from[at].load()); };
    zone_response response;
    response.camera = static_cast<int>(camera_of(at));
    // The mask as it was set: the single camera isn't added, as alarm_response_cameras does.
    response.cameras = camera_masks[at];
    response.sound = as_int(sounds);
    response.relay = as_int(relays);
    response.relay2 = as_int(second_relays);
    response.relay_delay = relay_delays[at];
    response.relay_duration = relay_durations[at];
    // Bounded by the array, whatever num_alarm_cam_presets says. Entries beyond the wanted number
    // keep their defaults.
    const std::size_t wanted = std::min<std::size_t>(preset_count, presets.size());
    for (std::size_t i = 0; i < wanted; ++i)
        response.presets[i] = {as_int(ptz_cameras[i]), as_int(presets[i]), as_int(ptz_delays[i])};
    // Needed only from here on, for the texts; the numbers above are single words.
    const sv_guard hold;
    response.level = levels[at];
    response.script = scripts[at];
    response.relay_name = relay_names[at];
    response.relay2_name = second_relay_names[at];
    return response;
}
