/*
 * Keeps recorded video from being overwritten by giving primary partitions an expiry time, as far
 * as a limit allows. A request marks the index entries while it holds the store's state, hands the
 * changed ids to the control file after letting go of it, and then recounts. Requests whose end is
 * still ahead are also noted in the store, and a partition that begins later gets its expiry from
 * these notes. The counts published by the last recount decide whether there is room for that.
 * Reserving partitions for archives works on the same entries, and a separate check compares the
 * two record domains.
 */
#include "store/protect/protect.h"

#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "store/protect/internal.h"
#include "store/realms/settings.h"
#include "store/services/services.h"
#include "store/writer/control.h"

#include <algorithm>
#include <limits>

namespace {

// Partitions of a realm that can't be written, or has more than two errors, are left out, so a
// card that is only read doesn't look like room to record on.
template <typename Counts> std::uint32_t count(store_data &store, Counts counts) {
    return static_cast<std::uint32_t>(
        std::ranges::count_if(store.list(REC_DOMAIN_PRIMARY), [&](const tlist_entry &each) {
            const fs_realm &realm = *store.realm_of(each.id);
            return realm.can_be_written() && realm.errors <= 2 &&
                   counts(store.find(each.id)->entry);
        }));
}

// Recording goes on whatever is protected: one in a hundred of the partitions that it uses is left
// to it, and at least one.
std::uint32_t but_for_recording(store_data &store, std::uint32_t most) {
    const std::uint32_t used =
        count(store, [](const vid_index_entry &each) { return each.expiry_time != VID_RESERVED; });
    // Rounded up: of 8 in use, (8 + 99) / 100 = 1 stays free and 7 is the most; of 101, two stay
    // free. Without any in use, the limit passes through unchanged instead of becoming 0.
    return used == 0 ? most : std::min(most, used - (used + 99) / 100);
}

std::uint32_t most_protected(store_data &store) {
    std::uint32_t percent = store_set.max_prot_part_percent;
    if (percent > 100) percent = 10;
    if (percent == 0) percent = 25;
    const auto all = static_cast<std::uint32_t>(store.list(REC_DOMAIN_PRIMARY).size());
    // Rounds down: 8 partitions at 25 percent give 2, but 3 give 0. The share is taken of the
    // whole list, read-only realms included, so the cap on what can really be recorded on has to
    // follow.
    return but_for_recording(store, all * percent / 100);
}

std::uint32_t count_protected(store_data &store) {
    fs_judging_time(store); // it may have to move
    const std::uint32_t now = timer_wall_seconds();
    return count(store, [now](const vid_index_entry &each) { return each.is_protected(now); });
}

// What is kept only since the clock may be wrong takes no room from new alarms, and leaves enough
// to record on.
void judge_doubtful(store_data &store, std::uint32_t protected_now, std::uint32_t most) {
    // Without a leap of the clock nothing is in doubt, so this stands when the function returns
    // early.
    store.keeps_doubtful = true;
    if (store.leap.to == 0) return;
    const present_protection protection(store);
    const std::uint32_t doubtful =
        count(store, [&](const vid_index_entry &each) { return protection.is_doubtful(each); });
    const auto half = static_cast<std::uint32_t>(store.list(REC_DOMAIN_PRIMARY).size() / 2);
    // One flag decides for all doubtful partitions together. With 8 partitions half is 4, so 2
    // protected and 2 doubtful still fit; a third doubtful one turns it off.
    store.keeps_doubtful =
        protected_now + doubtful <= std::max(but_for_recording(store, half), most);
}

// An input of the zones tells that nothing more can be protected.
void tell_limit(std::uint32_t count, std::uint32_t most) {
    constexpr int input = 64;
    static std::atomic<bool> told{false};
    const bool reached = most != 0 && count >= most;
    // The exchange returns the state told last, so the input is set when it changes and not again
    // at each count. A limit of 0 never counts as reached.
    if (told.exchange(reached) == reached) return;
    if (reached)
        log_printf(LOG_DEBUG, "FSIMAGEP: max protected partitions reached protected %u, max %u\n",
                   count, most);
    store_calls.set_zone_input(input, reached);
}

} // namespace

int fs_count_protected() {
    std::uint32_t protected_now = 0;
    std::uint32_t most = 0;
    {
        const store_state store;
        protected_now = count_protected(*store);
        most = most_protected(*store);
        judge_doubtful(*store, protected_now, most);
    }
    // fs_expiry_of_new() relies on these two figures instead of counting again, so whatever
    // changes entries has to end with this function.
    store_set.protected_now = protected_now;
    store_set.max_protected = most;
    tell_limit(protected_now, most);
    return static_cast<int>(protected_now);
}

std::uint32_t fs_expiry_of_new(const store_data &store, rec_domain domain, std::uint32_t time) {
    vid_index_entry entry;
    // The latest expiry among the notes that still hold wins. Notes that end at 100 with expiry
    // 500 and at 200 with expiry 400 give 500 at time 50, but 400 at time 150. The lapse is in
    // uptime, so a note made while the clock was years ahead ends all the same.
    for (const store_data::protection &each : store.protections)
        if (time <= each.end && timer_get_ticks64() <= each.lapse &&
            vid_last_protected(each.expiry) > vid_last_protected(entry.expiry_time))
            entry.expiry_time = each.expiry;
    if (domain != REC_DOMAIN_PRIMARY || !entry.is_protected(time) ||
        store_set.protected_now >= store_set.max_protected)
        return VID_UNPROTECTED;
    // Takes the place at once, so that several partitions begun before the next recount can't go
    // beyond the limit together.
    ++store_set.protected_now;
    return entry.expiry_time;
}

namespace {

struct marking {
    std::vector<fs_partition_id> changed;
    bool found = false;   // something lies in the wanted time
    bool is_full = false; // not all of it can be protected
};

// Into the one that is being written comes whatever is recorded next. Before its first record it
// holds what will be overwritten.
bool reaches_into(store_data &store, const tlist_entry &each, const vid_index_entry &entry,
                  std::uint32_t start, std::uint32_t end) {
    // The last record may be an hour old when an event begins, and end_time then lies before
    // `start`. The next record still goes into this partition, so it counts as reached while the
    // event's end is ahead.
    const bool goes_on = each.id == store.writing[REC_DOMAIN_PRIMARY] &&
                         store.find(each.id)->growing != nullptr && end > timer_wall_seconds();
    // A start time of 0 means that nothing lies there.
    return entry.start_time != 0 && entry.start_time <= end && (goes_on || entry.end_time >= start);
}

marking protect(store_data &store, std::uint32_t start, std::uint32_t end, std::uint32_t until) {
    marking done;
    std::uint32_t protected_now = count_protected(store);
    const std::uint32_t now = timer_wall_seconds();
    const std::uint32_t most = most_protected(store);
    for (const tlist_entry &each : store.list(REC_DOMAIN_PRIMARY)) {
        vid_index_entry &entry = store.find(each.id)->entry;
        if (!reaches_into(store, each, entry, start, end)) continue;
        done.found = true;
        // A shorter request never cuts a longer protection. The partition still counts as found,
        // so the caller is told that it's protected.
        if (vid_last_protected(entry.expiry_time) >= vid_last_protected(until) ||
            store.realm_of(each.id)->read_only)
            continue;
        const bool is_new = !entry.is_protected(now);
        // Lengthening a protection takes no new place, so it goes on at the limit. For that reason
        // the loop continues here instead of ending: later entries may just need a longer time.
        if (is_new && protected_now >= most) {
            done.is_full = true;
            continue;
        }
        if (is_new) ++protected_now;
        entry.expiry_time = until;
        store.find(each.id)->found_expiry = 0;
        done.changed.push_back(each.id);
    }
    return done;
}

marking clear_protection(store_data &store, std::uint32_t start, std::uint32_t end) {
    marking done;
    for (const tlist_entry &each : store.list(REC_DOMAIN_PRIMARY)) {
        vid_index_entry &entry = store.find(each.id)->entry;
        if (!reaches_into(store, each, entry, start, end)) continue;
        done.found = true;
        const bool is_inside = entry.start_time >= start && entry.end_time <= end;
        // A partition that reaches beyond the range on either side keeps its protection. Values up
        // to VID_RESERVED aren't expiry times, and overwriting them would take reserved partitions
        // from the archives.
        if (!is_inside || entry.expiry_time <= VID_RESERVED || store.realm_of(each.id)->read_only)
            continue;
        entry.expiry_time = VID_PROTECTION_CLEARED;
        done.changed.push_back(each.id);
    }
    return done;
}

// Several events may go on at the same time. One that asks again has changed its mind.
void note_protection(store_data &store, const store_data::protection &wanted) {
    const bool clears = wanted.expiry <= VID_RESERVED;
    std::erase_if(store.protections, [&](const store_data::protection &each) {
        // Without an event number, a note is replaced by one that ends no earlier and lasts at
        // least as long. Notes of numbered events are left to their owners, except that clearing
        // removes whatever ends within its range. One that ends later survives: clearing up to one
        // o'clock leaves an event that goes on until two.
        const bool is_covered =
            clears || (each.owner == 0 && wanted.owner == 0 &&
                       vid_last_protected(each.expiry) <= vid_last_protected(wanted.expiry));
        return each.lapse < timer_get_ticks64() || (each.end <= wanted.end && is_covered) ||
               (each.owner != 0 && each.owner == wanted.owner);
    });
    if (!clears) store.protections.push_back(wanted);
}

} // namespace

int fs_protect(std::uint32_t start, std::uint32_t end, std::int64_t expiry, std::uint32_t *own) {
    fs_set_error(STORE_OK);
    const std::uint32_t now = timer_wall_seconds();
    // Negative means for ever, as does a time beyond 32 bits; 0 to VID_RESERVED clears.
    const bool protects = expiry < 0 || expiry > VID_RESERVED;
    const bool has_end = expiry >= 0 && expiry <= std::numeric_limits<std::uint32_t>::max();
    const auto until = has_end ? static_cast<std::uint32_t>(expiry) : VID_PROTECTED_FOR_EVER;
    if (protects && vid_last_protected(until) <= now) {
        log_printf(LOG_DEBUG, "FSIMAGEP: No protection required\n");
        return FS_PROTECTED;
    }
    marking done;
    {
        const store_state store;
        constexpr std::uint64_t on_the_way = 60'000; // what is recorded takes a moment
        // The subtraction can't wrap: an end in the past counts as now. With an end 10 s ahead the
        // note lapses after 70,000 ms.
        const std::uint64_t lapse =
            timer_get_ticks64() + std::uint64_t{end - std::min(now, end)} * 1000 + on_the_way;
        fs_judging_time(*store);
        if (own != nullptr && *own == 0) *own = ++store->last_owner;
        // An event with a number is noted even if its end has passed, because the new note has to
        // replace its earlier one, which may reach further.
        if (now < end || own != nullptr)
            note_protection(*store, {own != nullptr ? *own : 0, end, until, lapse});
        done = protects ? protect(*store, start, end, until) : clear_protection(*store, start, end);
    }
    const int status = control_store(done.changed);
    if (done.is_full) fs_set_error(STORE_NO_PARTITIONS);
    // Comes last, so a failed write outweighs the lack of room, in the error as in the result.
    if (status < 0) fs_set_error(STORE_WRITE_ERROR);
    log_printf(LOG_DEBUG, "FSIMAGEP: fs_protect() protected %zu, cleared protection %zu\n",
               protects ? done.changed.size() : 0, protects ? 0 : done.changed.size());
    fs_count_protected();
    if (status < 0) return FS_PROTECT_FAILED;
    return done.is_full ? FS_PROTECT_PART : done.found ? FS_PROTECTED : FS_PROTECT_NOTHING;
}

// ---------------------------------------------------------------- reserved partitions
//
// Files of the first realm that recording leaves alone, so that archives can be put together there.

namespace {

void reserve_partitions(std::uint32_t count, bool may_erase) {
    std::uint32_t kept = 0;
    std::vector<fs_partition_id> changed;
    {
        const store_state store;
        const auto list = store->list(REC_DOMAIN_PRIMARY); // reserving moves entries
        // The first pass goes through what is reserved already, keeps up to `count` and releases
        // the surplus; the second fills up from unprotected partitions. With one reserved and a
        // count of 2, one is kept and one taken.
        for (const bool takes_new : {false, true}) {
            for (const tlist_entry &each : list) {
                fs_partition &partition = *store->find(each.id);
                const std::uint32_t expiry = partition.entry.expiry_time;
                if (each.id.realm != 0 || partition.use != partition_use::idle ||
                    !store->realm_of(each.id)->can_be_written() ||
                    expiry != (takes_new ? VID_UNPROTECTED : VID_RESERVED) ||
                    (takes_new && !may_erase && each.start_time != 0))
                    continue;
                const bool keeps = kept < count;
                // Ends just the second pass. In the first, the loop has to go on to release the
                // rest.
                if (!keeps && takes_new) break;
                if (keeps) ++kept;
                store->forget(partition);
                partition.entry.expiry_time = keeps ? VID_RESERVED : VID_UNPROTECTED;
                store->move_in_list(each.id, each.start_time);
                changed.push_back(each.id);
            }
        }
    }
    control_store(changed);
    store_set.reserved = kept;
}

} // namespace

// As much as fills a DVD, at most a third of the store.
void fs_reserve_for_archives(bool may_erase) {
    constexpr std::uint32_t disc_mb = 4474;
    std::uint32_t count = 0;
    {
        const store_state store;
        const fs_realm &realm = store->realms[0];
        if (!realm.can_be_written()) return;
        // Files of 256 MiB give 4474 / 256 = 17, and of 30 partitions at most 10 are taken. The
        // lower bound of 1 avoids dividing by zero for files below 1 MiB.
        count = disc_mb / std::max(realm.filesize / (1024 * 1024), 1U);
        count =
            std::min(count, static_cast<std::uint32_t>(store->list(REC_DOMAIN_PRIMARY).size()) / 3);
    }
    reserve_partitions(count, may_erase);
}

// As the present card has them.
fs_partition_id fs_get_reserved_partition(int index) {
    const store_state store;
    const fs_realm &realm = store->realms[0];
    if (index < 0 || !realm.can_be_written()) return {};
    for (std::size_t file = 0; file < realm.partitions.size(); ++file)
        if (realm.partitions[file].entry.expiry_time == VID_RESERVED && index-- == 0)
            return {0, static_cast<int>(file)};
    return {};
}

int fs_open_next_reserved_partition(int *index, fs_write_control *wc) {
    // A control without a partition hasn't used the present index yet, so the first call opens
    // index 0.
    if (fs_write_partition(wc)) ++*index;
    const fs_partition_id next = fs_get_reserved_partition(*index);
    return next && fs_write_into_reserved(wc, next) ? 0 : -1;
}

// ---------------------------------------------------------------- record domains

bool fs_failsafe_check() {
    const auto records = [](rec_domain domain) {
        return rec_domain_cameras(domain) != 0 && rec_domain_audio(domain) != 0;
    };
    if (fs_domain_partitions(REC_DOMAIN_SECONDARY) == 0 || !records(REC_DOMAIN_PRIMARY) ||
        !records(REC_DOMAIN_SECONDARY)) {
        log_printf(LOG_DEBUG, "FSIMAGEP: not configured for multiple domains, can't enable fail "
                              "safe mode\n");
        return false;
    }
    // Cameras and audio inputs above the lowest 32 make no difference to the result.
    const auto low = [](mask64 set) { return static_cast<std::uint32_t>(set); };
    return low(rec_domain_cameras(REC_DOMAIN_PRIMARY)) ==
               low(rec_domain_cameras(REC_DOMAIN_SECONDARY)) &&
           low(rec_domain_audio(REC_DOMAIN_PRIMARY)) == low(rec_domain_audio(REC_DOMAIN_SECONDARY));
}
