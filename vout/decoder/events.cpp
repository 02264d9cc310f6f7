// The task "DEC_EVENTS": it does what completions and callbacks of settings can't, because it may
// wait.
#include "vout/decoder/internal.h"

#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"

#include <deque>
#include <utility>

namespace decoder {

namespace {

// Collects events from other tasks and works them off in one task of its own. A post adds a
// failure or sets a bit in one shared list, under that list's lock, and then raises a semaphore.
// The task takes the whole list at once and serves it without the lock, so posting goes on while
// it waits for the monitor or for a channel's record. start_events() creates the semaphore, so it
// comes before the first post.
struct camera_failure {
    int channel;
    int segment;
    int camera;
    std::uint32_t serial;
};

constexpr std::uint32_t private_areas_bit = 1;
constexpr std::uint32_t texts_bit = 2;

struct event_list {
    std::deque<camera_failure> failures;
    std::uint32_t changes = 0;
};

// Made on first use and left allocated, so no destructor takes it from a task that still runs.
os_guarded<event_list> &events() {
    static auto &only = *new os_guarded<event_list>("DEC_EVENTS");
    return only;
}

os_sem &wake() {
    static auto &only = *new os_sem;
    return only;
}

std::atomic<void (*)(int channel, int segment, int camera)> camfail_hook{nullptr};

void report(const camera_failure &each) {
    // The segment may show something else by now, or the camera again.
    if (!is_current(each.channel, each.segment, each.serial) ||
        !has_failed(each.channel, each.segment))
        return;
    log_printf(LOG_DEBUG, "DECODER: camfail for %d,%d cam %d\n", each.channel, each.segment,
               each.camera);
    // Loaded once, so the pointer that is tested is the one that is called, even if the hook is
    // changed in between.
    if (const auto hook = camfail_hook.load()) hook(each.channel, each.segment, each.camera);
}

void serve(std::intptr_t, void *) {
    for (;;) {
        OS_SEM_WAIT(&wake());
        // Leaves an empty list behind. Three posts before the task runs are all taken in the first
        // pass, and the two wakes left over find nothing to do.
        const event_list now = std::exchange(*events().lock(), {});
        for (int channel = 0; channel < vout_framestores && now.changes != 0; ++channel) {
            if ((now.changes & private_areas_bit) != 0) update_private_areas(channel);
            if ((now.changes & texts_bit) == 0) continue;
            if (channel == 0) wait_for_pictures(channel); // the texts are the first monitor's
            update_live(channel);
        }
        for (const camera_failure &each : now.failures) report(each);
    }
}

void post_change(std::uint32_t bit) {
    // Posts of the same kind merge until the task takes the list, while failures are kept one by
    // one.
    events().lock()->changes |= bit;
    os_sem_post(&wake());
}

} // namespace

void start_events() {
    // Runs once, however often start_events() is called, so there is one task and one timer
    // callback.
    static const bool started = [] {
        constexpr std::size_t stack_size = 0x4000;
        // Comes before the timer and the task, since both use it.
        OS_SEM_CREATE(&wake(), "DEC_EVENTS", 0);
        // Live pictures carry the time.
        timer_add_second_callback([](std::uint32_t, void *) { post_texts_changed(); }, nullptr, 0,
                                  "decoder");
        return create_task("DEC_EVENTS", serve, 0, nullptr, stack_size, 9) != nullptr;
    }();
    if (!started) log_printf(LOG_ERROR, "DECODER: the task for events can't be had\n");
}

void post_camera_failure(int channel, int segment, int camera, std::uint32_t serial) {
    events().lock()->failures.push_back({channel, segment, camera, serial});
    os_sem_post(&wake());
}

void post_private_areas_changed() {
    post_change(private_areas_bit);
}

void post_texts_changed() {
    post_change(texts_bit);
}

} // namespace decoder

void decoder_set_camfail_hook(void (*hook)(int channel, int segment, int camera)) {
    decoder::camfail_hook = hook;
}
