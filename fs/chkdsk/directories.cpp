// The directory tree: every entry is looked at, every cluster that one leads to is marked.
#include "fs/chkdsk/check.h"

#include "runtime/logger/logger.h"

namespace chkdsk {

namespace {

using fat::directory;
using fat::entry;
using fat::slot;

// Walks the directory tree from the root, repairs the entries it meets and marks the clusters they
// lead to. scan_directory marks a directory's own chain, loads it, has check_names clear up the
// long names and then passes the entries to check_entry, which sends subdirectories back into
// scan_directory. The marks in run.marks are shared by the whole walk, so a cluster belongs to
// whoever reaches it first. pre_process_FAT must have set them up before, and lost_clusters_check
// relies on them afterwards.
constexpr int deepest = 128; // as paths allow

struct place {
    // 0 at depth 1 means a root of fixed size that has no cluster chain.
    cluster start;
    // What '..' has to hold in this directory, which is 0 when the parent is the root.
    cluster parent;
    int depth;
};

// Declared ahead because check_subdirectory and scan_directory call each other.
int scan_directory(check &run, const place &here);

// Every correction goes to the medium at once.
int store(directory &scanned, std::uint32_t number) {
    return scanned.store(number) < 0 ? CHKDSK_SCAN_FAILED : 0;
}

// The slots from first to last may lie across sectors, and one store per sector is enough. With 16
// slots to a sector, first 14 and last 17 lead to stores for 17 and 14, one in each of the two
// sectors. A failed store is remembered while the others are still tried.
int remove(directory &scanned, const entry &gone) {
    scanned.remove(gone);
    int status = store(scanned, gone.last);
    for (std::uint32_t each = gone.first; each < gone.last; each += fat::slots_per_sector)
        if (store(scanned, each) < 0) status = CHKDSK_SCAN_FAILED;
    return status;
}

// ---------------------------------------------------------------- one entry

bool is_empty_recording(slot own) {
    const fat::short_name name = own.name();
    return std::string_view(name.data(), 3) == "VID" &&
           std::string_view(name.data() + 8, 3) == "PAR";
}

int check_dots(check &run, directory &scanned, const entry &dots, const place &here) {
    const slot own = scanned.at(dots.last);
    const char *const name = dots.name.c_str();
    bool corrected = false;
    // Wrong in two ways: the directory bit is missing, or the label bit stands beside it.
    if ((own.attributes() & (fat::attr_directory | fat::attr_label)) != fat::attr_directory) {
        run.say("Entry for '%s' is not a directory (attrib = 0x%X), now corrected\r\n", name,
                own.attributes());
        own.set_attributes((own.attributes() & ~fat::attr_label) | fat::attr_directory);
        corrected = true;
    }
    if (own.size() != 0) {
        run.say("Entry for '%s' shows non-zero file size, correcting entry\r\n", name);
        own.set_size(0);
        corrected = true;
    }
    // The root's own dots don't get this far, since check_names has erased them by now.
    const cluster start = dots.name == "." ? here.start : here.parent;
    if (own.start() != start) {
        run.say("Entry for '%s' shows incorrect start cluster value, correcting entry (from 0x%X "
                "to 0x%X)\r\n",
                name, own.start(), start);
        own.set_start(start);
        corrected = true;
    }
    return corrected ? store(scanned, dots.last) : 0;
}

int check_subdirectory(check &run, directory &scanned, const entry &found, const place &here) {
    const slot own = scanned.at(found.last);
    bool corrected = false;
    if (own.size() != 0) {
        run.say("Entry for sub-dir '%s' shows non-zero file size, correcting entry\r\n",
                found.name.c_str());
        own.set_size(0);
        corrected = true;
    }
    if ((own.attributes() & fat::attr_label) != 0) {
        run.say("Entry for sub-dir '%s' also shows vol label attribute, now corrected\r\n",
                found.name.c_str());
        own.set_attributes(own.attributes() & ~fat::attr_label);
        corrected = true;
    }
    if (corrected && store(scanned, found.last) < 0) return CHKDSK_SCAN_FAILED;
    // By FAT's convention '..' holds 0 for the root, even on FAT32, where the root is a chain with
    // a cluster number of its own, such as 2.
    const cluster as_parent = here.start == run.where.root_cluster ? 0 : here.start;
    const int status = scan_directory(run, {own.start(), as_parent, here.depth + 1});
    // No chain means that not even the first cluster could be marked, so the entry can go without
    // leaving marks behind. An entry that points back at a directory above it ends here too, as
    // that one's clusters are marked already. This keeps the recursion from going in circles.
    if (status != CHKDSK_NO_CHAIN) return status;
    run.say("No valid cluster chain for sub-dir '%s', deleting sub-dir\r\n", found.name.c_str());
    return remove(scanned, found);
}

void report_chain(check &run, const char *name, int status) {
    switch (status) {
    case chain_ended: break;
    case chain_too_long:
        run.say("Cluster chain for file '%s' overlength, chain truncated\r\n", name);
        break;
    case chain_out_of_range:
        run.say("Invalid cluster number in chain for file '%s', chain truncated\r\n", name);
        break;
    case chain_free_cluster:
        run.say("Cluster chain for file '%s' contains free cluster, chain truncated\r\n", name);
        break;
    case chain_bad_cluster:
        run.say("Cluster chain for file '%s' contains bad cluster, chain truncated\r\n", name);
        break;
    case chain_collides:
        run.say("Cluster chain for file '%s' collides with other files, chain truncated\r\n", name);
        break;
    case chain_fat_failed:
        run.say("I/O error accessing FAT entries for file '%s'\r\n", name);
        break;
    default:
        run.say("Cluster chain scan, file '%s', unexpected status code = %d\r\n", name, status);
    }
}

int check_empty_file(check &run, directory &scanned, const entry &found) {
    const slot own = scanned.at(found.last);
    const char *const name = found.name.c_str();
    log_printf(LOG_DEBUG, "CHKDSK: process_file() zero length filename = %s\r\n", name);
    // The image store would take it for a partition full of pictures.
    if (is_empty_recording(own)) {
        run.say("Zero length file '%s' delete it\r\n", name);
        return remove(scanned, found);
    }
    // A start without a size: its clusters stay unmarked here, so lost_clusters_check frees those
    // that nobody else claims.
    if (own.start() == 0) return 0;
    run.say("Zero length file '%s' has spurious cluster allocation, truncating file\r\n", name);
    own.set_start(0);
    return store(scanned, found.last);
}

int check_file(check &run, directory &scanned, const entry &found) {
    const slot own = scanned.at(found.last);
    if (own.size() == 0) return check_empty_file(run, scanned, found);
    const std::uint32_t cluster_bytes = run.where.cluster_bytes();
    // Rounded up to whole clusters: 70000 bytes in clusters of 32768 want 3. The sum is taken in
    // 64 bits because a size near 4 GB would overflow 32.
    const auto wanted =
        static_cast<std::uint32_t>((std::uint64_t{own.size()} + cluster_bytes - 1) / cluster_bytes);
    int status = 0;
    const std::uint32_t good = flag_FAT_entry(run, own.start(), wanted, status);
    report_chain(run, found.name.c_str(), status);
    if (status == chain_fat_failed) return CHKDSK_FAT_FAILED;
    // An overlong chain ends here as well. flag_FAT_entry has cut it behind the wanted clusters,
    // and the size is right as it stands.
    if (good == wanted) return 0;
    if (good > 0) {
        // good is below wanted, so the product is smaller than the old size and fits 32 bits:
        // 70000 bytes with 2 good clusters of 32768 become 65536.
        own.set_size(good * cluster_bytes);
        run.say("Cluster chain too short for file '%s', truncating to %u bytes\r\n",
                found.name.c_str(), own.size());
    } else {
        run.say("No clusters in chain for file '%s', resetting size to zero bytes\r\n",
                found.name.c_str());
        own.set_size(0);
        own.set_start(0);
    }
    const int stored = store(scanned, found.last);
    // With its size now 0 the file may count as an empty recording, which check_empty_file
    // deletes.
    return good > 0 || stored < 0 ? stored : check_empty_file(run, scanned, found);
}

// Both entries of a file that was being renamed when the power went lead to the same clusters. The
// one met first keeps them, and the other one goes.
bool is_left_over(const check &run, slot own) {
    // holds() has to come first, as it guards the index into the marks.
    return own.is_moving() && run.where.holds(own.start()) && run.marks[own.start()];
}

int check_entry(check &run, directory &scanned, const entry &found, const place &here) {
    const slot own = scanned.at(found.last);
    if (own.is_dots()) return check_dots(run, scanned, found, here);
    // Must be asked before the entry's own chain is flagged, or its own marks would make it look
    // like a left-over.
    if (is_left_over(run, own)) {
        run.say("Entry for '%s' is left over from an interrupted rename, deleting entry\r\n",
                found.name.c_str());
        return remove(scanned, found);
    }
    if (own.is_moving()) {
        own.set_moving(false);
        if (store(scanned, found.last) < 0) return CHKDSK_SCAN_FAILED;
    }
    // Directory goes before label: an entry with both bits is treated as a directory and loses the
    // label bit there.
    if (own.is_directory()) return check_subdirectory(run, scanned, found, here);
    return own.is_label() ? 0 : check_file(run, scanned, found);
}

// ---------------------------------------------------------------- all of them

bool is_video_directory(slot own) {
    const fat::short_name name = own.name();
    return own.is_directory() && std::string_view(name.data(), 5) == "VIDEO";
}

// The recordings claim their clusters before anybody else does.
int process_entries(check &run, directory &scanned, const place &here) {
    const bool is_root = here.depth == 1;
    // Only the root takes two passes, the video directories with all that lies below them first
    // and the rest second. A cluster shared by a recording and another file thus stays with the
    // recording. Elsewhere one pass takes the entries in their order.
    for (const bool video : {true, false}) {
        if (video && !is_root) continue;
        for (auto found = scanned.next(0); found; found = scanned.next(found->last + 1)) {
            if (is_root && is_video_directory(scanned.at(found->last)) != video) continue;
            if (const int status = check_entry(run, scanned, *found, here); status < 0)
                return status;
        }
    }
    return 0;
}

int scan_directory(check &run, const place &here) {
    if (here.depth > deepest) return CHKDSK_TOO_DEEP;
    // The depth counts too: a subdirectory whose start is 0 is damaged and must not be taken for
    // the root.
    const bool is_fixed_root = here.depth == 1 && here.start == 0;
    if (!is_fixed_root) {
        int status = 0;
        // The limit can't be reached, since clusters are numbered from 2. A chain that loops ends
        // at its own marks instead.
        const std::uint32_t good = flag_FAT_entry(run, here.start, run.where.highest, status);
        if (status == chain_fat_failed) return CHKDSK_FAT_FAILED;
        if (good == 0) return CHKDSK_NO_CHAIN;
    }
    int status = 0;
    // Loaded after the chain was flagged, because flagging may have cut it short.
    const auto scanned = directory::load(run.disk, run.table, run.where, here.start, status);
    if (scanned == nullptr) {
        run.say("Error in scan directory\r\n");
        return CHKDSK_SCAN_FAILED;
    }
    status = check_names(run, *scanned, here.depth == 1);
    return status < 0 ? status : process_entries(run, *scanned, here);
}

} // namespace

int file_dir_checks(check &run) {
    run.say("file_dir_checks Please Wait\r\n");
    const int status = scan_directory(run, {run.where.root_cluster, 0, 1});
    if (status < 0)
        run.say(" - drive %s, directory check error %d\r\n", run.disk.device()->name, status);
    return status;
}

} // namespace chkdsk
