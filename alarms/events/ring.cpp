#include "alarms/events/ring.h"

#include "board/eeprom/eeprom.h"
#include "runtime/logger/logger.h"

#include <algorithm>

namespace {

constexpr std::uint32_t learned_at_once = 8192;
constexpr std::uint32_t slots_in_reach = 32; // that are tried where the drive has bad sectors

std::int32_t offset_of(const dbase_time &time) {
    const auto part = [&](unsigned shift) {
        return static_cast<std::int32_t>(time.rest << (21 - shift)) >> 21;
    };
    return (part(10) + part(21)) * 60;
}

// Ids of different units and files differ, also when their events are put together.
std::uint64_t first_id(const dbase_time &created) {
    const std::uint32_t five = eeprom_cal.eth0_mac[4];
    const std::uint32_t six = eeprom_cal.eth0_mac[5];
    return std::uint64_t{created.seconds ^ (six | five << 8 | six << 16)} << 32;
}

} // namespace

// ---------------------------------------------------------------- slots

const std::uint8_t *event_ring::read_slot(std::uint32_t slot) {
    const file_block *const block = file_->read(slot / slots_per_block);
    return block != nullptr ? block->data() + slot % slots_per_block * slot_size : nullptr;
}

std::uint8_t *event_ring::change_slot(std::uint32_t slot) {
    file_block *const block = file_->change(slot / slots_per_block);
    return block != nullptr ? block->data() + slot % slots_per_block * slot_size : nullptr;
}

record_place event_ring::place_at(std::uint32_t slot) {
    const std::uint8_t *const bytes = read_slot(slot);
    if (bytes == nullptr) return {0, {}, slot};
    const record_head head = load_head(whole_slot(bytes));
    return {head.id, head.time, slot};
}

std::uint32_t event_ring::slot_of(std::uint32_t place) const {
    std::uint32_t from = headers_.first.slot;
    if (headers_.has_gap) {
        const std::uint32_t before = distance(from, headers_.before_gap.slot) + 1;
        if (place >= before) {
            place -= before;
            from = headers_.behind_gap.slot;
        }
    }
    const std::uint32_t slot = from + place;
    return slot < headers_.wrap_point ? slot : slot - headers_.wrap_point + first_slot;
}

std::uint32_t event_ring::count() const {
    const std::uint32_t latest = headers_.latest.slot;
    if (!headers_.has_gap) return distance(headers_.first.slot, latest) + 1;
    return distance(headers_.first.slot, headers_.before_gap.slot) +
           distance(headers_.behind_gap.slot, latest) + 2;
}

// ---------------------------------------------------------------- opening

event_ring::opened event_ring::open(const std::string &path, std::uint32_t slots) {
    close();
    steps_.clear();
    read_failures_ = 0;
    has_no_room_ = false;
    path_ = path;
    bool is_new = false;
    int status = 0;
    file_ = blkfile::open(path, slots / slots_per_block, &is_new, &status);
    if (file_ == nullptr) {
        log_printf(LOG_DEBUG, "DATABASE2: do_dbase_init, file %s open failed %d\n", path.c_str(),
                   status);
        return opened::no_drive;
    }
    log_printf(LOG_DEBUG, "DATABASE2: do_dbase_init, file size in records %u\n", size());
    const file_block *const block = file_->read(0);
    const headers_are found = file_->blocks() == 0 ? headers_are::missing
                              : block == nullptr   ? headers_are::damaged
                                                   : load_headers(*block, &headers_);
    if (found == headers_are::missing) { // also when the power went while the file was made
        if (!is_empty()) return opened::damaged;
        if (file_->grow(slots / slots_per_block) < 0 || !make(dbase_time_now()))
            return opened::no_drive;
    } else if (found == headers_are::of_older_style) {
        return opened::older_style;
    } else if (found == headers_are::damaged || !is_sound()) {
        return opened::damaged;
    }
    // Cut off by another machine: the rest of the ring may still be there.
    const std::uint32_t blocks = (headers_.wrap_point + slots_per_block - 1) / slots_per_block;
    if (file_->blocks() < blocks && file_->grow(blocks) < 0) return opened::no_drive;
    if (headers_.has_gap) make_sure_of_gap();
    // Of a clean-up without a gap it isn't known how far it came: the next one looks at everything.
    if (headers_.is_cleaning && !headers_.has_gap) {
        headers_.is_cleaning = false;
        headers_.newest_expired = headers_.latest.id;
    }
    known_from_ = headers_.latest.id;
    return opened::yes;
}

bool event_ring::is_empty() {
    for (std::uint32_t number = 0; number < file_->blocks(); ++number) {
        const file_block *const block = file_->read(number);
        if (block == nullptr || *block != file_block{}) return false;
    }
    return true;
}

bool event_ring::is_sound() const {
    const std::uint32_t end = headers_.wrap_point;
    const auto lies_within = [end](const record_place &each) {
        return each.slot >= first_slot && each.slot < end;
    };
    if (end <= first_slot || end > most_slots || !lies_within(headers_.first) ||
        !lies_within(headers_.latest) || headers_.first.id > headers_.latest.id ||
        headers_.latest.id > headers_.last_id)
        return false;
    return !headers_.has_gap ||
           (lies_within(headers_.before_gap) && lies_within(headers_.behind_gap));
}

// A unit that changed the file without a journal may have moved events since it stored where the
// gap is. Its upper end lies where ids stop falling, seen from the latest event.
void event_ring::make_sure_of_gap() {
    record_place &behind = headers_.behind_gap;
    record_place &before = headers_.before_gap;
    if (place_at(behind.slot).id == behind.id &&
        (before.id == 0 || place_at(before.slot).id == before.id))
        return;
    log_printf(LOG_DEBUG, "DATABASE2: found interrupted cleanup process, looking for its gap\n");
    behind = headers_.latest;
    while (behind.slot != headers_.first.slot) {
        const record_place next = place_at(below(behind.slot));
        if (next.id == 0 || next.id >= behind.id) break;
        behind = next;
    }
    before = headers_.first;
    while (before.slot != behind.slot) {
        const record_place next = place_at(above(before.slot));
        if (next.id <= before.id || next.id >= behind.id) break;
        before = next;
    }
    if (behind.slot == headers_.first.slot) end_gap();
}

// One event, which tells since when.
bool event_ring::begin_anew(const dbase_time &now, const char *name, std::uint32_t slot) {
    headers_.wrap_point = size();
    headers_.first = headers_.latest = {++headers_.last_id, now, slot};
    headers_.used = 1;
    steps_.clear();
    known_from_ = headers_.last_id;
    event_record record{headers_.last_id, now, false, {}};
    record.event.time = now.seconds;
    record.event.utc_offset = offset_of(now);
    record.event.name = name;
    record.event.type = EVENT_SYSTEM;
    record.event.post_seconds = 1;
    record.event.status = EVENT_CLOSED;
    std::uint8_t *const bytes = change_slot(slot);
    if (bytes == nullptr) return false;
    store_record(slot_bytes(bytes, slot_size), record);
    return store();
}

bool event_ring::make(const dbase_time &now) {
    headers_ = {};
    headers_.created = now;
    headers_.last_id = first_id(now);
    return begin_anew(now, "Database Init", size() / 2);
}

bool event_ring::reset(const dbase_time &now) {
    ring_headers fresh;
    fresh.created = headers_.created;
    fresh.reset = now;
    fresh.reset_count = headers_.reset_count + 1;
    fresh.last_id = headers_.last_id;
    headers_ = fresh;
    return begin_anew(now, "Database Reset", first_slot);
}

bool event_ring::store() {
    const file_block *const block = file_->read(0);
    if (block == nullptr) return false;
    file_block headers = *block;
    store_headers(headers, headers_);
    if (headers != *block) *file_->change(0) = headers;
    return file_->flush() == 0;
}

// ---------------------------------------------------------------- events

// Past blocks that the drive can't read: what stood there before may still come back.
std::uint8_t *event_ring::take_next_slot(std::uint32_t *slot) {
    *slot = above(headers_.latest.slot);
    for (std::uint32_t tried = 0; tried < slots_in_reach; ++tried, *slot = above(*slot)) {
        if (*slot == headers_.first.slot) drop_first();
        if (std::uint8_t *const bytes = change_slot(*slot)) return bytes;
    }
    return nullptr;
}

bool event_ring::add(const db_event &event, const dbase_time &created, bool is_last) {
    begin_to_grow(distance(above(headers_.latest.slot), headers_.first.slot));
    // Events may come faster than the file grows: the oldest ones only go when it can't.
    for (progress made = progress::more;
         made == progress::more && above(headers_.latest.slot) == headers_.first.slot;)
        made = headers_.is_extending ? grow() : headers_.has_gap ? move_up() : progress::done;
    std::uint32_t slot = 0;
    std::uint8_t *const bytes = take_next_slot(&slot);
    if (bytes == nullptr) return false;
    if (created.seconds < headers_.latest.time.seconds)
        steps_.push_back({headers_.last_id + 1, headers_.latest.time.seconds, created.seconds});
    headers_.used += distance(headers_.latest.slot, slot);
    headers_.latest = {++headers_.last_id, created, slot};
    event_record record{headers_.last_id, created, false, event};
    if (event.time == 0) {
        record.event.time = created.seconds;
        record.event.utc_offset = offset_of(created);
    }
    store_record(slot_bytes(bytes, slot_size), record);
    return !is_last || store();
}

bool event_ring::change(std::uint32_t place, const db_event &event, bool is_last) {
    std::uint8_t *const bytes = change_slot(slot_of(place));
    if (bytes == nullptr) return false;
    event_record record = load_record(whole_slot(bytes));
    record.event = event;
    store_record(slot_bytes(bytes, slot_size), record);
    return !is_last || file_->flush() == 0;
}

// The oldest event makes room.
void event_ring::drop_first() {
    const std::uint64_t dropped = headers_.first.id;
    while (headers_.first.slot != headers_.latest.slot) {
        const std::uint32_t next = slot_of(1);
        if (headers_.has_gap && headers_.first.slot == headers_.before_gap.slot) end_gap();
        headers_.used -= std::min(headers_.used, 1U);
        headers_.first = place_at(next);
        if (headers_.first.id > dropped && headers_.first.id <= headers_.latest.id) return;
    }
    headers_.first = headers_.latest;
}

void event_ring::end_gap() {
    headers_.has_gap = headers_.is_cleaning = false;
    if (headers_.is_extending && headers_.extend_state == ring_headers::EXTEND_MOVES) {
        headers_.is_extending = false;
        headers_.extend_state = ring_headers::EXTEND_DONE;
    }
}

// ---------------------------------------------------------------- reading

std::optional<record_head> event_ring::head_at(std::uint32_t place) {
    const std::uint8_t *const bytes = read_slot(slot_of(place));
    if (bytes == nullptr) return {};
    const record_head head = load_head(whole_slot(bytes));
    if (head.id < headers_.first.id || head.id > headers_.latest.id) return {};
    return head;
}

std::optional<event_record> event_ring::at(std::uint32_t place) {
    if (place >= count() || !head_at(place)) return {};
    return load_record(whole_slot(read_slot(slot_of(place))));
}

// The first place whose event isn't before what is looked for; empty ones don't count.
template <typename test>
std::uint32_t event_ring::first_not(std::uint32_t begin, std::uint32_t end, test is_before) {
    while (begin < end) {
        const std::uint32_t middle = begin + (end - begin) / 2;
        std::uint32_t place = middle;
        std::optional<record_head> head;
        while (place < end && !(head = head_at(place))) ++place;
        if (head && is_before(*head))
            begin = place + 1;
        else
            end = middle;
    }
    return begin;
}

std::uint32_t event_ring::find(std::uint64_t id) {
    const std::uint32_t end = count();
    if (id > headers_.latest.id) return end;
    std::uint32_t place = first_not(0, end, [id](const record_head &each) { return each.id < id; });
    while (place < end && !head_at(place)) ++place;
    return place;
}

bool event_ring::learn_times() {
    if (known_from_ <= headers_.first.id) return true;
    std::uint32_t place = find(known_from_);
    std::optional<record_head> later = head_at(place);
    std::vector<clock_step> found;
    for (std::uint32_t seen = 0; place > 0 && seen < learned_at_once; ++seen) {
        const auto head = head_at(--place);
        if (!head) continue;
        if (later && later->time.seconds < head->time.seconds)
            found.push_back({later->id, head->time.seconds, later->time.seconds});
        later = head;
    }
    steps_.insert(steps_.begin(), found.rbegin(), found.rend());
    known_from_ = place > 0 && later ? later->id : headers_.first.id;
    return place == 0;
}

std::vector<place_range> event_ring::find(const time_window &window) {
    if (window.has_all()) return {{0, count()}};
    while (!learn_times()) {
    }
    std::erase_if(steps_, [&](const clock_step &each) { return each.id <= headers_.first.id; });
    std::vector<place_range> found;
    std::uint32_t oldest = headers_.first.time.seconds;
    for (std::size_t i = 0; i <= steps_.size(); ++i) {
        const bool is_last = i == steps_.size();
        const std::uint32_t newest = is_last ? headers_.latest.time.seconds : steps_[i].before;
        if (oldest <= window.to && newest >= window.from) {
            const std::uint32_t begin = i == 0 ? 0 : find(steps_[i - 1].id);
            const std::uint32_t end = is_last ? count() : find(steps_[i].id);
            const place_range range{
                first_not(begin, end,
                          [&](const record_head &each) { return each.time.seconds < window.from; }),
                first_not(begin, end,
                          [&](const record_head &each) { return each.time.seconds <= window.to; })};
            if (range.begin < range.end) found.push_back(range);
        }
        if (!is_last) oldest = steps_[i].after;
    }
    return found;
}
