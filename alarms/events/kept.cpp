// Events of alarms: "DBLATE" stores them. Those that the drive doesn't take wait until it does, and
// so does what becomes of them meanwhile.
#include "alarms/events/database.h"

#include "alarms/events/events.h"
#include "alarms/telling/telling.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/servant/servant.h"
#include "runtime/sync/guarded.h"
#include "runtime/sync/sync.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "store/search/search.h"
#include "sysvars/core/core.h"
#include "sysvars/errlog/errlog.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <utility>
#include <vector>

#include <sys/random.h>

struct kept_event {
    db_event event;            // with all that is known of it
    std::uint64_t id = 0;      // once it is stored
    db_event end;              // what changes then
    bool is_told = false;      // that it waits for the drive
    std::uint64_t begin = 0;   // of one that goes on; milliseconds since the start
    bool has_followed = false; // the clock, when that was set
    record_place tried = {};   // as event_to_store has it
};

namespace {

// Those of tills and of syslog, which may come by the thousand, take no alarm's place.
bool is_alarm(const db_event &event) {
    return event.type != EVENT_KEYWORD && event.type != EVENT_SYSTEM;
}
constexpr std::size_t most_alarms = 500;
constexpr std::size_t most_others = 2000;

os_sem news;
std::atomic<bool> has_started{false};

os_guarded<std::deque<kept_event_ptr>> &waiting() {
    static os_guarded<std::deque<kept_event_ptr>> all("late events");
    return all;
}

void store_soon(std::deque<kept_event_ptr> &all, const kept_event_ptr &kept) {
    if (std::ranges::count(all, kept) != 0) return;
    const bool alarm = is_alarm(kept->event);
    const auto alike = std::ranges::count_if(
        all, [alarm](const kept_event_ptr &each) { return is_alarm(each->event) == alarm; });
    if (static_cast<std::size_t>(alike) >= (alarm ? most_alarms : most_others))
        return errlog_printf("The event \"%s\" couldn't be stored", kept->event.name.c_str());
    all.push_back(kept);
    if (has_started) os_sem_post(&news);
}

// What has become longer waits for its archive again.
void change(std::deque<kept_event_ptr> &all, const kept_event_ptr &kept, const db_event &end) {
    constexpr std::uint32_t hour = 3600;
    const db_event &event = kept->event;
    kept->end = end;
    if (event.archive == EVENT_AWAITS_ARCHIVE && end.post_seconds > event.post_seconds &&
        end.post_seconds <= hour)
        kept->end.archive = EVENT_AWAITS_ARCHIVE;
    dbase_merge(kept->event, kept->end, false);
    store_soon(all, kept);
}

std::vector<std::weak_ptr<kept_event>> going_on; // guarded by the lock of those that wait

// An event that goes on when the clock is set ends by the old time, and goes on as another one by
// the new: a power cut may come before its end. False when none goes on.
bool follow_clock() {
    const auto all = waiting().lock();
    std::erase_if(going_on, [](const std::weak_ptr<kept_event> &each) {
        const kept_event_ptr kept = each.lock();
        return kept == nullptr || kept->event.run == 0;
    });
    for (const std::weak_ptr<kept_event> &each : going_on) {
        const kept_event_ptr kept = each.lock();
        if (kept == nullptr) continue;
        const std::uint32_t begun = alarm_begin(kept->event.time, kept->begin);
        if (begun == kept->event.time) continue;
        const auto before = std::make_shared<kept_event>(*kept);
        std::erase(*all, kept);
        db_event end = before->end; // the drive may not have it yet
        const auto lasted = static_cast<std::uint32_t>((timer_get_ticks64() - kept->begin) / 1000);
        end.post_seconds = std::max(before->event.post_seconds, lasted);
        end.status = EVENT_INITIALISED | EVENT_CLOSED;
        change(*all, before, end);
        kept->id = 0;
        kept->tried = {};
        kept->end = {};
        kept->has_followed = true;
        kept->event.time = begun;
        kept->event.pre_seconds = 0;
        store_soon(*all, kept);
    }
    return !going_on.empty();
}

// All that wait, at once: a slow card takes no longer for thirty alarms than for one. False when
// some go on, or go on waiting.
bool store_waiting() {
    static os_mutex turn("keep events"); // they keep their order; before the others' lock
    const os_mutex_guard hold(turn);
    const bool goes_on = follow_clock();
    std::deque<kept_event_ptr> taken;
    std::vector<event_to_store> wanted;
    {
        const auto all = waiting().lock();
        taken.swap(*all);
        for (const kept_event_ptr &each : taken)
            wanted.push_back({each->id, each->event, each->end, each->tried});
    }
    const bool is_done = taken.empty() || dbase_store_together(wanted);
    const auto all = waiting().lock();
    for (std::size_t i = taken.size(); i-- != 0;) {
        taken[i]->tried = wanted[i].tried;
        taken[i]->id = wanted[i].id;
        if (is_done) continue;
        std::erase(*all, taken[i]); // its end may have come meanwhile
        all->push_front(taken[i]);
        if (!std::exchange(taken[i]->is_told, true))
            errlog_printf("The event \"%s\" waits for the drive", taken[i]->event.name.c_str());
    }
    return is_done && !goes_on;
}

struct {
    std::uint32_t number = 0; // no other one has it
    std::uint64_t begin = 0;  // in milliseconds
    bool has_ended_earlier = false;
} this_run;

// Of little more than the hour behind `from`, so that it tells which events were longer: where the
// clock was set since, others have later ones.
std::uint32_t last_picture(std::uint32_t from, std::uint32_t before) {
    constexpr std::uint32_t hour = 3600;
    constexpr std::uint32_t minute = 60;
    before = std::min(before, from + hour + minute);
    std::uint32_t latest = from;
    for (const fs_partition_record &each : fs_find_partitions(REC_DOMAIN_ALL, from, before - 1)) {
        if (!each.entry.is_open() && each.entry.end_time < before) {
            latest = std::max(latest, each.entry.end_time);
            continue;
        }
        const auto records = fs_list_records(each.id.realm, each.id.file); // it went on since
        for (const fs_record_info &record : records.value_or(std::vector<fs_record_info>()))
            if (record.seconds < before) latest = std::max(latest, record.seconds);
    }
    return latest;
}

void run(std::intptr_t, void *) {
    constexpr int seconds_between_tries = 10;
    for (;;) {
        if (store_waiting())
            OS_SEM_WAIT(&news);
        else
            os_sem_timedwait(&news, seconds_between_tries * os_ticks_per_second());
        while (os_sem_trywait(&news) == 0) continue;
    }
}

} // namespace

kept_event_ptr dbase_keep_event(const db_event &event) {
    const auto kept = std::make_shared<kept_event>(kept_event{.event = event, .id = 0, .end = {}});
    if (event.time == 0) {
        kept->event.time = timer_wall_seconds();
        kept->event.utc_offset = sys_utc_offset();
    }
    const auto all = waiting().lock();
    if (event.status == EVENT_INITIALISED) {
        const std::uint64_t now = timer_get_ticks64();
        const std::uint64_t age = std::uint64_t{timer_wall_seconds() - kept->event.time} * 1000;
        kept->begin = now - (age <= now ? age : 0); // else the clock was set since
        kept->event.run = this_run.number;
        going_on.push_back(kept);
    }
    store_soon(*all, kept);
    return kept;
}

void dbase_change_event(const kept_event_ptr &kept, const db_event &event) {
    change(*waiting().lock(), kept, event);
}

void dbase_end_event(const kept_event_ptr &kept, std::uint32_t begun, const db_event &end) {
    constexpr std::uint32_t hour = 3600;
    constexpr std::uint32_t minute = 60;
    db_event again;
    std::uint64_t id = 0;
    {
        const auto all = waiting().lock();
        change(*all, kept, end);
        const std::uint32_t time = kept->event.time;
        if (kept->has_followed) begun = alarm_begin(time, kept->begin);
        if (std::max(begun, time) - std::min(begun, time) <= minute) return;
        again = kept->event;
        id = kept->id;
    }
    stored_event first;
    if (end.post_seconds > hour && dbase_read_event(id, &first) != 0 &&
        first.event.archive != EVENT_AWAITS_ARCHIVE)
        again.archive = 0;
    again.time = begun;
    again.pre_seconds = 0;
    dbase_keep_event(again);
}

void dbase_end_interrupted() {
    constexpr std::size_t most = 1000;
    if (this_run.has_ended_earlier) return;
    const auto events = dbase_read_events({.newest_first = true}, most);
    this_run.has_ended_earlier = !events.empty();
    std::uint32_t next_start =
        timer_wall_seconds() -
        static_cast<std::uint32_t>((timer_get_ticks64() - this_run.begin) / 1000);
    for (const stored_event &each : events) {
        const db_event &event = each.event;
        // An engine that starts may take the power away again before this was done.
        if (event.type == EVENT_SYSTEM && event.name == start_event) next_start = event.time;
        if (event.run == 0 || event.run == this_run.number) continue;
        // A clock that has lost its time meanwhile tells nothing.
        const std::uint32_t before = next_start > event.time ? next_start : ~0U;
        const auto kept =
            std::make_shared<kept_event>(kept_event{.event = event, .id = each.id, .end = {}});
        kept->event.archive = event.archive != 0 ? EVENT_AWAITS_ARCHIVE : 0;
        db_event end;
        end.post_seconds =
            std::max(event.post_seconds, last_picture(event.time, before) - event.time);
        end.status = EVENT_INITIALISED | EVENT_CLOSED;
        dbase_end_event(kept, event.time, end);
    }
}

void dbase_note_start() {
    std::uint32_t number = 0;
    static_cast<void>(getrandom(&number, sizeof number, 0));
    this_run = {.number = number | 1, .begin = timer_get_ticks64()};
}

void kept_events_start() {
    OS_SEM_CREATE(&news, "dbase late", 0);
    has_started = true;
    create_task("DBLATE", run, 0, nullptr, 0x4000, 10);
    // Who puts a card back may restart the unit at once.
    shutdown_hook_add([](std::intptr_t value) {
        store_waiting();
        return value;
    });
}
