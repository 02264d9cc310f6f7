// Who wants the system in which state: zones, the timers, the key switch, and operators for a
// while.
#include "alarms/setstate/machine.h"

#include "alarms/detectors/detectors.h"
#include "alarms/events/events.h"
#include "alarms/reporting/reporting.h"
#include "board/bootwords/bootwords.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "store/profiles/profiles.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <utility>

namespace set_state {

namespace {

// The target must be unset, set or override, never a state of passage, because it indexes the
// tables of three. Set by the key switch with time to leave gives the status "Requested System Set
// (SET) by KEYSWITCH input" and the event "System set in progress (KEYSWITCH)".
void announce(system_set_state target, const std::string &by, const char *source, bool leaves) {
    constexpr const char *requests[] = {"System Unset", "Requested System Set",
                                        "Requested System Override"};
    constexpr const char *events[] = {"System unset", "System set", "System Override"};
    const std::string told =
        std::string(requests[target]) + " (" + mode_title(target) + ") by " + by;
    log_printf(LOG_DEBUG, "TIMER: %s\n", told.c_str());
    status(told);
    database_write(std::string(events[target]) + (leaves ? " in progress (" : " (") + source + ")",
                   0);
}

// Unset and the states of passage come back unchanged, so it does no harm to apply this to a state
// that needs no time.
system_set_state with_time_to_leave(system_set_state state) {
    return state == SET_STATE        ? SET_IN_PROGRESS
           : state == OVERRIDE_STATE ? OVERRIDE_IN_PROGRESS
                                     : state;
}

struct forced_state {
    const char *setting;
    const char *name;
    const char *event;
    boot_word word;
    system_set_state state;
};
// Indexed by forced_timer, and start_up() turns an index back into one, so the rows must keep the
// order of that enumeration.
constexpr forced_state forced_states[] = {
    {"forced_override", "OVERRIDE", "System Override (RVRC)", BOOT_WORD_OVERRIDE_TIME,
     OVERRIDE_STATE},
    {"forced_set", "SET", "System Set (RVRC)", BOOT_WORD_FORCED_SET_TIME, SET_STATE},
    {"forced_unset", "UNSET", "System Unset (RVRC)", BOOT_WORD_FORCED_UNSET_TIME, UNSET_STATE},
};

} // namespace

// ---------------------------------------------------------------- zones, timers and the key switch

int machine::read_keyswitch() {
    // Gives 1 when the switch wants the system set and 0 when not, also where the key switch isn't
    // enabled.
    if ((settings.timer_enable & TIMER_KEYSWITCH) == 0) return 0;
    const int contact = detectors_read_input(settings.key_module, settings.key_contact);
    // A device that gives no reading leaves the key where it was last; an unknown key, -1, counts
    // as 0.
    if (contact != 0 && contact != 1) return std::max(key_, 0); // no reading
    // Modules above 16 count the other way round, and the setting turns that round once more.
    // Contact 1 gives 1 on module 1 but 0 on module 17; with the inverted bit set it is 0 on
    // module 1 and 1 on module 17.
    const bool is_inverted =
        (settings.key_module > 16) != ((settings.timer_enable & TIMER_KEYSWITCH_INVERTED) != 0);
    return (contact != 0) != is_inverted ? 1 : 0;
}

// Zones come first, then timers that are switched off, then key switch and schedule. Unless asked
// to decide anew, it gives a new state only for a change, and since it remembers what it saw, the
// same change is reported once.
decision machine::evaluate(bool anew) {
    if (zones_.decides) {
        // Forgetting both makes the schedule count as changed as soon as the zones no longer
        // decide, and a key that is turned on as well.
        remember(-1, -1);
        return {anew ? cause::zones : cause::none, anew ? zones_.state : state()};
    }
    if ((settings.timer_enable & TIMER_ON) == 0) {
        remember(-1, -1);
        return {state() == UNSET_STATE ? cause::none : cause::user, UNSET_STATE};
    }
    const int schedule = scheduled_state(local_time_now(sys_utc_offset()));
    const int key = read_keyswitch();
    // A key that was unknown and now reads 0 is no change, so the first reading alone doesn't
    // unset the system.
    const bool key_has_changed = key != std::max(key_, 0);
    const bool schedule_has_changed = schedule != schedule_;
    // Has to follow the two comparisons, which need the old values.
    remember(schedule, key);
    const decision by_key{cause::keyswitch, key == 0                     ? UNSET_STATE
                                            : schedule == OVERRIDE_STATE ? OVERRIDE_STATE
                                                                         : SET_STATE};
    const decision by_timer{cause::timer, static_cast<system_set_state>(schedule)};
    // When both change between two checks, the key switch wins.
    if (key_has_changed) return by_key;
    if (schedule_has_changed) return by_timer;
    if (!anew) return {cause::none, state()};
    // Where they differ, the one counts that changed last, and the system was in its state.
    const bool was_set = before_ != PROFILE_UNSET;
    const bool has_key = (settings.timer_enable & TIMER_KEYSWITCH) != 0;
    // With the system set before, key 1 and a schedule of unset, the key decides and it stays set.
    // With key 0 and the schedule at set, the timer decides, and it stays set as well.
    return has_key && was_set == (key != 0) ? by_key : by_timer;
}

// What counted last also holds for the next start. Each field is one more than its number.
void machine::remember(int schedule, int key) {
    // Checks come again and again, so the boot word is written only when something differs.
    if (schedule == schedule_ && key == key_) return;
    schedule_ = schedule;
    key_ = key;
    store_results();
}

void machine::store_results() const {
    // Schedule 1, key 0 and before 2 are stored as 2, 1 and 3, together 0x312. An unknown -1
    // becomes 0, so an empty word loads as unknown for all three. Two bits are read back of each
    // field, which limits the numbers to -1 to 2.
    boot_word_write(
        BOOT_WORD_SET_RESULTS,
        static_cast<std::uint32_t>((schedule_ + 1) | (key_ + 1) << 4 | (before_ + 1) << 8));
}

void machine::load_results() {
    const std::uint32_t stored = boot_word_read(BOOT_WORD_SET_RESULTS);
    const auto field = [stored](int shift) { return static_cast<int>(stored >> shift & 3) - 1; };
    schedule_ = field(0);
    key_ = field(4);
    before_ = field(8);
}

void machine::apply(const decision &decided, bool immediate) {
    const system_set_state target = decided.state;
    const bool by_key = decided.why == cause::keyswitch;
    // Who has turned the key shortly before the timer's hour still has his time to leave.
    const bool has_time = !immediate && (by_key || (is_leaving() && target != UNSET_STATE));
    const system_set_state next = has_time ? with_time_to_leave(target) : target;
    // The second comparison is for a passage that already runs: if the timer asks for set while
    // somebody leaves after turning the key, next is the present state, and his time isn't begun
    // again.
    if (target == state() || next == state()) return;
    // Comes before the announcement, which asks is_in_passage() about the new state.
    change(next);
    if (by_key)
        announce(target, "KEYSWITCH input", "KEYSWITCH", is_in_passage());
    else if (decided.why == cause::timer)
        announce(target, "timer", "TIMER", false);
    else if (decided.why == cause::user)
        announce(target, "user", "USER", false);
}

void machine::check(bool immediate) {
    if (state() == STARTUP_STATE) {
        log_printf(LOG_DEBUG,
                   "TIMER: check_system_state called before initial state has been determined\n");
        return;
    }
    const auto forced = check_forced();
    // While a forced timer runs, check_forced() gives the present state, so schedule and key
    // switch aren't even looked at. After one has expired it gives another state, and what counts
    // now is evaluated.
    if (!forced || *forced != state()) {
        // The exchange stands first so that the flag is taken back even when an expired timer
        // alone would be reason enough.
        const bool anew = std::exchange(must_decide_anew_, false) || forced;
        apply(evaluate(anew), immediate || (anew && !is_leaving()));
    }
    report_start();
}

void machine::report_start() {
    // The flag is taken back before the reporting mode is looked at, so switching the report on
    // later doesn't bring a late one.
    if (!std::exchange(must_report_start_, false)) return;
    if ((reporting_mode() & REPORT_STARTUP) == 0) return;
    log_printf(LOG_DEBUG, "TIMER: report startup [%s]\n", text_.c_str());
    report_startup(text_);
}

void machine::follow_zones(const zone_wish &wish) {
    // Compared before zones_ is overwritten, as a wish repeated unchanged must not clear forced
    // timers or change the state again.
    const bool is_news = wish.decides && (!zones_.decides || wish.state != zones_.state);
    if (wish.decides && (settings.timer_enable & TIMER_ON) != 0 && !zones_.decides)
        log_printf(LOG_ERROR, "TIMER: zones set the system, timers and key switch don't count\n");
    zones_ = wish;
    // Before the first state is known the wish is only kept; start_up() gets it through
    // evaluate().
    if (!is_news || state() == STARTUP_STATE) return;
    overrule_forced();
    // Who was in override is still set.
    const bool is_set = state() == OVERRIDE_STATE && wish.state == SET_STATE;
    const system_set_state next = is_set ? SET_STATE : with_time_to_leave(wish.state);
    // A system that is already set would otherwise get time to leave: next is then the passage,
    // which differs from the present state, and only the second comparison stops it.
    if (next == state() || wish.state == state()) return;
    change(next);
    announce(wish.state, "contact (" + wish.zone + ")", "ZONE", is_in_passage());
}

void machine::keyswitch_may_have_changed() {
    // The remembered key is left as it is, so that evaluate() still sees the turn when check()
    // calls it.
    if (state() == STARTUP_STATE || read_keyswitch() == std::max(key_, 0)) return;
    overrule_forced();
    check(false);
}

// ---------------------------------------------------------------- forced states

void machine::clear_forced(forced_timer which) {
    forced_clock_start_ = 0; // the next one goes by the clock of its time
    // The word is nonzero only for a timer that force() let through, so clearing a refused one
    // doesn't make the state be decided anew.
    const bool was_in_force = boot_word_read(forced_states[which].word) != 0;
    must_decide_anew_ = must_decide_anew_ || was_in_force;
    boot_word_write(forced_states[which].word, 0);
    if (settings.forced_until.at(which).exchange(0) != 0)
        sv_post_change(forced_states[which].setting);
}

// Somebody at the unit has decided since.
void machine::overrule_forced() {
    for (const forced_timer each : {FORCED_OVERRIDE, FORCED_SET, FORCED_UNSET}) clear_forced(each);
    // Takes back what clear_forced() has just asked for, because the callers settle the state
    // themselves.
    must_decide_anew_ = false;
}

// The time of day when the unit started, by the clock as it is now.
std::int64_t machine::clock_start() {
    // This stays put while time passes and moves only when the clock is set, by as much as it is
    // set. The two functions below recognize a changed clock by it.
    return std::int64_t{timer_wall_seconds()} -
           static_cast<std::int64_t>(timer_get_ticks64() / 1000);
}

// Who forced a state by a clock that was ahead by more than a day doesn't want it for as much
// longer once that is set right.
std::uint32_t machine::forced_end(forced_timer which) const {
    constexpr std::int64_t day = 86400;
    const std::uint32_t until = settings.forced_until.at(which);
    // Set right by ten days, back is 864,000 and the end moves that much earlier. A correction of
    // a day or less leaves it alone. The result is at least 1, since 0 would mean that there is no
    // timer.
    const std::int64_t back = forced_clock_start_ - clock_start();
    if (until == 0 || forced_clock_start_ == 0 || back <= day) return until;
    return static_cast<std::uint32_t>(std::max<std::int64_t>(until - back, 1));
}

// Whoever sets the clock wrong sets it right at once: a leap ahead counts after a minute.
std::uint32_t machine::believed_time() {
    constexpr std::int64_t smallest_leap = 60; // seconds
    constexpr std::uint64_t minute = 60'000;
    const std::uint64_t now = timer_get_ticks64();
    const std::int64_t running = static_cast<std::int64_t>(now / 1000);
    const std::int64_t start = clock_start();
    // The first call has nothing to compare with and takes the clock as it is. Later an hour ahead
    // is believed only after 60,000 ms; until then the time runs on from the old start. A smaller
    // step, or one back, counts at once.
    const bool is_ahead = clock_start_ && start - *clock_start_ >= smallest_leap;
    if (!is_ahead || leapt_at_ == 0) leapt_at_ = is_ahead ? now : 0;
    if (!is_ahead || now - leapt_at_ >= minute) clock_start_ = start;
    return static_cast<std::uint32_t>(running + *clock_start_);
}

// The state that a timer asks for while it runs, or after which another one has to be found; none
// without a timer.
std::optional<system_set_state> machine::check_forced() {
    std::optional<system_set_state> result;
    const std::uint32_t now = believed_time();
    for (const forced_timer each : {FORCED_OVERRIDE, FORCED_SET, FORCED_UNSET}) {
        const std::uint32_t until = forced_end(each);
        if (until == 0) continue;
        const boot_word word = forced_states[each].word; // for the next start
        // Only a timer in force has its word corrected. Writing to an empty one would make a timer
        // that force() hasn't accepted look accepted.
        if (const std::uint32_t stored = boot_word_read(word); stored != 0 && stored != until)
            boot_word_write(word, until);
        const bool is_enabled = settings.forced_enable.at(each) == 1;
        if (is_enabled && until >= now) {
            result = state();
            continue;
        }
        log_printf(LOG_DEBUG, "TIMER: %s timer %s\n", forced_states[each].setting,
                   is_enabled ? "expired" : "disabled");
        clear_forced(each);
        // This needs only to differ from the forced state, so that check() goes on to evaluate(),
        // which finds the real one. A disabled timer gives no state here and relies on the flag
        // that clear_forced() sets.
        if (is_enabled) result = each == FORCED_UNSET ? SET_STATE : UNSET_STATE;
    }
    return result;
}

void machine::force(forced_timer which) {
    const forced_state &wanted = forced_states[which];
    const std::uint32_t until = settings.forced_until.at(which);
    // Zero or a time that has passed ends the timer; the next check then finds the state.
    if (until <= timer_wall_seconds()) {
        clear_forced(which);
        return;
    }
    const std::string time = time_text(std::int64_t{until} + sys_utc_offset(), "%H:%M:%S %d-%m-%Y");
    if (settings.forced_enable.at(which) != 1) {
        status(str_printf("Attempted Forced %s until %s, not permitted as currently disabled.",
                          wanted.name, time.c_str()));
        clear_forced(which);
        return;
    }
    status(str_printf("Forced %s until %s", wanted.name, time.c_str()));
    // Asked before the words change. If unset is followed by forced set and then forced override,
    // before_ stays unset, the state from before the first of them.
    const bool is_forced = std::ranges::any_of(
        forced_states, [](const forced_state &each) { return boot_word_read(each.word) != 0; });
    if (!is_forced && state() != STARTUP_STATE) {
        before_ = profile_of(state());
        store_results();
    }
    boot_word_write(wanted.word, until);
    for (const forced_timer other : {FORCED_OVERRIDE, FORCED_SET, FORCED_UNSET})
        if (other != which) clear_forced(other);
    // Has to come after the others are cleared, since clear_forced() resets it to 0.
    forced_clock_start_ = clock_start();
    if (state() == STARTUP_STATE || state() == wanted.state) return;
    if (which == FORCED_OVERRIDE && is_leaving()) return; // an archive begins: his time goes on
    change(wanted.state);
    database_write(wanted.event, 0);
}

// ---------------------------------------------------------------- after a restart

void machine::start_up() {
    log_printf(LOG_DEBUG, "TIMER: evaluate startup state - current system_state %u\n",
               present.load());
    const std::uint32_t saved = boot_word_read(BOOT_WORD_SYSTEM_STATE_TIME);
    std::size_t last = 0;
    forced_clock_start_ = clock_start();
    std::array<std::uint32_t, FORCED_TIMERS> until{};
    for (std::size_t i = 0; i < FORCED_TIMERS; ++i) {
        until[i] = boot_word_read(forced_states[i].word);
        settings.forced_until[i] = until[i];
        // The timer that ends last counts. With no timer at all last stays 0 and its time is 0,
        // which the conditions below rely on.
        if (until[i] > until[last]) last = i;
    }
    load_results();
    // Under a forced timer the saved state is the forced one, so the remembered state from before
    // it is used, if there is one.
    if (until[last] == 0 || before_ < 0) before_ = profile_of(static_cast<system_set_state>(saved));
    if (until[last] > timer_wall_seconds()) {
        log_printf(LOG_DEBUG, "TIMER: %s startup\n", forced_states[last].setting);
        change(forced_states[last].state);
        return;
    }
    if (until[last] != 0) clear_forced(static_cast<forced_timer>(last));
    // An unknown schedule is filled in so that evaluate() doesn't take it for a change. A known
    // one is kept, and if the hour has passed while the unit was off, the timer decides.
    if (schedule_ < 0) schedule_ = scheduled_state(local_time_now(sys_utc_offset()));
    // Without a memory of what counted last the key switch decides. One on a line may not have
    // answered yet.
    if (key_ < 0) {
        // Set first because read_keyswitch() falls back on key_ when the device gives no reading:
        // the key is then assumed to be where the saved state suggests.
        key_ = before_ != PROFILE_UNSET ? 1 : 0;
        key_ = read_keyswitch();
        // With before_ brought in line with the key, the comparison at the end of evaluate() comes
        // out in favour of the key switch.
        if ((settings.timer_enable & TIMER_KEYSWITCH) != 0)
            before_ = key_ != 0 ? PROFILE_SET : PROFILE_UNSET;
        store_results();
    }
    const decision decided = evaluate(true);
    // The state has just been decided, so the request left by clearing an expired timer is
    // settled.
    must_decide_anew_ = false;
    log_printf(LOG_DEBUG, "TIMER: update set state to %d for startup, it was %u\n", decided.state,
               saved);
    change(decided.state);
}

} // namespace set_state
