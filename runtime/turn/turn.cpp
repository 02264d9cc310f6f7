#include "runtime/turn/turn.h"

#include "platform/kernel/kernel.h"

#include <atomic>
#include <chrono>
#include <deque>
#include <mutex>

namespace {

using real_clock =
    std::chrono::steady_clock; // processor time: a test that stops the clock still pays it
constexpr std::chrono::milliseconds slice{10};

std::mutex line_lock; // guards what follows
std::deque<kernel::semaphore *> line;
bool is_taken = false;

std::atomic<bool> somebody_waits{false};

thread_local int programs = 0; // within each other
thread_local bool holds_turn = false;
thread_local real_clock::time_point since;

void take() {
    kernel::semaphore served{0};
    bool must_wait = false;
    {
        const std::lock_guard hold(line_lock);
        must_wait = is_taken;
        is_taken = true;
        if (must_wait) line.push_back(&served);
        somebody_waits = !line.empty();
    }
    // Destructors come here, too: a cancelled thread leaves at its next wait.
    if (must_wait) served.wait_uncancelled();
    holds_turn = true;
    since = real_clock::now();
}

void give() {
    holds_turn = false;
    const std::lock_guard hold(line_lock);
    if (line.empty()) {
        is_taken = false;
        return;
    }
    kernel::semaphore *next = line.front();
    line.pop_front();
    somebody_waits = !line.empty();
    next->post(); // the turn stays taken, and is his
}

} // namespace

program_turn::program_turn() : was_held_(holds_turn) {
    ++programs;
    if (!was_held_) take();
}

program_turn::~program_turn() {
    if (!was_held_) give();
    --programs;
}

bool turn_is_program() {
    return programs > 0;
}

void turn_share() {
    if (!somebody_waits || !holds_turn || real_clock::now() - since < slice) return;
    give();
    take();
}

turn_pause::turn_pause() : was_held_(holds_turn) {
    if (was_held_) give();
}

turn_pause::~turn_pause() {
    if (was_held_) take();
}
