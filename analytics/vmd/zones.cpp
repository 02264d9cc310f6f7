// Motion zones: where they lie, which of them see something, and what pictures tell of it.
#include "analytics/vmd/internal.h"

#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "sysvars/sysevents/sysevents.h"

#include <algorithm>
#include <bit>
#include <mutex>
#include <utility>

namespace vmd {

namespace {

// What is known of one camera's zones. Settings and scripts write the configs, reports the rest.
struct zone_state {
    vmd_zone_configs configs{};
    std::uint32_t active = 0; // zone 1 is bit 0
    std::uint64_t heard = 0;  // when somebody told of them last, in milliseconds
    // The highest zone of the last report with movement, or what a script has set. It stays when
    // the movement ends.
    int triggered = 0;
};
// Not recursive, and let go before anything outside is called: look_again(), events and alarms.
std::mutex states_lock; // guards these
std::array<zone_state, vmd_most_cameras> states;

bool is_camera(int camera) {
    return camera >= 1 && camera <= vmd_most_cameras;
}

// The caller holds states_lock and has checked the camera: for 0 the index wraps round and at()
// throws.
zone_state &state_of(int camera) {
    return states.at(static_cast<std::size_t>(camera - 1));
}

std::uint32_t enabled_zones(const vmd_zone_configs &configs) {
    std::uint32_t zones = 0;
    for (std::size_t i = 0; i < configs.size(); ++i)
        if (configs.at(i).enabled != 0) zones |= 1U << i;
    return zones;
}

// Zone 0 stands for all.
void switch_zones(int camera, int zone, bool on) {
    if (!is_camera(camera) || zone < 0 || zone > vmd_zones) return;
    {
        const std::lock_guard hold(states_lock);
        vmd_zone_configs &configs = state_of(camera).configs;
        for (int each = 1; each <= vmd_zones; ++each)
            if (zone == 0 || zone == each)
                configs.at(static_cast<std::size_t>(each - 1)).enabled = on ? 1 : 0;
    }
    look_again();
}

} // namespace

// A copy, so that follow() can switch on zones for another unit without changing what counts here.
vmd_zone_configs zones_of(int camera) {
    const std::lock_guard hold(states_lock);
    return state_of(camera).configs;
}

// A report replaces the one before as a whole. Events are posted only for zones that changed, but
// the alarm is triggered by each report with movement, which is what prolongs it.
void take_zones(int camera, const vmd_zone_results &results, bool is_inhibited) {
    if (!is_camera(camera)) return;
    std::uint32_t active = 0;
    std::uint32_t before = 0;
    {
        const std::lock_guard hold(states_lock);
        zone_state &own = state_of(camera);
        // Another unit may watch more than is asked for.
        if (!is_inhibited) active = results.active & enabled_zones(own.configs);
        before = std::exchange(own.active, active);
        // Also for an empty report: it is a sign of life, too.
        own.heard = timer_get_ticks64();
        // The number of the highest zone: for 0x8004 the width is 16, so zone 16, though zone 3
        // moves as well.
        if (active != 0) own.triggered = std::bit_width(active);
    }
    // If zones 2 and 3 moved before and now only 3 does, 6 ^ 4 is 2: one event, for zone 2, with 0
    // for its end.
    for (int zone = 1; zone <= vmd_zones; ++zone)
        if (((active ^ before) >> (zone - 1) & 1) != 0)
            sysevent_post(sysevent_kind::motion, camera, zone,
                          static_cast<int>(active >> (zone - 1) & 1));
    if (active != 0) trigger({camera, VMD_MOTION, static_cast<int>(std::bit_width(active)), ""});
}

// Called in each pass of "VMD_CLI", so a movement without an end is over soon after five seconds.
void end_unheard_zones(int camera) {
    constexpr std::uint64_t longest_silence_ms = 5000; // a movement is told again, or its end
    {
        const std::lock_guard hold(states_lock);
        const zone_state &own = state_of(camera);
        if (own.active == 0 || timer_get_ticks64() - own.heard < longest_silence_ms) return;
    }
    // After the lock is released, as take_zones() takes it itself. The empty report posts the ends
    // of the zones and triggers nothing.
    take_zones(camera, {}, false);
}

void write_zones(int camera, std::string &text, std::uint32_t *) {
    if (!is_camera(camera)) return;
    const std::lock_guard hold(states_lock);
    const zone_state &own = state_of(camera);
    for (int zone = 1; zone <= vmd_zones; ++zone) {
        const vmd_zone_config &each = own.configs.at(static_cast<std::size_t>(zone - 1));
        // `active` is from the last report. A zone switched off since then is still in it, so
        // `enabled` is asked again.
        if (each.enabled != 0 && (own.active >> (zone - 1) & 1) != 0)
            text +=
                str_printf("Vmdzone:%d,%d,%d,%d,%d\n", zone, each.x0, each.y0, each.x1, each.y1);
    }
}

} // namespace vmd

using namespace vmd;

// Replaces everything but `enabled`, which belongs to arming and to scripts.
void vmd_zone_set(int camera, int zone, const vmd_zone_config &config) {
    if (!is_camera(camera) || zone < 1 || zone > vmd_zones) return;
    {
        const std::lock_guard hold(states_lock);
        vmd_zone_config &own = state_of(camera).configs.at(static_cast<std::size_t>(zone - 1));
        const std::int32_t enabled = own.enabled;
        own = config;
        own.enabled = enabled;
        own.x0 = std::clamp(config.x0, 0, vmd_width - 1);
        own.y0 = std::clamp(config.y0, 0, vmd_height - 1);
        // The left edge has to be limited first, since it is the lower bound here. With 5 and 200
        // the right edge becomes 79; one left of 5 becomes 5, so a zone is at least one column
        // wide.
        own.x1 = std::clamp(config.x1, own.x0, vmd_width - 1);
        own.y1 = std::clamp(config.y1, own.y0, vmd_height - 1);
    }
    look_again();
}

void vmd_zone_enable(int camera, int zone) {
    switch_zones(camera, zone, true);
}

void vmd_zone_disable(int camera, int zone) {
    switch_zones(camera, zone, false);
}

bool vmd_zone_in_motion(int camera, int zone) {
    if (!is_camera(camera) || zone < 0 || zone > vmd_zones) return false;
    const std::lock_guard hold(states_lock);
    const std::uint32_t active = state_of(camera).active;
    return zone == 0 ? active != 0 : (active >> (zone - 1) & 1) != 0;
}

// A zone that is switched on but has the type VMD_OFF doesn't count. For a network camera this
// decides whether its pictures are decoded for motion.
bool vmd_zones_configured(int camera) {
    if (!is_camera(camera)) return false;
    return std::ranges::any_of(zones_of(camera), [](const vmd_zone_config &each) {
        return each.enabled != 0 && each.type != VMD_OFF;
    });
}

int vmd_triggered_zone(int camera) {
    if (!is_camera(camera)) return 0;
    const std::lock_guard hold(states_lock);
    return state_of(camera).triggered;
}

// Accepts 0, which stands for activity. The next report with movement overwrites it.
void vmd_set_triggered_zone(int camera, int zone) {
    if (!is_camera(camera) || zone < 0 || zone > vmd_zones) return;
    const std::lock_guard hold(states_lock);
    state_of(camera).triggered = zone;
}
