// The lists in which each domain's partitions stand by time.
#include "store/realms/state.h"

#include <algorithm>

// Built on the first call, and by one thread only even if several arrive together. That covers
// construction, not later access to the contents.
store_data &store_state::data() {
    static store_data the_data;
    return the_data;
}

// Null for a number out of range and for a realm that isn't enabled, so find() gives nothing for a
// disabled realm's partitions either.
fs_realm *store_data::realm_of(fs_partition_id id) {
    if (id.realm < 0 || id.realm >= fs_most_realms) return nullptr;
    fs_realm &realm = realms[static_cast<std::size_t>(id.realm)];
    return realm.enabled ? &realm : nullptr;
}

fs_partition *store_data::find(fs_partition_id id) {
    fs_realm *const realm = realm_of(id);
    if (realm == nullptr || id.file < 0 || id.file >= static_cast<int>(realm->partitions.size()))
        return nullptr;
    return &realm->partitions[static_cast<std::size_t>(id.file)];
}

// The first part ranks by set-backs: 0 for an empty partition, 1 for one with `most_set_backs`, up
// to `most_set_backs` + 1 for one with none. Start times thus compare only within a rank, since a
// clock that was set back makes them misleading across ranks. The entry has to name a partition
// that find() knows.
overwrite_order store_data::order_of(const tlist_entry &each) {
    return {each.start_time != 0 ? most_set_backs + 1 - find(each.id)->entry.set_backs : 0,
            each.start_time};
}

// `id` must be in an enabled realm, as the result of realm_of() isn't checked. `time` goes into
// the headers of the domain's realms, where note_older_set_back() looks for it at the next load.
void store_data::note_set_back(fs_partition_id id, std::uint32_t time) {
    const rec_domain domain = realm_of(id)->domain;
    for (fs_realm &realm : realms)
        if (realm.enabled && realm.domain == domain) realm.header.last_write = time;
    for (const tlist_entry &each : list(domain)) {
        std::uint8_t &set_backs = find(each.id)->entry.set_backs;
        // `id` itself belongs to the time after the set-back and keeps its count. Counting stops
        // at `most_set_backs`, which keeps the rank in order_of() at 1 or more, above the empty
        // ones.
        if (each.start_time != 0 && each.id != id && set_backs < most_set_backs) ++set_backs;
    }
    const auto index = static_cast<std::size_t>(domain);
    was_set_back[index] = tells_set_back[index] = true;
}

void store_data::rebuild_lists() {
    for (auto &each : lists) each.clear();
    // These were picked from the old lists, so they go with them.
    far_reaching = {};
    was_set_back = {};
    for (int number = 0; number < fs_most_realms; ++number) {
        const fs_realm &realm = realms[static_cast<std::size_t>(number)];
        if (!realm.enabled) continue;
        auto &sorted = lists[static_cast<std::size_t>(realm.domain)];
        bool &set_back = was_set_back[static_cast<std::size_t>(realm.domain)];
        for (std::size_t file = 0; file < realm.partitions.size(); ++file) {
            const vid_index_entry &entry = realm.partitions[file].entry;
            sorted.push_back({entry.start_time, {number, static_cast<int>(file)}});
            set_back |= entry.set_backs != 0;
        }
    }
    for (auto &each : lists) std::ranges::sort(each);
}

// Call it after the entry has its new start time: `old_start` finds the old place, the entry gives
// the new one. If the old place isn't found, the partition is just inserted.
void store_data::move_in_list(fs_partition_id id, std::uint32_t old_start) {
    const fs_realm *const realm = realm_of(id);
    if (realm == nullptr) return;
    far_reaching[static_cast<std::size_t>(realm->domain)].reset();
    auto &sorted = lists[static_cast<std::size_t>(realm->domain)];
    const tlist_entry old{old_start, id};
    const auto place = std::ranges::lower_bound(sorted, old);
    if (place != sorted.end() && *place == old) sorted.erase(place);
    const tlist_entry now{find(id)->entry.start_time, id};
    sorted.insert(std::ranges::lower_bound(sorted, now), now);
}

// -1 also when the list still has the partition under another start time, as between a change of
// the entry and move_in_list().
int store_data::list_position(fs_partition_id id) {
    const fs_partition *const partition = find(id);
    if (partition == nullptr) return -1;
    const auto &sorted = lists[static_cast<std::size_t>(realm_of(id)->domain)];
    const tlist_entry wanted{partition->entry.start_time, id};
    const auto place = std::ranges::lower_bound(sorted, wanted);
    return place != sorted.end() && *place == wanted ? static_cast<int>(place - sorted.begin())
                                                     : -1;
}

// What lies before `behind` and ends at `time` or later. The result isn't in order of time and can
// name a partition twice.
std::vector<tlist_entry> store_data::lasting_until(rec_domain domain,
                                                   std::vector<tlist_entry>::const_iterator behind,
                                                   std::uint32_t time) {
    constexpr std::int64_t far = 300; // seconds
    const std::vector<tlist_entry> &sorted = list(domain);
    const auto end_of = [this](const tlist_entry &each) -> std::int64_t {
        return find(each.id)->entry.end_time;
    };
    auto &reaching = far_reaching[static_cast<std::size_t>(domain)];
    if (!reaching) {
        reaching.emplace();
        // The last entry has no successor to compare with. It needs none: when it lies before
        // `behind`, the walk back starts with it.
        for (std::size_t i = 0; i + 1 < sorted.size(); ++i)
            if (end_of(sorted[i]) > sorted[i + 1].start_time + far) reaching->push_back(sorted[i]);
    }

    std::vector<tlist_entry> found;
    for (const tlist_entry &each : *reaching) {
        if (behind != sorted.end() && each >= *behind) break;
        if (end_of(each) >= time) found.push_back(each);
    }
    for (auto each = behind; each != sorted.begin();) { // the others end soon after the next begins
        --each;
        if (end_of(*each) >= time) found.push_back(*each);
        // With `time` 10000 the walk ends at a start of 9699: what lies before it and isn't in
        // `reaching` ends by 9999 at the latest.
        if (each->start_time + far < time) break;
    }
    // Added whatever its end time says.
    const fs_partition_id written = writing[static_cast<std::size_t>(domain)];
    if (const int place = list_position(written); place >= 0 && place < behind - sorted.begin())
        found.push_back(sorted[static_cast<std::size_t>(place)]);
    return found;
}

// The list isn't touched: it has the old start time until move_in_list() is called with it.
void store_data::forget(fs_partition &partition) {
    partition.entry = {};
    partition.generation = ++generations;
    partition.growing = nullptr;
    partition.is_of_run = false;
    partition.found_expiry = partition.moved_from = 0;
}
