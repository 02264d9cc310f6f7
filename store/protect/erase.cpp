// Erasing: one partition on request, and by a task whatever has become too old.
#include "store/protect/internal.h"

#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "store/protect/protect.h"
#include "store/realms/settings.h"
#include "sysvars/clock/clock.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace {

constexpr std::int64_t hour = 3600;
constexpr std::uint32_t day = 86400;

os_sem &something_changed() {
    static os_sem *const wake = [] {
        auto *const made = new os_sem;
        OS_SEM_CREATE(made, "e_time", 0);
        return made;
    }();
    return *wake;
}

// The partition's header goes before its line, so that no power cut brings the video back.
int clear_header(const std::string &path) {
    int status = 0;
    const auto file = partition_file::open(path, posix::RDWR, &status);
    if (file == nullptr) return status;
    constexpr std::array<std::uint8_t, 4096> nothing{};
    status = file->write(0, nothing);
    return status == 0 ? file->flush() : status;
}

std::uint32_t uptime() {
    return static_cast<std::uint32_t>(kernel::now_ms() / 1000);
}

// While the unit was off, or just before: after a long gap nothing is sure for a day, neither the
// clock nor what it has recorded since.
store_data::clock_leap leap_before_start(store_data &store, std::uint32_t now) {
    const auto &list = store.list(REC_DOMAIN_PRIMARY);
    std::uint32_t next = now;
    for (auto each = list.rbegin(); each != list.rend() && each->start_time != 0; ++each) {
        if (each->start_time > now) continue; // the clock was ahead
        const std::uint32_t end = std::min(store.find(each->id)->entry.end_time, next);
        if (next - end > fs_long_gap) return {end, next, uptime()};
        next = each->start_time;
        if (now - next > day) break;
    }
    return {};
}

std::uint32_t moved(std::uint32_t expiry, std::int64_t step) {
    const auto time = static_cast<std::uint32_t>(
        std::clamp<std::int64_t>(expiry + step, VID_RESERVED + 1, ~std::uint32_t{0}));
    return time == VID_PROTECTED_FOR_EVER ? time + 1 : time;
}

// When the last recording ended, whatever times others bear from while the clock was ahead.
std::uint32_t last_recorded(store_data &store) {
    std::pair<overwrite_order, std::uint32_t> last;
    for (const tlist_entry &each : store.list(REC_DOMAIN_PRIMARY))
        last = std::max(last, {store.order_of(each), store.find(each.id)->entry.end_time});
    return last.second;
}

// Whether the unit may have started then, by the clock as it is now: up to a week after it was
// last on, if that may be an hour wrong, or about when it seemed to start. A clock that had
// nothing to go by may be set right after a longer time, but also to a mistyped year.
bool is_credible(const store_data &store, std::int64_t start) {
    const std::int64_t last = store.start.last_on;
    if (last == 0) return clock_is_told(); // the card came later
    const bool is_told = store.start.time < last - hour && clock_is_told();
    return (start >= last - hour && (start <= last + fs_long_gap || is_told)) ||
           std::abs(start - store.start.time) < day;
}

// The clock was set, at a time that it calls `left`, to `now`. Protection keeps the time that is
// left: its ends move with the clock. Those that the unit found when it started are right as they
// were while that start is credible; else they move as if the unit hadn't been off at all. What is
// over only since the clock has leapt ahead, maybe before an earlier start, hasn't moved with it.
void move_protection(store_data &store, std::uint32_t left, std::uint32_t now) {
    const std::int64_t step = std::int64_t{now} - left;
    const std::int64_t start = std::int64_t{now} - (uptime() - store.start.uptime);
    const bool is_as_found = is_credible(store, start);
    const std::int64_t found_step = start - std::exchange(store.start.believed, start);
    const std::uint32_t leapt_from = store.leap.from + (uptime() - store.leap.uptime);
    const auto end_now = [&](std::uint32_t expiry, std::uint32_t found) {
        if (expiry <= VID_RESERVED || expiry == VID_PROTECTED_FOR_EVER) return expiry;
        const bool is_doubtful = found > leapt_from && found <= store.leap.to;
        const std::uint32_t end = found == 0                   ? moved(expiry, step)
                                  : is_as_found || is_doubtful ? found
                                                               : moved(expiry, found_step);
        return std::max(expiry, end) > now ? end : expiry; // what is over needs no new line
    };
    for (const tlist_entry &each : store.list(REC_DOMAIN_PRIMARY)) {
        fs_partition &partition = *store.find(each.id);
        const std::uint32_t expiry = end_now(partition.entry.expiry_time, partition.found_expiry);
        if (expiry == partition.entry.expiry_time) continue;
        partition.moved_from = std::exchange(partition.entry.expiry_time, expiry);
        if (store.realm_of(each.id)->can_be_written()) store.redated.push_back(each.id);
    }
    for (auto &[recording, each] : store.away)
        each.expiry = end_now(each.expiry, each.found_expiry);
    for (store_data::protection &each : store.protections) {
        if (each.expiry != VID_PROTECTED_FOR_EVER) each.expiry = moved(each.expiry, step);
        if (step > 0) each.end = moved(each.end, step); // else some may come late
    }
    fs_protection_changed(); // the task that it wakes stores the lines
}

bool is_set(std::int64_t step) {
    return std::abs(step) > fs_clock_correction;
}

// A power cut may follow: the next start knows the ends of protection only from their lines.
void watch_clock(std::uint32_t seconds, void *) {
    static std::int64_t begin = 0;
    if (fs_clock_was_set(seconds, begin)) fs_protection_changed();
}

std::vector<fs_partition_id> older_than(std::uint64_t age, rec_domain domain) {
    std::vector<fs_partition_id> found;
    const store_state store;
    const std::uint32_t now = fs_judging_time(*store);
    for (const tlist_entry &each : store->list(domain)) {
        if (each.start_time + age >= now) break;
        if (each.start_time != 0 && store->realm_of(each.id)->can_be_written())
            found.push_back(each.id);
    }
    return found;
}

void erase_older(std::uint64_t age, rec_domain domain, bool force) {
    if (age == 0) return;
    int count = 0;
    for (const fs_partition_id &each : older_than(age, domain))
        if (fs_erase_partition(each, force) == FS_ERASED) ++count;
    if (count != 0) log_printf(LOG_DEBUG, "FSIMAGEP: %d partitions invalidated\n", count);
}

// A large store has many: others write theirs in between.
void store_lines(const std::vector<fs_partition_id> &lines) {
    constexpr std::size_t at_once = 500;
    for (std::size_t i = 0; i < lines.size(); i += at_once) {
        const auto first = lines.begin() + static_cast<std::ptrdiff_t>(i);
        const auto count = static_cast<std::ptrdiff_t>(std::min(at_once, lines.size() - i));
        control_store({first, first + count});
    }
}

// After the clock was set back the lines of older partitions tell it.
void store_set_back(rec_domain domain) {
    std::vector<fs_partition_id> lines;
    {
        const store_state store;
        if (!std::exchange(store->tells_set_back[static_cast<std::size_t>(domain)], false)) return;
        for (const tlist_entry &each : store->list(domain))
            if (store->find(each.id)->entry.set_backs != 0 &&
                store->find(each.id)->growing == nullptr &&
                store->realm_of(each.id)->can_be_written())
                lines.push_back(each.id);
    }
    store_lines(lines);
}

void bg_erase_task(std::intptr_t, void *) {
    constexpr std::int64_t pause = 12'000;
    std::uint32_t last_day = 0;
    for (;;) {
        fs_count_protected();
        // The store's state must be free again while the lines are written.
        const std::vector<fs_partition_id> redated = std::exchange(store_state()->redated, {});
        store_lines(redated);
        const std::uint32_t today = fs_judging_time(*store_state()) / day;
        const bool is_new_day = std::exchange(last_day, today) != today;
        for (const rec_domain domain : {REC_DOMAIN_PRIMARY, REC_DOMAIN_SECONDARY}) {
            store_set_back(domain);
            if (is_new_day) erase_older(std::uint64_t{store_set.max_video_age} * day, domain, true);
            erase_older(store_set.unprotected_video_age, domain, false);
        }
        os_sem_timedwait(&something_changed(), pause);
        while (os_sem_trywait(&something_changed()) == 0) {
        }
    }
}

} // namespace

int fs_erase_partition(fs_partition_id partition, bool force) {
    std::string path;
    fs_erased erased{partition, 0, 0};
    {
        const store_state store;
        fs_partition *const found = store->find(partition);
        if (found == nullptr) return FS_ERASE_FAILED;
        if (found->growing != nullptr || found->entry.expiry_time == VID_RESERVED ||
            !store->realm_of(partition)->can_be_written() ||
            (!force && present_protection(*store).keeps(found->entry)))
            return FS_ERASE_PROTECTED;
        erased.start_time = found->entry.start_time;
        erased.end_time = found->entry.end_time;
        store->forget(*found);
        found->use = partition_use::taken;
        store->move_in_list(partition, erased.start_time);
        path = store->realm_of(partition)->file_path(partition.file);
    }
    fs_tell_erased(erased);
    int status = clear_header(path);
    if (status == 0) status = control_store({partition});
    const store_state store;
    if (fs_partition *const found = store->find(partition)) found->use = partition_use::idle;
    return status == 0 ? FS_ERASED : FS_ERASE_FAILED;
}

bool fs_clock_was_set(std::uint32_t seconds, std::int64_t &begin) {
    const std::int64_t now = std::int64_t{seconds} - uptime();
    return is_set(now - std::exchange(begin, now));
}

void fs_protection_changed() {
    os_sem_post(&something_changed());
}

std::uint32_t fs_judging_time(store_data &store) {
    constexpr std::uint32_t believed = 3600; // at once
    const std::uint32_t now = timer_wall_seconds();
    const std::uint32_t up = uptime();
    store_data::clock_leap &leap = store.leap;
    const auto last = std::exchange(store.clock, {now, up});
    const std::uint32_t expected = last.time + (up - last.uptime);
    if (last.time != 0 && is_set(std::int64_t{now} - expected)) {
        move_protection(store, expected, now);
        if (leap.to != 0)
            leap.to = std::max(leap.to, now); // it leaps again
        else if (now > expected)
            leap = {expected, now, up};
    }
    const std::uint32_t judged = leap.from + (up - leap.uptime);
    if (leap.to != 0 && (up - leap.uptime > day || now <= judged + believed)) leap = {};
    return leap.to != 0 ? judged : now;
}

present_protection::present_protection(store_data &store)
    : judged_(fs_judging_time(store)), now_(timer_wall_seconds()),
      leapt_to_(store.keeps_doubtful ? store.leap.to : 0) {}

std::uint32_t fs_longest_partition() {
    constexpr std::uint64_t parts = 10; // of the shorter age limit
    constexpr std::uint64_t shortest = 60;
    std::uint64_t limit = ~std::uint32_t{0};
    for (const std::uint64_t age : {std::uint64_t{store_set.max_video_age} * day,
                                    std::uint64_t{store_set.unprotected_video_age}})
        if (age != 0) limit = std::min(limit, std::max(age / parts, shortest));
    return static_cast<std::uint32_t>(limit);
}

void fs_take_clock(store_data &store) {
    const std::uint32_t now = timer_wall_seconds();
    store.clock = {now, uptime()};
    store.leap = leap_before_start(store, now);
    const std::uint32_t last = clock_last_on() != 0 ? clock_last_on() : last_recorded(store);
    const std::uint32_t told = clock_is_set() ? now : 0; // it had nothing to go by
    const bool is_believed = last == 0 || (told + hour >= last && told <= last + fs_long_gap);
    store.start = {last, told, is_believed ? now : last, uptime()};
}

void fs_protect_start() {
    fs_take_clock(*store_state());
    timer_add_second_callback(watch_clock, nullptr, 0, "store clock");
    create_task("bg_erase", bg_erase_task, 0, nullptr, 0x4000, 10);
}
