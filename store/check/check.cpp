/*
 * Checks partition files and the store's lists from the console, and rebuilds the realms of one
 * drive. The commands take what they need from a store_state in a short block, then look at files
 * and print from copies, so slow drive work isn't done with the state held. VPCHECK compares files
 * with their realm's settings, while TLISTCHECK sorts the list entries into counts and can mend
 * wrong times from a partition's own index. The rebuild first names the missing files and then,
 * unless it only tests, hands each realm to fs_rebuild_realm.
 */
#include "store/check/check.h"

#include "fs/posix/posix.h"
#include "runtime/commands/commands.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "store/realms/rebuild.h"
#include "store/realms/state.h"

#include <string>

namespace {

std::FILE *output() {
    return OS_THREAD_STDOUT_GET();
}

// A copy to look at in peace.
fs_realm realm_number(int number) {
    // The number is used as an index unchecked, so callers stay below the configured count or
    // fs_most_realms.
    const store_state store;
    return store->realms[static_cast<std::size_t>(number)];
}

// ---------------------------------------------------------------- VPCHECK

// True for a file as the store made it.
bool check_file(const std::string &path, std::uint32_t size) {
    constexpr std::uint32_t may_write = 0x0920000; // owner, group and others
    posix::stat_record record;
    if (posix::stat(path.c_str(), &record) != 0) {
        std::fprintf(output(), "Cannot read attributes for %s\r\n", path.c_str());
        return false;
    }
    // All the bits must be set, so a file that lacks just one is mended too. This alone doesn't
    // make the result false: only missing attributes or a wrong size count as an error.
    if ((record.mode & may_write) != may_write) {
        const bool corrected = posix::chmod(path.c_str(), record.mode | may_write) == 0;
        std::fprintf(output(), "ERROR: file %s is read only%s", path.c_str(),
                     corrected ? " - corrected\r\n" : " - failed to correct<<<<<<<<<<\r\n");
    }
    if (record.size == size) return true;
    std::fprintf(output(), "Incorrect file size for %s (expected %u, actual %llu)\r\n",
                 path.c_str(), size, static_cast<unsigned long long>(record.size));
    return false;
}

int vpcheck(tn_session *) {
    int configured = 0;
    {
        // The block ends this state before realm_number makes its own.
        const store_state store;
        configured = store->configured;
    }
    for (int number = 0; number < configured; ++number) {
        const fs_realm realm = realm_number(number);
        const char *const path = realm.path.c_str();
        if (!realm.enabled) {
            std::fprintf(output(), "Realm %d/%d  :%s, Disabled\r\n", number + 1, configured, path);
            continue;
        }
        const int files = static_cast<int>(realm.partitions.size());
        std::fprintf(output(), "Realm %d/%d  :%s, (%d files)\r\n", number + 1, configured, path,
                     files);
        int errors = 0;
        for (int file = 0; file < files; ++file)
            if (!check_file(realm.file_path(file), realm.filesize)) ++errors;
        std::fprintf(output(), "Realm %s check complete, %d errors found\r\n\r\n", path, errors);
    }
    std::fprintf(output(), "VPCHECK finished\r\n");
    return 0;
}

// ---------------------------------------------------------------- TLISTCHECK

struct list_counts {
    // An entry adds to exactly one of blank, good, reserved and errors. protected_now is a part of
    // good, and repaired a part of errors. Entries that fs_get_partition doesn't find are in none,
    // so the sum can be below the list's size.
    int blank = 0, good = 0, reserved = 0, protected_now = 0, errors = 0, repaired = 0;
};

// A partition being written has a start time but 0 entries, and its end time says nothing yet. So
// start 2000 and end 1000 are wrong with 5 entries, but not with 0.
bool ends_before_it_begins(const vid_index_entry &entry) {
    return entry.entries != 0 && entry.end_time < entry.start_time;
}

// Gives a partition the times that its own index tells.
bool repair(fs_partition_id id) {
    // The index is read from the file before the state is taken. The partition is therefore looked
    // up afresh afterwards, and left alone if it is gone or no longer idle.
    const fs_realm realm = realm_number(id.realm);
    vid_index_entry found;
    if (!realm.takes_writes() || entry_of_file(realm, id.file, found) != 0) return false;
    {
        const store_state store;
        fs_partition *const partition = store->find(id);
        if (partition == nullptr || partition->use != partition_use::idle) return false;
        // Kept because the entry already has its new start time when move_in_list is called, which
        // needs the old one as well.
        const std::uint32_t old_start = partition->entry.start_time;
        partition->entry.start_time = found.start_time;
        partition->entry.end_time = found.end_time;
        partition->entry.entries = found.entries;
        store->move_in_list(id, old_start);
    }
    // Only now, with the state released, is the control file brought up to date; the repair counts
    // when that returns 0.
    return control_store({id}) == 0;
}

void check_entry(const tlist_entry &listed, const std::string &place, bool repairs,
                 list_counts &counts) {
    vid_index_entry entry;
    if (!fs_get_partition(listed.id, &entry)) return;
    // Comes first, so that a reserved partition counts as reserved whatever its times are.
    if (entry.expiry_time == VID_RESERVED) {
        ++counts.reserved;
    } else if (entry.start_time == 0 && entry.end_time == 0) {
        ++counts.blank;
    } else if (!ends_before_it_begins(entry)) {
        ++counts.good;
        if (entry.is_protected(timer_wall_seconds())) ++counts.protected_now;
    } else {
        ++counts.errors;
        if (repairs && repair(listed.id)) ++counts.repaired;
        // An empty place means that the caller wants counts and no lines.
        if (!place.empty())
            std::fprintf(output(), "%s, file %d, realm %d : marked invalid.\r\n", place.c_str(),
                         listed.id.file, listed.id.realm);
    }
}

int tlistcheck(tn_session *session) {
    const std::string line = str_lower_copy(session->line);
    // The words are looked for anywhere in the lowered line, so "TLISTCHECK Repair" works as well.
    // Asking for repairs also turns on the line for each bad entry.
    const bool repairs = line.find("repair") != line.npos;
    const bool is_verbose = repairs || line.find("verbose") != line.npos;
    for (const rec_domain domain : {REC_DOMAIN_PRIMARY, REC_DOMAIN_SECONDARY}) {
        std::vector<tlist_entry> list;
        {
            const store_state store;
            // A copy, because repair moves entries in the store's own list while this loop goes
            // on.
            list = store->list(domain);
        }
        const int number = rec_domain_number(domain);
        std::fprintf(output(), "Checking record domain %d, %zu files\r\n", number, list.size());
        list_counts counts;
        for (std::size_t i = 0; i < list.size(); ++i) {
            const std::string place =
                "domain " + std::to_string(number) + ", entry " + std::to_string(i);
            check_entry(list[i], is_verbose ? place : "", repairs, counts);
            if ((i + 1) % 1000 == 0)
                std::fprintf(output(), "Checked %zu/%zu entries in domain %d\r\n", i + 1,
                             list.size(), number);
        }
        std::fprintf(output(),
                     "Checked %zu/%zu files in domain %d:\r\n\tBlank %d\r\n\tGood:%d\r\n"
                     "\tReserved:%d\r\n\tProtected:%d\r\n\tUninitialised:%d\r\n"
                     "\tErrors Found:%d\r\n\tErrors Repaired:%d\r\n",
                     list.size(), list.size(), number, counts.blank, counts.good, counts.reserved,
                     counts.protected_now, 0, counts.errors, counts.repaired);
    }
    return 0;
}

} // namespace

void store_check_init() {
    tn_cmd_add("VPCHECK", vpcheck, "Runs Video partition check\r\n");
    tn_cmd_add("TLISTCHECK", tlistcheck, "Check validity of video tlist\r\n");
}

// ---------------------------------------------------------------- rebuilding

namespace {

// Realms without a path are skipped. Case doesn't matter, so "/HDD0" and "/hdd0" are the same
// drive.
bool lies_on(const fs_realm &realm, const char *drive) {
    return !realm.path.empty() && stricmp(realm.mount(), drive) == 0;
}

} // namespace

// Goes by the realms' settings and not by their files: a drive that is there and has a realm is
// enough. It looks through all fs_most_realms places, not just the configured count.
bool has_recordings(const char *drive) {
    posix::stat_record root;
    if (posix::stat(drive, &root) != 0) return false;
    for (int number = 0; number < fs_most_realms; ++number)
        if (lies_on(realm_number(number), drive)) return true;
    return false;
}

int do_rebuild(const char *drive, const char *options) {
    // Anything without "-t" in it rebuilds, also an empty string.
    const bool only_tests = std::string_view(options).find("-t") != std::string_view::npos;
    int missing = 0;
    for (int number = 0; number < fs_most_realms; ++number) {
        const fs_realm realm = realm_number(number);
        if (!lies_on(realm, drive)) continue;
        std::fprintf(output(), only_tests ? "Checking " : "Rebuilding ");
        const int files = static_cast<int>(realm.partitions.size());
        for (int file = 0; file < files; ++file) {
            const std::string path = realm.file_path(file);
            posix::stat_record record;
            if (posix::stat(path.c_str(), &record) == 0) continue;
            // Counted before the rebuild, so the result is 1 even when the rebuild then brings the
            // file back. A second run with "-t" tells whether it did.
            ++missing;
            std::fprintf(output(), "FSIMAGEP: file %s missing\n", path.c_str());
        }
        if (!only_tests && !fs_rebuild_realm(number))
            std::fprintf(output(), "FSIMAGEP: error opening %s\n", realm.path.c_str());
        std::fprintf(output(), "100%%\r\n");
    }
    return missing != 0 ? 1 : 0;
}
