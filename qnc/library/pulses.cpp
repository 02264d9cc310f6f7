#include "qnc/library/pulses.h"

#include "alarms/zones/zones.h"
#include "runtime/sync/guarded.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "store/profiles/profiles.h"
#include "store/record/record.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <array>
#include <cstdint>

namespace qnc {

namespace {

template <std::size_t count> using ends = std::array<std::uint64_t, count>; // 0: no pulse

struct pulses {
    ends<most_zones> zones{};
    ends<profile_cameras> cameras{};
};
os_guarded<pulses> &active() {
    static os_guarded<pulses> only("qnc_pulses");
    return only;
}
os_sem work;

void record_events(const pulses &now) {
    mask64 cameras = 0;
    for (std::size_t i = 0; i < now.cameras.size(); ++i)
        if (now.cameras[i] != 0) cameras |= mask64{1} << i;
    as_alarm_mask_changed(cameras, ALARM_MASK_SCRIPTS);
}

// Ends what is over. When the next one is, or 0.
std::uint64_t end_pulses() {
    const auto now = active().lock();
    const std::uint64_t time = timer_get_ticks64();
    const auto is_over = [time](std::uint64_t end) { return end != 0 && end <= time; };
    for (std::size_t i = 0; i < now->zones.size(); ++i)
        if (is_over(now->zones[i])) {
            now->zones[i] = 0;
            zone_clear(static_cast<int>(i) + 1, zone_holder::scripts);
        }
    if (std::ranges::any_of(now->cameras, is_over)) {
        std::ranges::replace_if(now->cameras, is_over, std::uint64_t{0});
        record_events(*now);
    }
    std::uint64_t next = 0;
    const auto look = [&next](std::uint64_t end) {
        if (end != 0 && (next == 0 || end < next)) next = end;
    };
    std::ranges::for_each(now->zones, look);
    std::ranges::for_each(now->cameras, look);
    return next;
}

void run(std::intptr_t, void *) {
    for (;;) {
        const std::uint64_t next = end_pulses();
        const std::uint64_t now = timer_get_ticks64();
        const auto ms = static_cast<std::int64_t>(next > now ? next - now : 0);
        os_sem_timedwait(&work, next == 0 ? -1 : ms / kernel::ms_per_tick + 1);
    }
}

bool start() {
    OS_SEM_CREATE(&work, "qnc_pulse", 0);
    return create_task("QNC_PULSE", run, 0, nullptr, 0x4000, 10) != nullptr;
}

bool is_running() {
    static const bool has_started = start();
    return has_started;
}

} // namespace

int set_zone(int zone, bool on) {
    if (zone < 1 || zone > most_zones) return -1;
    const auto now = active().lock();
    now->zones.at(static_cast<std::size_t>(zone - 1)) = 0;
    (on ? zone_set_active : zone_clear)(zone, zone_holder::scripts);
    return 0;
}

int pulse_zone(int zone, int ms) {
    if (zone < 1 || zone > most_zones || ms < 1 || !is_running()) return -1;
    {
        const auto now = active().lock();
        now->zones.at(static_cast<std::size_t>(zone - 1)) =
            timer_get_ticks64() + static_cast<std::uint64_t>(ms);
        zone_set_active(zone, zone_holder::scripts);
    }
    os_sem_post(&work);
    return 0;
}

int pulse_event_profile(int camera, int ms) {
    if (camera < 1 || camera > profile_cameras || ms < 1 || !is_running()) return -1;
    {
        const auto now = active().lock();
        now->cameras.at(static_cast<std::size_t>(camera - 1)) =
            timer_get_ticks64() + static_cast<std::uint64_t>(ms);
        record_events(*now);
    }
    os_sem_post(&work);
    return 0;
}

} // namespace qnc
