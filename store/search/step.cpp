// From record to record through the index, and from partition to partition.
#include "store/search/control.h"

#include <algorithm>
#include <iterator>
#include <span>
#include <utility>

namespace {

constexpr int nothing_more_here = 1;

enum record_mode : std::uint32_t { mode_normal, mode_alarm, mode_pretrig, mode_async };

// Whether the reader wants a picture, with what its kind of recording means for those that follow:
// a run of pictures from before an event replaces the normal ones of its time.
class picture_filter {
  public:
    picture_filter(fs_read_control &ctl, int direction, const record_query &query)
        : ctl_(ctl), is_backward_(direction < 0), query_(query) {}

    bool wants(const idx_entry &entry) {
        const std::uint32_t camera = entry.camera & 0xFF;
        if (camera >= most_read_cameras) return false;
        const std::uint32_t mode = entry.flags >> IDX_MODE_SHIFT & 7;
        const std::uint32_t transition = entry.flags >> IDX_TRANSITION_SHIFT;
        follow_run(camera, mode, transition);
        if ((entry.flags & not_a_picture) != 0) return false;
        follow_mode(camera, mode);
        return is_chosen(entry, camera) && has_frame_kind(entry, camera) && belongs(camera, mode);
    }

    // What a reader would know who had come to a record from the partition's other end.
    void come_past(std::span<const idx_entry> entries) {
        ctl_.pretrig_cams = 0;
        mask64 met = 0;
        const auto pass = [&](const idx_entry &each) {
            const std::uint32_t camera = each.camera & 0xFF;
            if (camera >= most_read_cameras || (each.flags & not_a_picture) != 0) return;
            const std::uint32_t mode = each.flags >> IDX_MODE_SHIFT & 7;
            // The run's other end lies in another partition.
            if (mode == mode_pretrig && !mask64_test_bit(met, camera))
                mask64_set_bit(ctl_.pretrig_cams, camera);
            mask64_set_bit(met, camera);
            follow_run(camera, mode, each.flags >> IDX_TRANSITION_SHIFT);
        };
        if (is_backward_)
            std::for_each(entries.rbegin(), entries.rend(), pass);
        else
            std::ranges::for_each(entries, pass);
    }

  private:
    static constexpr std::uint32_t not_a_picture = IDX_AUDIO | IDX_LAYOUT | 0x14;

    bool is_in_run(std::uint32_t camera) const {
        return mask64_test_bit(ctl_.pretrig_cams, camera);
    }

    void follow_run(std::uint32_t camera, std::uint32_t mode, std::uint32_t transition) {
        const std::uint32_t begins = is_backward_ ? 2 : 1;
        const std::uint32_t ends = is_backward_ ? 1 : 2;
        if (transition == begins) mask64_set_bit(ctl_.pretrig_cams, camera);
        // Behind the run may be the event's first picture, at which the way back enters it.
        if (transition == ends || (mode == mode_alarm && transition != 2))
            mask64_clear_bit(ctl_.pretrig_cams, camera);
    }
    void follow_mode(std::uint32_t camera, std::uint32_t mode) {
        if (mode == ctl_.rec_mode[camera]) return;
        ctl_.read_mode[camera] = 0;
        ctl_.rec_mode[camera] = static_cast<std::uint8_t>(mode);
    }
    bool is_chosen(const idx_entry &entry, std::uint32_t camera) const {
        return (query_.cameras == 0 || mask64_test_bit(query_.cameras, camera)) &&
               (query_.stream_mask == 0 ||
                mask32_test_bit(query_.stream_mask, entry.camera >> 8 & 0xFF));
    }
    bool has_frame_kind(const idx_entry &entry, std::uint32_t camera) const {
        const std::uint32_t wanted = ctl_.read_mode[camera];
        if (query_.wants_every_frame) return true;
        return wanted == 0 ? (entry.flags & (IDX_MPEG4_P | IDX_P_FRAME)) == 0
                           : (entry.flags & wanted) != 0;
    }
    // An earlier alarm's pictures may go on into a run, which is over for the reader then.
    bool belongs(std::uint32_t camera, std::uint32_t mode) const {
        return mode != mode_normal || !is_in_run(camera);
    }

    fs_read_control &ctl_;
    bool is_backward_;
    const record_query &query_;
};

bool is_sound_of(mask64 cameras, const idx_entry &entry) {
    return (entry.flags & IDX_AUDIO) != 0 &&
           (cameras == 0 || mask64_test_bit(cameras, entry.camera & 0xFF));
}

bool is_beyond(std::uint32_t seconds, int direction, std::uint32_t end_time) {
    return end_time != 0 && (direction < 0 ? seconds < end_time : seconds > end_time);
}

// Of the partition that is being written: pictures that came late, when the clock had been put
// right, seem to be of the future. What comes next has to go before them, unless somebody chose
// them: maybe nothing was recorded since.
std::uint32_t latest_time(const fs_read_control &ctl, int direction, const record_query &query) {
    if (direction <= 0 || !query.follows_recording() || ctl.record.seconds > present() ||
        !ctl.at.index->lock()->is_growing)
        return UINT32_MAX;
    const store_state store;
    return store->was_set_back[static_cast<std::size_t>(ctl.at.domain)] ? present() : UINT32_MAX;
}

// Where the walk through the index begins; its size or more for nowhere.
std::size_t first_position(const fs_read_control &ctl, const std::vector<idx_entry> &entries,
                           int direction, bool is_fresh) {
    if (is_fresh) return direction < 0 ? entries.size() - 1 : 0;
    if (ctl.offset == 0) return direction < 0 ? entries.size() : 0;
    auto here = std::ranges::lower_bound(entries, ctl.record, idx_is_before);
    while (here != entries.end() && here->offset != ctl.offset) ++here;
    return static_cast<std::size_t>(here - entries.begin() + direction);
}

// The next record in the open partition. `passed` gets the monitors whose layout was passed.
int search_index(fs_read_control &ctl, int direction, const record_query &query, bool is_fresh,
                 std::uint32_t &passed) {
    const std::uint32_t latest = latest_time(ctl, direction, query);
    const auto index = ctl.at.index->lock();
    const std::vector<idx_entry> &entries = index->entries;
    picture_filter filter(ctl, direction, query);
    const std::size_t first = first_position(ctl, entries, direction, is_fresh);
    const std::size_t here = first - static_cast<std::size_t>(direction);
    if (direction != 0 && std::exchange(ctl.is_placed, false) && here < entries.size()) {
        const std::span all(entries);
        filter.come_past(direction < 0 ? all.subspan(here) : all.first(here + 1));
    }
    for (std::size_t i = first; i < entries.size(); i += static_cast<std::size_t>(direction)) {
        const idx_entry &entry = entries[i];
        if (is_fresh && direction > 0 && entry.seconds < ctl.goes_on_at) continue;
        if (entry.seconds > latest) continue;
        if (!index->can_read(entry)) {
            // What its drive has refused comes much later, if at all: recording went on elsewhere.
            const bool comes_soon = index->is_growing && !query.beyond_present;
            if (direction < 0 || (direction > 0 && !comes_soon)) continue;
            ctl.in_recorded_order = true;
            return FS_READ_END; // soon
        }
        if (direction == 0) return ctl.stand_on(entry), FS_READ_OK;
        if (is_beyond(entry.seconds, direction, query.end_time)) return FS_READ_END;
        if ((entry.flags & IDX_LAYOUT) != 0) mask32_set_bit(passed, entry.camera);
        const bool is_wanted =
            query.wants_audio
                ? is_sound_of(query.cameras, entry)
                : filter.wants(entry) || (query.sound != 0 && is_sound_of(query.sound, entry));
        if (!is_wanted) continue;
        ctl.stand_on(entry);
        return FS_READ_OK;
    }
    return nothing_more_here;
}

// The clock was set back, and right again: recording went on in a partition that began meanwhile,
// and stands before others of its time. `next` is what follows in the list. What ended before
// `since` isn't wanted again.
std::vector<tlist_entry>::const_iterator
where_recording_went_on(store_data &store, rec_domain domain, const tlist_entry &from,
                        std::vector<tlist_entry>::const_iterator next, std::uint32_t &since) {
    const std::vector<tlist_entry> &list = store.list(domain);
    const auto entry = [&](const tlist_entry &each) -> const vid_index_entry & {
        return store.find(each.id)->entry;
    };
    next = std::find_if(next, list.end(),
                        [&](const tlist_entry &each) { return entry(each).end_time >= since; });
    const auto here = std::ranges::lower_bound(list, from);
    if (here == list.end() || *here != from) return next; // overwritten meanwhile
    const std::uint32_t left = entry(from).end_time;
    std::optional<tlist_entry> found;
    if (next != list.end()) found = *next;
    bool is_behind = true;
    for (const tlist_entry &each : store.lasting_until(domain, here, left))
        if (each.start_time != 0 && entry(each).end_time > left &&
            store.order_of(each) > store.order_of(from) &&
            (!found || store.order_of(each) < store.order_of(*found))) {
            found = each;
            is_behind = false;
        }
    if (is_behind) return next;
    since = left + 1;
    return std::ranges::lower_bound(list, *found);
}

// What was recorded behind a partition, whatever its time; the list's end as long as there is
// nothing. Mostly it stands close by: the list has hundreds of thousands, and recording waits.
std::vector<tlist_entry>::const_iterator recorded_next(store_data &store, rec_domain domain,
                                                       const tlist_entry &from) {
    const std::vector<tlist_entry> &list = store.list(domain);
    const int own = store.order_of(from).era;
    auto found = std::find_if(std::ranges::upper_bound(list, from), list.end(),
                              [&](const auto &each) { return store.order_of(each).era == own; });
    if (found != list.end() || store.find(from.id)->entry.set_backs == 0) return found;
    for (auto each = list.begin(); each != list.end(); ++each)
        if (store.order_of(*each).era > own &&
            (found == list.end() || store.order_of(*each) < store.order_of(*found)))
            found = each;
    return found;
}

// The partition that is being written, where it stands in front of the list's last one: that took
// seconds only, and this one began with pictures from before an alarm.
std::vector<tlist_entry>::const_iterator written_now(store_data &store, rec_domain domain,
                                                     const tlist_entry &last) {
    const std::vector<tlist_entry> &list = store.list(domain);
    const fs_partition_id id = store.writing[static_cast<std::size_t>(domain)];
    const int position = store.list_position(id);
    if (position < 0 || store.find(id)->growing == nullptr || id == last.id) return list.end();
    return list.begin() + position;
}

// Behind what was recorded before a partition, whatever its time; the list's begin for nothing.
std::vector<tlist_entry>::const_iterator recorded_before(store_data &store, rec_domain domain,
                                                         const tlist_entry &from) {
    const std::vector<tlist_entry> &list = store.list(domain);
    const int own = store.order_of(from).era;
    const auto same =
        std::find_if(std::make_reverse_iterator(std::ranges::lower_bound(list, from)), list.rend(),
                     [&](const auto &each) { return store.order_of(each).era == own; });
    if (same != list.rend()) return same.base();
    auto behind = list.begin();
    for (auto each = list.begin(); each != list.end(); ++each)
        if (each->start_time != 0 && store.order_of(*each).era < own &&
            (behind == list.begin() || store.order_of(*each) > store.order_of(*(behind - 1))))
            behind = each + 1;
    return behind;
}

// The neighbour in the domain's list, if it may have such records; nothing at the list's end.
std::optional<tlist_entry> neighbour(const tlist_entry &from, fs_read_control &ctl, int direction,
                                     const record_query &query, bool &is_wanted) {
    const store_state store;
    const rec_domain domain = ctl.at.domain;
    const auto &list = store->list(domain);
    auto next =
        direction < 0 ? std::ranges::lower_bound(list, from) : std::ranges::upper_bound(list, from);
    if (store->was_set_back[static_cast<std::size_t>(domain)]) {
        const bool is_there = std::ranges::binary_search(list, from); // else overwritten meanwhile
        const bool follows = is_there && query.follows_recording();
        if (direction < 0) {
            ctl.in_recorded_order = follows;
            if (follows) next = recorded_before(*store, domain, from);
        } else if (follows &&
                   (ctl.in_recorded_order ||
                    (query.end_time == 0 && store->find(from.id)->entry.end_time > present()))) {
            ctl.in_recorded_order = true;
            ctl.since = 0;
            next = recorded_next(*store, domain, from);
        } else {
            next = where_recording_went_on(*store, domain, from, next, ctl.since);
            // Nobody comes from the present to what was recorded while the clock was ahead.
            if (follows && next != list.end() && next->start_time > present()) {
                ctl.in_recorded_order = true;
                ctl.since = 0;
                next = recorded_next(*store, domain, from);
            }
        }
    }
    if (direction > 0 && next == list.end() && query.follows_recording())
        next = written_now(*store, domain, from);
    if (next == (direction < 0 ? list.begin() : list.end())) return {};
    if (direction < 0) --next;
    const vid_index_entry &entry = store->find(next->id)->entry;
    const std::uint32_t nearest = direction < 0 ? entry.end_time : entry.start_time;
    if (entry.start_time != 0 && is_beyond(nearest, direction, query.end_time)) return {};
    is_wanted = entry.entries != 0 && entry.expiry_time != VID_RESERVED &&
                (query.wants_audio || query.cameras == 0 || (query.cameras & entry.cam_mask) != 0);
    return *next;
}

} // namespace

int step_partition(fs_read_control &ctl, int direction, const record_query &query, int &steps) {
    tlist_entry from = ctl.at.key;
    if (direction > 0 && query.follows_recording() && ctl.at.index != nullptr &&
        ctl.at.index->lock()->is_growing && ctl.at.is_current()) {
        ctl.in_recorded_order = true;
        return FS_READ_END;
    }
    for (;;) {
        bool is_wanted = false;
        const auto next = neighbour(from, ctl, direction, query, is_wanted);
        if (!next) return FS_READ_END;
        ctl.goes_on_at = direction > 0 && *next < from ? ctl.since : 0;
        from = *next;
        if (direction < 0) ctl.since = std::min(ctl.since, from.start_time);
        if (is_wanted) {
            read_partition opened = open_partition(next->id);
            if (opened.index != nullptr) {
                ctl.at = std::move(opened);
                ctl.stand_on({});
                return FS_READ_OK;
            }
        }
        if (query.end_time == 0 && query.most_partitions != 0 && ++steps >= query.most_partitions) {
            const rec_domain domain = ctl.at.domain;
            ctl.at = {};
            ctl.at.key = from;
            ctl.at.domain = domain;
            ctl.stand_on({});
            return FS_READ_LIMIT;
        }
    }
}

int step_read_index(fs_read_control &ctl, int direction, const record_query &query) {
    bool can_look = reopen(ctl) && ctl.at.is_current();
    bool is_fresh = false;
    int steps = 0;
    for (;;) {
        std::uint32_t layouts = 0;
        int status =
            can_look ? search_index(ctl, direction, query, is_fresh, layouts) : nothing_more_here;
        for (int monitor = 1; layouts != 0; ++monitor, layouts >>= 1)
            if ((layouts & 1) != 0) update_replay_layout(&ctl, monitor);
        if (status != nothing_more_here) return status;
        if (direction == 0) return FS_READ_FAILED;
        status = step_partition(ctl, direction, query, steps);
        if (status != FS_READ_OK) return status;
        can_look = is_fresh = true;
    }
}
