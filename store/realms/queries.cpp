// Questions about the store, and its smaller services.
#include "store/realms/settings.h"
#include "store/realms/state.h"

#include "fs/posix/posix.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <atomic>
#include <functional>
#include <optional>
#include <set>

// Answers questions about realms and partitions from the shared store state, writes lines of
// control files, and keeps the callbacks that are told of erased partitions and domain changes. A
// query opens a store_state, copies out what it needs and returns values, so its caller holds no
// reference into the store. Slow or foreign work, such as a stat, a control file write or a
// callback, runs after that store_state has ended. What was looked up before may have changed by
// then, so later steps look again and cope with a partition or realm that has gone.
const char *rec_domain_name(int domain) {
    if (domain == REC_DOMAIN_ALL) return "All";
    return domain == REC_DOMAIN_SECONDARY ? "Secondary" : "Primary";
}

// ---------------------------------------------------------------- errors

static std::atomic<int> last_error{STORE_OK};

// One atomic serves the whole process, not one per thread: a later failure on another thread
// replaces an earlier one, and reading it doesn't clear it.
void fs_set_error(store_error code) {
    last_error = code;
}
int fs_last_error() {
    return last_error;
}
const char *fs_error_text(int code) {
    constexpr std::array texts{
        "No errors",        "File open error", "Memory allocation error", "File read error",
        "File write error", "Invalid data",    "No usable partitions",    "Invalid parameter"};
    // The sign is tested before the cast, since -1 would become a huge index. With eight texts the
    // codes 0 to 7 are valid; both -1 and 8 give the last text.
    return code >= 0 && code < static_cast<int>(texts.size())
               ? texts[static_cast<std::size_t>(code)]
               : "unlisted fsimage error";
}

// ---------------------------------------------------------------- realms

int fs_find_realm(const char *path) {
    const store_state store;
    const auto found = std::ranges::find(store->realms, path, &fs_realm::path);
    // Free slots have an empty path, so an empty argument would match the first free slot and
    // return its number; it has to give -1 instead.
    return path[0] == '\0' || found == store->realms.end()
               ? -1
               : static_cast<int>(found - store->realms.begin());
}

// The drive may be given as the realm's folder, its mount or its device, in upper or lower case. A
// realm without a device skips the last comparison, or an empty name would match it.
static bool lies_on(const fs_realm &realm, std::string_view drive) {
    return stricmp(realm.path, drive) == 0 || stricmp(realm.mount(), drive) == 0 ||
           (!realm.device.empty() && stricmp(realm.device, drive) == 0);
}

bool fs_path_is_realm(const char *drive) {
    const store_state store;
    return std::ranges::any_of(store->realms, [&](const fs_realm &realm) {
        return realm.enabled && lies_on(realm, drive);
    });
}

bool fs_realm_present(int realm) {
    if (realm < 0 || realm >= fs_most_realms) return false;
    std::string path;
    {
        // The path is copied and the store_state ends with this block, so the stat below, which
        // may have to wait for a drive, runs without it.
        const store_state store;
        path = store->realms[static_cast<std::size_t>(realm)].path;
    }
    posix::stat_record record;
    return !path.empty() && posix::stat(path.c_str(), &record) == 0 &&
           (record.mode & posix::MODE_DIR) != 0;
}

std::uint32_t fs_realm_query(const char *drive, int figure) {
    const store_state store;
    std::uint32_t answer = 0;
    // The loop doesn't stop at a match, so the last realm on the drive decides: with 3 partitions
    // in the first and 5 in the second, the answer is 5, not 8.
    for (int number = 0; number < fs_most_realms; ++number) {
        const fs_realm &realm = store->realms[static_cast<std::size_t>(number)];
        if (realm.path.empty() || !lies_on(realm, drive)) continue;
        const auto domain = static_cast<std::size_t>(realm.domain);
        switch (figure) {
        case FS_REALM_PARTITIONS:
            answer = static_cast<std::uint32_t>(realm.partitions.size());
            break;
        case FS_REALM_PARTITION_SIZE: answer = realm.filesize; break;
        case FS_REALM_DOMAIN:
            answer = static_cast<std::uint32_t>(rec_domain_number(realm.domain));
            break;
        // The domain's writer keeps the slot number of its realm, so this compares with the loop's
        // number.
        case FS_REALM_IS_WRITTEN: answer = store->writing[domain].realm == number ? 1 : 0; break;
        default: return 0;
        }
    }
    return answer;
}

std::uint32_t fs_domain_partitions(rec_domain domain) {
    const store_state store;
    return static_cast<std::uint32_t>(
        std::ranges::count_if(store->list(domain), [&](const tlist_entry &each) {
            // Partitions stay in the domain's list when their realm can't be written, so the
            // list's size alone would count too many.
            return store->realm_of(each.id)->can_be_written();
        }));
}

// ---------------------------------------------------------------- partitions

std::string fs_partition_path(fs_partition_id partition) {
    const store_state store;
    // The find comes first, so an id that names no partition gives an empty string and realm_of is
    // not dereferenced for it.
    return store->find(partition) != nullptr ? store->realm_of(partition)->file_path(partition.file)
                                             : std::string();
}

rec_domain fs_partition_domain(fs_partition_id partition) {
    const store_state store;
    const fs_realm *const realm = store->realm_of(partition);
    // An id without a realm counts as primary; a caller that must tell the two apart has to check
    // the id by other means.
    return realm != nullptr ? realm->domain : REC_DOMAIN_PRIMARY;
}

bool fs_get_partition(fs_partition_id partition, vid_index_entry *entry) {
    const store_state store;
    const fs_partition *const found = store->find(partition);
    // On failure the caller's entry stays as it was, so the result must be checked before it is
    // used.
    if (found != nullptr) *entry = found->entry;
    return found != nullptr;
}

std::vector<fs_partition_record> fs_list_partitions(std::uint32_t from, std::uint32_t to,
                                                    std::size_t most) {
    std::vector<fs_partition_record> found;
    const store_state store;
    for (const tlist_entry &each : store->list(REC_DOMAIN_PRIMARY)) {
        // A start time of 0 marks a partition without a recording. It needs its own test, because
        // with `from` at 0 the comparison alone would let it through.
        if (each.start_time == 0 || each.start_time < from) continue;
        // Stopping here relies on the list being in order of start time. The limit is tested
        // before the push, so a `most` of 0 gives an empty result.
        if (each.start_time > to || found.size() >= most) break;
        found.push_back({each.id, store->find(each.id)->entry});
    }
    return found;
}

std::vector<fs_partition_record> fs_find_partitions(rec_domain domain, std::uint32_t from,
                                                    std::uint32_t to) {
    // Both ends count: a partition from 100 to 200 matches a range of 200 to 300. It is used
    // twice, on the store's entries and again on those recomputed from a growing index.
    const auto reaches = [&](const fs_partition_record &each) {
        return each.entry.start_time != 0 && each.entry.start_time <= to &&
               each.entry.end_time >= from;
    };
    std::vector<fs_partition_record> found;
    // Runs parallel to `found`: both get one element per match, so nothing may be removed or
    // sorted before the loop that reads them by the same number.
    std::vector<shared_index> growing; // of each, while it is written
    for (const rec_domain each_domain : {REC_DOMAIN_PRIMARY, REC_DOMAIN_SECONDARY}) {
        if (domain != REC_DOMAIN_ALL && domain != each_domain) continue;
        // The store_state lasts for one domain only. It is gone before a growing index is locked
        // below, so the two aren't held together.
        const store_state store;
        for (const tlist_entry &each : store->list(each_domain)) {
            if (each.start_time > to) break;
            const fs_partition &partition = *store->find(each.id);
            if (!reaches({each.id, partition.entry})) continue;
            found.push_back({each.id, partition.entry});
            growing.push_back(partition.growing);
        }
    }
    // What the drive hasn't taken yet isn't recorded.
    for (std::size_t i = 0; i < found.size(); ++i) {
        if (growing[i] == nullptr) continue;
        vid_index_entry &entry = found[i].entry;
        // entry_of_index is given only the index and the start time, so the expiry time is saved
        // here and put back afterwards; otherwise a protection would be missing from the result.
        const std::uint32_t expiry = entry.expiry_time;
        entry = entry_of_index(*growing[i]->lock(), entry.start_time);
        entry.expiry_time = expiry;
    }
    // A recomputed entry can end earlier than the store's did. If the store said 500 and the index
    // reaches 450, a search from 480 took it at first and must drop it now.
    std::erase_if(found, std::not_fn(reaches));
    // The domains were appended one after the other, so their times interleave only after this
    // sort. Being stable, it keeps the primary domain first among equal start times.
    std::ranges::stable_sort(found, {},
                             [](const fs_partition_record &each) { return each.entry.start_time; });
    return found;
}

std::vector<fs_partition_record> fs_find_partitions_around(rec_domain domain, std::uint32_t from,
                                                           std::uint32_t to) {
    std::vector<fs_partition_record> found;
    std::optional<fs_partition_record> before;
    const store_state store;
    for (const tlist_entry &each : store->list(domain)) {
        const fs_partition_record partition{each.id, store->find(each.id)->entry};
        if (partition.entry.start_time == 0) continue;
        // Only the latest partition that ended before the range is remembered; each further one
        // replaces it.
        if (partition.entry.end_time < from) {
            before = partition;
            continue;
        }
        // Emptying `before` as it is used keeps the left neighbour from being added again. With
        // partitions starting at 100, 200, 300 and 400, each ending just before the next, a range
        // of 250 to 320 gives all four: 100 is the left neighbour and 400 the right one.
        if (before) found.push_back(*std::exchange(before, std::nullopt));
        found.push_back(partition);
        // Tested after the push, so the first partition beyond the range is still included as the
        // right neighbour.
        if (partition.entry.start_time > to) break;
    }
    // Reached with a value only when nothing follows the last partition that ended before the
    // range; it is then the whole result.
    if (before) found.push_back(*before);
    return found;
}

mask64 fs_recorded_cameras() {
    mask64 cameras = 0;
    const store_state store;
    for (const auto &list : store->lists)
        for (const tlist_entry &each : list) cameras |= store->find(each.id)->entry.cam_mask;
    return cameras;
}

void vparts_idx(std::uint32_t from, std::uint32_t span, void *argument, int domain,
                vparts_callback callback) {
    // The end is held at the highest time instead of wrapping round. For a `from` of 4294967290,
    // ~from is 5, so a span of 10 gives 4294967295, while a span of 5 is simply added.
    const std::uint32_t to = span > ~from ? ~std::uint32_t{0} : from + span;
    const rec_domain wanted = domain < 0 ? REC_DOMAIN_ALL : static_cast<rec_domain>(domain);
    for (const fs_partition_record &each : fs_find_partitions(wanted, from, to)) {
        // The path is looked up anew after the search has ended, so a partition that has gone
        // meanwhile yields an empty one and is skipped below.
        std::string path = fs_partition_path(each.id);
        // rfind gives npos when there is no dot, and the minimum then leaves the path whole; this
        // also covers the empty path.
        path.resize(std::min(path.rfind('.'), path.size()));
        if (!path.empty()) callback(argument, path.c_str(), each.id.realm, each.id.file);
    }
}

// ---------------------------------------------------------------- lists and figures

std::vector<fs_realm_record> fs_list_realms() {
    std::vector<fs_realm_record> list;
    const store_state store;
    for (const fs_realm &realm : store->realms) {
        fs_realm_record &row = list.emplace_back(fs_realm_record{
            realm.path, realm.mount(), realm.enabled, static_cast<int>(realm.partitions.size()),
            realm.filesize, realm.domain});
        row.is_removed = realm.is_removed;
        for (const fs_partition &each : realm.partitions) {
            // Partitions without a recording would otherwise pull the earliest time down to 0,
            // which stands for a realm without any.
            if (each.entry.start_time == 0) continue;
            if (row.earliest == 0 || each.entry.start_time < row.earliest)
                row.earliest = each.entry.start_time;
            row.latest = std::max(row.latest, each.entry.end_time);
        }
    }
    return list;
}

std::string fsimage_drive_string() {
    // The set drops the repetition when several realms share a drive, and its order makes the
    // string independent of the slots.
    std::set<std::string> drives;
    for (const fs_realm_record &each : fs_list_realms())
        if (each.enabled) drives.insert(each.drive);
    std::string list;
    for (const std::string &each : drives) list += (list.empty() ? "" : ",") + each;
    return list;
}

fs_store_figures fs_get_figures() {
    const store_settings &now = store_set;
    fs_store_figures figures{.partitions = now.partitions,
                             .reserved = now.reserved,
                             .protected_now = now.protected_now,
                             .most_protected = now.max_protected,
                             .storage = now.storage[0]};
    for (std::size_t domain = 0; domain < rec_domains; ++domain) {
        figures.domain_partitions[domain] = now.domain_partitions[domain];
        // Slot 0 of the storage figures is the total, so the domains are shifted by one: domain 1
        // is in slot 2.
        figures.domain_storage[domain] = now.storage[domain + 1];
    }
    const store_state store;
    // The settings carry no earliest protected time, so it is searched for among the partitions.
    // An expiry time above VID_RESERVED counts as protected, and 0 means that none was found yet.
    for (const fs_realm &realm : store->realms)
        for (const fs_partition &each : realm.partitions)
            if (each.entry.expiry_time > VID_RESERVED && each.entry.start_time != 0 &&
                (figures.earliest_protected == 0 ||
                 each.entry.start_time < figures.earliest_protected))
                figures.earliest_protected = each.entry.start_time;
    return figures;
}

// ---------------------------------------------------------------- control files

static int write_lines(int number, const std::vector<int> &files, bool flushes) {
    // The domain and the control are fetched first because lock_control needs the domain, and the
    // store_state must end before that lock is taken. The shared pointer keeps the control alive
    // even if the realm leaves the store in between.
    rec_domain domain{};
    std::shared_ptr<realm_control> control;
    {
        const store_state store;
        const fs_realm *const realm = store->realm_of({number, 0});
        if (realm == nullptr) return -OS_ENODEV;
        domain = realm->domain;
        control = realm->control;
    }
    const store_guard hold(lock_control(domain, number));
    int status = 0;
    for (const int file : files) {
        control_header header;
        vid_index_entry entry;
        {
            const store_state store;
            const fs_realm *const realm = store->realm_of({number, 0});
            // The realm may have been removed or replaced while this waited for the lock or wrote
            // the line before. Comparing the control shows that, so an entry of a new realm isn't
            // written into the old file.
            if (realm == nullptr || realm->control != control) return -OS_ENODEV;
            // Copied under the store_state but after the control lock, so that of two writers the
            // later one also writes the newer state.
            header = realm->header;
            if (file >= 0) {
                const fs_partition &partition = realm->partitions[static_cast<std::size_t>(file)];
                entry = partition.entry;
                // What is being written has no count yet: that is how the next start knows.
                if (partition.growing != nullptr) entry.entries = entry.end_time = 0;
                if (partition.growing != nullptr) entry.cam_mask = 0;
            }
        }
        const int written = file < 0 ? control->file.write(header)
                                     : control->file.write(static_cast<std::size_t>(file), entry);
        // The first failure is kept, but the remaining lines are still tried. A failure also
        // leaves out the flush below.
        if (status == 0) status = written;
    }
    return status == 0 && flushes ? control->drive.flush() : status;
}

static int write_all(const std::vector<fs_partition_id> &lines, bool flushes) {
    // Lines are grouped by realm, so each realm's control is locked once and flushed at most once,
    // however its lines are mixed in the request.
    std::set<int> realms;
    for (const fs_partition_id &each : lines) realms.insert(each.realm);
    int status = 0;
    for (const int realm : realms) {
        std::vector<int> files;
        for (const fs_partition_id &each : lines)
            if (each.realm == realm) files.push_back(each.file);
        const int written = write_lines(realm, files, flushes);
        if (status == 0) status = written;
    }
    return status;
}

int control_write(const std::vector<fs_partition_id> &lines) {
    return write_all(lines, false);
}
int control_store(const std::vector<fs_partition_id> &lines) {
    return write_all(lines, true);
}

// ---------------------------------------------------------------- listeners

namespace {

constexpr std::size_t most_listeners = 10;

struct listeners {
    std::vector<fs_erase_callback> erased;
    std::array<std::vector<fs_domain_callback>, rec_domains> changed;
};
os_guarded<listeners> &all_listeners() {
    static os_guarded<listeners> the_listeners("fs_told");
    return the_listeners;
}

template <typename callback> int add_once(std::vector<callback> &list, callback added) {
    if (added == nullptr) return -1;
    // Looked for before the limit is tested, so adding a callback again succeeds even when the
    // list is full.
    if (std::ranges::find(list, added) != list.end()) return 0;
    if (list.size() >= most_listeners) return -1;
    list.push_back(added);
    return 0;
}

} // namespace

int fs_erase_listener_add(fs_erase_callback callback) {
    // The guard is a temporary that lasts to the end of the statement, so the search and the push
    // in add_once happen under one lock.
    return add_once(all_listeners().lock()->erased, callback);
}

int fs_domain_listener_add(fs_domain_callback callback, rec_domain domain) {
    // The domain becomes an array index, so REC_DOMAIN_ALL, which is -1, has to be refused.
    if (domain != REC_DOMAIN_PRIMARY && domain != REC_DOMAIN_SECONDARY) return -1;
    return add_once(all_listeners().lock()->changed[static_cast<std::size_t>(domain)], callback);
}

void fs_tell_erased(const fs_erased &erased) {
    // The list is copied and the lock released before the calls, so a callback may add a listener
    // without waiting for itself. One that is added meanwhile is told from the next time on.
    const auto told = all_listeners().lock()->erased;
    for (const fs_erase_callback each : told) each(erased);
}

void fs_tell_change(const fs_partition_change &change) {
    const auto told = all_listeners().lock()->changed[static_cast<std::size_t>(change.domain)];
    for (const fs_domain_callback each : told) each(change);
}
