/*
 * Reads through the whole database in batches and gathers the events that wait for their archive,
 * once they have ended or when their creation lies too far ahead of the limit, unless all
 * recordings began after their end.
 */
#include "alarms/events/events.h"

#include "runtime/logger/logger.h"

#include <algorithm>

std::vector<stored_event> dbase_find_archive_events(std::uint32_t limit) {
    // Who created an event much later than now had a clock that was set back since.
    constexpr std::uint32_t clock_step = 3600;
    // Without any recording this stays at the maximum, and practically no event reaches it.
    std::uint32_t oldest = ~std::uint32_t{0};
    for (const fs_realm_record &each : fs_list_realms())
        if (each.earliest != 0) oldest = std::min(oldest, each.earliest);
    std::vector<stored_event> found;
    event_query query;
    unsigned checked = 0;
    for (;;) {
        auto events = dbase_read_events(query);
        if (events.empty()) break;
        query.behind = events.back().id;
        checked += static_cast<unsigned>(events.size());
        for (stored_event &each : events) {
            const db_event &event = each.event;
            // 64 bits keep a time near the top of its range from wrapping to a small end.
            const std::uint64_t end = std::uint64_t{event.time} + event.post_seconds;
            if (event.archive == EVENT_AWAITS_ARCHIVE && (event.status & EVENT_ARCHIVED) == 0 &&
                (end < limit || each.created > std::uint64_t{limit} + clock_step) && end >= oldest)
                found.push_back(std::move(each));
        }
    }
    log_printf(LOG_DEBUG, "DATABASE2: checked %u entries for archive events, found %zu\n", checked,
               found.size());
    return found;
}
