// The event database: what happened on this unit, and when. Events stand in "dbase/alarm.dbf" on
// the drive of the database; the oldest ones go first.
//
// Any thread may call, except where it says so: callers wait until "DATABASE" has stored their
// event.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

enum event_type : std::uint32_t {
    EVENT_ZONE_ALARM = 0x1,
    EVENT_VMD = 0x2,
    EVENT_GPS = 0x4,
    EVENT_SYSTEM = 0x8,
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
    std::uint32_t archive = 0; // 0 no, 1 awaiting, else when
};

// Reserves an event of this moment; 0 when it wasn't stored.
std::uint64_t dbase_new_event();

// Fills or changes an event: fields that are 0 or empty stay as they are. `full` also takes time
// and offset. Below 0 when the event wasn't changed.
int dbase_update_event(std::uint64_t id, const db_event &event, bool full = false);

// Both at once, for an event of the system itself ("System set (TIMER)"). Its id, or 0.
std::uint64_t dbase_add_system_event(std::string_view name);

// An event for whoever mustn't wait for the drive: it takes its way through a pipe.
void database_write(std::string_view name, int camera);
