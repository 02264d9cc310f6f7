// What may follow on what, and what comes with each change. What may wait, as a relay, is
// left to "EE_UPD", which does it in the order of the changes.
#include "alarms/setstate/machine.h"

#include "alarms/detectors/detectors.h"
#include "alarms/events/events.h"
#include "alarms/panel/panel.h"
#include "alarms/relays/relays.h"
#include "alarms/reporting/reporting.h"
#include "alarms/zones/zones.h"
#include "board/bootwords/bootwords.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "store/profiles/profiles.h"
#include "store/record/record.h"
#include "sysvars/errlog/errlog.h"
#include "vout/statusline/statusline.h"

#include <algorithm>
#include <atomic>

namespace set_state {

sv_word present{STARTUP_STATE};

namespace {

constexpr const char *state_names[] = {"UNSET_STATE",
                                       "SET_STATE",
                                       "OVERRIDE_STATE",
                                       "SET_IN_PROGRESS",
                                       "UNSET_IN_PROGRESS",
                                       "OVERRIDE_IN_PROGRESS",
                                       "OVERRIDE_UNSET_IN_PROGRESS",
                                       "STARTUP_STATE"};
constexpr const char *reading[] = {"Unset",
                                   "Secure",
                                   "Xtra Secure",
                                   "Set In Progress",
                                   "Unset In Progress",
                                   "Override In Progress",
                                   "Override Unset In Progress"};

constexpr std::uint32_t from(std::initializer_list<system_set_state> states) {
    std::uint32_t mask = 0;
    for (const system_set_state each : states) mask |= 1U << each;
    return mask;
}

// How a state with a time to leave or to enter begins, and how it ends.
struct passage {
    system_set_state state;
    std::uint32_t allowed_from;
    panel_tone tone;
    system_set_state at_once;    // when no time is set
    system_set_state afterwards; // when the time is over
    const char *request;         // how it is told
    const char *status;
};
constexpr passage passages[] = {
    {SET_IN_PROGRESS, from({UNSET_STATE, OVERRIDE_STATE, UNSET_IN_PROGRESS, STARTUP_STATE}),
     TONE_EXIT, SET_STATE, SET_STATE, "Requested change to SET state", "Set in Progress"},
    {UNSET_IN_PROGRESS, from({SET_STATE, SET_IN_PROGRESS, STARTUP_STATE}), TONE_ENTRY, UNSET_STATE,
     SET_STATE, "Requested change to UNSET state", "Unset in progress"},
    {OVERRIDE_IN_PROGRESS,
     from({UNSET_STATE, SET_STATE, OVERRIDE_UNSET_IN_PROGRESS, STARTUP_STATE}), TONE_EXIT,
     OVERRIDE_STATE, OVERRIDE_STATE, "Requested change to OVERRIDE state", "Override in Progress"},
    {OVERRIDE_UNSET_IN_PROGRESS, from({OVERRIDE_STATE, OVERRIDE_IN_PROGRESS, STARTUP_STATE}),
     TONE_ENTRY, UNSET_STATE, OVERRIDE_STATE, "Requested change to UNSET state",
     "Override Unset in progress"},
};
const passage *passage_of(system_set_state state) {
    const auto found = std::ranges::find(passages, state, &passage::state);
    return found == std::end(passages) ? nullptr : &*found;
}

void show_on_monitors(const std::string &text) {
    do_later([=] {
        static int message = -1;
        constexpr int seconds = 60;
        if (message >= 0) status_line_remove_message(message);
        message = status_line_add_message(text, seconds);
    });
}

} // namespace

os_guarded<machine> &the_machine() {
    static os_guarded<machine> one("check_t");
    return one;
}

std::string title_of(system_set_state state) {
    return state <= OVERRIDE_STATE ? mode_title(state) : state_names[state];
}

int profile_of(system_set_state state) {
    switch (state) {
    case SET_STATE:
    case SET_IN_PROGRESS:
    case UNSET_IN_PROGRESS: return PROFILE_SET;
    case OVERRIDE_STATE:
    case OVERRIDE_IN_PROGRESS:
    case OVERRIDE_UNSET_IN_PROGRESS: return PROFILE_OVERRIDE;
    default: return PROFILE_UNSET;
    }
}

void status(const std::string &text) {
    errlog_printf("System-Status : %s", text.c_str());
}

bool machine::is_in_passage() {
    return passage_of(state()) != nullptr;
}

bool machine::is_leaving() {
    return state() == SET_IN_PROGRESS || state() == OVERRIDE_IN_PROGRESS;
}

std::string machine::stamp(system_set_state state) const {
    return "System " + std::string(reading[state]) + " at " +
           time_text(local_time_now(sys_utc_offset()), "%H:%M:%S on %d-%m-%Y");
}

void machine::enter(system_set_state next) {
    const passage *const way = passage_of(next);
    const bool leaves = way != nullptr && way->tone == TONE_EXIT;
    const std::uint32_t seconds = way == nullptr ? 0
                                  : leaves       ? alarm_exit_time()
                                                 : alarm_entry_time();
    if (way != nullptr && seconds == 0) return enter(way->at_once);
    deadline_ = 0;
    afterwards_.reset();
    // At a start nobody has unset it: a panic button that is still held sounds again.
    panel_passage_tone(way != nullptr ? way->tone : TONE_NONE,
                       next == UNSET_STATE && state() != STARTUP_STATE);
    if (way != nullptr) {
        deadline_ = timer_get_ticks64() + std::uint64_t{seconds} * 1000;
        status(way->status);
        if (next == SET_IN_PROGRESS && alarm_exit_relay() > 0) {
            exit_relay_ = alarm_exit_relay();
            do_later([this, relay = exit_relay_] {
                (void)relay_hold({"", relay}, this, relay_use::is_on);
            });
        }
    } else {
        constexpr const char *names[] = {"Unset", "Set", "Set"};
        const std::string told =
            "System " + std::string(names[next]) + " (" + mode_title(next) + " mode)";
        status(told);
        show_on_monitors(told);
    }
    text_ = stamp(next);
    log_printf(LOG_DEBUG, "TIMER: %s\n", text_.c_str());
    present = next;
}

void machine::change(system_set_state wanted) {
    const system_set_state before = state();
    if (wanted == before || wanted < UNSET_STATE || wanted >= STARTUP_STATE) return;
    log_printf(LOG_DEBUG, "TIMER: update_system_state from %s to %s\n", state_names[before],
               state_names[wanted]);
    const passage *const way = passage_of(wanted);
    if (way != nullptr) status(way->request);
    if (way == nullptr || (way->allowed_from >> before & 1) != 0) {
        enter(wanted);
        const passage *const now = passage_of(state());
        const bool somebody_enters = now != nullptr && now->tone == TONE_ENTRY;
        // Nothing from before counts: what is closed now alarms anew.
        if (!somebody_enters) detectors_clear_pulses();
        const passage *const last = passage_of(before);
        const bool was_leaving = last != nullptr && last->tone == TONE_EXIT;
        const bool all_have_left = was_leaving && now == nullptr && state() != UNSET_STATE;
        if (state() == UNSET_STATE || all_have_left) report_clear_confirmations();
        if (state() != UNSET_STATE && !somebody_enters)
            detectors_rescan(before == UNSET_STATE || was_leaving);
        if (all_have_left) detectors_look_at_routes();
    } else if (way->tone == TONE_EXIT && passage_of(before) != nullptr) {
        afterwards_ = way->afterwards;
    }
    follow();
}

// Recordings, relays and the next start go by the state.
void machine::follow() {
    const int profile = profile_of(state());
    boot_word_write(BOOT_WORD_SYSTEM_STATE_TIME, present);
    profile_select_schedule(profile);
    record_set_event_flag(3, RECORD_CHANGED);
    if (profile_recorded_cameras() != 0)
        status("Standard " + mode_title(profile) + " recording selected");
    grelay_set(GRELAY_STATE, state() != UNSET_STATE);
    grelay_set(GRELAY_OVERRIDE, state() == OVERRIDE_STATE);
    // Only now: where the relay also tells that the system is set, it stays on.
    if (state() != SET_IN_PROGRESS && exit_relay_ != 0)
        do_later([this, relay = std::exchange(exit_relay_, 0)] {
            relay_release({"", relay}, this, relay_use::is_on);
        });
    sv_post_change("system_set");
    zone_reevaluate_all();
}

// Once a second: the end of leaving and entering, and relays that show it by turns.
void machine::note_time() {
    const passage *const way = passage_of(state());
    if (way == nullptr) return;
    static bool turn = false;
    turn = !turn;
    grelay_set(GRELAY_STATE, turn);
    if (state() == OVERRIDE_IN_PROGRESS || state() == OVERRIDE_UNSET_IN_PROGRESS)
        grelay_set(GRELAY_OVERRIDE, turn);
    if (deadline_ == 0 || timer_get_ticks64() < deadline_) return;
    log_printf(LOG_DEBUG, "TIMER: entry exit timer expired\n");
    system_set_state next = afterwards_.value_or(way->afterwards);
    if (is_leaving() && settings.forced_until[FORCED_OVERRIDE] != 0) next = OVERRIDE_STATE;
    if (way->tone == TONE_EXIT)
        database_write(
            next == SET_STATE ? "System set (Exit Timer)" : "System Override (Exit Timer)", 0);
    change(next);
    report_state_change();
}

} // namespace set_state
