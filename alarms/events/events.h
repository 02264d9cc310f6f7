// The event database: what happened on this unit, and when. Events stand in "dbase/alarm.dbf" on
// the drive of the database; the oldest ones go first.
//
// Any thread may call. Callers wait until their event survives a power cut. While the drive is away
// nothing is stored, and they are told so.
#pragma once

#include "store/realms/realms.h"

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

enum event_type : std::uint32_t {
    EVENT_ZONE_ALARM = 0x1,
    EVENT_VMD = 0x2,
    EVENT_GPS = 0x4,
    EVENT_SYSTEM = 0x8,
    EVENT_KEYWORD = 0x40, // a line of a till
    EVENT_USER_ALARM = 0x80,
    EVENT_SECURITY = 0x100,
    EVENT_VIDEO = 0x200,
    EVENT_STILL = 0x400,
    EVENT_EXTERNAL_ALARM = 0x800,
};

enum event_status : std::uint32_t {
    EVENT_PENDING = 0x1, // created, not yet filled
    EVENT_INITIALISED = 0x2,
    EVENT_CLOSED = 0x4,
    EVENT_ARCHIVED = 0x8,
};

inline constexpr std::uint32_t EVENT_AWAITS_ARCHIVE = 1;

struct db_event {
    std::uint32_t time = 0;      // UTC, seconds
    std::int32_t utc_offset = 0; // seconds
    std::uint32_t camera = 0;    // from 1; 0 for none
    std::string name;            // up to 32 characters
    std::string text;            // up to 24
    std::int32_t sub_number = 0;
    std::uint32_t type = 0;
    std::uint32_t post_seconds = 0;
    std::uint32_t pre_seconds = 0;
    std::uint32_t status = 0;
    std::uint32_t archive = 0; // 0 no, EVENT_AWAITS_ARCHIVE, else when it was
    std::uint32_t run = 0;     // the unit's run in which its alarm goes on; 0: none does
};

// ---------------------------------------------------------------- storing

// Reserves an event of this moment, for those who learn more of it later. Its id, or 0 when it
// wasn't stored.
std::uint64_t dbase_new_event();

// Fills or changes an event: fields that are 0 or empty stay as they are. `full` also takes time
// and offset. Below 0 when the event wasn't changed: -1 there is none, -2 the drive didn't take it.
// An id of 32 bits is completed.
int dbase_update_event(std::uint64_t id, const db_event &event, bool full = false);

// It was archived up to its `end` of then, in UTC seconds, at `when`. 0, below 0 as above, or 1: it
// has become longer since, and goes on waiting for its archive.
int dbase_event_archived(std::uint64_t id, std::uint32_t end, std::uint32_t when);

// Both at once; without a time it is of this moment. Its id, or 0.
std::uint64_t dbase_add_event(const db_event &event);
// The same for an event of the system itself ("System set (TIMER)").
std::uint64_t dbase_add_system_event(std::string_view name);

// For alarms, which mustn't be lost nor wait for a slow drive: their events are stored soon, those
// that wait together. While the drive is away up to 500 are kept in memory, each with its own time,
// and beside them 2,000 of tills and syslog.
struct kept_event;
using kept_event_ptr = std::shared_ptr<kept_event>;
kept_event_ptr dbase_keep_event(const db_event &event);
// More is known of it while it goes on; `event` as for dbase_update_event.
void dbase_change_event(const kept_event_ptr &kept, const db_event &event);
// What it stands for is over; `end` likewise. What has become longer since it was archived waits
// for its archive again, unless it lasted for more than an hour.
//
// `begun`: when it began, by the clock as it is now. Where that isn't the event's own time the
// clock was set meanwhile, and another event is stored for the new time.
void dbase_end_event(const kept_event_ptr &kept, std::uint32_t begun, const db_event &end);
// Alarms that went on when a run ended, as by a power cut, lasted up to its last picture.
// When the recordings are known and before events are archived; again while the drive is away.
void dbase_end_interrupted();

// An event for whoever mustn't wait for the drive: it takes its way through the pipe
// "/tool/spipe/dbase", which also takes lines of others (docs/formats/event-database.md).
void database_write(std::string_view name, int camera, event_type type = EVENT_SYSTEM);

// ---------------------------------------------------------------- reading

struct stored_event {
    std::uint64_t id = 0;
    std::uint32_t created = 0; // UTC, seconds; `event.time` may differ
    bool is_expired = false;   // its pictures are gone, and it will be soon
    db_event event;
};

enum event_search : int {
    EVENT_EXACT = 1,
    EVENT_AFTER = 2, // the next later one; with id 0 the oldest of all
    EVENT_AT_OR_AFTER = 3,
    EVENT_BEFORE = 4,
    EVENT_AT_OR_BEFORE = 5,
};
// The id of the event found, or 0. Expired ones are found, too.
std::uint64_t dbase_read_event(std::uint64_t id, stored_event *found,
                               event_search search = EVENT_EXACT);
std::uint64_t dbase_read_event_by_time(std::uint32_t time, stored_event *found,
                                       event_search search);

// Events created between two times, both included, in the order of their ids. After a clock was set
// back they may be older than those before them.
struct event_query {
    std::uint32_t from = 0;
    std::uint32_t to = ~std::uint32_t{0};
    bool newest_first = false;
    std::uint64_t behind = 0; // go on behind this one; 0: begin
};
// At most `most`; ask again behind the last one until none is left.
std::vector<stored_event> dbase_read_events(const event_query &query, std::size_t most = 256);

// Those that wait for their archive, ended before a time, about now, and aren't older than all that
// is recorded.
std::vector<stored_event> dbase_find_archive_events(std::uint32_t limit);

// ---------------------------------------------------------------- as text

// All events, a few lines each.
void dbase_print_events(std::FILE *stream, bool with_expired);
// One line, with the names under which an archive keeps the event; false when there is none.
struct event_names {
    std::string time;   // "235959"
    std::string file;   // "235959_1.txt"
    std::string folder; // "31Dec2026"
};
bool dbase_event_text(std::FILE *stream, std::uint64_t id, event_names *names);

// ---------------------------------------------------------------- upkeep

// Empties it. False when the drive is away.
bool dbase_reset_all();

// Opens the database and creates its settings, pages and commands. Once, before the stored settings
// are loaded.
void dbase_start();
