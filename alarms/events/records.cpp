#include "alarms/events/records.h"

#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <cstring>

using bytes::load_le32;
using bytes::load_le64;
using bytes::store_le32;
using bytes::store_le64;

namespace {

constexpr std::uint32_t primary_magic = 0xDBF00001;
constexpr std::uint32_t secondary_magic = 0xDBF00002;
constexpr std::uint32_t version = 1;
constexpr std::string_view title = "EVENT DATABASE 001";

enum primary : std::size_t {
    at_title = 8,
    at_created = 40,
    at_reset = 48,
    at_reset_count = 56,
    at_used = 60,
    at_wrap_point = 64,
    at_first_slot = 68,
    at_first = 72,
    at_latest = 92,
    at_last_id = 112,
};
enum secondary : std::size_t {
    at_extending = 8,
    at_extend_state = 12,
    at_extend_target = 16,
    at_cleaning = 20,
    at_gap = 24,
    at_behind_gap = 28,
    at_before_gap = 48,
    at_clean_up = 68, // the next record that the clean-up looks at
    at_newest_expired = 88,
};
enum record : std::size_t { at_time = 8, at_expired = 16, at_event = 20, at_run = 112 };
enum event : std::size_t {
    at_utc_offset = 4,
    at_camera = 8,
    at_name = 12,
    at_text = 44,
    at_sub_number = 68,
    at_type = 72,
    at_post = 76,
    at_pre = 80,
    at_status = 84,
    at_archive = 88,
};
constexpr std::size_t name_size = at_text - at_name;
constexpr std::size_t text_size = at_sub_number - at_text;

dbase_time load_time(const std::uint8_t *at) {
    return {load_le32(at), load_le32(at + 4)};
}
void store_time(std::uint8_t *at, const dbase_time &time) {
    store_le32(at, time.seconds);
    store_le32(at + 4, time.rest);
}
record_place load_place(const std::uint8_t *at) {
    return {load_le64(at), load_time(at + 8), load_le32(at + 16)};
}
void store_place(std::uint8_t *at, const record_place &place) {
    store_le64(at, place.id);
    store_time(at + 8, place.time);
    store_le32(at + 16, place.slot);
}

std::string text_at(std::span<const std::uint8_t> bytes) {
    const std::string_view text = bytes::as_text(bytes);
    return std::string(text.substr(0, text.find('\0')));
}

bool differs(const char *what, std::uint32_t expected, std::uint32_t found) {
    if (expected == found) return false;
    log_printf(LOG_DEBUG, "DATABASE2: %s invalid, expected 0x%X found 0x%X\n", what, expected,
               found);
    return true;
}

} // namespace

dbase_time dbase_time_now() {
    dbase_time now;
    std::uint32_t milliseconds = 0;
    time_ms(&now.seconds, &milliseconds);
    const std::int32_t summer = safe_config.current_dst / 60;
    const std::int32_t standard = sys_utc_offset() / 60 - summer;
    now.rest = milliseconds % 1000 | (static_cast<std::uint32_t>(standard) & 0x7FF) << 10 |
               static_cast<std::uint32_t>(summer) << 21;
    return now;
}

headers_are load_headers(const file_block &block, ring_headers *headers) {
    const std::uint8_t *const one = block.data();
    const std::uint8_t *const two = one + slot_size;
    if (std::ranges::all_of(block, [](std::uint8_t byte) { return byte == 0; }))
        return headers_are::missing;
    constexpr std::string_view older = "INDEX";
    if (bytes::as_text(block).substr(at_name, older.size()) == older &&
        bytes::as_text(block).substr(at_text, older.size()) == older)
        return headers_are::of_older_style;
    if (differs("primary header magic", primary_magic, load_le32(one)) ||
        differs("primary header version", version, load_le32(one + 4)) ||
        differs("secondary header magic", secondary_magic, load_le32(two)) ||
        differs("secondary header version", version, load_le32(two + 4)))
        return headers_are::damaged;
    if (std::memcmp(one + at_title, title.data(), title.size()) != 0) {
        log_printf(LOG_DEBUG, "DATABASE2: primary header title invalid, expected %s found %.32s\n",
                   title.data(), reinterpret_cast<const char *>(one + at_title));
        return headers_are::damaged;
    }
    *headers = {
        .created = load_time(one + at_created),
        .reset = load_time(one + at_reset),
        .reset_count = load_le32(one + at_reset_count),
        .used = load_le32(one + at_used),
        .wrap_point = load_le32(one + at_wrap_point),
        .first = load_place(one + at_first),
        .latest = load_place(one + at_latest),
        .last_id = load_le64(one + at_last_id),
        .is_extending = load_le32(two + at_extending) != 0,
        .extend_state = load_le32(two + at_extend_state),
        .extend_target = load_le32(two + at_extend_target),
        .is_cleaning = load_le32(two + at_cleaning) != 0,
        .has_gap = load_le32(two + at_gap) != 0,
        .behind_gap = load_place(two + at_behind_gap),
        .before_gap = load_place(two + at_before_gap),
        .newest_expired = load_le64(two + at_newest_expired),
    };
    return headers_are::valid;
}

void store_headers(file_block &block, const ring_headers &headers) {
    std::uint8_t *const one = block.data();
    std::uint8_t *const two = one + slot_size;
    std::fill_n(one, 2 * slot_size, std::uint8_t{0});
    store_le32(one, primary_magic);
    store_le32(one + 4, version);
    std::ranges::copy(title, one + at_title);
    store_time(one + at_created, headers.created);
    store_time(one + at_reset, headers.reset);
    store_le32(one + at_reset_count, headers.reset_count);
    store_le32(one + at_used, headers.used);
    store_le32(one + at_wrap_point, headers.wrap_point);
    store_le32(one + at_first_slot, first_slot);
    store_place(one + at_first, headers.first);
    store_place(one + at_latest, headers.latest);
    store_le64(one + at_last_id, headers.last_id);

    store_le32(two, secondary_magic);
    store_le32(two + 4, version);
    store_le32(two + at_extending, headers.is_extending ? 1 : 0);
    store_le32(two + at_extend_state, headers.extend_state);
    store_le32(two + at_extend_target, headers.extend_target);
    store_le32(two + at_cleaning, headers.is_cleaning ? 1 : 0);
    store_le32(two + at_gap, headers.has_gap ? 1 : 0);
    if (headers.has_gap) {
        store_place(two + at_behind_gap, headers.behind_gap);
        store_place(two + at_before_gap, headers.before_gap);
        if (headers.is_cleaning) store_place(two + at_clean_up, headers.before_gap);
    }
    store_le64(two + at_newest_expired, headers.newest_expired);
}

db_event load_event(std::span<const std::uint8_t, event_size> from) {
    const std::uint8_t *const at = from.data();
    return {
        .time = load_le32(at),
        .utc_offset = static_cast<std::int32_t>(load_le32(at + at_utc_offset)),
        .camera = load_le32(at + at_camera),
        .name = text_at(from.subspan<at_name, name_size>()),
        .text = text_at(from.subspan<at_text, text_size>()),
        .sub_number = static_cast<std::int32_t>(load_le32(at + at_sub_number)),
        .type = load_le32(at + at_type),
        .post_seconds = load_le32(at + at_post),
        .pre_seconds = load_le32(at + at_pre),
        .status = load_le32(at + at_status),
        .archive = load_le32(at + at_archive),
    };
}

record_head load_head(const_slot_bytes slot) {
    return {load_le64(slot.data()), load_time(&slot[at_time]), load_le32(&slot[at_expired]) != 0};
}

event_record load_record(const_slot_bytes slot) {
    const record_head head = load_head(slot);
    db_event event = load_event(slot.subspan<at_event, event_size>());
    event.run = load_le32(&slot[at_run]);
    return {head.id, head.time, head.is_expired, event};
}

void store_record(slot_bytes slot, const event_record &record) {
    std::ranges::fill(slot, std::uint8_t{0});
    store_le64(slot.data(), record.id);
    store_time(&slot[at_time], record.time);
    store_le32(&slot[at_expired], record.is_expired ? 1 : 0);
    std::uint8_t *const at = &slot[at_event];
    const db_event &event = record.event;
    store_le32(at, event.time);
    store_le32(at + at_utc_offset, static_cast<std::uint32_t>(event.utc_offset));
    store_le32(at + at_camera, event.camera);
    utf8_cut(event.name, name_size).copy(reinterpret_cast<char *>(at + at_name), name_size);
    utf8_cut(event.text, text_size).copy(reinterpret_cast<char *>(at + at_text), text_size);
    store_le32(at + at_sub_number, static_cast<std::uint32_t>(event.sub_number));
    store_le32(at + at_type, event.type);
    store_le32(at + at_post, event.post_seconds);
    store_le32(at + at_pre, event.pre_seconds);
    store_le32(at + at_status, event.status);
    store_le32(at + at_archive, event.archive);
    store_le32(&slot[at_run], event.run);
}
