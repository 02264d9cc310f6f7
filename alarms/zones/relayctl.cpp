// The relays of zones. Those of other devices may fail for a while and are tried again, each zone
// in a thread of its own.
#include "alarms/zones/internal.h"

#include "alarms/relays/relays.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "sysvars/errlog/errlog.h"

#include <algorithm>

namespace zones {

namespace {

enum relay_mode : std::uint32_t { ALTERNATE = 0, FALL_BACK = 1, BOTH = 2 };

// Each of the two holds for itself: both may name the same relay. With a duration it ends by
// itself.
bool switch_on(const activation &zone, const relay_id &relay) {
    return (zone.relay_duration != 0
                ? relay_work_for(relay, zone.relay_duration, zone.relay_delay)
                : relay_hold(relay, &relay, relay_use::works, zone.relay_delay)) == 0;
}

void switch_off(const relay_id &relay) {
    if (relay_is_held(relay, &relay)) relay_release(relay, &relay, relay_use::works);
}

// One attempt; `done` remembers which of the two are on. There is one a second: a device that says
// nothing for some has used up those of the first relay meanwhile.
bool attempt(const activation &zone, std::uint32_t number, std::uint64_t seconds,
             std::array<bool, 2> &done) {
    const bool has_second = zone.relays[1].number > 0;
    const auto drive = [&](std::size_t which) {
        if (!done[which]) done[which] = switch_on(zone, zone.relays[which]);
        return done[which];
    };
    if (zone.relay_mode == BOTH) {
        const bool first = drive(0);
        return (!has_second || drive(1)) && first;
    }
    const bool takes_second =
        has_second &&
        (zone.relay_mode == ALTERNATE
             ? number % 2 == 1
             : number > 0 && std::max<std::uint64_t>(number, seconds) >= zone.relay_first_attempts);
    if (!drive(takes_second ? 1 : 0)) return false;
    // One is enough: the other one stays off, also when its device is back.
    switch_off(zone.relays[takes_second ? 0 : 1]);
    return true;
}

void try_until_driven(std::intptr_t, void *argument) {
    const std::unique_ptr<activation_ptr> own(static_cast<activation_ptr *>(argument));
    const activation &zone = **own;
    std::array<bool, 2> done{};
    const std::uint32_t attempts = std::clamp(zone.relay_attempts, 1U, 1000U);
    const std::uint64_t begin = timer_get_ticks64();
    bool are_driven = false;
    for (std::uint32_t number = 0; number < attempts && !are_driven && !zone.has_ended; ++number) {
        if (number > 0) OS_SLEEP(os_ticks_per_second());
        are_driven = attempt(zone, number, (timer_get_ticks64() - begin) / 1000, done);
    }
    if (are_driven)
        log_printf(LOG_DEBUG, "ZONES: relays driven successfully, terminate task\n");
    else if (!zone.has_ended)
        errlog_printf("Zone %d: its relay couldn't be driven in %u attempts", zone.zone, attempts);
    // It may have ended in between, when it held none yet.
    if (zone.has_ended) switch_relays_off(*own);
}

} // namespace

void switch_relays_on(const activation_ptr &zone) {
    const auto is_elsewhere = [](const relay_id &relay) { return !relay.is_by_number(); };
    if (std::ranges::any_of(zone->relays, is_elsewhere)) {
        auto own = std::make_unique<activation_ptr>(zone);
        const std::string name = "relay_ctrl" + std::to_string(zone->zone);
        if (create_task(name.c_str(), try_until_driven, 0, own.get(), 0x4000, 10) != nullptr)
            (void)own.release();
        else
            errlog_printf("Zone %d: its relay isn't driven, no task is left", zone->zone);
        return;
    }
    for (const relay_id &each : zone->relays)
        if (each.number > 0 && !switch_on(*zone, each))
            errlog_printf("Zone %d: relay %d couldn't be driven", zone->zone, each.number);
}

void switch_relays_off(const activation_ptr &zone) {
    for (const relay_id &each : zone->relays) switch_off(each);
}

} // namespace zones
