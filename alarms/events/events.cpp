/*
 * Stores, changes and finds events in the one database. Storing and reading hold its lock and have
 * it opened first, so a drive that is away shows as a null ring. A write that fails is tried once
 * more after opening again, and adding first checks whether the record had arrived, so that it
 * isn't there twice. Updates, archive marks and batches share dbase_merge for what a change may
 * overwrite. Readers hand out copies, which stay valid once the lock is released.
 */
#include "alarms/events/events.h"

#include "alarms/events/database.h"
#include "alarms/events/upkeep.h"
#include "runtime/logger/logger.h"

#include <algorithm>

namespace {

// Others know ids by their lower half.
std::uint64_t complete(std::uint64_t id, const event_ring &ring) {
    // An upper half of 0 or of all ones, as from a widened negative number, marks an id cut to 32
    // bits; others pass unchanged.
    const std::uint64_t high = id >> 32;
    if (high != 0 && high != 0xFFFFFFFF) return id;
    const std::uint64_t last = ring.headers().last_id;
    const std::uint64_t low = id & 0xFFFFFFFF;
    // The result is the latest id with this lower half that isn't above the last one. With last
    // 0x500000010, 0x0F becomes 0x50000000F, while 0xFFFFFFF0 lies above 0x10 and becomes
    // 0x4FFFFFFF0.
    return ((last >> 32) - (low > (last & 0xFFFFFFFF) ? 1 : 0)) << 32 | low;
}

stored_event shown(event_record record) {
    return {record.id, record.time.seconds, record.is_expired, std::move(record.event)};
}

std::uint64_t add(const db_event &event) {
    const auto database = the_database().lock();
    event_ring *ring = database->open();
    if (ring == nullptr) return 0;
    const dbase_time now = dbase_time_now();
    const std::uint64_t former = ring->headers().last_id;
    if (!ring->add(event, now)) {
        // Perhaps it is stored after all: then it must not be there twice.
        ring = database->open_again();
        if (ring == nullptr) return 0;
        // With the lock held nobody else has added: if the last id went from 41 to 42 and its
        // place can be read, the first try arrived, and 42 is returned below.
        const bool is_there = ring->headers().last_id == former + 1 && ring->at(ring->count() - 1);
        if (!is_there && !ring->add(event, now)) return 0;
    }
    dbase_show(*ring);
    if (ring->headers().is_extending) upkeep_wake(UPKEEP_GROW);
    return ring->headers().last_id;
}

void take(std::string &into, const std::string &text) {
    if (!text.empty()) into = text;
}
template <typename number> void take(number &into, number value) {
    if (value != 0) into = value;
}

// Changes an event as `edit` says, which may find that it's to stay.
template <typename change> int change_event(std::uint64_t id, change edit) {
    constexpr int no_event = -1;
    constexpr int no_drive = -2;
    if (id == 0) return no_event;
    const auto database = the_database().lock();
    event_ring *ring = database->open();
    for (int tried = 0; tried < 2 && ring != nullptr; ++tried) {
        // Completed anew on each try, as a ring opened again may have another last id.
        const std::uint64_t wanted = complete(id, *ring);
        const std::uint32_t place = ring->find(wanted);
        const auto record = ring->at(place);
        if (record && record->id == wanted) {
            db_event changed = record->event;
            // The edit works on a copy: a result other than 0 goes to the caller with nothing
            // written.
            if (const int result = edit(changed); result != 0) return result;
            if (ring->change(place, changed)) return 0;
        } else if (ring->is_open()) {
            // An open ring without the id means that there is no such event. A ring that closed
            // while it was read says nothing about it and is opened again.
            return no_event;
        }
        ring = database->open_again();
    }
    return no_drive;
}

// Nothing reaches the drive before the ring is stored. On a card that was put in meanwhile, whose
// ids are others, the rest of an alarm is an event, too.
bool put(event_ring &ring, event_to_store &one, const dbase_time &now) {
    // They differ when an earlier add wasn't confirmed and dbase_store_together put the old id
    // back. The time is compared, too, because another card may have the same id for another
    // event.
    if (one.tried.id != one.id) {
        const std::uint32_t place = ring.find(one.tried.id);
        const auto record = ring.at(place);
        if (record && record->id == one.tried.id && record->time == one.tried.time) {
            one.id = one.tried.id;
            return ring.change(place, one.event, false);
        }
    }
    if (one.id != 0) {
        const std::uint32_t place = ring.find(one.id);
        const auto record = ring.at(place);
        if (record && record->id == one.id) {
            db_event changed = record->event;
            dbase_merge(changed, one.change, false);
            return ring.change(place, changed, false);
        }
        // The same upper half means the same series of ids, so a missing event counts as done.
        // With another upper half the code goes on and adds the whole event.
        if (ring.headers().last_id >> 32 == one.id >> 32) return ring.is_open(); // it has gone
    }
    if (one.event.status == 0) one.event.status = EVENT_INITIALISED;
    if (!ring.add(one.event, now, false)) return false;
    one.tried = ring.headers().latest;
    one.id = one.tried.id;
    return true;
}

} // namespace

bool dbase_store_together(std::span<event_to_store> all) {
    std::vector<std::uint64_t> before;
    for (const event_to_store &each : all) before.push_back(each.id);
    const auto database = the_database().lock();
    const dbase_time now = dbase_time_now();
    event_ring *ring = database->open();
    for (int tried = 0; tried < 2 && ring != nullptr; ++tried) {
        const bool is_put =
            std::ranges::all_of(all, [&](event_to_store &each) { return put(*ring, each, now); });
        if (is_put && ring->store()) {
            dbase_show(*ring);
            if (ring->headers().is_extending) upkeep_wake(UPKEEP_GROW);
            return true;
        }
        // Perhaps some are stored after all: then they must not be there twice.
        ring = database->open_again();
        // A new id stays only if its record is found. If of 42 and 43 just 42 arrived, the second
        // event goes back to 0 and is added on the next try; after the last try the ids tell the
        // caller the same.
        for (std::size_t i = 0; i < all.size(); ++i) {
            const auto record = ring != nullptr ? ring->at(ring->find(all[i].id)) : std::nullopt;
            if (!record || record->id != all[i].id) all[i].id = before[i];
        }
    }
    return false;
}

void dbase_merge(db_event &into, const db_event &event, bool full) {
    if (full) {
        take(into.time, event.time);
        // Taken even when it is 0, which is a valid offset.
        into.utc_offset = event.utc_offset;
    }
    take(into.camera, event.camera);
    take(into.name, event.name);
    take(into.text, event.text);
    take(into.sub_number, event.sub_number);
    take(into.type, event.type);
    take(into.post_seconds, event.post_seconds);
    take(into.pre_seconds, event.pre_seconds);
    take(into.status, event.status);
    if (event.status == 0 && into.status == EVENT_PENDING) into.status = EVENT_INITIALISED;
    if ((event.status & EVENT_CLOSED) != 0) into.run = 0;
    take(into.archive, event.archive);
    // Looks at the merged value, so the mark survives a status that replaced it: an archived event
    // that is given EVENT_CLOSED ends with 4 + 8 = 12. A new EVENT_AWAITS_ARCHIVE clears it.
    if (into.archive > EVENT_AWAITS_ARCHIVE)
        into.status |= EVENT_ARCHIVED;
    else if (event.archive != 0)
        into.status &= ~std::uint32_t{EVENT_ARCHIVED};
}

namespace {

std::optional<event_record> next_readable(event_ring &ring, std::uint32_t place, int step) {
    // A step of -1 is added as an unsigned number: from place 0 it wraps beyond the count and ends
    // the loop, as does `place - 1` in search.
    for (; place < ring.count(); place += static_cast<std::uint32_t>(step))
        if (auto record = ring.at(place)) return record;
    return {};
}

std::optional<event_record> search(event_ring &ring, std::uint64_t id, event_search how) {
    const std::uint32_t place = ring.find(id);
    const auto found = next_readable(ring, place, 1);
    const bool is_there = found && found->id == id;
    switch (how) {
    case EVENT_EXACT: return is_there ? found : std::nullopt;
    case EVENT_AFTER: return is_there ? next_readable(ring, ring.find(id + 1), 1) : found;
    case EVENT_AT_OR_AFTER: return found;
    case EVENT_BEFORE: return next_readable(ring, place - 1, -1);
    case EVENT_AT_OR_BEFORE: return is_there ? found : next_readable(ring, place - 1, -1);
    }
    return {};
}

} // namespace

// ---------------------------------------------------------------- storing

std::uint64_t dbase_new_event() {
    db_event event;
    event.status = EVENT_PENDING;
    return add(event);
}

std::uint64_t dbase_add_event(const db_event &event) {
    db_event stored = event;
    if (stored.status == 0) stored.status = EVENT_INITIALISED;
    return add(stored);
}

std::uint64_t dbase_add_system_event(std::string_view name) {
    db_event event;
    event.name = name;
    event.type = EVENT_SYSTEM;
    event.post_seconds = 1;
    event.status = EVENT_CLOSED;
    return add(event);
}

int dbase_update_event(std::uint64_t id, const db_event &event, bool full) {
    return change_event(id, [&](db_event &changed) {
        dbase_merge(changed, event, full);
        return 0;
    });
}

int dbase_event_archived(std::uint64_t id, std::uint32_t end, std::uint32_t when) {
    return change_event(id, [&](db_event &changed) {
        // An event from 900 with 120 seconds after it ends at 1020; archived up to 1000, it gives
        // 1 and stays unmarked.
        if (changed.time + changed.post_seconds > end) return 1;
        db_event event;
        event.archive = when;
        dbase_merge(changed, event, false);
        return 0;
    });
}

// ---------------------------------------------------------------- reading

// Others get their turn meanwhile: a full database takes a moment.
void dbase_learn_times() {
    for (;;) {
        const auto database = the_database().lock();
        event_ring *const ring = database->open();
        if (ring == nullptr || ring->learn_times()) return;
    }
}

std::uint64_t dbase_read_event(std::uint64_t id, stored_event *found, event_search how) {
    const auto database = the_database().lock();
    event_ring *const ring = database->open();
    if (ring == nullptr) return 0;
    // 0 isn't completed, so that a search after it begins with the oldest event.
    auto record = search(*ring, id == 0 ? 0 : complete(id, *ring), how);
    if (!record) return 0;
    *found = shown(*std::move(record));
    return found->id;
}

std::vector<stored_event> dbase_read_events(const event_query &query, std::size_t most) {
    const time_window window{query.from, query.to};
    // Has to come before the lock below, because dbase_learn_times takes it itself.
    if (!window.has_all()) dbase_learn_times();
    std::vector<stored_event> found;
    const auto database = the_database().lock();
    event_ring *const ring = database->open();
    if (ring == nullptr) return found;
    auto ranges = ring->find(window);
    if (query.newest_first) std::ranges::reverse(ranges);
    // A begin at find(behind + 1) and an end at find(behind) both leave out the event that the
    // caller already has.
    const std::uint32_t begin =
        query.behind != 0 && !query.newest_first ? ring->find(query.behind + 1) : 0;
    const std::uint32_t end =
        query.behind != 0 && query.newest_first ? ring->find(query.behind) : ring->count();
    for (const place_range &each : ranges) {
        const std::uint32_t from = std::max(each.begin, begin);
        const std::uint32_t to = std::min(each.end, end);
        // Newest first, places 10 up to but without 13 are read as 12, 11, 10. Unreadable ones are
        // skipped and don't count towards `most`.
        for (std::uint32_t i = from; i < to && found.size() < most; ++i)
            if (auto record = ring->at(query.newest_first ? to - 1 - (i - from) : i))
                found.push_back(shown(*std::move(record)));
    }
    return found;
}

std::uint64_t dbase_read_event_by_time(std::uint32_t time, stored_event *found, event_search how) {
    event_query query{.from = time, .to = time};
    // The step by a second excludes the time itself: after 100 the search begins at 101, before
    // 100 it ends at 99. Where the step would wrap, nothing can be later or earlier.
    if (how == EVENT_AFTER && ++query.from == 0) return 0;
    if (how == EVENT_BEFORE && query.to-- == 0) return 0;
    if (how == EVENT_AFTER || how == EVENT_AT_OR_AFTER) query.to = ~std::uint32_t{0};
    if (how == EVENT_BEFORE || how == EVENT_AT_OR_BEFORE) {
        query.from = 0;
        query.newest_first = true;
    }
    auto events = dbase_read_events(query, 1);
    if (events.empty()) return 0;
    *found = std::move(events[0]);
    return found->id;
}

bool dbase_reset_all() {
    const auto database = the_database().lock();
    event_ring *ring = database->open();
    if (ring != nullptr && !ring->reset(dbase_time_now())) {
        ring = database->open_again();
        // A null ring stands for both a drive that is away and a reset that failed twice.
        if (ring != nullptr && !ring->reset(dbase_time_now())) ring = nullptr;
    }
    if (ring == nullptr)
        log_printf(LOG_ERROR, "DATABASE2: reset_database, database reset failed\n");
    else
        dbase_show(*ring);
    return ring != nullptr;
}
