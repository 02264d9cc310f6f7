// The write-once run: recording doesn't go over what the run itself has recorded.
#include "store/protect/protect.h"

#include "board/bootwords/bootwords.h"
#include "runtime/logger/logger.h"
#include "store/protect/internal.h"

#include <algorithm>

// Of what was erased or taken out of the unit nothing is left to keep, although it was counted:
// what ended before the run isn't its own.
write_once_run::write_once_run(store_data &store, rec_domain domain) : store_(store) {
    // In another domain, or with nothing begun, no first_ is set and holds() goes by the
    // partitions' own marks alone.
    if (domain != REC_DOMAIN_PRIMARY || store.run.begun <= 0) return;
    std::vector<overwrite_order> others;
    int unknown = store.run.begun;
    for (const tlist_entry &each : store.list(domain)) {
        if (store.find(each.id)->is_of_run)
            --unknown;
        else if (store.realm_of(each.id)->can_be_written())
            others.push_back(store.order_of(each));
    }
    if (unknown <= 0 || others.empty()) return;
    const std::size_t own = std::min(static_cast<std::size_t>(unknown), others.size());
    const auto first = others.end() - static_cast<std::ptrdiff_t>(own);
    // With 5 begun and 2 of them marked, 3 are unknown; among 10 others, index 7 gets the lowest
    // order of the three highest, and holds() takes everything from there on. More unknown than
    // others means all others.
    std::ranges::nth_element(others, first);
    first_ = *first;
    const bool tells_time = !store.was_set_back[REC_DOMAIN_PRIMARY];
    // After the clock was set back, end times can't be compared with the run's start, so the count
    // alone decides. At fs_all_begun there is no exact count, and the time stays the limit.
    since_ = tells_time || store.run.begun == fs_all_begun ? store.run.since : 0;
}

bool write_once_run::holds(const tlist_entry &each) const {
    const fs_partition &partition = *store_.find(each.id);
    return partition.is_of_run ||
           (first_ && each.start_time != 0 && store_.order_of(each) >= *first_ &&
            partition.entry.end_time >= since_);
}

// A negative count means no run, so nothing is marked. At fs_all_begun the partition is still
// marked, but the count stands still and the boot word isn't written.
void fs_note_begun(store_data &store, rec_domain domain, fs_partition &partition) {
    int &begun = store.run.begun;
    partition.is_of_run = domain == REC_DOMAIN_PRIMARY && begun >= 0;
    if (domain != REC_DOMAIN_PRIMARY || begun < 0 || begun == fs_all_begun) return;
    boot_word_write(BOOT_WORD_RUN_COUNT, BOOT_RUN_COUNTS | static_cast<std::uint32_t>(++begun));
}

void fs_set_write_once(std::uint32_t since, int begun) {
    const store_state store;
    store->run = {since, begun, true};
    for (const tlist_entry &each : store->list(REC_DOMAIN_PRIMARY))
        store->find(each.id)->is_of_run = false;
    fs_partition *const present = store->find(store->writing[REC_DOMAIN_PRIMARY]);
    // The partition being written now belongs to the run only if it is still growing and the run
    // has begun something; all other marks were just cleared.
    if (present != nullptr) present->is_of_run = begun > 0 && present->growing != nullptr;
    if (begun >= 0 && begun != fs_all_begun)
        boot_word_write(BOOT_WORD_RUN_COUNT, BOOT_RUN_COUNTS | static_cast<std::uint32_t>(begun));
}

void fs_keep_write_once(bool is_kept) {
    store_state()->run.is_kept = is_kept;
}

int fs_write_once_files_to_go(int limit) {
    const store_state store;
    // Without a run the answer is -999, to tell it from a run with 0 files left. A negative limit
    // counts them all.
    if (store->run.begun < 0) return -999;
    int count = 0;
    const present_protection protection(*store);
    const write_once_run run(*store, REC_DOMAIN_PRIMARY);
    for (const tlist_entry &each : store->list(REC_DOMAIN_PRIMARY)) {
        if (limit >= 0 && count >= limit) break;
        const vid_index_entry &entry = store->find(each.id)->entry;
        if (store->realm_of(each.id)->can_be_written() && !protection.keeps(entry) &&
            entry.expiry_time != VID_RESERVED && !run.holds(each))
            ++count;
    }
    return count;
}

fs_partition_id fs_write_once_start() {
    return fs_domain_write_partition(REC_DOMAIN_PRIMARY);
}
