// Which zones are active, and which cameras record for them. This never waits: what takes longer is
// left to "ZONE_ACT".
#include "alarms/zones/internal.h"

#include "alarms/detectors/detectors.h"
#include "alarms/relays/relays.h"
#include "alarms/reporting/reporting.h"
#include "alarms/services/services.h"
#include "alarms/setstate/setstate.h"
#include "capture/pretrig/pretrig.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/timers/timers.h"
#include "store/record/record.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace zones {

namespace {

constexpr std::size_t most_handler_zones = 64; // at a time

struct zone_list {
    std::vector<activation_ptr> active;
    mask64 recorded = 0;
};
os_guarded<zone_list> &list() {
    static os_guarded<zone_list> zones("zones");
    return zones;
}

std::array<std::atomic<std::uint32_t>, 2> held{}; // by each zone_holder

// ---------------------------------------------------------------- conditions

// What the zone's masks are about.
std::uint32_t inputs_of(std::uint32_t base, std::uint32_t detectors) {
    if (base == 0) return detectors;
    return base <= settings.inputs.size() ? settings.inputs[base - 1] : settings.cameras_in_motion;
}

// Masks that are empty don't count.
bool is_met(std::size_t zone, std::uint32_t detectors) {
    const std::uint32_t base = settings.base[zone];
    if (base > settings.inputs.size() + 1) return false;
    const std::uint32_t inputs = inputs_of(base, detectors);
    const std::uint32_t all = settings.all_of[zone];
    const std::uint32_t one = settings.one_of[zone];
    const std::uint32_t other = settings.one_of_others[zone];
    const std::uint32_t none = settings.none_of[zone];
    return (all | one | other | none) != 0 && (inputs & all) == all &&
           (one == 0 || (inputs & one) != 0) && (other == 0 || (inputs & other) != 0) &&
           (inputs & none) == 0;
}

bool sets_system(std::uint32_t mode) {
    return (mode & (ZONE_SETS_SYSTEM | ZONE_OVERRIDES_SYSTEM)) != 0;
}

// Some zones act only while the system is unset, set or in override. Those that set it always do.
bool may_act(std::uint32_t mode) {
    if (sets_system(mode)) return true;
    const system_set_state state = system_state();
    if ((mode & ZONE_NOT_WHILE_SETTING) != 0 && state == SET_IN_PROGRESS) return false;
    constexpr std::uint32_t limits = ZONE_WHILE_UNSET | ZONE_WHILE_SET | ZONE_WHILE_OVERRIDE;
    if ((mode & ZONE_EVENT_ALWAYS) != 0 || (mode & limits) == 0) return true;
    if (state == STARTUP_STATE) return false;
    constexpr std::uint32_t by_profile[] = {ZONE_WHILE_UNSET, ZONE_WHILE_SET, ZONE_WHILE_OVERRIDE};
    return (mode & by_profile[system_state_profile()]) != 0;
}

std::uint32_t since_start = ~0U; // zones that were wanted when the unit came up, and still are

// Boards may answer long after the start.
bool is_known(std::size_t zone) {
    const std::uint32_t detectors = settings.all_of[zone] | settings.one_of[zone] |
                                    settings.one_of_others[zone] | settings.none_of[zone];
    return settings.base[zone] != 0 || (detectors & detectors_unread()) == 0;
}

std::uint32_t find_active(std::uint32_t detectors) {
    const std::uint32_t by_holders = held[0] | held[1];
    std::uint32_t active = 0;
    for (std::size_t zone = 0; zone < most; ++zone) {
        const bool is_wanted = (by_holders >> zone & 1) != 0 || is_met(zone, detectors);
        if (is_wanted && may_act(settings.mode[zone])) active |= 1U << zone;
        if (!is_wanted && system_state() != STARTUP_STATE && is_known(zone))
            since_start &= ~(1U << zone);
    }
    return active;
}

// ---------------------------------------------------------------- counting
//
// Zones call their inputs by numbers from 1: detectors, three words of inputs that services set,
// cameras in motion.
constexpr int first_service_input = 33;
constexpr int first_motion_input = 129;

// For the network's management, which counts some kinds of inputs.
void count_inputs(int first, std::uint32_t begun) {
    struct counted_kind {
        int first, last, counter;
    };
    constexpr counted_kind kinds[] = {
        {1, 32, 0}, {49, 64, 7}, {65, 80, 8}, {97, 112, 3}, {129, 160, 5}};
    for (int number = first; begun != 0; begun >>= 1, ++number)
        for (const counted_kind &each : kinds)
            if ((begun & 1) != 0 && number >= each.first && number <= each.last)
                alarm_calls.count(each.counter);
}

// ---------------------------------------------------------------- what follows at once

activation_ptr make_zone(int index, std::uint32_t detectors) {
    const auto at = static_cast<std::size_t>(index);
    const zone_response response = alarm_response(index + 1);
    auto zone = std::make_shared<activation>();
    zone->zone = index + 1;
    zone->mode = settings.mode[at];
    zone->title = zone_title(index + 1);
    zone->level = response.level;
    zone->cameras = settings.cameras(at) | response.cameras;
    zone->camera = response.camera;
    constexpr std::uint32_t day = 86400;
    zone->before = std::min(settings.before[at].load(), day);
    zone->duration = std::min(settings.duration[at].load(), day);
    zone->protection = std::min(settings.protection[at].load(), 3650 * day);
    zone->relays = {
        {{response.relay_name, response.relay}, {response.relay2_name, response.relay2}}};
    zone->relay_delay = response.relay_delay;
    zone->relay_duration = response.relay_duration;
    zone->relay_mode = settings.relay_mode[at];
    zone->relay_attempts = settings.relay_attempts[at];
    zone->relay_first_attempts = settings.relay_first_attempts[at];
    for (std::size_t i = 0; i < zone->presets.size(); ++i)
        zone->presets[i] = {response.presets[i].camera, response.presets[i].preset,
                            response.presets[i].delay};
    zone->sound = response.sound;
    zone->script = response.script;
    zone->detectors = detectors;
    zone->is_from_start = (since_start >> index & 1) != 0;
    return zone;
}

void note_begin(activation &zone) {
    constexpr int most_numbered = 64;
    zone.time = timer_wall_seconds();
    zone.utc_offset = sys_utc_offset();
    zone.begin = timer_get_ticks64();
    if (zone.camera < 1 || zone.camera > most_numbered)
        zone.camera = zone.cameras != 0 ? std::countr_zero(zone.cameras) + 1 : 0;
    if (zone.camera != 0) zone.cameras |= mask64{1} << (zone.camera - 1);
    if ((zone.mode & ZONE_PTZ) != 0)
        for (const preset_move &each : zone.presets)
            if (each.camera >= 1 && each.camera <= most_numbered)
                zone.cameras |= mask64{1} << (each.camera - 1);
}

// One mask for all zones: a camera goes back to normal when none of them needs it any more.
void record(zone_list &zones) {
    mask64 wanted = 0;
    for (const activation_ptr &each : zones.active)
        if ((each->mode & records_event) != 0) wanted |= each->cameras;
    if (wanted == zones.recorded) return;
    zones.recorded = wanted;
    as_alarm_mask_changed(wanted, ALARM_MASK_ZONES);
}

void begin(zone_list &zones, const activation_ptr &zone) {
    note_begin(*zone);
    zones.active.push_back(zone);
    begin_actions(zone);
}

template <typename Condition> void end_those(zone_list &zones, Condition is_over) {
    for (const activation_ptr &each : zones.active)
        if (is_over(*each)) {
            each->has_ended = true;
            end_actions(each);
        }
    std::erase_if(zones.active, [](const activation_ptr &each) { return each->has_ended.load(); });
}

void follow(zone_list &zones, std::uint32_t active, std::uint32_t detectors) {
    const std::uint32_t before = settings.active.exchange(active);
    for (int index = 0; index < most; ++index)
        if (((active & ~before) >> index & 1) != 0) begin(zones, make_zone(index, detectors));
    end_those(zones, [&](const activation &each) {
        return each.zone <= most && (active >> (each.zone - 1) & 1) == 0;
    });
    record(zones);
    if (active != before) sv_post_change("zone_active");
}

void end_handler_zones(zone_list &zones) {
    const std::uint64_t now = timer_get_ticks64();
    end_those(zones, [&](const activation &each) {
        return each.zone >= handler_zones && each.end_at != 0 && each.end_at <= now;
    });
}

// ---------------------------------------------------------------- what follows from settings

// Cameras that a zone may record keep pictures from before it.
void keep_pictures_from_before() {
    static std::array<std::uint32_t, 64> told{};
    const std::uint32_t any_camera = handler_seconds_before();
    for (std::size_t camera = 0; camera < told.size(); ++camera) {
        std::uint32_t seconds = any_camera;
        for (std::size_t zone = 0; zone < most; ++zone)
            if ((settings.mode[zone] & records_event) != 0 &&
                mask64_test_bit(settings.cameras(zone) |
                                    alarm_response_cameras(static_cast<int>(zone) + 1),
                                static_cast<unsigned>(camera)))
                seconds = std::max(seconds, settings.before[zone].load());
        if (std::exchange(told[camera], seconds) != seconds)
            pretrig_keep_seconds(static_cast<int>(camera) + 1,
                                 static_cast<int>(std::min(seconds, 3600U)));
    }
}

void tell_state(std::uint32_t active) {
    zone_wish wish;
    for (int index = 0; index < most; ++index) {
        const std::uint32_t mode = settings.mode.at(static_cast<std::size_t>(index));
        if (!sets_system(mode)) continue;
        wish.decides = true;
        if ((active >> index & 1) == 0) continue;
        const bool overrides = (mode & ZONE_OVERRIDES_SYSTEM) != 0;
        if (wish.state == UNSET_STATE || (overrides && wish.state != OVERRIDE_STATE)) {
            wish.state = overrides ? OVERRIDE_STATE : SET_STATE;
            wish.zone = zone_title(index + 1);
        }
    }
    static zone_wish told;
    if (wish.decides == told.decides && wish.state == told.state) return;
    if (wish.zone.empty()) std::swap(wish.zone, told.zone); // the one that lets go
    system_state_by_zones(wish);
    told = wish;
}

// The active one that a request is about, if it raises none of its own.
activation_ptr find_same(const std::vector<activation_ptr> &active, const activation &zone,
                         bool is_full) {
    constexpr int most_at_once = 4;
    const bool counts_each = zone.counts_each && zone.duration != 0;
    activation_ptr latest;
    int count = 0;
    for (const activation_ptr &each : active) {
        if (each->zone != zone.zone || each->message_id != zone.message_id) continue;
        if (!counts_each || (zone.is_titled && each->title == zone.title)) return each;
        latest = each;
        ++count;
    }
    return is_full || count >= most_at_once ? latest : nullptr;
}

} // namespace

bool raise(const activation_ptr &zone) {
    // Those of contacts follow the state. What a service has seen it says once: before the state is
    // known it acts, and where it may not, it is done with.
    if (system_state() != STARTUP_STATE && !may_act(zone->mode)) return true;
    const auto zones = list().lock();
    const auto count = std::ranges::count_if(
        zones->active, [](const activation_ptr &each) { return each->zone >= handler_zones; });
    const bool is_full = static_cast<std::size_t>(count) >= most_handler_zones;
    const activation_ptr same = find_same(zones->active, *zone, is_full);
    const std::uint64_t end_at =
        zone->duration != 0 ? timer_get_ticks64() + std::uint64_t{zone->duration} * 1000 : 0;
    if (same != nullptr) { // it goes on
        same->end_at = end_at;
        return true;
    }
    if (is_full) return false;
    zone->end_at = end_at;
    begin(*zones, zone);
    record(*zones);
    return true;
}

void end(int zone, std::uint32_t message_id) {
    const auto zones = list().lock();
    end_those(*zones, [&](const activation &each) {
        return each.zone == zone && each.message_id == message_id;
    });
    record(*zones);
}

std::vector<activation_ptr> active_ones() {
    return list().lock()->active;
}

bool is_camera_needed(int camera, std::uint32_t mode) {
    const auto active = active_ones();
    return std::ranges::any_of(active, [&](const activation_ptr &each) {
        return (each->mode & mode) != 0 && each->camera == camera;
    });
}

} // namespace zones

using namespace zones;

void zones_evaluate(std::uint32_t shorts) {
    keep_pictures_from_before();
    bool is_alarm = false, is_new = false;
    {
        const auto zones = list().lock();
        const std::uint32_t detectors = detectors_active();
        static std::uint32_t counted = 0;
        count_inputs(1, (detectors | shorts) & ~std::exchange(counted, detectors));
        // What was active for a moment begins here, and ends at once.
        if ((shorts & ~detectors) != 0)
            follow(*zones, find_active(detectors | shorts) | settings.active, detectors | shorts);
        follow(*zones, find_active(detectors), detectors);
        end_handler_zones(*zones);
        record(*zones);
        for (const activation_ptr &each : zones->active) {
            if (sets_system(each->mode)) continue;
            is_alarm = true;
            is_new |= !std::exchange(each->is_old, true);
        }
    }
    tell_state(settings.active);
    grelay_set(GRELAY_ALARM, is_alarm, is_new);
}

void zones_start_anew() {
    since_start = ~0U;
}

void zones_end_routes() {
    const auto zones = list().lock();
    std::uint32_t ended = 0;
    end_those(*zones, [&ended](const activation &each) {
        if (each.zone > most || (each.mode & ZONE_ENTRY_INITIATOR) == 0) return false;
        ended |= 1U << (each.zone - 1);
        return true;
    });
    settings.active &= ~ended;
}

std::uint32_t zones_active() {
    return settings.active;
}

void zone_reevaluate_all(std::uint32_t changed) {
    detectors_look_at_zones(changed);
}

static std::uint32_t bit_of(int zone) {
    return zone >= 1 && zone <= most ? 1U << (zone - 1) : 0;
}

void zone_set_active(int zone, zone_holder by) {
    held.at(static_cast<std::size_t>(by)) |= bit_of(zone);
    detectors_look_at_zones();
}

void zone_clear(int zone, zone_holder by) {
    held.at(static_cast<std::size_t>(by)) &= ~bit_of(zone);
    detectors_look_at_zones();
}

void zones_set_motion(std::uint32_t cameras) {
    const std::uint32_t before = settings.cameras_in_motion.exchange(cameras);
    if (before == cameras) return;
    count_inputs(first_motion_input, cameras & ~before);
    detectors_look_at_zones();
}

void zone_set_system_input(int input, bool on) {
    if (input < 0 || input >= 96) return;
    sv_word &word = settings.inputs.at(static_cast<std::size_t>(input / 32));
    const std::uint32_t bit = 1U << (input % 32);
    const std::uint32_t before = on ? word.fetch_or(bit) : word.fetch_and(~bit);
    if (((before & bit) != 0) == on) return;
    if (on) count_inputs(first_service_input + input, 1);
    sv_post_change("system_zone_input_mask");
    detectors_look_at_zones();
}
