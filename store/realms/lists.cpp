// The lists in which each domain's partitions stand by time.
#include "store/realms/state.h"

#include <algorithm>

store_data &store_state::data() {
    static store_data the_data;
    return the_data;
}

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

overwrite_order store_data::order_of(const tlist_entry &each, rec_domain domain,
                                     std::uint32_t now) const {
    const std::uint32_t back = set_back[static_cast<std::size_t>(domain)];
    const std::uint32_t start = each.start_time;
    if (back == 0 || start == 0) return {0, start};
    return {start < back ? 0 : start > now ? 1 : 2, start};
}

void store_data::rebuild_lists() {
    for (auto &each : lists) each.clear();
    set_back = {};
    for (int number = 0; number < fs_most_realms; ++number) {
        const fs_realm &realm = realms[static_cast<std::size_t>(number)];
        if (!realm.enabled) continue;
        auto &sorted = lists[static_cast<std::size_t>(realm.domain)];
        for (std::size_t file = 0; file < realm.partitions.size(); ++file)
            sorted.push_back(
                {realm.partitions[file].entry.start_time, {number, static_cast<int>(file)}});
        auto &noted = set_back[static_cast<std::size_t>(realm.domain)];
        noted = std::max(noted, realm.header.last_write);
    }
    for (auto &each : lists) std::ranges::sort(each);
}

void store_data::move_in_list(fs_partition_id id, std::uint32_t old_start) {
    const fs_realm *const realm = realm_of(id);
    if (realm == nullptr) return;
    auto &sorted = lists[static_cast<std::size_t>(realm->domain)];
    const tlist_entry old{old_start, id};
    const auto place = std::ranges::lower_bound(sorted, old);
    if (place != sorted.end() && *place == old) sorted.erase(place);
    const tlist_entry now{find(id)->entry.start_time, id};
    sorted.insert(std::ranges::lower_bound(sorted, now), now);
}

int store_data::list_position(fs_partition_id id) {
    const fs_partition *const partition = find(id);
    if (partition == nullptr) return -1;
    const auto &sorted = lists[static_cast<std::size_t>(realm_of(id)->domain)];
    const tlist_entry wanted{partition->entry.start_time, id};
    const auto place = std::ranges::lower_bound(sorted, wanted);
    return place != sorted.end() && *place == wanted ? static_cast<int>(place - sorted.begin())
                                                     : -1;
}

void store_data::forget(fs_partition &partition) {
    partition.entry = {};
    partition.generation = ++generations;
    partition.growing = nullptr;
    partition.is_of_run = false;
}
