#include "runtime/turn/turn.h"

#include "platform/kernel/kernel.h"

#include <array>
#include <atomic>
#include <chrono>
#include <deque>
#include <mutex>

namespace {

using real_clock =
    std::chrono::steady_clock; // processor time: a test that stops the clock still pays it
constexpr std::chrono::milliseconds slice{10};

// Who has something to do after a wait, and who had a whole slice and wants more. A program that
// opens a gate doesn't wait until dozens of endless ones had theirs. Those that come go first,
// until all of them together had a slice: most need next to nothing.
enum class waiter { comes, goes_on };

std::mutex line_lock; // guards what follows
std::array<std::deque<kernel::semaphore *>, 2> lines;
real_clock::duration had_by_comers{0}; // since one that goes on had its slice
bool is_taken = false;

bool is_anybody_waiting() {
    return !lines[0].empty() || !lines[1].empty();
}

kernel::semaphore *take_next() {
    auto &[coming, going_on] = lines;
    const bool is_turn_of_comers = going_on.empty() || (!coming.empty() && had_by_comers < slice);
    if (!is_turn_of_comers) had_by_comers = {};
    std::deque<kernel::semaphore *> &line = is_turn_of_comers ? coming : going_on;
    kernel::semaphore *const next = line.front();
    line.pop_front();
    return next;
}

std::atomic<bool> somebody_waits{false};

thread_local int programs = 0; // within each other
thread_local bool acts_for_person = false;
thread_local bool holds_turn = false;
thread_local waiter came_as = waiter::comes;
thread_local real_clock::time_point since;

void take(waiter who) {
    kernel::semaphore served{0};
    bool must_wait = false;
    {
        const std::lock_guard hold(line_lock);
        must_wait = is_taken;
        is_taken = true;
        if (must_wait) lines[static_cast<std::size_t>(who)].push_back(&served);
        somebody_waits = is_anybody_waiting();
    }
    // Destructors come here, too: a cancelled thread leaves at its next wait.
    if (must_wait) served.wait_uncancelled();
    holds_turn = true;
    came_as = who;
    since = real_clock::now();
}

void give() {
    holds_turn = false;
    const std::lock_guard hold(line_lock);
    if (came_as == waiter::comes) had_by_comers += real_clock::now() - since;
    if (!is_anybody_waiting()) {
        is_taken = false;
        return;
    }
    kernel::semaphore *const next = take_next();
    somebody_waits = is_anybody_waiting();
    next->post(); // the turn stays taken, and is his
}

} // namespace

program_turn::program_turn() : was_held_(holds_turn) {
    ++programs;
    if (!was_held_) take(waiter::comes);
}

program_turn::~program_turn() {
    if (!was_held_) give();
    if (--programs == 0) acts_for_person = false;
}

bool turn_is_program() {
    return programs > 0;
}

void turn_act_for_person(bool does) {
    acts_for_person = does;
}

bool turn_is_automatic() {
    return turn_is_program() && !acts_for_person;
}

void turn_share() {
    if (!somebody_waits || !holds_turn || real_clock::now() - since < slice) return;
    give();
    take(waiter::goes_on);
}

turn_pause::turn_pause() : was_held_(holds_turn) {
    if (was_held_) give();
}

turn_pause::~turn_pause() {
    if (was_held_) take(waiter::comes);
}
