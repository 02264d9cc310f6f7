// Which partition is written next.
#include "store/writer/taken.h"

#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "store/protect/internal.h"
#include "store/services/services.h"

#include <algorithm>

namespace {

// A reserved partition is never a candidate, even if no protection keeps it.
bool may_overwrite(const vid_index_entry &entry, const present_protection &protection) {
    return entry.expiry_time != VID_RESERVED && !protection.keeps(entry);
}

// Not in realms whose drive refused the last partitions, or is avoided; with `tries_all` also
// there.
fs_partition_id find_next_write_file(store_data &store, rec_domain domain,
                                     const slow_disks &avoided, bool tries_all) {
    // A realm is left out from its third error on.
    constexpr int most_errors = 2;
    const present_protection protection(store);
    // While the clock was never set back in this domain, the list is in the order of overwriting
    // and the first fit is the best. Otherwise the whole list has to be compared.
    const bool is_list_in_order = !store.was_set_back[static_cast<std::size_t>(domain)];
    const write_once_run run(store, domain);
    fs_partition_id best;
    overwrite_order best_order{};
    for (const tlist_entry &each : store.list(domain)) {
        const fs_realm &realm = *store.realm_of(each.id);
        const fs_partition &partition = *store.find(each.id);
        // Partitions that are being written or have failed aren't idle, and so are passed over.
        if (!realm.can_be_written() || partition.use != partition_use::idle ||
            !may_overwrite(partition.entry, protection) || run.keeps(each) ||
            (!tries_all && (realm.errors > most_errors ||
                            std::ranges::find(avoided, realm.device) != avoided.end())))
            continue;
        const overwrite_order order = store.order_of(each);
        // Of two with the same order the earlier one in the list stays.
        if (best && order >= best_order) continue;
        best = each.id;
        best_order = order;
        if (is_list_in_order) break;
    }
    return best;
}

// The drive is the path up to its second slash: "/hdd0/video/a" gives "/hdd0". Without a second
// slash it is the whole path.
claimed_drive claim_drive_of(const std::string &path) {
    return std::make_unique<drive_claim>(path.substr(0, path.find('/', 1)));
}

} // namespace

// The claim lasts as long as the object: each call that says the drive is needed has its
// counterpart in the destructor.
drive_claim::drive_claim(std::string drive) : drive_(std::move(drive)) {
    store_calls.drive_access(drive_.c_str(), true);
}
drive_claim::~drive_claim() {
    store_calls.drive_access(drive_.c_str(), false);
}

taken_partition::taken_partition(fs_partition_id own, std::string lies_on, claimed_drive of,
                                 std::unique_ptr<partition_writer> opened)
    : id(own), disk(std::move(lies_on)), drive(std::move(of)), writer(std::move(opened)) {
    // Starts at 0, so whoever waits for it is held up until it is signalled.
    OS_SEM_CREATE(&closed, "par_closed", 0);
}

// Asks only what the rules allow. Unlike the search above it also counts partitions that are in
// use or have failed, and realms with errors; `except` leaves out one that the caller has in mind.
bool can_go_on(rec_domain domain, fs_partition_id except) {
    const store_state store;
    const present_protection protection(*store);
    const write_once_run run(*store, domain);
    return std::ranges::any_of(store->list(domain), [&](const tlist_entry &each) {
        return each.id != except && store->realm_of(each.id)->can_be_written() &&
               may_overwrite(store->find(each.id)->entry, protection) && !run.keeps(each);
    });
}

// Looks without taking anything, and doesn't fall back on avoided drives. The next partition must
// either have no start time or be of a generation no newer than the given one: with 7, one of
// generation 7 will do and one of 8 won't.
bool has_next_partition(rec_domain domain, const slow_disks &avoided, std::uint32_t generation) {
    const store_state store;
    const fs_partition *const next =
        store->find(find_next_write_file(*store, domain, avoided, false));
    return next != nullptr && (next->entry.start_time == 0 || next->generation <= generation);
}

std::optional<chosen_partition> choose_next_partition(rec_domain domain,
                                                      const slow_disks &avoided) {
    chosen_partition chosen;
    {
        const store_state store;
        fs_partition_id id = find_next_write_file(*store, domain, avoided, false);
        // Only when nothing else is left are avoided drives and realms with errors tried too.
        if (!id) id = find_next_write_file(*store, domain, avoided, true);
        if (!id) {
            fs_set_error(STORE_NO_PARTITIONS);
            return std::nullopt;
        }
        fs_partition &partition = *store->find(id);
        // Marked under the same hold on the store as the search, so that no other writer can
        // choose it in between.
        partition.use = partition_use::taken;
        const fs_realm &realm = *store->realm_of(id);
        // Copied, since the file is opened after the store has been let go.
        chosen = {id, realm.file_path(id.file), realm.device, partition.generation};
    }
    log_printf(LOG_DEBUG, "FSIMAGE: next write file %s (%d/%d)\n", chosen.path.c_str(),
               chosen.id.realm, chosen.id.file);
    return chosen;
}

taken open_partition(const chosen_partition &chosen) {
    int status = 0;
    // The claim comes before the opening, so that a drive in standby is already asked to wake. On
    // success it moves into the result and lasts as long as that.
    claimed_drive drive = claim_drive_of(chosen.path);
    auto file = partition_file::open(chosen.path, posix::RDWR, &status);
    if (file != nullptr) {
        const auto opened =
            std::make_shared<taken_partition>(chosen.id, chosen.disk, std::move(drive),
                                              std::make_unique<partition_writer>(std::move(file)));
        // give_back compares it, to know whether the partition is still the one that was opened.
        opened->generation = chosen.generation;
        return opened;
    }
    log_printf(LOG_DEBUG, "FSIMAGEP: open_par_write_task, Failed to open par (%s) status %d\n",
               chosen.path.c_str(), status);
    const store_state store;
    // The search passes it over from now on, until forgive_partitions makes it idle again.
    if (fs_partition *const partition = store->find(chosen.id))
        partition->use = partition_use::failed;
    return nullptr;
}

// Gives partitions that couldn't be opened another chance; those in use keep their state.
void forgive_partitions(rec_domain domain) {
    const store_state store;
    for (const tlist_entry &each : store->list(domain)) {
        partition_use &use = store->find(each.id)->use;
        if (use == partition_use::failed) use = partition_use::idle;
    }
}

taken take_last_partition(rec_domain domain) {
    fs_partition_id id;
    std::string path;
    std::string disk;
    {
        const store_state store;
        std::uint32_t latest = 0;
        // Each realm names one file in its header. Of those that hold records and are idle, the
        // one that began last wins.
        for (int number = 0; number < fs_most_realms; ++number) {
            const fs_partition_id last{
                number,
                static_cast<int>(store->realms[static_cast<std::size_t>(number)].header.file_no)};
            const fs_partition *const partition = store->find(last);
            if (partition == nullptr || store->realm_of(last)->domain != domain ||
                !store->realm_of(last)->can_be_written() || partition->use != partition_use::idle ||
                partition->entry.entries == 0 || partition->entry.start_time <= latest)
                continue;
            latest = partition->entry.start_time;
            id = last;
        }
        // Noted even if nothing can be resumed; it is 0 when no partition fits.
        store->last_start[static_cast<std::size_t>(domain)] = latest;
        if (!id) return nullptr;
        // The clock is behind the end of that partition, and going on would put earlier times
        // after later ones.
        if (timer_wall_seconds() < store->find(id)->entry.end_time) return nullptr;
        // Keeps others away while the file is opened without holding the store.
        store->find(id)->use = partition_use::taken;
        path = store->realm_of(id)->file_path(id.file);
        disk = store->realm_of(id)->device;
    }
    int status = 0;
    claimed_drive drive = claim_drive_of(path);
    auto file = partition_file::open(path, posix::RDWR, &status);
    // Text belongs to the recording up to there, and would be overwritten.
    const bool goes_on = file != nullptr && partition_read_block(*file, PAR_TEXT).empty();
    // A missing file, text in the partition or a failed resumption all end in no writer, and the
    // partition becomes idle again below.
    auto writer = goes_on ? partition_writer::resume(file, false) : nullptr;
    const store_state store;
    fs_partition *const partition = store->find(id);
    // The store was let go in the meantime, so the partition is looked up anew and may be gone.
    if (partition == nullptr) return nullptr;
    if (writer == nullptr) {
        partition->use = partition_use::idle;
        return nullptr;
    }
    const auto resumed =
        std::make_shared<taken_partition>(id, disk, std::move(drive), std::move(writer));
    resumed->is_resumed = true;
    // The state from before the resumption is kept, as the partition changes from here on.
    resumed->before = *partition;
    partition->growing = resumed->writer->index();
    return resumed;
}

taken take_reserved_partition(fs_partition_id id) {
    // The caller names the partition, so there is no search and no mark that it is taken. Disk and
    // generation stay empty.
    const taken opened = open_partition({id, fs_partition_path(id), "", 0});
    if (opened != nullptr) opened->is_reserved = true;
    return opened;
}

void give_back(const taken &partition) {
    const store_state store;
    fs_partition *const found = store->find(partition->id);
    // If the generation has changed since, the partition has become another one, and its state is
    // left alone.
    if (found != nullptr && found->generation == partition->generation)
        found->use = partition_use::idle;
}
