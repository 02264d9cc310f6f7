// The ring's upkeep: what expires, what moves, and how the file grows. Each part is stored as a
// whole, so that a power cut leaves every event in its order.
#include "alarms/events/ring.h"

#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr std::uint32_t moved_at_once = 512;
constexpr std::uint32_t expired_at_once = 128;
constexpr std::uint32_t looked_at_at_once = 4096;
constexpr std::uint32_t grown_at_once = 1024;
constexpr std::uint32_t doubled_up_to = 40'960; // then it grows by so many
constexpr int tries = 5;                        // to read what shall move

std::uint32_t fewest_free(std::uint32_t size) {
    return std::max(32U, size / 128);
}

} // namespace

// ---------------------------------------------------------------- expiry

event_ring::progress event_ring::expire(const time_window &window, const may_expire &may_go,
                                        std::uint64_t *next_id, std::uint32_t *expired) {
    *expired = 0;
    std::uint32_t looked_at = 0;
    std::uint64_t newest = 0;
    bool is_done = true;
    const std::uint32_t from = find(*next_id);
    const std::uint32_t last = count() - 1;
    for (const place_range &range : find(window)) {
        for (std::uint32_t place = std::max(from, range.begin);
             place < std::min(range.end, last) && is_done; ++place) {
            const auto record = at(place);
            if (!record) continue;
            *next_id = record->id;
            is_done = *expired < expired_at_once && ++looked_at < looked_at_at_once;
            if (!is_done || record->is_expired || !may_go(*record)) continue;
            event_record changed = *record;
            changed.is_expired = true;
            std::uint8_t *const bytes = change_slot(slot_of(place));
            if (bytes == nullptr) return progress::failed;
            store_record(slot_bytes(bytes, slot_size), changed);
            newest = record->id;
            ++*expired;
        }
    }
    if (*expired != 0) {
        headers_.newest_expired = std::max(headers_.newest_expired, newest);
        drop_expired_first();
        if (!store()) return progress::failed;
    }
    return is_done ? progress::done : progress::more;
}

void event_ring::drop_expired_first() {
    for (auto head = head_at(0); head && head->is_expired; head = head_at(0)) drop_first();
    if (headers_.newest_expired < headers_.first.id) headers_.newest_expired = 0;
}

// ---------------------------------------------------------------- moving events up

event_ring::progress event_ring::clean_up() {
    has_no_room_ = false;        // there may be some by now
    if (headers_.is_extending) { // which has to end first
        const progress made = grow();
        return made == progress::done ? progress::more : made;
    }
    if (!headers_.has_gap) {
        if (headers_.newest_expired < headers_.first.id) return progress::done;
        log_printf(LOG_DEBUG, "DATABASE2: do_dbase_cleanup, starting cleanup\n");
        const std::uint32_t behind =
            std::min(find(headers_.newest_expired + 1), count() - 1); // the latest one stays
        headers_.newest_expired = 0;
        if (behind == 0) return store() ? progress::done : progress::failed;
        headers_.behind_gap = place_at(slot_of(behind));
        headers_.before_gap = place_at(slot_of(behind - 1));
        headers_.has_gap = headers_.is_cleaning = true;
    }
    return move_up();
}

// From the gap's lower end to its upper one; what has expired stays behind.
event_ring::progress event_ring::move_up() {
    for (std::uint32_t moved = 0; moved < moved_at_once && headers_.has_gap; ++moved) {
        const std::uint32_t from = headers_.before_gap.slot;
        const std::uint8_t *const bytes = read_slot(from);
        if (bytes == nullptr && ++read_failures_ < tries) {
            // Perhaps the drive can read it in a moment; what has moved is stored.
            headers_.before_gap = {0, {}, from};
            return store() ? progress::wait : progress::failed;
        }
        read_failures_ = 0;
        const record_head head = bytes != nullptr ? load_head(whole_slot(bytes)) : record_head{};
        const bool stays =
            head.id >= headers_.first.id && head.id < headers_.behind_gap.id && !head.is_expired;
        if (stays) {
            std::array<std::uint8_t, slot_size> record;
            std::copy_n(bytes, slot_size, record.begin());
            const std::uint32_t to = below(headers_.behind_gap.slot);
            std::uint8_t *const place = change_slot(to);
            if (place == nullptr) return progress::failed;
            std::ranges::copy(record, place);
            headers_.behind_gap = {head.id, head.time, to};
        } else {
            headers_.used -= std::min(headers_.used, 1U);
        }
        if (from == headers_.first.slot) {
            headers_.first = headers_.behind_gap;
            end_gap();
            headers_.used = count();
        } else {
            headers_.before_gap.slot = below(from);
        }
    }
    if (headers_.has_gap) headers_.before_gap = place_at(headers_.before_gap.slot);
    const bool is_done = !headers_.has_gap;
    if (!store()) return progress::failed;
    return is_done ? progress::done : progress::more;
}

// ---------------------------------------------------------------- growth

void event_ring::begin_to_grow(std::uint32_t free_slots) {
    if (free_slots >= fewest_free(size()) || headers_.is_extending || headers_.has_gap ||
        has_no_room_ || size() >= most_slots)
        return;
    headers_.is_extending = true;
    headers_.extend_state = ring_headers::EXTEND_GROWS;
    headers_.extend_target =
        std::min(size() <= doubled_up_to ? size() * 2 : size() + doubled_up_to, most_slots);
}

event_ring::progress event_ring::grow() {
    if (!headers_.is_extending) return progress::done;
    if (headers_.extend_state == ring_headers::EXTEND_MOVES && headers_.has_gap) return move_up();
    const std::uint32_t target = std::min(headers_.extend_target, most_slots);
    if (size() < target) {
        const std::uint32_t next = std::min(target, size() + grown_at_once);
        if (!fs_is_crowded(path_.c_str(), std::uint64_t{size()} * slot_size, 2) &&
            file_->grow(next / slots_per_block) == 0)
            return progress::more;
        log_printf(LOG_DEBUG, "DATABASE2: extend_grow_file, database failed extend to %u records\n",
                   next);
        has_no_room_ = true;
    }
    return use_new_slots();
}

// The slots behind the ring's end belong to it from now on. When the ring goes over that end, they
// are a gap between the events around it.
event_ring::progress event_ring::use_new_slots() {
    const std::uint32_t end = headers_.wrap_point;
    if (headers_.first.slot > headers_.latest.slot && size() > end) {
        headers_.before_gap = place_at(end - 1);
        headers_.behind_gap = place_at(first_slot);
        headers_.has_gap = true;
        headers_.extend_state = ring_headers::EXTEND_MOVES;
    } else {
        headers_.is_extending = false;
        headers_.extend_state = ring_headers::EXTEND_DONE;
    }
    headers_.wrap_point = size();
    const bool is_done = !headers_.is_extending;
    if (!store()) return progress::failed;
    return is_done ? progress::done : progress::more;
}
