/*
 * Works out what one output should be when orders, pulses, delayed orders and holders compete for
 * it. What wins goes through tell(), and told() gives it as the state to drive, with work on
 * relays that rest closed turned round. Time comes in as now: next() names the earliest moment at
 * which something is due, and go_on() does one such thing and returns true when told() is to be
 * driven. Nothing is driven here.
 */
#include "alarms/relays/outputs.h"

#include "alarms/reporting/reporting.h"
#include "runtime/text/text.h"

#include <algorithm>

namespace relays {

namespace {

bool is_same(const relay_id &one, const relay_id &other) {
    return one.number == other.number && one.is_by_number() == other.is_by_number() &&
           (one.is_by_number() || stricmp(one.device, other.device) == 0);
}

} // namespace

output::output(place at)
    : at_(std::move(at)),
      is_elsewhere_(number_of(at_.device, at_.output) == 0 && !is_built_in(at_.device)) {}

// What rests closed works when it's off. Elsewhere only its own unit knows.
bool output::is_on(relay_order what) const {
    return what.on != (what.is_work && zone_relay_rests_closed(number_of(at_.device, at_.output)));
}

// Holders that still wait for their moment don't count; the newest of the others does, as hold()
// puts it last.
std::optional<relay_order> output::wanted() const {
    const auto latest = std::find_if(holders_.rbegin(), holders_.rend(),
                                     [](const holder &each) { return !each.due; });
    return latest == holders_.rend() ? std::nullopt : std::optional(latest->what);
}

relay_order output::told() const {
    return {.on = is_on(told_), .is_work = told_.is_work, .is_reminder = is_heard_};
}

void output::tell(relay_order what) {
    told_ = what;
    ++number_;
    is_heard_ = false;
    drive_at_ = never;
    retry_ms_ = first_retry_ms;
}

void output::order(relay_order what, std::uint32_t pulse_ms, moment now) {
    if (pulse_ms != 0) {
        // A pulse that switches on ends with off, and the reverse. With others running, rest_
        // already says where to return to.
        if (pulses_.empty()) rest_ = {.on = !what.on, .is_work = what.is_work};
        pulse latest{what, now + pulse_ms};
        std::erase_if(pulses_, [&latest](const pulse &each) {
            // Equal pulses become one with the later end: one until 5000 and another until 3000
            // end at 5000.
            if (each.what == latest.what) latest.end = std::max(latest.end, each.end);
            return each.what == latest.what;
        });
        pulses_.push_back(latest);
    } else {
        rest_ = what;
        pulses_.clear();
        later_.clear();
        // Waiting holders count as begun, so none of them switches the output back later.
        for (holder &each : holders_) each.due.reset();
    }
    tell(what);
}

bool output::order_later(relay_order what, std::uint32_t pulse_ms, moment due) {
    constexpr std::size_t most = 128;
    if (later_.size() >= most) return false;
    later_.push_back({what, pulse_ms, due});
    return true;
}

void output::hold(const relay_id &asked, const void *who, relay_order what,
                  std::optional<moment> due) {
    std::erase_if(holders_, [who](const holder &each) { return each.who == who; });
    holders_.push_back({asked, who, what, due});
    if (!due) tell(what);
}

void output::release(const void *who, relay_order back, moment now) {
    const auto before = wanted();
    std::erase_if(holders_, [who](const holder &each) { return each.who == who; });
    rest_ = back;
    // While a pulse runs, its end sees to the rest. before can be read wherever after can, since a
    // holder that counts now did so before the release, too.
    const auto after = wanted();
    // Who switched it off by hand did so for all who hold it.
    if (!pulses_.empty() || (after && is_on(*after) == is_on(*before))) return;
    tell(after.value_or(back));
    drive_at_ = now;
}

// What he wanted stays.
void output::forget(const void *who) {
    const auto before = wanted();
    std::erase_if(holders_, [who](const holder &each) { return each.who == who; });
    if (before && !wanted()) rest_ = *before;
}

bool output::is_held(const void *who) const {
    return std::ranges::any_of(holders_, [who](const holder &each) { return each.who == who; });
}

bool output::is_held_as(const relay_id &asked, const void *who) const {
    return std::ranges::any_of(holders_, [&](const holder &each) {
        return each.who == who && is_same(each.asked, asked);
    });
}

void output::turn_round(moment now) {
    // Orders that are work turn by themselves, as is_on() asks how the relay rests; the others
    // must be turned here.
    const auto turn = [](relay_order &what) { what.on ^= !what.is_work; };
    relay_order what = told_;
    turn(what);
    turn(rest_);
    for (pulse &each : pulses_) turn(each.what);
    tell(what);
    drive_at_ = now;
}

moment output::next() const {
    moment first = drive_at_;
    for (const pulse &each : pulses_) first = std::min(first, each.end);
    for (const later_order &each : later_) first = std::min(first, each.due);
    for (const holder &each : holders_) first = std::min(first, each.due.value_or(never));
    return first;
}

bool output::go_on(moment now) {
    const moment due = next();
    if (due > now) return false;
    if (const auto ended = std::ranges::find(pulses_, due, &pulse::end); ended != pulses_.end()) {
        pulses_.erase(ended);
        // The newest holder goes before pulses that still run, and those before rest_.
        const relay_order what = wanted().value_or(pulses_.empty() ? rest_ : pulses_.back().what);
        if (is_heard_ && what == told_) return false;
        tell(what);
    } else if (const auto order_due = std::ranges::find(later_, due, &later_order::due);
               order_due != later_.end()) {
        const later_order what = *order_due;
        later_.erase(order_due);
        order(what.what, what.pulse_ms, now);
    } else if (const auto begins = std::ranges::find(holders_, std::optional(due), &holder::due);
               begins != holders_.end()) {
        // A copy, since hold() erases the entry that its references would point into.
        const holder who = *begins;
        hold(who.asked, who.who, who.what, {});
    }
    // When none of the lists had something due, it was drive_at_: the same state is driven again.
    drive_at_ = never;
    return true;
}

// A door is locked again, even if its device can't be reached for a while.
void output::try_again(moment now) {
    constexpr std::uint32_t longest_ms = 60'000;
    // The wait doubles up to a minute: after 40 s come 60 s, not 80.
    drive_at_ = now + retry_ms_;
    retry_ms_ = std::min(retry_ms_ * 2, longest_ms);
}

void output::follow_device(moment now) {
    // A waiting retry is brought forward; without one, an output that is on and kept is driven
    // now, since never is the latest moment.
    if (drive_at_ != never || (told_.on && is_kept())) drive_at_ = std::min(drive_at_, now);
}

} // namespace relays
