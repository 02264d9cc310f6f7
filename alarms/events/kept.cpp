// Events of alarms: those that the drive doesn't take wait until it does, and so does what becomes
// of them meanwhile.
#include "alarms/events/database.h"

#include "alarms/events/events.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/servant/servant.h"
#include "runtime/sync/guarded.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"
#include "sysvars/errlog/errlog.h"

#include <algorithm>
#include <deque>

struct kept_event {
    db_event event;       // with all that is known of it
    std::uint64_t id = 0; // once it is stored
    db_event end;         // what changes then
};

namespace {

constexpr std::size_t most_waiting = 500;
constexpr int no_event = -1;
constexpr int no_drive = -2;

// Held while one of them is stored, so that they keep their order. Before the database's lock.
os_guarded<std::deque<kept_event_ptr>> &waiting() {
    static os_guarded<std::deque<kept_event_ptr>> all("late events");
    return all;
}

// Each database has ids of its own.
bool is_on_another_card(std::uint64_t id) {
    const auto latest = dbase_read_events({.newest_first = true}, 1);
    return !latest.empty() && latest[0].id >> 32 != id >> 32;
}

// True also when there is nothing left to do for it. On a card that was put in meanwhile the rest
// of the alarm is an event, too.
bool store(kept_event &kept) {
    if (kept.id != 0) {
        const int updated = dbase_update_event(kept.id, kept.end);
        if (updated != no_event || !is_on_another_card(kept.id)) return updated != no_drive;
    }
    kept.id = dbase_add_event(kept.event);
    return kept.id != 0;
}

void store_or_wait(std::deque<kept_event_ptr> &all, const kept_event_ptr &kept) {
    if (std::ranges::count(all, kept) != 0 || (all.empty() && store(*kept))) return;
    const bool has_room = all.size() < most_waiting;
    if (has_room) all.push_back(kept);
    errlog_printf("The event \"%s\" %s", kept->event.name.c_str(),
                  has_room ? "waits for the drive" : "couldn't be stored");
}

void store_waiting() {
    for (bool goes_on = true; goes_on;) { // others get their turn in between
        const auto all = waiting().lock();
        goes_on = !all->empty() && store(*all->front());
        if (goes_on) all->pop_front();
    }
}

void run(std::intptr_t, void *) {
    constexpr int seconds_between_tries = 10;
    for (;;) {
        OS_SLEEP(seconds_between_tries * os_ticks_per_second());
        store_waiting();
    }
}

} // namespace

kept_event_ptr dbase_keep_event(const db_event &event) {
    const auto kept = std::make_shared<kept_event>(kept_event{.event = event, .id = 0, .end = {}});
    if (event.time == 0) {
        kept->event.time = timer_wall_seconds();
        kept->event.utc_offset = sys_utc_offset();
    }
    store_or_wait(*waiting().lock(), kept);
    return kept;
}

void dbase_end_event(const kept_event_ptr &kept, std::uint32_t begun, const db_event &end) {
    constexpr std::uint32_t hour = 3600;
    db_event again;
    {
        const auto all = waiting().lock();
        db_event &event = kept->event;
        kept->end = end;
        if (event.archive == EVENT_AWAITS_ARCHIVE && end.post_seconds > event.post_seconds &&
            end.post_seconds <= hour)
            kept->end.archive = EVENT_AWAITS_ARCHIVE;
        dbase_merge(event, kept->end, false);
        store_or_wait(*all, kept);
        if (begun == event.time) return;
        again = event;
        stored_event first;
        if (end.post_seconds > hour && dbase_read_event(kept->id, &first) != 0 &&
            first.event.archive != EVENT_AWAITS_ARCHIVE)
            again.archive = 0;
    }
    again.time = begun;
    again.pre_seconds = 0;
    dbase_keep_event(again);
}

void kept_events_start() {
    create_task("DBLATE", run, 0, nullptr, 0x4000, 10);
    // Who puts a card back may restart the unit at once.
    shutdown_hook_add([](std::intptr_t value) {
        store_waiting();
        return value;
    });
}
