// Functions called on every millisecond and once a second.
#include "runtime/threads/threads.h"
#include "runtime/timers/internal.h"

#include <mutex>
#include <set>
#include <string>

namespace timers {

namespace {

// Longer names are cut, so two that agree in their first 100 characters share one kept string.
constexpr std::size_t longest_name = 100;

struct tick_hook {
    void (*function)();
};
struct second_hook {
    timer_second_isr function;
    void *argument;
};
struct second_callback {
    timer_second_callback function;
    void *data;
    std::uintptr_t word;
    const char *name;
};

callback_table<tick_hook> tick_hooks;
callback_table<second_hook> second_hooks;
callback_table<second_callback> second_callbacks;

// Posted by the clock interrupt, awaited by the SEC_TICK thread.
kernel::semaphore second_began{0};
std::optional<second_callback> current; // with interrupts masked

// The wall clock's zero on the kernel's clock; only the clock interrupt moves `seen`.
std::atomic<std::int64_t> wall_zero_ms{0};
std::atomic<std::int64_t> wall_zero_count{0}; // the same moment in timer_get_ticks64
std::atomic<bool> wall_is_set{false};
std::uint32_t seen = 0;

// The profiler may hold a name while its callback is removed, so names stay for good.
const char *keep_name(std::string_view name) {
    static std::mutex lock;
    static std::set<std::string> names;
    std::lock_guard hold(lock);
    // A set's nodes don't move, so the pointer outlasts later insertions. A name that is known
    // already yields the same pointer again.
    return names.emplace(name.substr(0, longest_name)).first->c_str();
}

// Masked so that timer_second_callback_current never reads the word of one callback with the name
// of another.
void set_current(const std::optional<second_callback> &callback) {
    kernel::interrupt_mask masked;
    current = callback;
}

void second_main(std::intptr_t, void *) {
    for (;;) {
        second_began.wait();
        // walk() passes a copy and leaves interrupts unmasked, so a callback may remove itself.
        // One that another thread removes at this moment can still be running afterwards.
        second_callbacks.walk([](const second_callback &each) {
            set_current(each);
            each.function(timer_wall_seconds(), each.data);
        });
        set_current(std::nullopt);
    }
}

} // namespace

void start_second_thread() {
    static os_thread_record thread;
    // The record also serves as the stack argument, which merely has to be non-null. Priority 8
    // comes before the ordinary services' 9 to 11.
    OS_THREAD_CREATE(&thread, "SEC_TICK", second_main, 0, nullptr, &thread, 8192, 8);
}

void call_tick_hooks() {
    tick_hooks.walk([](const tick_hook &each) { each.function(); });
}

void watch_wall_clock() {
    const std::uint32_t seconds = timer_wall_seconds();
    // Compares for a difference, not for a later time: a clock set back also counts as a new
    // second, and a jump over several seconds gives one round of calls.
    if (seconds == 0 || seconds == seen) return;
    seen = seconds;
    second_hooks.walk([&](const second_hook &each) { each.function(seconds, each.argument); });
    // Keeps one post waiting at most. When the callbacks take longer than a second, the seconds
    // missed meanwhile are merged into one round.
    if (!second_callbacks.empty() && second_began.count() == 0) second_began.post();
}

} // namespace timers

using namespace timers;

void timer_set_wall_seconds(std::uint32_t seconds) {
    // Setting 100 when the kernel's clock shows 5,000 gives a zero of -95,000; at 6,500 the wall
    // clock then reads 101.
    wall_zero_ms = kernel::now_ms() - std::int64_t{seconds} * 1000;
    wall_zero_count = static_cast<std::int64_t>(timer_get_ticks64()) - std::int64_t{seconds} * 1000;
    // 0 unsets the clock: both readers return 0, and the calls on each second stop.
    wall_is_set = seconds != 0;
}

std::uint32_t timer_wall_seconds() {
    if (!wall_is_set) return 0;
    return static_cast<std::uint32_t>((kernel::now_ms() - wall_zero_ms) / 1000);
}

std::uint32_t timer_wall_seconds_at(std::uint64_t count) {
    if (!wall_is_set) return 0;
    const std::int64_t wall_ms = static_cast<std::int64_t>(count) - wall_zero_count;
    // Takes the count back to the start of its own thousand and rounds there, so all counts of one
    // thousand get the same second. With a zero of -98,750, count 12,345 gives 111,095 - 345 + 500
    // = 111,250 and so 111, as does 12,999.
    const auto within = static_cast<std::int64_t>(count % 1000);
    return static_cast<std::uint32_t>((wall_ms - within + 500) / 1000);
}

int timer_add_tick_callback(void (*function)()) {
    return tick_hooks.add({function});
}

int timer_remove_tick_callback(void (*function)()) {
    // Takes out the first match only; a function added twice needs two removals. 1 means that it
    // wasn't found.
    return tick_hooks.remove([&](const tick_hook &each) { return each.function == function; });
}

int timer_add_second_isr_callback(timer_second_isr function, void *argument) {
    return second_hooks.add({function, argument});
}

int timer_add_second_callback(timer_second_callback function, void *data, std::uintptr_t word,
                              const char *name) {
    // keep_name takes a lock and may allocate; as an argument it is done before add() masks
    // interrupts. The result is 0, 1 for a full table or 2 before the module is initialised.
    return second_callbacks.add({function, data, word, keep_name(name)});
}

int timer_remove_second_callback(timer_second_callback function, void *data) {
    // Function and data identify the entry together; word and name aren't compared.
    return second_callbacks.remove([&](const second_callback &each) {
        return each.function == function && each.data == data;
    });
}

int timer_second_callback_current(std::uintptr_t *word, const char **name) {
    kernel::interrupt_mask masked;
    // Empty between two rounds. During a round either pointer may be null if the caller doesn't
    // want that value.
    if (!current) return -1;
    if (word != nullptr) *word = current->word;
    if (name != nullptr) *name = current->name;
    return 0;
}
