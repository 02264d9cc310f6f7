// The relays of zones. Those of other devices may fail for a while and are tried again, each zone
// in a thread of its own.
#include "alarms/zones/internal.h"

#include "alarms/relays/relays.h"
#include "alarms/reporting/reporting.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "sysvars/errlog/errlog.h"

#include <algorithm>

namespace zones {

namespace {

enum relay_mode : std::uint32_t { ALTERNATE = 0, FALL_BACK = 1, BOTH = 2 };

int drive(const relay_output &relay, bool works, std::uint32_t pulse_ms = 0,
          std::uint32_t delay_ms = 0) {
    if (relay.number < 1) return -1;
    if (!relay.is_elsewhere()) return relay_work(relay.number, works, pulse_ms, delay_ms);
    return work_named_relay(relay.device, relay.number - 1, works, pulse_ms, delay_ms);
}

// One attempt; `done` remembers which of the two are on.
bool attempt(const activation &zone, std::uint32_t number, std::array<bool, 2> &done) {
    const bool has_second = zone.relays[1].number > 0;
    const auto switch_on = [&](std::size_t which) {
        if (!done[which])
            done[which] =
                drive(zone.relays[which], true, zone.relay_duration, zone.relay_delay) == 0;
        return done[which];
    };
    if (zone.relay_mode == BOTH) {
        const bool first = switch_on(0);
        return (!has_second || switch_on(1)) && first;
    }
    const bool takes_second =
        has_second &&
        (zone.relay_mode == ALTERNATE ? number % 2 == 1
                                      : number >= std::max(zone.relay_first_attempts, 1U));
    return switch_on(takes_second ? 1 : 0);
}

void try_until_driven(std::intptr_t, void *argument) {
    const std::unique_ptr<activation_ptr> own(static_cast<activation_ptr *>(argument));
    const activation &zone = **own;
    std::array<bool, 2> done{};
    const std::uint32_t attempts = std::clamp(zone.relay_attempts, 1U, 1000U);
    for (std::uint32_t number = 0; number < attempts && !zone.has_ended; ++number) {
        if (number > 0) OS_SLEEP(os_ticks_per_second());
        if (attempt(zone, number, done)) {
            log_printf(LOG_DEBUG, "ZONES: relays driven successfully, terminate task\n");
            // It may have ended in between, when nothing was on yet.
            if (zone.has_ended) switch_relays_off(*own);
            return;
        }
    }
    if (!zone.has_ended)
        errlog_printf("Zone %d: its relay couldn't be driven in %u attempts", zone.zone, attempts);
}

} // namespace

bool relay_output::is_elsewhere() const {
    return !device.empty() && stricmp(device, "local") != 0;
}

bool relay_output::operator==(const relay_output &other) const {
    return number == other.number && is_elsewhere() == other.is_elsewhere() &&
           (!is_elsewhere() || stricmp(device, other.device) == 0);
}

void switch_relays_on(const activation_ptr &zone) {
    if (zone->relays[0].is_elsewhere() || zone->relays[1].is_elsewhere()) {
        auto own = std::make_unique<activation_ptr>(zone);
        const std::string name = "relay_ctrl" + std::to_string(zone->zone);
        if (create_task(name.c_str(), try_until_driven, 0, own.get(), 0x4000, 10) != nullptr)
            (void)own.release();
        else
            errlog_printf("Zone %d: its relay isn't driven, no task is left", zone->zone);
        return;
    }
    for (const relay_output &each : zone->relays)
        if (each.number > 0 && drive(each, true, zone->relay_duration, zone->relay_delay) != 0)
            errlog_printf("Zone %d: relay %d couldn't be driven", zone->zone, each.number);
}

// A pulse ends by itself; what somebody else needs stays on. Other devices may be away: "NR_PULSE"
// drives those, as often as it takes.
void switch_relays_off(const activation_ptr &zone) {
    if (zone->relay_duration != 0) return;
    for (const relay_output &each : zone->relays) {
        if (each.number < 1) continue;
        if (!each.is_elsewhere()) {
            if (!relay_is_needed(each.number)) drive(each, false);
        } else if (!named_relay_is_needed(each.device, each.number - 1)) {
            drive(each, false, 0, 1);
        }
    }
}

} // namespace zones
