#include "alarms/events/events.h"

#include "runtime/logger/logger.h"
#include "store/search/search.h"

std::vector<archive_candidate> dbase_find_archive_events(std::uint32_t limit) {
    std::vector<archive_candidate> found;
    event_query query{.to = limit};
    unsigned checked = 0;
    for (;;) {
        auto events = dbase_read_events(query);
        if (events.empty()) break;
        query.behind = events.back().id;
        checked += static_cast<unsigned>(events.size());
        for (stored_event &each : events) {
            const db_event &event = each.event;
            if (event.archive != EVENT_AWAITS_ARCHIVE || (event.status & EVENT_ARCHIVED) != 0 ||
                std::uint64_t{event.time} + event.post_seconds >= limit)
                continue;
            rec_domain domain = REC_DOMAIN_ALL;
            fs_partition_id partition;
            if (fs_find_by_sorted_time_and_camera(static_cast<int>(event.camera), &domain,
                                                  event.time, &partition.realm, &partition.file,
                                                  nullptr, true, false) >= 0)
                found.push_back({std::move(each), partition});
        }
    }
    log_printf(LOG_DEBUG, "DATABASE2: checked %u entries for archive events, found %zu\n", checked,
               found.size());
    return found;
}
