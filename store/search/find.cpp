// From a time to a partition, and to a record in it.
#include "store/search/control.h"

#include "runtime/timers/timers.h"

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <limits>
#include <optional>
#include <utility>

namespace {

struct answer {
    int result = FS_READ_NOTHING;
    rec_domain domain = REC_DOMAIN_ALL;
    std::size_t position = 0; // in the domain's list
};

// One search. Domains are looked at in turn, and the best of their answers counts.
class time_search {
  public:
    time_search(store_data &store, mask64 cameras, std::uint32_t time, bool skips_oldest,
                bool steps_over_gaps)
        : store_(store), cameras_(cameras), time_(time), skips_oldest_(skips_oldest),
          steps_over_gaps_(steps_over_gaps) {}

    // True when the time lies inside the partition that was found.
    bool look_at(rec_domain domain);

    answer result() const {
        return best_.result == FS_READ_NOTHING && closest_distance_ >= 0 ? closest_ : best_;
    }
    // In a pause, the one that goes on behind it.
    rec_domain domain() const {
        const bool has_ended = best_.result == 1 && !is_in_newest();
        return has_ended && closest_distance_ >= 0 ? closest_.domain : result().domain;
    }

  private:
    const vid_index_entry &entry(const tlist_entry &each) const {
        return store_.find(each.id)->entry;
    }
    bool has_camera(const tlist_entry &each) const {
        return each.start_time != 0 && (cameras_ == 0 || (entry(each).cam_mask & cameras_) != 0);
    }
    std::size_t first_from(const std::vector<tlist_entry> &list, std::size_t from) const {
        while (from < list.size() && !has_camera(list[from])) ++from;
        return from;
    }
    bool holds_time(const tlist_entry &each) const;
    // Else the domain may have stopped recording the camera, and another one begun.
    bool is_in_newest() const {
        return best_.result == 1 && holds_time(store_.list(best_.domain)[best_.position]);
    }
    bool look_where_times_overlap(const std::vector<tlist_entry> &list, rec_domain domain);
    void take_oldest(const std::vector<tlist_entry> &list, rec_domain domain, std::size_t oldest);
    bool look_inside(const std::vector<tlist_entry> &list, rec_domain domain);

    store_data &store_;
    mask64 cameras_; // any of them; 0 for all
    std::uint32_t time_;
    bool skips_oldest_;
    bool steps_over_gaps_;

    answer best_;
    std::uint32_t best_oldest_ = std::numeric_limits<std::uint32_t>::max();
    answer closest_;
    std::int64_t closest_distance_ = -1;
};

// The one that is being written also has what comes next.
bool time_search::holds_time(const tlist_entry &each) const {
    const fs_partition &partition = *store_.find(each.id);
    const rec_domain domain = store_.realm_of(each.id)->domain;
    const bool is_written =
        each.id == store_.writing[domain] && partition.growing != nullptr && time_ <= present();
    return partition.entry.start_time <= time_ && (time_ <= partition.entry.end_time || is_written);
}

// The last partition that began before the time may have ended long before it, while one in front
// of it went on: after the clock was set back, or where a partition took seconds and the next one
// began with pictures from before an alarm. Then what was recorded last counts.
bool time_search::look_where_times_overlap(const std::vector<tlist_entry> &list,
                                           rec_domain domain) {
    const auto behind = std::ranges::upper_bound(list, time_, {}, &tlist_entry::start_time);
    const auto has_it = [this](const tlist_entry &each) {
        return has_camera(each) && holds_time(each);
    };
    if (behind == list.begin() || (behind - 1)->start_time == 0 || has_it(*(behind - 1)))
        return false;
    constexpr std::uint32_t lateness = 60;
    std::vector<tlist_entry> others;
    if (store_.was_set_back[static_cast<std::size_t>(domain)])
        others = store_.lasting_until(domain, behind, time_);
    else
        for (auto each = behind - 1; each != list.begin();) {
            --each;
            if ((behind - 1)->start_time - each->start_time > lateness) break;
            others.push_back(*each);
        }
    std::optional<tlist_entry> latest;
    for (const tlist_entry &each : others)
        if (has_it(each) && (!latest || store_.order_of(each) > store_.order_of(*latest)))
            latest = each;
    if (!latest) return false;
    best_ = {0, domain, static_cast<std::size_t>(store_.list_position(latest->id))};
    return true;
}

// The very oldest partitions are about to be overwritten: who isn't after them begins a little
// later.
void time_search::take_oldest(const std::vector<tlist_entry> &list, rec_domain domain,
                              std::size_t oldest) {
    constexpr std::size_t soon_gone = 5;
    if (skips_oldest_ && oldest == 0 && soon_gone + 1 < list.size()) {
        const std::size_t later = first_from(list, soon_gone);
        if (later < list.size()) oldest = later;
    }
    if (list[oldest].start_time >= best_oldest_ || is_in_newest()) return;
    best_oldest_ = list[oldest].start_time;
    best_ = {-1, domain, oldest};
}

bool time_search::look_inside(const std::vector<tlist_entry> &list, rec_domain domain) {
    const auto behind = std::ranges::upper_bound(list, time_, {}, &tlist_entry::start_time);
    auto found = static_cast<std::size_t>(behind - list.begin());
    if (found > 0) --found;
    const vid_index_entry *here = &entry(list[found]);
    if (steps_over_gaps_ && here->start_time != 0 && here->start_time < time_ &&
        here->end_time < time_ && found + 1 < list.size())
        here = &entry(list[++found]);
    if (found > 0 && entry(list[found - 1]).end_time == time_) here = &entry(list[--found]);

    if (here->start_time <= time_ && time_ <= here->end_time) {
        best_ = {0, domain, found};
        return true;
    }
    const std::int64_t start = time_ > here->end_time && found + 1 < list.size()
                                   ? list[found + 1].start_time
                                   : here->start_time;
    const std::int64_t distance = start - time_;
    if (closest_distance_ < 0 || (distance >= 0 && distance < closest_distance_)) {
        closest_ = {0, domain, found};
        closest_distance_ = std::max<std::int64_t>(distance, 0);
    }
    return false;
}

bool time_search::look_at(rec_domain domain) {
    const std::vector<tlist_entry> &list = store_.list(domain);
    const auto behind = static_cast<std::size_t>(
        std::ranges::upper_bound(list, time_, {}, &tlist_entry::start_time) - list.begin());
    // Mostly the neighbours of the time tell enough: a new camera's first partition may stand
    // behind hundreds of thousands.
    const bool has_begun = behind > 0 && has_camera(list[behind - 1]);
    const std::size_t oldest = has_begun ? behind - 1 : first_from(list, 0);
    if (oldest == list.size()) return false;
    const bool goes_on = behind < list.size() && has_camera(list[behind]);
    std::size_t newest = goes_on ? behind : list.size() - 1;
    while (newest > oldest && !has_camera(list[newest])) --newest;

    if (look_where_times_overlap(list, domain)) return true;
    if (time_ < list[oldest].start_time) {
        take_oldest(list, domain, oldest);
        return false;
    }
    if (time_ >= list[newest].start_time) {
        // The second in which it began may have begun in the one before it.
        if (newest > 0 && has_camera(list[newest - 1]) && entry(list[newest - 1]).end_time == time_)
            --newest;
        if (best_.result != 1 || (!is_in_newest() && holds_time(list[newest])))
            best_ = {1, domain, newest};
        return false;
    }
    return look_inside(list, domain);
}

} // namespace

int fs_find_by_sorted_time_and_camera(int camera, rec_domain *domain, std::uint32_t time,
                                      int *realm_no, int *file_no, int *list_index,
                                      bool no_oldest_skip, bool no_gap_step) {
    if (camera < 0 || camera > static_cast<int>(most_read_cameras)) return FS_READ_NOTHING;
    const store_state store;
    const mask64 wanted = camera != 0 ? mask64{1} << (camera - 1) : 0;
    time_search search(*store, wanted, time, !no_oldest_skip, !no_gap_step);
    for (const rec_domain each : {REC_DOMAIN_PRIMARY, REC_DOMAIN_SECONDARY}) {
        const bool is_wanted =
            *domain == each || (*domain != REC_DOMAIN_PRIMARY && *domain != REC_DOMAIN_SECONDARY);
        if (is_wanted && search.look_at(each)) break;
    }
    const answer found = search.result();
    if (found.result == FS_READ_NOTHING) return FS_READ_NOTHING;
    const fs_partition_id id = store->list(found.domain)[found.position].id;
    const mask64 cameras = store->find(id)->entry.cam_mask;
    if (camera != 0 && !mask64_test_bit(cameras, static_cast<unsigned>(camera - 1)))
        return FS_READ_NOTHING;
    *domain = found.domain;
    *realm_no = id.realm;
    *file_no = id.file;
    if (list_index != nullptr) *list_index = static_cast<int>(found.position);
    return found.result;
}

rec_domain fs_find_domain(mask64 cameras, std::uint32_t time) {
    const store_state store;
    time_search search(*store, cameras, time, false, false);
    if (!search.look_at(REC_DOMAIN_PRIMARY)) search.look_at(REC_DOMAIN_SECONDARY);
    return search.domain();
}

// ---------------------------------------------------------------- a record

// Places the handle on the record of its partition that is nearest to the time.
static bool stand_on_nearest(fs_read_control &ctl, std::uint32_t time, int milliseconds,
                             int camera) {
    // Who gives milliseconds wants to begin there: with a picture that needs no other one.
    constexpr std::uint32_t no_picture = IDX_AUDIO | IDX_LAYOUT | 0x4;
    const std::uint32_t unwanted =
        milliseconds < 0 ? no_picture : no_picture | IDX_MPEG4_P | IDX_P_FRAME;
    const std::int64_t wanted = std::int64_t{time} * 1000 + std::max(milliseconds, 0) % 1000;
    std::int64_t best = std::numeric_limits<std::int64_t>::max();
    ctl.stand_on({});
    const auto index = ctl.at.index->lock();
    for (const idx_entry &each : index->entries) {
        if ((each.flags & unwanted) != 0 || !index->can_read(each) ||
            (camera != 0 && (each.camera & 0xFF) + 1 != static_cast<std::uint32_t>(camera)))
            continue;
        const std::int64_t taken = std::int64_t{each.seconds} * 1000 + each.milliseconds;
        const std::int64_t distance = std::abs(taken - wanted);
        if (distance > best || (distance == best && taken >= wanted)) continue;
        best = distance;
        ctl.place_on(each);
    }
    return ctl.offset != 0;
}

struct other_recording {
    fs_partition_id id;
    bool is_preferred;
};

// After the clock was set back a time comes again. What else has recorded it than the handle's
// partition, the last one first. Who asks for a minute ago doesn't mean what was recorded while the
// clock was ahead; later the mistake may also have been the second time.
static std::vector<other_recording> recorded_else(const read_partition &at, std::uint32_t time,
                                                  bool is_far) {
    constexpr std::uint32_t lately = 600; // seconds
    const store_state store;
    const bool prefers_later = store->was_set_back[static_cast<std::size_t>(at.domain)] &&
                               timer_wall_seconds() <= std::uint64_t{time} + lately;
    if (!prefers_later && !is_far) return {};
    const fs_partition *const own = store->find(at.key.id);
    if (own == nullptr) return {};
    // Who wants to see how an alarm began asks for some seconds before it.
    const std::uint32_t around = is_far ? std::min(time, 60U) : 0;
    const auto &list = store->list(at.domain);
    const auto behind = std::ranges::upper_bound(list, time + around, {}, &tlist_entry::start_time);
    std::vector<tlist_entry> all = store->lasting_until(at.domain, behind, time - around);
    // Where no time came again, what is recorded next follows anyway.
    std::erase_if(all, [&](const tlist_entry &each) {
        const vid_index_entry &other = store->find(each.id)->entry;
        return is_far &&
               (other.start_time > own->entry.end_time || other.end_time < own->entry.start_time);
    });
    const auto order = [&](const tlist_entry &each) { return store->order_of(each); };
    std::ranges::sort(all, std::greater(), order);
    std::vector<other_recording> found;
    for (const tlist_entry &each : all)
        if (each.id != at.key.id)
            found.push_back({each.id, prefers_later && order(each) > order(at.key)});
    return found;
}

// Another recording of the time counts where it is preferred and as near, and where the camera had
// a pause in the one that was found.
static void choose_recording(fs_read_control &ctl, std::uint32_t time, int milliseconds,
                             int camera) {
    constexpr std::int64_t pause = 60'000;
    const auto distance = [&] { // in milliseconds
        const std::int64_t seconds = std::int64_t{ctl.record.seconds} - std::int64_t{time};
        return std::abs(seconds * 1000 + ctl.record.milliseconds - std::max(milliseconds, 0));
    };
    bool has_preferred = false;
    for (const auto &[id, is_preferred] : recorded_else(ctl.at, time, distance() > pause)) {
        const std::int64_t most = is_preferred && !has_preferred
                                      ? std::max<std::int64_t>(distance(), 999)
                                      : distance() - pause;
        if (most < 0) continue;
        read_partition before = std::exchange(ctl.at, open_partition(id));
        const idx_entry record = ctl.record;
        if (ctl.at.index != nullptr && stand_on_nearest(ctl, time, milliseconds, camera) &&
            distance() <= most) {
            has_preferred |= is_preferred;
            continue;
        }
        ctl.at = std::move(before);
        ctl.place_on(record);
    }
}

std::int64_t fs_find_pic(fs_read_control *ctl, std::uint32_t time, int milliseconds, int camera,
                         rec_domain *domain) {
    rec_domain where = domain != nullptr ? *domain : REC_DOMAIN_ALL;
    fs_partition_id id;
    const int result = fs_find_by_sorted_time_and_camera(camera, &where, time, &id.realm, &id.file,
                                                         nullptr, true, true);
    if (result == FS_READ_NOTHING) return FS_READ_NOTHING;
    if (domain != nullptr) *domain = where;
    ctl->since = time;
    ctl->in_recorded_order = false;
    if (ctl->at.key.id != id || ctl->at.index == nullptr || !ctl->at.is_current())
        ctl->at = open_partition(id);
    if (ctl->at.index == nullptr) return FS_READ_NOTHING;
    if (stand_on_nearest(*ctl, time, milliseconds, camera)) {
        choose_recording(*ctl, time, milliseconds, camera);
        return ctl->offset;
    }

    // What was recorded last may not be on the drive yet.
    const bool is_growing = ctl->at.index->lock()->is_growing;
    const record_query query{.cameras = camera != 0 ? mask64{1} << (camera - 1) : 0};
    int steps = 0;
    if (is_growing && step_partition(*ctl, -1, query, steps) == FS_READ_OK &&
        stand_on_nearest(*ctl, time, milliseconds, camera))
        return ctl->offset;
    return FS_READ_FAILED;
}
