// "EE_UPD", which looks after the state once a second and when somebody asks, and what others call.
#include "alarms/setstate/setstate.h"

#include "alarms/detectors/detectors.h"
#include "alarms/reporting/reporting.h"
#include "alarms/setstate/machine.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <deque>
#include <mutex>
#include <utility>

namespace set_state {

namespace {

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
        // Runs without work_lock, so the work may itself call do_later. What it adds is done in
        // this same loop.
        next();
    }
}

void serve_requests() {
    // Takes all the bits at once. One that is set after this stays for the next round, and its
    // post ends the next wait early.
    const std::uint32_t asked = requests.exchange(0);
    if ((asked & REQUEST_HOLIDAYS) != 0) serve_holiday_settings();
    if (asked == 0) return;
    // Held from the forced states to the check, so that no other holder of the lock comes between
    // them.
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
        // Waits for the rest of the second: after 300 ms, 700 are left. The min above keeps the
        // subtraction from wrapping when a round took longer, and the added tick keeps the wait
        // above zero.
        os_sem_timedwait(&ee_sema, (second - passed) / kernel::ms_per_tick + 1);
        serve_requests();
        // Requests wake the thread early but don't move last_second, so many of them can't put off
        // the check by the second.
        if (timer_ticks_since(last_second) >= second) {
            last_second = timer_get_ticks();
            const auto machine = the_machine().lock();
            machine->note_time();
            machine->check(false);
        }
        // The machine's lock is released by now, so the work may take it.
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
    // Before the start there is no semaphore to post. The work stays queued until the thread's
    // first round.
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
    // Must exist before has_started is true, since ask and do_later post it from then on.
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
    // Asks when the contact differs from the last reading; -1 makes the first reading count as a
    // change.
    if (last.exchange(contact) != contact) ask(REQUEST_KEYSWITCH);
}

void system_state_by_zones(const zone_wish &wish) {
    the_machine().lock()->follow_zones(wish);
}

void system_entry_begins() {
    // With an entry time, just a set system or one in override begins it. While people still
    // leave, nothing changes here.
    if (alarm_entry_time() == 0) return; // whoever comes in has none
    const auto machine = the_machine().lock();
    if (machine->state() == SET_STATE) machine->change(UNSET_IN_PROGRESS);
    if (machine->state() == OVERRIDE_STATE) machine->change(OVERRIDE_UNSET_IN_PROGRESS);
}

void download_override_timer_set(std::uint32_t until) {
    log_printf(LOG_DEBUG, "DOWNLOAD: update forced override timer to %u\n", until);
    // Stored before the request is made, so that the thread finds the new time when it serves the
    // bit.
    settings.forced_until[FORCED_OVERRIDE] = until;
    ask(REQUEST_FORCED << FORCED_OVERRIDE);
}
