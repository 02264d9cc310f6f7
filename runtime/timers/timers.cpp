/*
 * Keeps a fixed pool of timers that the clock interrupt counts down each millisecond. When one
 * runs out, its callback is either made at once in the interrupt or put into a ring, which a
 * deferred routine empties one call after the other. Slots move between the free, active and
 * suspended lists, and a call in the ring may outlive the slot it came from, so a cancel looks at
 * the lists, the ring and the call being made. Threads change this shared state with interrupts
 * masked. Until timer_init has filled the pool, timer_start returns -1.
 */
#include "runtime/timers/internal.h"

#include <array>
#include <iterator>
#include <list>
#include <mutex>
#include <utility>

namespace timers {

std::atomic<bool> initialised{false};

namespace {

std::atomic<std::uint64_t> ticks{0};

// ---------------------------------------------------------------- deferred calls

struct deferred_call {
    timer_callback function; // null: nobody wants it any more
    void *argument;
    bool is_timer;
    const timer_record *timer; // the caller's record, if it was started from one
};

// One place stays free, so that equal indexes mean empty.
struct {
    std::array<deferred_call, 64> calls;
    std::size_t write = 0;
    std::size_t read = 0;
} ring;

// The call that is being made, and how many wait for its end.
struct {
    std::optional<deferred_call> call;
    unsigned waiting = 0;
    kernel::semaphore ended{0};
} running;

bool take_deferred_call() {
    kernel::interrupt_mask masked;
    while (ring.read != ring.write) {
        const deferred_call call = ring.calls[ring.read];
        ring.read = (ring.read + 1) % ring.calls.size();
        if (call.function == nullptr) continue;
        running.call = call;
        return true;
    }
    return false;
}

unsigned finish_deferred_call() {
    kernel::interrupt_mask masked;
    running.call.reset();
    // Taken and zeroed in the same masked section that ends the call: whoever comes later sees no
    // running call, and with two waiting the routine posts exactly twice.
    return std::exchange(running.waiting, 0);
}

kernel::deferred_routine timer_routine{[](std::uint32_t, void *) {
    while (take_deferred_call()) {
        running.call->function(running.call->argument);
        for (unsigned waiting = finish_deferred_call(); waiting > 0; --waiting)
            running.ended.post();
    }
}};

int defer(const deferred_call &call) {
    {
        kernel::interrupt_mask masked;
        const std::size_t next = (ring.write + 1) % ring.calls.size();
        if (next == ring.read) return 1;
        ring.calls[ring.write] = call;
        ring.write = next;
    }
    kernel::deferred_post(timer_routine);
    return 0;
}

template <typename Matches> bool forget_calls(Matches matches) {
    kernel::interrupt_mask masked;
    bool found = false;
    for (std::size_t i = ring.read; i != ring.write; i = (i + 1) % ring.calls.size()) {
        deferred_call &each = ring.calls[i];
        if (each.function == nullptr || !matches(each)) continue;
        // The entry is only voided, as others may lie behind it; it keeps its place until
        // take_deferred_call skips it.
        each.function = nullptr;
        found = true;
    }
    return found;
}

// ---------------------------------------------------------------- the timers

struct slot {
    timer_record timer;
    const timer_record *id; // the caller's record
};
using slots = std::list<slot>;

struct {
    slots free;
    slots active; // the latest first
    slots suspended;
    // Where the clock interrupt goes on; a callback may take that very timer off the list.
    slots::iterator next_due = active.end();
} pool;

void move(slots &from, slots::iterator which, slots &to) {
    // A spliced iterator stays valid but goes on in its new list, so the walk must step past the
    // timer first, or it would continue among the free or suspended ones.
    if (which == pool.next_due) ++pool.next_due;
    // At the front, a timer started during the walk lies before next_due and first counts in the
    // next millisecond.
    to.splice(to.begin(), from, which);
}

template <typename Matches> bool move_first(slots &from, slots &to, Matches matches) {
    kernel::interrupt_mask masked;
    const auto found = std::find_if(from.begin(), from.end(), matches);
    if (found == from.end()) return false;
    move(from, found, to);
    return true;
}

auto started_from(const timer_record *record) {
    return [record](const slot &each) { return each.id == record; };
}

int start(const timer_record &timer, const timer_record *id) {
    kernel::interrupt_mask masked;
    if (pool.free.empty()) return -1;
    pool.free.front() = {timer, id};
    move(pool.free, pool.free.begin(), pool.active);
    return 0;
}

void fire(slots::iterator which) {
    const timer_record due = which->timer;
    const bool deferred = due.callback != nullptr && !due.in_interrupt;
    // Without room for its call the timer stays due.
    if (deferred && defer({due.callback, due.argument, true, which->id}) != 0) return;
    which->timer.ticks = due.reload;
    if (due.reload == 0) move(pool.active, which, pool.free);
    // The callback comes last, when the timer is already reloaded or freed, so that it can cancel
    // or start it like anyone else.
    if (due.callback != nullptr && due.in_interrupt) due.callback(due.argument);
}

// Takes the timer off the lists and sees to it that its callback neither runs nor will. One that
// runs may start its timer anew, so whoever waited for it looks again. Routines can't wait, and
// those that are deferred run one at a time anyway.
template <typename OfSlot, typename OfCall> bool cancel(OfSlot of_slot, OfCall of_call) {
    const kernel::context here = kernel::current_context();
    const bool may_wait = here != kernel::context::interrupt && here != kernel::context::deferred &&
                          !kernel::interrupts_masked();
    // Kept across the passes: a second one that finds nothing left must not turn a success into a
    // failure.
    for (bool found = false;;) {
        {
            const kernel::interrupt_mask masked;
            found |= move_first(pool.active, pool.free, of_slot) ||
                     move_first(pool.suspended, pool.free, of_slot);
            found |= forget_calls(of_call);
            if (!may_wait || !running.call || !of_call(*running.call)) return found;
            // Counted under the same mask that saw the call running; otherwise the call could end
            // in between, and its post would never come.
            ++running.waiting;
        }
        running.ended.wait_uncancelled();
    }
}

} // namespace

void run_due_timers() {
    pool.next_due = pool.active.begin();
    while (pool.next_due != pool.active.end()) {
        const auto each = pool.next_due++;
        // The test comes before the countdown: a timer of 2 goes to 1, then to 0, and fires in the
        // third millisecond.
        if (each->timer.ticks <= 0) {
            fire(each);
        } else {
            --each->timer.ticks;
        }
    }
}

} // namespace timers

using namespace timers;

void timer_init() {
    static std::once_flag once;
    std::call_once(once, [] {
        // All slots are made here and from then on only spliced from list to list, so that
        // starting a timer in an interrupt allocates no memory.
        pool.free.resize(200);
        ticks = static_cast<std::uint64_t>(kernel::first_ms()) + 1;
        initialised = true;
        start_second_thread();
        kernel::set_clock_interrupt([] {
            ++ticks;
            call_tick_hooks();
            watch_wall_clock();
            run_due_timers();
        });
    });
}

std::uint32_t timer_get_ticks() {
    return static_cast<std::uint32_t>(ticks);
}
std::uint64_t timer_get_ticks64() {
    return ticks;
}
std::uint32_t timer_deadline(std::uint32_t ms) {
    return timer_get_ticks() + ms;
}
bool timer_deadline_passed(std::uint32_t deadline) {
    // The difference is taken modulo 2^32 and read as signed: with a deadline of 5 and a count of
    // 4294967291 it is 10, so not yet passed. This holds for deadlines less than 2^31 ms away,
    // about 24 days.
    return static_cast<std::int32_t>(deadline - timer_get_ticks()) <= 0;
}
std::uint32_t timer_ticks_since(std::uint32_t then) {
    return timer_get_ticks() - then;
}

int timer_defer(timer_callback callback, void *argument) {
    return defer({callback, argument, false, nullptr});
}

int timer_start(const timer_record *timer) {
    return start(*timer, timer);
}

bool timer_is_running(const timer_record *timer) {
    kernel::interrupt_mask masked;
    return std::any_of(pool.active.begin(), pool.active.end(), started_from(timer));
}

int timer_cancel(const timer_record *timer) {
    const auto is_call = [timer](const deferred_call &each) {
        return each.is_timer && each.timer == timer;
    };
    return cancel(started_from(timer), is_call) ? 0 : -1;
}

int timer_cancel_callback(timer_callback callback, void *argument) {
    const auto is_slot = [&](const slot &each) {
        return each.timer.callback == callback && each.timer.argument == argument;
    };
    const auto is_call = [&](const deferred_call &each) {
        return each.is_timer && each.function == callback && each.argument == argument;
    };
    return cancel(is_slot, is_call) ? 0 : 1;
}

int timer_suspend(const timer_record *timer) {
    // Only the slot moves: its remaining ticks stay as they are, and a call already in the ring is
    // still made.
    return move_first(pool.active, pool.suspended, started_from(timer)) ? 0 : -1;
}

int timer_resume(const timer_record *timer) {
    return move_first(pool.suspended, pool.active, started_from(timer)) ? 0 : -1;
}

int timer_update_reload(const timer_record *timer) {
    kernel::interrupt_mask masked;
    const auto found = std::find_if(pool.active.begin(), pool.active.end(), started_from(timer));
    if (found == pool.active.end()) return -1;
    found->timer.reload = timer->reload;
    // A shorter reload also cuts the present wait, a longer one acts from the next firing on: with
    // 100 left and a new 7, 7 remain.
    found->timer.ticks = std::min(found->timer.ticks, timer->reload);
    return 0;
}

int timer_call_after(std::int32_t ms, timer_callback callback, void *argument) {
    // No record identifies this timer, so timer_cancel_callback is the way to stop it.
    return start({.ticks = ms, .callback = callback, .argument = argument}, nullptr);
}

void timer_sleep_ticks(std::int32_t ms) {
    kernel::thread_sleep(ms);
}
