// Inside alarms/events: what stands in "alarm.dbf", byte by byte (docs/formats/event-database.md).
// Slots of 128 bytes, four in a block: two headers, two empty ones, then the events.
#pragma once

#include "alarms/events/events.h"
#include "fs/blkfile/blkfile.h"

#include <array>
#include <cstdint>
#include <span>

inline constexpr std::uint32_t first_slot = 4;
inline constexpr std::uint32_t slots_per_block = 4;
inline constexpr std::size_t slot_size = 128;
using slot_bytes = std::span<std::uint8_t, slot_size>;
using const_slot_bytes = std::span<const std::uint8_t, slot_size>;
inline const_slot_bytes whole_slot(const std::uint8_t *begin) {
    return const_slot_bytes(begin, slot_size);
}

// Seconds UTC, the milliseconds within, and the offset of local time then.
struct dbase_time {
    std::uint32_t seconds = 0;
    std::uint32_t rest = 0;

    bool operator==(const dbase_time &) const = default;
};
dbase_time dbase_time_now();

// Where a record lies, and what the headers say of it.
struct record_place {
    std::uint64_t id = 0;
    dbase_time time;
    std::uint32_t slot = 0;
};

struct ring_headers {
    dbase_time created, reset;
    std::uint32_t reset_count = 0;
    std::uint32_t used = 0;
    std::uint32_t wrap_point = 0; // behind the highest slot of the ring
    record_place first, latest;
    std::uint64_t last_id = 0;

    enum extend_state : std::uint32_t { EXTEND_BEGINS, EXTEND_GROWS, EXTEND_MOVES, EXTEND_DONE };
    bool is_extending = false;
    std::uint32_t extend_state = EXTEND_BEGINS;
    std::uint32_t extend_target = 0;
    bool is_cleaning = false;
    // While records move up, the ring has a gap between two of them.
    bool has_gap = false;
    record_place behind_gap, before_gap;
    std::uint64_t newest_expired = 0; // 0: none that waits for the clean-up
};

enum class headers_are { valid, missing, of_older_style, damaged };
headers_are load_headers(const file_block &block, ring_headers *headers);
void store_headers(file_block &block, const ring_headers &headers);

struct event_record {
    std::uint64_t id = 0; // 0: there is none in the slot
    dbase_time time;      // when it was created
    bool is_expired = false;
    db_event event;
};
event_record load_record(const_slot_bytes slot);
// What searches need of it.
struct record_head {
    std::uint64_t id = 0;
    dbase_time time;
    bool is_expired = false;
};
record_head load_head(const_slot_bytes slot);
void store_record(slot_bytes slot, const event_record &record);

// The event alone, as files of the older style have it.
inline constexpr std::size_t event_size = 92;
db_event load_event(std::span<const std::uint8_t, event_size> bytes);
