#include "alarms/events/upkeep.h"

#include "alarms/events/database.h"
#include "board/eeprom/eeprom.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "store/realms/realms.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <iterator>
#include <mutex>
#include <utility>
#include <vector>

namespace {

constexpr std::uint32_t hour = 3600;
constexpr std::uint32_t day = 24 * hour;
constexpr std::uint32_t seconds_between_looks = 300;
constexpr std::uint32_t short_gap = 300; // of a recording that only began a new partition
constexpr std::uint32_t around = 10;     // seconds by which pictures may begin late
constexpr int cleaning_hour = 3;

os_event_flags work;

std::mutex erased_lock;
std::vector<time_window> erased;         // what the store has erased since the last look
constexpr std::size_t most_erased = 256; // the night finds the rest

// ---------------------------------------------------------------- what is recorded

// Where an event's pictures may lie.
struct event_span {
    explicit event_span(const event_record &record)
        : begin(std::int64_t{std::min(record.time.seconds, record.event.time)} -
                record.event.pre_seconds - around),
          end(std::int64_t{std::max(record.time.seconds, record.event.time)} +
              record.event.post_seconds + around) {}
    std::int64_t begin, end;
};

// The times of which there are pictures, in order.
class recorded_times {
  public:
    explicit recorded_times(const std::vector<fs_partition_record> &partitions) {
        for (std::size_t i = 0; i < partitions.size(); ++i) {
            const vid_index_entry &entry = partitions[i].entry;
            std::uint32_t end = std::max(entry.start_time, entry.end_time);
            // It isn't known yet how far an interrupted recording reaches.
            if (entry.is_open() && i + 1 < partitions.size())
                end = std::max(end, partitions[i + 1].entry.start_time);
            if (!times_.empty() && entry.start_time <= times_.back().to + short_gap)
                times_.back().to = std::max(times_.back().to, end);
            else
                times_.push_back({entry.start_time, end});
        }
    }

    bool shows(const event_record &record) const {
        const event_span span(record);
        const auto next = std::ranges::partition_point(
            times_, [&](const time_window &each) { return each.to < span.begin; });
        return next != times_.end() && next->from <= span.end;
    }

    // What lies in front of the first pictures and between others, but not the present.
    std::vector<time_window> gaps(std::uint32_t now) const {
        std::vector<time_window> found;
        std::uint32_t from = 0;
        for (const time_window &each : times_) {
            if (each.from > from && !(from <= now && now < each.from))
                found.push_back({from, each.from - 1});
            from = each.to + 1;
        }
        return found;
    }

  private:
    std::vector<time_window> times_;
};

// A drive that is away may hold the pictures of any time.
bool knows_all_video() {
    const auto realms = fs_list_realms();
    return fs_is_initialised() && std::ranges::none_of(realms, [](const fs_realm_record &each) {
               return !each.path.empty() && !each.enabled;
           });
}

// Cards may take turns beside the database's drive: what waits for its archive may lie on the one
// that is out.
bool is_beside_video() {
    const std::string own = "/" + std::string(eeprom_boot.dbasedrive);
    return std::ranges::any_of(fs_list_realms(), [&](const fs_realm_record &each) {
        return !each.path.empty() && stricmp(each.drive, own) != 0;
    });
}

bool may_come_back(const event_record &record) {
    return record.event.archive == EVENT_AWAITS_ARCHIVE &&
           std::uint64_t{record.event.time} + std::uint64_t{dbase_set.days_kept} * day >
               timer_wall_seconds();
}

// ---------------------------------------------------------------- parts of the work

using progress = event_ring::progress;

// Until it is done; others get their turn in between.
template <typename step> void work_through(std::int64_t ticks_between, step one_step) {
    for (int failures = 0;;) {
        progress made = progress::failed;
        {
            const auto database = the_database().lock();
            event_ring *const ring = database->open();
            if (ring == nullptr) return; // whoever opens it again has this go on
            made = one_step(*ring);
            if (made == progress::failed) database->close();
            if (made == progress::done) dbase_show(*ring);
        }
        if (made == progress::done || (made == progress::failed && ++failures == 3)) return;
        OS_SLEEP(made == progress::more ? ticks_between : os_ticks_per_second());
    }
}

template <typename test> void expire(const time_window &window, test may_go) {
    std::uint64_t next = 0;
    std::uint32_t all = 0;
    const bool is_beside = is_beside_video();
    const auto has_gone = [&](const event_record &record) {
        return !(is_beside && may_come_back(record)) && may_go(record);
    };
    work_through(1, [&](event_ring &ring) {
        std::uint32_t expired = 0;
        const progress made = ring.expire(window, has_gone, &next, &expired);
        all += expired;
        return made;
    });
    if (all != 0)
        log_printf(LOG_DEBUG, "DATABASE2: dbase_expire_entries, expired %u entries from %u to %u\n",
                   all, window.from, window.to);
}

// Those that have something between the times, with their neighbours, in order.
std::vector<fs_partition_record> partitions_around(std::int64_t from, std::int64_t to) {
    std::vector<fs_partition_record> found;
    for (const rec_domain domain : {REC_DOMAIN_PRIMARY, REC_DOMAIN_SECONDARY})
        std::ranges::move(fs_find_partitions_around(domain, static_cast<std::uint32_t>(from),
                                                    static_cast<std::uint32_t>(to)),
                          std::back_inserter(found));
    std::ranges::sort(found, {},
                      [](const fs_partition_record &each) { return each.entry.start_time; });
    return found;
}

void expire_erased() {
    std::vector<time_window> windows;
    {
        const std::lock_guard hold(erased_lock);
        windows.swap(erased);
    }
    if (windows.empty() || dbase_set.never_expires != 0 || !knows_all_video()) return;
    dbase_learn_times();
    // A full store erases something each minute, and has far more than lies around that. Events
    // that reach further wait for the night.
    std::int64_t from = windows.front().from;
    std::int64_t to = windows.front().to;
    for (const time_window &each : windows) {
        from = std::min<std::int64_t>(from, each.from);
        to = std::max<std::int64_t>(to, each.to);
    }
    from = std::max<std::int64_t>(from - day, 0);
    to = std::min<std::int64_t>(to + day, ~0U);
    const recorded_times recorded(partitions_around(from, to));
    for (const time_window &each : windows)
        expire(each, [&](const event_record &record) {
            const event_span span(record);
            return span.begin >= from && span.end <= to && !recorded.shows(record);
        });
}

// Whether the clock has gone for a day without a leap: a wrong date must not cost the events.
bool is_clock_steady() {
    static std::uint32_t expected = 0;
    static std::uint64_t steady_since = 0;
    static std::uint64_t last_look = 0;
    const std::uint64_t up = timer_get_ticks64() / 1000;
    const std::uint32_t now = timer_wall_seconds();
    expected += static_cast<std::uint32_t>(up - std::exchange(last_look, up));
    if (std::max(now, expected) - std::min(now, expected) > hour) steady_since = up;
    expected = now;
    return up - steady_since >= day;
}

void expire_unrecorded(bool is_steady) {
    if (dbase_set.never_expires != 0 || !knows_all_video()) return;
    const std::uint32_t now = timer_wall_seconds();
    const auto partitions = fs_find_partitions(REC_DOMAIN_ALL, 0, ~0U);
    dbase_learn_times();
    if (partitions.empty()) {
        const std::uint64_t kept = std::uint64_t{dbase_set.days_kept} * day;
        if (!is_steady || kept >= now) return;
        log_printf(LOG_DEBUG, "DATABASE2: no video, use time limit expiry %u days\n",
                   dbase_set.days_kept.load());
        expire({0, now - static_cast<std::uint32_t>(kept)},
               [](const event_record &) { return true; });
        return;
    }
    const recorded_times recorded(partitions);
    for (const time_window &each : recorded.gaps(now))
        expire(each, [&](const event_record &record) { return !recorded.shows(record); });
}

void clean(bool is_steady) {
    log_printf(LOG_DEBUG, "DATABASE2: database_cleanup_task, starting cleanup\n");
    const std::uint32_t begin = timer_wall_seconds();
    expire_unrecorded(is_steady);
    work_through(2, [](event_ring &ring) { return ring.clean_up(); });
    log_printf(LOG_DEBUG, "DATABASE2: database_cleanup_task, completed cleanup, %u seconds\n",
               timer_wall_seconds() - begin);
}

// Once a night.
bool is_time_to_clean() {
    static std::int64_t last_day = -1;
    const std::int64_t local = std::int64_t{timer_wall_seconds()} + sys_utc_offset();
    if (local % day / hour != cleaning_hour) return false;
    return std::exchange(last_day, local / day) != local / day;
}

void upkeep_task(std::intptr_t, void *) {
    for (;;) {
        std::uint32_t wanted = 0;
        if (OS_EVENT_FLAG_TIMEDWAIT(&work, ~0U, OS_EVENT_ANY | OS_EVENT_CONSUME, &wanted,
                                    std::int64_t{seconds_between_looks} * os_ticks_per_second()) !=
            0)
            wanted = 0;
        const bool is_steady = is_clock_steady();
        if ((wanted & UPKEEP_RESET) != 0) dbase_reset_all();
        if ((wanted & UPKEEP_GROW) != 0)
            work_through(1, [](event_ring &ring) { return ring.grow(); });
        if ((wanted & UPKEEP_ERASED) != 0) expire_erased();
        if ((wanted & UPKEEP_CLEAN) != 0 || is_time_to_clean()) clean(is_steady);
    }
}

} // namespace

void upkeep_start() {
    OS_EVENT_FLAG_CREATE(&work, "DBCLEAN");
    fs_erase_listener_add([](const fs_erased &what) {
        if (what.end_time <= what.start_time) return;
        {
            const std::lock_guard hold(erased_lock);
            if (erased.size() == most_erased) return;
            erased.push_back({what.start_time, what.end_time - 1});
        }
        upkeep_wake(UPKEEP_ERASED);
    });
    create_task("dbaseCLN", upkeep_task, 0, nullptr, 0x4000, 10);
}

void upkeep_wake(upkeep_work wanted) {
    os_event_flag_set(&work, wanted, OS_EVENT_OR);
}
