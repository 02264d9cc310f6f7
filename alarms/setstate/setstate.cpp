// The state itself: what may follow on what, and what comes with each change.
//
// One lock holds from the decision to the change. What may wait, a relay or a tone, is left to
// "EE_UPD", which does it in the order of the changes.
#include "alarms/setstate/setstate.h"

#include "alarms/detectors/detectors.h"
#include "alarms/events/events.h"
#include "alarms/panel/panel.h"
#include "alarms/relays/relays.h"
#include "alarms/reporting/reporting.h"
#include "alarms/setstate/internal.h"
#include "alarms/zones/zones.h"
#include "board/bootwords/bootwords.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "store/profiles/profiles.h"
#include "store/record/record.h"
#include "sysvars/errlog/errlog.h"
#include "vout/statusline/statusline.h"

#include <algorithm>
#include <deque>
#include <mutex>
#include <utility>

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

constexpr int exit_tone = 1;
constexpr int entry_tone = 2;

// How a state with a time to leave or to enter begins, and how it ends.
struct passage {
    system_set_state state;
    std::uint32_t allowed_from;
    int tone;
    system_set_state at_once;    // when no time is set
    system_set_state afterwards; // when the time is over
    const char *request;         // how it is told
    const char *status;
};
constexpr passage passages[] = {
    {SET_IN_PROGRESS, from({UNSET_STATE, OVERRIDE_STATE, UNSET_IN_PROGRESS, STARTUP_STATE}),
     exit_tone, SET_STATE, SET_STATE, "Requested change to SET state", "Set in Progress"},
    {UNSET_IN_PROGRESS, from({SET_STATE, SET_IN_PROGRESS, STARTUP_STATE}), entry_tone, UNSET_STATE,
     SET_STATE, "Requested change to UNSET state", "Unset in progress"},
    {OVERRIDE_IN_PROGRESS,
     from({UNSET_STATE, SET_STATE, OVERRIDE_UNSET_IN_PROGRESS, STARTUP_STATE}), exit_tone,
     OVERRIDE_STATE, OVERRIDE_STATE, "Requested change to OVERRIDE state", "Override in Progress"},
    {OVERRIDE_UNSET_IN_PROGRESS, from({OVERRIDE_STATE, OVERRIDE_IN_PROGRESS, STARTUP_STATE}),
     entry_tone, UNSET_STATE, OVERRIDE_STATE, "Requested change to UNSET state",
     "Override Unset in progress"},
};
const passage *passage_of(system_set_state state) {
    const auto found = std::ranges::find(passages, state, &passage::state);
    return found == std::end(passages) ? nullptr : &*found;
}

enum class cause { none, zones, keyswitch, timer, forced, user };

struct decision {
    cause why = cause::none;
    system_set_state state = UNSET_STATE;
};

class machine {
  public:
    static system_set_state state() { return static_cast<system_set_state>(present.load()); }
    const std::string &text() const { return text_; }

    void change(system_set_state wanted);
    void check(bool immediate);
    void start_up();
    void follow_zones(const zone_wish &wish);
    void keyswitch_may_have_changed();
    void force(forced_timer which);
    void note_time();

  private:
    void enter(system_set_state next);
    void follow();
    std::string stamp(system_set_state state) const;

    decision evaluate(bool anew);
    int read_keyswitch();
    std::optional<system_set_state> check_forced();
    void clear_forced(forced_timer which);
    void overrule_forced();
    void apply(const decision &decided, bool immediate);
    void report_start();

    zone_wish zones_;
    int schedule_ = -1; // the last results; -1 unknown
    int key_ = -1;
    bool must_decide_anew_ = false;
    std::uint64_t deadline_ = 0;                 // of leaving or entering
    std::optional<system_set_state> afterwards_; // what was asked for in the meantime
    int exit_relay_ = 0;                         // that is on
    bool must_report_start_ = false;
    std::string text_;
};

os_guarded<machine> &the_machine() {
    static os_guarded<machine> one("check_t");
    return one;
}

// ---------------------------------------------------------------- changes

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

void sound(int tone) {
    do_later([=] { comms_drive_output(PANEL_AUDIO, tone, tone != 0 ? 2 : 0); });
}

void status(const std::string &text) {
    errlog_printf("System-Status : %s", text.c_str());
}

void show_on_monitors(const std::string &text) {
    do_later([=] {
        static int message = -1;
        constexpr int seconds = 60;
        if (message >= 0) status_line_remove_message(message);
        message = status_line_add_message(text, seconds);
    });
}

std::string machine::stamp(system_set_state state) const {
    return "System " + std::string(reading[state]) + " at " +
           time_text(local_time_now(sys_utc_offset()), "%H:%M:%S on %d-%m-%Y");
}

void machine::enter(system_set_state next) {
    const passage *const way = passage_of(next);
    const bool leaves = way != nullptr && way->tone == exit_tone;
    const std::uint32_t seconds = way == nullptr ? 0
                                  : leaves       ? alarm_exit_time()
                                                 : alarm_entry_time();
    if (way != nullptr && seconds == 0) return enter(way->at_once);
    if (exit_relay_ != 0) do_later([relay = exit_relay_] { (void)relay_set(relay, false); });
    exit_relay_ = 0;
    deadline_ = 0;
    afterwards_.reset();
    sound(way != nullptr ? way->tone : 0);
    if (way != nullptr) {
        deadline_ = timer_get_ticks64() + std::uint64_t{seconds} * 1000;
        status(way->status);
        if (next == SET_IN_PROGRESS && alarm_exit_relay() > 0) {
            exit_relay_ = alarm_exit_relay();
            do_later([relay = exit_relay_] { (void)relay_set(relay, true); });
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
        const bool somebody_enters = now != nullptr && now->tone == entry_tone;
        // Nothing from before counts: what is closed now alarms anew.
        if (!somebody_enters) detectors_clear_pulses();
        if (state() == UNSET_STATE)
            report_clear_confirmations();
        else if (!somebody_enters)
            detectors_rescan();
    } else if (way->tone == exit_tone && passage_of(before) != nullptr) {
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
    const system_set_state next = afterwards_.value_or(way->afterwards);
    if (way->tone == exit_tone) {
        report_clear_confirmations();
        database_write(
            next == SET_STATE ? "System set (Exit Timer)" : "System Override (Exit Timer)", 0);
    }
    change(next);
    report_state_change();
}

// ---------------------------------------------------------------- who wants which state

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

system_set_state with_time_to_leave(system_set_state state) {
    return state == SET_STATE        ? SET_IN_PROGRESS
           : state == OVERRIDE_STATE ? OVERRIDE_IN_PROGRESS
                                     : state;
}

int machine::read_keyswitch() {
    if ((settings.timer_enable & TIMER_KEYSWITCH) == 0) return 0;
    const int contact = detectors_read_input(settings.key_module, settings.key_contact);
    if (contact != 0 && contact != 1) return std::max(key_, 0); // no reading
    const bool is_inverted =
        (settings.key_module > 16) != ((settings.timer_enable & TIMER_KEYSWITCH_INVERTED) != 0);
    return (contact != 0) != is_inverted ? 1 : 0;
}

decision machine::evaluate(bool anew) {
    if (zones_.decides) {
        schedule_ = key_ = -1;
        return {anew ? cause::zones : cause::none, anew ? zones_.state : state()};
    }
    if ((settings.timer_enable & TIMER_ON) == 0) {
        schedule_ = key_ = -1;
        return {state() == UNSET_STATE ? cause::none : cause::user, UNSET_STATE};
    }
    const int schedule = scheduled_state(local_time_now(sys_utc_offset()));
    const int key = read_keyswitch();
    const bool key_decides =
        key != std::max(key_, 0) || (anew && (settings.timer_enable & TIMER_KEYSWITCH) != 0);
    const bool schedule_decides = schedule != schedule_ || anew;
    schedule_ = schedule;
    key_ = key;
    if (key_decides)
        return {cause::keyswitch, key == 0                     ? UNSET_STATE
                                  : schedule == OVERRIDE_STATE ? OVERRIDE_STATE
                                                               : SET_STATE};
    if (schedule_decides) return {cause::timer, static_cast<system_set_state>(schedule)};
    return {cause::none, state()};
}

void machine::apply(const decision &decided, bool immediate) {
    const system_set_state target = decided.state;
    const bool by_key = decided.why == cause::keyswitch;
    const system_set_state next = by_key && !immediate ? with_time_to_leave(target) : target;
    if (target == state() || next == state()) return;
    change(next);
    if (by_key)
        announce(target, "KEYSWITCH input", "KEYSWITCH", passage_of(state()) != nullptr);
    else if (decided.why == cause::timer)
        announce(target, "timer", "TIMER", false);
    else if (decided.why == cause::user)
        announce(target, "user", "USER", false);
}

void machine::check(bool immediate) {
    if (state() == STARTUP_STATE) {
        log_printf(LOG_DEBUG,
                   "TIMER: check_system_state called before initial state has been determined\n");
        must_report_start_ = true;
        return;
    }
    const auto forced = check_forced();
    if (!forced || *forced != state()) {
        const bool anew = std::exchange(must_decide_anew_, false) || forced;
        apply(evaluate(anew), immediate || anew);
    }
    report_start();
}

void machine::report_start() {
    if (!std::exchange(must_report_start_, false)) return;
    if ((reporting_mode() & REPORT_STARTUP) == 0) return;
    log_printf(LOG_DEBUG, "TIMER: report startup [%s]\n", text_.c_str());
    report_startup(text_);
}

void machine::follow_zones(const zone_wish &wish) {
    const bool is_news = wish.decides && (!zones_.decides || wish.state != zones_.state);
    if (wish.decides && (settings.timer_enable & TIMER_ON) != 0 && !zones_.decides)
        log_printf(LOG_ERROR, "TIMER: zones set the system, timers and key switch don't count\n");
    zones_ = wish;
    if (!is_news || state() == STARTUP_STATE) return;
    overrule_forced();
    // Who was in override is still set.
    const bool is_set = state() == OVERRIDE_STATE && wish.state == SET_STATE;
    const system_set_state next = is_set ? SET_STATE : with_time_to_leave(wish.state);
    if (next == state() || wish.state == state()) return;
    change(next);
    announce(wish.state, "contact (" + wish.zone + ")", "ZONE", passage_of(state()) != nullptr);
}

void machine::keyswitch_may_have_changed() {
    if (state() == STARTUP_STATE || read_keyswitch() == std::max(key_, 0)) return;
    overrule_forced();
    check(false);
}

// ---------------------------------------------------------------- forced states

struct forced_state {
    const char *setting;
    const char *name;
    const char *event;
    boot_word word;
    system_set_state state;
};
constexpr forced_state forced_states[] = {
    {"forced_override", "OVERRIDE", "System Override (RVRC)", BOOT_WORD_OVERRIDE_TIME,
     OVERRIDE_STATE},
    {"forced_set", "SET", "System Set (RVRC)", BOOT_WORD_FORCED_SET_TIME, SET_STATE},
    {"forced_unset", "UNSET", "System Unset (RVRC)", BOOT_WORD_FORCED_UNSET_TIME, UNSET_STATE},
};

void machine::clear_forced(forced_timer which) {
    const bool was_in_force = boot_word_read(forced_states[which].word) != 0;
    must_decide_anew_ = must_decide_anew_ || was_in_force;
    boot_word_write(forced_states[which].word, 0);
    if (settings.forced_until.at(which).exchange(0) != 0)
        sv_post_change(forced_states[which].setting);
}

// Somebody at the unit has decided since.
void machine::overrule_forced() {
    for (const forced_timer each : {FORCED_OVERRIDE, FORCED_SET, FORCED_UNSET}) clear_forced(each);
    must_decide_anew_ = false;
}

// The state that a timer asks for while it runs, or after which another one has to be found; none
// without a timer.
std::optional<system_set_state> machine::check_forced() {
    std::optional<system_set_state> result;
    for (const forced_timer each : {FORCED_OVERRIDE, FORCED_SET, FORCED_UNSET}) {
        const std::uint32_t until = settings.forced_until.at(each);
        if (until == 0) continue;
        const bool is_enabled = settings.forced_enable.at(each) == 1;
        if (is_enabled && until >= timer_wall_seconds()) {
            result = state();
            continue;
        }
        log_printf(LOG_DEBUG, "TIMER: %s timer %s\n", forced_states[each].setting,
                   is_enabled ? "expired" : "disabled");
        clear_forced(each);
        if (is_enabled) result = each == FORCED_UNSET ? SET_STATE : UNSET_STATE;
    }
    return result;
}

void machine::force(forced_timer which) {
    const forced_state &wanted = forced_states[which];
    const std::uint32_t until = settings.forced_until.at(which);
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
    boot_word_write(wanted.word, until);
    for (const forced_timer other : {FORCED_OVERRIDE, FORCED_SET, FORCED_UNSET})
        if (other != which) clear_forced(other);
    if (state() == STARTUP_STATE || state() == wanted.state) return;
    change(wanted.state);
    database_write(wanted.event, 0);
}

// ---------------------------------------------------------------- after a restart

void machine::start_up() {
    log_printf(LOG_DEBUG, "TIMER: evaluate startup state - current system_state %u\n",
               present.load());
    const std::uint32_t saved = boot_word_read(BOOT_WORD_SYSTEM_STATE_TIME);
    std::size_t last = 0;
    std::array<std::uint32_t, FORCED_TIMERS> until{};
    for (std::size_t i = 0; i < FORCED_TIMERS; ++i) {
        until[i] = boot_word_read(forced_states[i].word);
        settings.forced_until[i] = until[i];
        if (until[i] > until[last]) last = i;
    }
    if (until[last] > timer_wall_seconds()) {
        log_printf(LOG_DEBUG, "TIMER: %s startup\n", forced_states[last].setting);
        change(forced_states[last].state);
        return;
    }
    // A key switch on a line may not have answered yet.
    const bool was_set = profile_of(static_cast<system_set_state>(saved)) != PROFILE_UNSET;
    key_ = was_set && (settings.timer_enable & TIMER_KEYSWITCH) != 0 ? 1 : 0;
    if (until[last] != 0) clear_forced(static_cast<forced_timer>(last));
    decision decided = evaluate(true);
    // Where timers and key switch differ, the latest change counts, and that was before the start.
    if (decided.why == cause::keyswitch && (key_ == 0) != (schedule_ == UNSET_STATE))
        decided.state = !was_set                   ? UNSET_STATE
                        : schedule_ == UNSET_STATE ? SET_STATE
                                                   : static_cast<system_set_state>(schedule_);
    log_printf(LOG_DEBUG, "TIMER: update set state to %d for startup, it was %u\n", decided.state,
               saved);
    change(decided.state);
}

// ---------------------------------------------------------------- "EE_UPD"

os_sem ee_sema;
std::atomic<std::uint32_t> requests{0};

std::mutex work_lock; // guards the queue
std::deque<std::function<void()>> work_to_do;

void do_work() {
    for (;;) {
        std::function<void()> next;
        {
            const std::lock_guard hold(work_lock);
            if (work_to_do.empty()) return;
            next = std::move(work_to_do.front());
            work_to_do.pop_front();
        }
        next();
    }
}

void serve_requests() {
    const std::uint32_t asked = requests.exchange(0);
    if ((asked & REQUEST_HOLIDAYS) != 0) serve_holiday_settings();
    if (asked == 0) return;
    const auto machine = the_machine().lock();
    for (const forced_timer each : {FORCED_OVERRIDE, FORCED_SET, FORCED_UNSET})
        if ((asked & REQUEST_FORCED << each) != 0) machine->force(each);
    if ((asked & REQUEST_KEYSWITCH) != 0) machine->keyswitch_may_have_changed();
    machine->check((asked & REQUEST_IMMEDIATE) != 0);
}

void run(std::intptr_t, void *) {
    constexpr std::uint32_t second = 1000;
    std::uint32_t last_second = timer_get_ticks();
    for (;;) {
        const std::uint32_t passed = std::min(timer_ticks_since(last_second), second);
        os_sem_timedwait(&ee_sema, (second - passed) / kernel::ms_per_tick + 1);
        serve_requests();
        if (timer_ticks_since(last_second) >= second) {
            last_second = timer_get_ticks();
            const auto machine = the_machine().lock();
            machine->note_time();
            machine->check(false);
        }
        do_work();
    }
}

std::atomic<bool> has_started{false};

} // namespace

void do_later(std::function<void()> work) {
    {
        const std::lock_guard hold(work_lock);
        work_to_do.push_back(std::move(work));
    }
    if (has_started) os_sem_post(&ee_sema);
}

void ask(std::uint32_t wanted) {
    requests |= wanted;
    if (has_started) os_sem_post(&ee_sema);
}

} // namespace set_state

using namespace set_state;

void setstate_start() {
    if (has_started) return;
    OS_SEM_CREATE(&ee_sema, "ee_sema", 0);
    has_started = true;
    create_task("EE_UPD", run, 0, nullptr, 0x4000, 10);
}

void evaluate_startup_state() {
    the_machine().lock()->start_up();
}

system_set_state system_state() {
    return machine::state();
}

std::string system_state_title() {
    return title_of(machine::state());
}

std::string system_state_text() {
    return the_machine().lock()->text();
}

int system_state_profile() {
    return profile_of(machine::state());
}

void update_system_state(system_set_state state) {
    the_machine().lock()->change(state);
}

void check_system_state(bool immediate) {
    ask(immediate ? REQUEST_CHECK | REQUEST_IMMEDIATE : REQUEST_CHECK);
}

void keyswitch_changed() {
    static std::atomic<int> last{-1};
    if ((settings.timer_enable & TIMER_KEYSWITCH) == 0) return;
    const int contact = detectors_read_input(settings.key_module, settings.key_contact);
    if (last.exchange(contact) != contact) ask(REQUEST_KEYSWITCH);
}

void system_state_by_zones(const zone_wish &wish) {
    the_machine().lock()->follow_zones(wish);
}

void system_entry_begins() {
    if (alarm_entry_time() == 0) return; // whoever comes in has none
    const auto machine = the_machine().lock();
    if (machine->state() == SET_STATE) machine->change(UNSET_IN_PROGRESS);
    if (machine->state() == OVERRIDE_STATE) machine->change(OVERRIDE_UNSET_IN_PROGRESS);
}

void download_override_timer_set(std::uint32_t until) {
    log_printf(LOG_DEBUG, "DOWNLOAD: update forced override timer to %u\n", until);
    settings.forced_until[FORCED_OVERRIDE] = until;
    ask(REQUEST_FORCED << FORCED_OVERRIDE);
}
