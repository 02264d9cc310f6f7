// Protection of what was recorded on drives that are away. The clock may be set meanwhile.
#include "store/protect/internal.h"

#include <algorithm>

void fs_protection_leaves(store_data &store, const fs_realm &realm) {
    constexpr std::size_t most = 200'000; // of drives that never return
    if (realm.domain != REC_DOMAIN_PRIMARY) return;
    for (std::size_t file = 0; file < realm.partitions.size(); ++file) {
        const fs_partition &partition = realm.partitions[file];
        const std::uint32_t expiry = partition.entry.expiry_time;
        if (expiry > VID_RESERVED || partition.moved_from != 0)
            store.away[{partition.entry.start_time, static_cast<int>(file)}] = {
                expiry, {expiry, partition.moved_from}, partition.found_expiry};
    }
    while (store.away.size() > most) store.away.erase(store.away.begin());
}

// Lines that another unit has changed, or that are another unit's, stay as they are.
void fs_protection_returns(store_data &store, int number) {
    fs_realm &own = store.realms[static_cast<std::size_t>(number)];
    for (std::size_t file = 0; file < own.partitions.size(); ++file) {
        fs_partition &partition = own.partitions[file];
        const auto found = store.away.find({partition.entry.start_time, static_cast<int>(file)});
        if (found == store.away.end()) continue;
        const store_data::away_protection left = found->second;
        store.away.erase(found);
        std::uint32_t &expiry = partition.entry.expiry_time;
        if (expiry <= VID_RESERVED || std::ranges::count(left.told, expiry) == 0) continue;
        partition.found_expiry = left.found_expiry;
        if (left.expiry == expiry) continue;
        partition.moved_from = std::exchange(expiry, left.expiry);
        if (own.can_be_written()) store.redated.push_back({number, static_cast<int>(file)});
    }
    fs_protection_changed(); // the task that it wakes stores the lines
}
