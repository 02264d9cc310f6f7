/*
 * Keeps the reports that wait for a centre in one locked list and mirrors it in a file, so that
 * they outlast a restart. lists_add appends, lists_due hands out copies in batches, and a
 * delivered report stays listed until lists_confirm gets its number back. What alters the list
 * sets is_changed and calls wake; lists_save writes only when that flag is set. On the unit's own
 * drive a save first goes through lists_load, since the file may hold reports that memory lacks.
 * Files are read and written without the lock, so that lists_add needn't wait for a slow drive.
 */
#include "alarms/reporting/internal.h"

#include "alarms/reporting/reporting.h"
#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "runtime/timers/timers.h"
#include "sysvars/forms/forms.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <deque>
#include <optional>

namespace reporting {

namespace {

constexpr std::size_t most_waiting = 500;
constexpr std::size_t most_at_once = 32;
constexpr const char *file = "reports.dat";
// On another unit's card, which still has to deliver its own reports. At home it forgets visits.
constexpr const char *visits = "visits";
// Named after the unit, so the reports of several visitors can lie side by side on one card.
std::string file_of_visit() {
    return std::string(visits) + "/" + own_name() + ".dat";
}
constexpr std::string_view mark = "REPORT ";

struct report_lists {
    std::deque<waiting_report> reports;
    std::uint64_t numbers = 0;
    bool is_changed = false;
    bool is_loaded = false;
    // What the file held when it was last read or written. None: the drive may still bring one.
    std::optional<std::string> stored;
};
os_guarded<report_lists> &lists() {
    static os_guarded<report_lists> all("alarm reports");
    return all;
}

// The caller holds the lock. Each report gets a fresh number here, even one read back from the
// file, so numbers rise along the list and aren't reused.
void add(report_lists &all, waiting_report report) {
    if (all.reports.size() == most_waiting) {
        log_printf(LOG_ERROR, "ALM_DIAL: %zu reports wait for a centre, the oldest is dropped\n",
                   most_waiting);
        all.reports.pop_front();
    }
    report.number = ++all.numbers;
    all.reports.push_back(std::move(report));
    all.is_changed = true;
}

} // namespace

void lists_add(std::string text, std::uint32_t hold_seconds, bool is_leaving) {
    waiting_report report;
    report.is_leaving = is_leaving;
    report.text = std::move(text);
    if (hold_seconds != 0)
        report.held_until = timer_get_ticks64() + std::uint64_t{hold_seconds} * 1000;
    add(*lists().lock(), std::move(report));
    wake();
}

void lists_release() {
    {
        const auto all = lists().lock();
        // Whether a report is held is part of the file, so ending a hold calls for a new save.
        for (waiting_report &each : all->reports)
            if (std::exchange(each.held_until, 0) != 0) all->is_changed = true;
    }
    wake();
}

// Removes only what is still held. A report whose time has run out counts as due, by the same
// comparison as in lists_due, and stays.
void lists_forget_entry() {
    const std::uint64_t now = timer_get_ticks64();
    const auto all = lists().lock();
    const auto is_expected = [now](const waiting_report &each) { return each.held_until > now; };
    if (std::erase_if(all->reports, is_expected) == 0) return;
    all->is_changed = true;
    wake();
}

void lists_clear() {
    const auto all = lists().lock();
    all->reports.clear();
    all->is_changed = true;
    wake();
}

// The pointers in `ready` lead into the list, so the lock is kept until the copies are made.
// `next` is the earliest end of a hold, or the largest value if nothing is held; it is set even
// when no batch is returned.
std::vector<waiting_report> lists_due(std::uint64_t *next, bool repeat) {
    const std::uint64_t now = timer_get_ticks64();
    *next = ~std::uint64_t{0};
    const auto all = lists().lock();
    std::vector<waiting_report *> ready;
    for (waiting_report &each : all->reports)
        if (each.held_until > now)
            *next = std::min(*next, each.held_until);
        else
            ready.push_back(&each);
    std::size_t news =
        static_cast<std::size_t>(std::ranges::count(ready, true, &waiting_report::is_new));
    if (news == 0 && !repeat) return {};
    // New reports reserve their places first and older ones share the rest. With 70 old and 1 new,
    // 31 places are left for old ones: the batch is the 31 oldest and the new one, still in the
    // order of the list.
    std::size_t others = most_at_once - std::min(news, most_at_once);
    std::vector<waiting_report> due;
    for (waiting_report *const each : ready) {
        std::size_t &places = each->is_new ? news : others;
        if (places != 0 && due.size() < most_at_once) {
            due.push_back(*each);
            --places;
        }
        each->is_new = false;
    }
    return due;
}

// Goes by number, since the list may have changed while the batch was being delivered; a report
// that was dropped meanwhile is just not found.
void lists_confirm(const std::vector<waiting_report> &reports) {
    const auto all = lists().lock();
    std::erase_if(all->reports, [&](const waiting_report &each) {
        return std::ranges::count(reports, each.number, &waiting_report::number) != 0;
    });
    all->is_changed = true;
    wake();
}

// ---------------------------------------------------------------- the file

void lists_store_anew() {
    lists().lock()->is_changed = true;
    wake();
}

// "REPORT length hold", then the text.
bool lists_save() {
    const bool is_own = sv_owns_drive();
    if (is_own && !lists_load()) return false;
    std::string stored;
    {
        const auto all = lists().lock();
        // Cleared together with taking the copy: a change during the slow write sets it again and
        // leads to another save.
        if (!std::exchange(all->is_changed, false)) return true;
        for (const waiting_report &each : all->reports) {
            const bool is_held = each.held_until != 0;
            // Left out of the file only while held; once released or due, it is stored like the
            // others.
            if (is_held && each.is_leaving) continue;
            stored += str_printf("REPORT %zu %d\n", each.text.size(), is_held ? 1 : 0) + each.text;
        }
    }
    if (is_own) sv_note_text(file, stored);
    if (fs_store_text(alarm_memory_path(is_own ? file : file_of_visit()), stored) == 0) {
        // Lets lists_load recognise this unit's own text later, so that it doesn't take the same
        // reports twice.
        if (is_own) lists().lock()->stored = stored;
        const std::string folder = alarm_memory_path(visits);
        if (is_own && !fs_is_missing(folder.c_str())) fs_deltree(folder.c_str());
        return true;
    }
    log_printf(LOG_DEBUG, "ALM_DIAL: reports that wait can't be stored\n");
    lists().lock()->is_changed = true;
    return false;
}

namespace {

// Reads what lists_save wrote. "REPORT 7 0" and a line end, then "waiting", gives one report of 7
// bytes; the length allows line breaks within a text.
void take_stored(report_lists &all, std::string_view stored) {
    while (stored.starts_with(mark)) {
        const std::size_t line_end = std::min(stored.find('\n'), stored.size());
        const std::string line(stored.substr(mark.size(), line_end - mark.size()));
        char *end = nullptr;
        const std::size_t length = std::strtoull(line.c_str(), &end, 10);
        stored.remove_prefix(std::min(line_end + 1, stored.size()));
        // The file ends before the text does: this report and whatever follows are given up, those
        // before it are kept.
        if (length > stored.size()) break;
        waiting_report report;
        report.text = stored.substr(0, length);
        // The file says only that it was held, not until when, so the hold begins again in full:
        // with an entry time of 30 it lasts 30,000 ms from now.
        if (std::atoi(end) != 0)
            report.held_until = timer_get_ticks64() + std::uint64_t{alarm_entry_time()} * 1000;
        add(all, std::move(report));
        stored.remove_prefix(length);
    }
}

} // namespace

bool lists_load() {
    const std::string path = alarm_memory_path(file);
    const auto [is_loaded, has_stored] = [] {
        const auto all = lists().lock();
        return std::pair(all->is_loaded, all->stored.has_value());
    }();
    // On a card that wasn't in since the start others may wait, of which nobody else knows.
    if (is_loaded && (has_stored ? !sv_drive_is_unknown() : fs_is_missing(path.c_str())))
        return true;
    posix::stat_record found;
    // A missing file is a valid answer, an empty list. After any other error the caller has to try
    // again, or a save could overwrite reports that weren't read.
    if (posix::stat(path.c_str(), &found) != 0 && os_error() != OS_ENOENT) return false;
    const auto stored = fs_read_file(path.c_str());
    const auto of_visit = fs_read_file(alarm_memory_path(file_of_visit()).c_str());
    const bool is_older = sv_is_older_text(file, stored);
    {
        const auto all = lists().lock();
        // Checked after reading, under the lock: nothing in the files is news to a list that
        // already knew a stored text.
        if (has_stored && !of_visit && (!stored || stored == all->stored || is_older)) return true;
        all->is_loaded = true;
        all->stored = stored;
        // Set aside and appended last, so that stored reports come before those noted since. If
        // there are too many, add drops from the front, thus the stored ones first.
        std::deque<waiting_report> since = std::exchange(all->reports, {});
        take_stored(*all, stored.value_or(""));
        take_stored(*all, of_visit.value_or(""));
        for (waiting_report &each : since) {
            // That card may have been in before, and have got it then.
            if (const auto same = std::ranges::find(all->reports, each.text, &waiting_report::text);
                has_stored && same != all->reports.end())
                all->reports.erase(same);
            add(*all, std::move(each));
        }
    }
    sv_note_text(file, stored.value_or(""));
    wake();
    return true;
}

} // namespace reporting
