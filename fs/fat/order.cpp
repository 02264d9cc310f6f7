/*
 * Carries out changes to files and directories in an order that limits what a power cut can
 * damage. Clusters are settled before the link or entry that leads to them; when they are let go,
 * the entry changes first and they are freed last. Where order isn't enough, `begin_work` sets a
 * bit in `drive.unfinished` and takes the clean mark off the medium, and `end_work` puts it back
 * once the last bit is gone. Settling between steps is what keeps the device from reordering them.
 */
#include "fs/fat/order.h"

#include "fs/fat/clean_mark.h"
#include "fs/fat/dos_time.h"
#include "fs/fat/errors.h"

#include <algorithm>

namespace fat {

namespace {

// Runs the steps until one fails.
template <typename... step> int in_order(step &&...steps) {
    int status = 0;
    static_cast<void>((... && ((status = steps()) >= 0)));
    // Positive results count as success and become 0.
    return std::min(status, 0);
}

int store_slot(volume &drive, directory &parent, std::uint32_t slot) {
    const int status = parent.store(slot);
    // The directory in memory may now differ from the medium.
    if (status < 0) drive.distrust_directories();
    return status;
}

// Changes a link that the medium leads to. What it will lead to is safe there already.
int relink(volume &drive, cluster from, cluster to) {
    if (!drive.table.lies_in_two_sectors(from)) {
        const int status = drive.table.put(from, to);
        return status < 0 ? status : settle_table(drive);
    }
    // In between, the entry holds a number that no cluster has.
    const bool second_half_first = to == end_of_chain;
    return in_order([&] { return drive.table.put_half(from, to, second_half_first); },
                    [&] { return settle_table(drive); },
                    [&] { return drive.table.put_half(from, to, !second_half_first); },
                    [&] { return settle_table(drive); });
}

void stamp(slot own) {
    const dos_stamp now = rtfs_dos_now();
    own.set_time(now.date, now.time);
}

// Brings start, size and time into the file's entry and writes it, but leaves settling to the
// caller.
int store_entry(volume &drive, const node &file) {
    int status = 0;
    directory *const parent = drive.open_directory(file.parent, status);
    if (parent == nullptr) return status;
    const slot own = parent->at(file.slot);
    own.set_start(file.clusters.first());
    own.set_size(file.size);
    own.set_attributes(own.attributes() | attr_archive);
    stamp(own);
    return store_slot(drive, *parent, file.slot);
}

} // namespace

int begin_work(volume &drive, unfinished_work kind) {
    // With a bit set, the mark is off the medium already, so another kind of work costs no
    // transfer.
    if (drive.unfinished != 0) {
        drive.unfinished |= kind;
        return 0;
    }
    const int status =
        in_order([&] { return drive.space.drop_stored_count(); },
                 [&] { return write_clean_mark(drive.disk, drive.table, drive.boot, false); },
                 [&] { return drive.disk.settle(); });
    // Recorded only when the missing mark is safe on the medium; the risky work may start after
    // that.
    if (status >= 0) drive.unfinished = kind;
    return status;
}

// The work itself must be settled before this call, or the clean mark could reach the medium ahead
// of it. The mark isn't settled here: if it arrives late, the volume just still counts as
// unfinished.
int end_work(volume &drive, unfinished_work kind) {
    if ((drive.unfinished & kind) == 0) return 0;
    drive.unfinished &= ~unsigned{kind};
    return drive.unfinished == 0 ? write_clean_mark(drive.disk, drive.table, drive.boot, true) : 0;
}

int write_table(volume &drive) {
    if (!drive.table.changed()) return 0;
    // The stored count of free clusters goes before the table changes, since it would be wrong
    // afterwards. If dropping it fails, the table is written all the same and the error is
    // returned later.
    const int dropped = drive.space.drop_stored_count();
    const int written = drive.table.write_back();
    return written < 0 ? written : dropped;
}

// Flushes even when the table is unchanged, so data written before is settled as well.
int settle_table(volume &drive) {
    const int status = write_table(drive);
    return status < 0 ? status : drive.disk.settle();
}

// ---------------------------------------------------------------- files

namespace {

// Whether a file of so many clusters has much that the medium doesn't know to be its own.
bool is_growing(const volume &drive, const node &file, std::uint32_t length) {
    // `length` must not be below the stored length, or this wraps.
    const std::uint32_t unstored = length - file.clusters.stored();
    // 64 bits are needed: 131,072 clusters of 32,768 bytes are exactly 2^32, which would read as 0
    // in 32.
    return std::uint64_t{unstored} * drive.where.cluster_bytes() >= worth_a_check;
}

int end_growth(volume &drive) {
    // One bit stands for all growing files, so it can go only when none of them has much unstored
    // any more.
    const bool goes_on = std::ranges::any_of(drive.nodes(), [&](const auto &each) {
        return is_growing(drive, each.second, each.second.clusters.length());
    });
    return goes_on ? 0 : end_work(drive, work_growing);
}

} // namespace

// Takes the length that the file is about to have, so that the mark is off before the growth
// starts. The first comparison also protects `is_growing` from wrapping.
int before_growing(volume &drive, const node &file, std::uint32_t length) {
    return length > file.clusters.stored() && is_growing(drive, file, length)
               ? begin_work(drive, work_growing)
               : 0;
}

int after_growing(volume &drive) {
    if ((drive.unfinished & work_growing) == 0) return 0;
    return in_order([&] { return settle_table(drive); }, [&] { return end_growth(drive); });
}

int store_file(volume &drive, node &file) {
    // Data may have been written without a change to the entry, so there is still something to
    // flush.
    if (!file.changed) return drive.disk.settle();
    // Puts the new clusters' links and data on the medium while nothing there leads to them yet.
    if (const int status = settle_table(drive); status < 0) return status;
    chain &clusters = file.clusters;
    // The medium's chain still ends at the old length. With 3 stored of 5 clusters, number 2 is
    // now linked to number 3. A file with nothing stored has no such link; its entry leads to the
    // first cluster.
    if (clusters.stored() > 0 && clusters.stored() < clusters.length()) {
        run last;
        run added;
        const int status =
            in_order([&] { return clusters.find(drive.table, clusters.stored() - 1, 1, last); },
                     [&] { return clusters.find(drive.table, clusters.stored(), 1, added); },
                     [&] { return relink(drive, last.first, added.first); });
        if (status < 0) return status;
    }
    // Comes after the link, so that the new size isn't on the medium before the chain that it
    // needs.
    if (const int status = store_entry(drive, file); status < 0) return status;
    clusters.all_stored();
    file.changed = false;
    const int settled = drive.disk.settle();
    return settled < 0 ? settled : end_growth(drive);
}

// With `work_asked` set, the clean mark is off for the time being, so a file that has nothing
// stored yet gets its entry without waiting for the table. `end_growth` needs no flush before it
// here either: `work_asked` keeps `end_work` from writing the mark. In other cases the strict
// order of `store_file` applies.
int store_new_file(volume &drive, node &file) {
    if ((drive.unfinished & work_asked) == 0 || file.clusters.stored() > 0)
        return store_file(drive, file);
    if (const int status = store_entry(drive, file); status < 0) return status;
    file.clusters.all_stored();
    file.changed = false;
    return end_growth(drive);
}

int store_all_files(volume &drive) {
    int first_error = 0;
    for (auto &[place, file] : drive.nodes()) {
        const int status = file.changed && !file.lost ? store_file(drive, file) : 0;
        // One file's failure doesn't keep the others from being stored; the first error is the one
        // returned.
        if (first_error == 0) first_error = status;
    }
    return first_error;
}

namespace {

// Between an entry that lets go of its clusters and the table that says so, nobody owns them.
int before_freeing(volume &drive, std::uint32_t bytes) {
    return bytes >= worth_a_check ? begin_work(drive, work_freeing) : 0;
}

int free_chain(volume &drive, cluster first) {
    const int status = in_order([&] { return drive.space.give_back_chain(first); },
                                [&] { return write_table(drive); });
    // Small amounts go without the mark and without a flush. Until the table is settled, a power
    // cut can leave these clusters without an owner.
    if (status < 0 || (drive.unfinished & work_freeing) == 0) return status;
    return in_order([&] { return drive.disk.settle(); },
                    [&] { return end_work(drive, work_freeing); });
}

} // namespace

int shorten_file(volume &drive, node &file, std::uint32_t size) {
    // The steps below assume that the medium knows the present chain and size.
    if (file.changed)
        if (const int status = store_file(drive, file); status < 0) return status;
    const std::uint32_t kept = drive.clusters_for(size);
    run last;
    run dropped;
    // Both places are looked up before the chain is cut. With `kept` = 2, `last` is found at index
    // 1 and `dropped` at index 2.
    if (kept > 0)
        if (const int status = file.clusters.find(drive.table, kept - 1, 1, last); status < 0)
            return status;
    // A damaged chain may have nothing there; then there is nothing to free.
    if (kept < file.clusters.length() && file.clusters.find(drive.table, kept, 1, dropped) < 0)
        dropped = {};

    if (before_freeing(drive, file.size - std::min(size, file.size)) < 0) return -OS_EIO;

    // Kept to undo the change in memory if the entry can't be stored.
    const node before = file;
    file.size = size;
    file.clusters.cut(kept);
    if (const int status =
            in_order([&] { return store_entry(drive, file); }, [&] { return drive.disk.settle(); });
        status < 0) {
        file = before;
        return status;
    }
    if (dropped.first == 0) return 0;
    // The entry is settled by now. The kept part gets its end before the rest is freed, so a freed
    // cluster that is used again can't still hang on this file. With nothing kept there is no link
    // to change.
    return in_order([&] { return kept > 0 ? relink(drive, last.first, end_of_chain) : 0; },
                    [&] { return free_chain(drive, dropped.first); });
}

// ---------------------------------------------------------------- new entries

namespace {

int extend_directory(volume &drive, directory &growing) {
    if (!growing.can_grow()) return -OS_ENOSPC;
    cluster added = 0;
    // A successful call that leaves `added` at 0 means that the volume is full.
    if (const int status = drive.space.take_for_directory(growing.last_cluster(), added);
        status < 0 || added == 0)
        return status < 0 ? status : -OS_ENOSPC;
    // The cluster is filled with zeros and settled along with its table entry before the directory
    // leads to it; otherwise old data could be read as entries.
    const int status = in_order(
        [&] {
            return drive.disk.write(drive.where.sector_of(added), drive.where.sectors_per_cluster,
                                    nullptr);
        },
        [&] { return settle_table(drive); },
        [&] { return relink(drive, growing.last_cluster(), added); });
    if (status < 0) return status;
    // Memory follows only when the link is on the medium.
    growing.grow(added);
    return 0;
}

// "readme.txt" takes 1 slot; "Long File Name.txt" with its 18 characters takes 2 pieces and the
// short entry, so 3.
unsigned slots_for(std::string_view name) {
    return is_valid_short_name(name) ? 1 : pieces_of(name) + 1;
}

int place_entry(volume &drive, directory &parent, std::string_view name, const slot_bytes &own,
                entry &made) {
    const unsigned slots = slots_for(name);
    // If there is no room, the directory grows by one cluster and the search is repeated once.
    auto room = parent.find_room(slots);
    if (!room) {
        if (const int status = extend_directory(drive, parent); status < 0) return status;
        room = parent.find_room(slots);
        if (!room) return -OS_ENOSPC;
    }
    if (const int status = parent.place(*room, name, own, made); status < 0) {
        drive.distrust_directories();
        return status;
    }
    // Writes the sector with the short entry, without which the pieces before it mean nothing. The
    // caller settles it.
    return store_slot(drive, parent, made.last);
}

slot_bytes new_entry(std::uint8_t attributes, cluster start) {
    slot_bytes bytes{};
    const slot own(bytes.data());
    const dos_stamp now = rtfs_dos_now();
    own.set_attributes(attributes);
    own.set_creation(now.date, now.time);
    own.set_time(now.date, now.time);
    own.set_start(start);
    return bytes;
}

// What ".." says about a directory.
cluster as_parent(const volume &drive, const directory &parent) {
    // FAT wants 0 here for the root, even on FAT32, where the root has a cluster number of its
    // own.
    return parent.start() == drive.where.root_cluster ? 0 : parent.start();
}

slot_bytes dots(std::string_view name, cluster start) {
    slot_bytes bytes = new_entry(attr_directory, start);
    short_name dotted;
    dotted.fill(' ');
    std::ranges::copy(name, dotted.begin());
    slot(bytes.data()).set_name(dotted);
    return bytes;
}

int write_empty_directory(volume &drive, cluster start, cluster parent) {
    // The vector starts as zeros and covers the cluster, so nothing old remains behind the two
    // entries. ".." lands in slot 1, where `set_parent` looks for it.
    std::vector<std::uint8_t> contents(drive.where.cluster_bytes());
    const auto behind = std::ranges::copy(dots(".", start), contents.begin()).out;
    std::ranges::copy(dots("..", parent), behind);
    return drive.disk.write(drive.where.sector_of(start), drive.where.sectors_per_cluster,
                            contents.data());
}

} // namespace

int create_file(volume &drive, directory &parent, std::string_view name, std::uint8_t attributes,
                entry &made) {
    // An empty file has no cluster, so its start is 0 and the table needs no settling first.
    return place_entry(drive, parent, name, new_entry(attributes, 0), made);
}

namespace {

int make_empty_directory(volume &drive, const directory &parent, cluster &start) {
    const int status = drive.space.take_for_directory(parent.start(), start);
    if (status < 0 || start == 0) return status < 0 ? status : -OS_ENOSPC;
    return write_empty_directory(drive, start, as_parent(drive, parent));
}

} // namespace

// Works in two rounds, so that many directories share one flush before their entries and one
// after. If the third of three can't be made, the first two still get their entries, and the error
// is returned at the end.
int create_directories(volume &drive, directory &parent, std::span<const std::string_view> names) {
    std::vector<cluster> starts;
    int made_empty = 0;
    while (starts.size() < names.size()) {
        cluster start = 0;
        made_empty = make_empty_directory(drive, parent, start);
        if (made_empty < 0) break;
        starts.push_back(start);
    }

    // What an entry leads to is safe before the entry is there.
    int status = settle_table(drive);
    for (std::size_t i = 0; i < starts.size(); ++i) {
        entry made;
        if (status >= 0)
            status = place_entry(drive, parent, names[i],
                                 new_entry(attr_directory | attr_archive, starts[i]), made);
        // One that failed to be written may be on the medium all the same, and keeps its cluster.
        if (status == -OS_ENOSPC) drive.space.give_back(starts[i]);
    }
    if (status >= 0) status = drive.disk.settle();
    return status < 0 ? status : made_empty;
}

// ---------------------------------------------------------------- removing and moving

namespace {

// The file's own slot goes first: without it the pieces of a long name mean nothing.
int erase_slots(volume &drive, directory &parent, const entry &gone) {
    // Changes only memory; the loop then brings it to the medium sector by sector.
    parent.remove(gone);
    const std::uint32_t first = gone.first / slots_per_sector;
    // Goes backwards and settles each step. With 16 slots to a sector, an entry in slots 14 to 17
    // has sector 1 written before sector 0. The end is tested inside, since an unsigned number
    // can't fall below 0.
    for (std::uint32_t sector = gone.last / slots_per_sector;; --sector) {
        const int status =
            in_order([&] { return store_slot(drive, parent, sector * slots_per_sector); },
                     [&] { return drive.disk.settle(); });
        if (status < 0 || sector == first) return status;
    }
}

// Whether a directory that begins at `start` holds `inner`, however deep.
bool lies_inside(volume &drive, directory &inner, cluster start) {
    constexpr int deepest = 128; // as paths allow; damaged directories may lead in a circle
    directory *here = &inner;
    for (int level = 0; here != nullptr && level < deepest; ++level) {
        if (here->start() == start) return true;
        if (here->start() == drive.where.root_cluster) return false;
        int status = 0;
        here = drive.open_directory(here->parent(), status);
    }
    // Too deep, or a directory that can't be opened: the answer is yes, so that `move_entry`
    // refuses rather than risks a circle.
    return true;
}

int set_moving(volume &drive, directory &parent, std::uint32_t slot, bool on) {
    parent.at(slot).set_moving(on);
    return store_slot(drive, parent, slot);
}

// A directory's ".." follows it.
int set_parent(volume &drive, cluster start, const directory &parent) {
    int status = 0;
    directory *const moved = drive.open_directory(start, status);
    if (moved == nullptr) return status;
    // A directory without its ".." in slot 1 is damaged, and that slot isn't touched.
    if (!moved->at(1).is_dots()) return 0;
    moved->at(1).set_start(as_parent(drive, parent));
    return store_slot(drive, *moved, 1);
}

// Two sectors can't change at once. The checker runs after a power cut in between and keeps one of
// the two entries.
int move_in_steps(volume &drive, directory &from, const entry &old, directory &to,
                  std::string_view name, slot_bytes own, entry &made) {
    // Both entries carry the moving flag while they exist side by side: the old one is marked and
    // settled before the new one is written, and the new one is unmarked after the old one is
    // gone.
    int status = in_order([&] { return begin_work(drive, work_moving); },
                          [&] { return set_moving(drive, from, old.last, true); },
                          [&] { return drive.disk.settle(); });
    if (status < 0) return status;

    const slot moved(own.data());
    moved.set_moving(true);
    status = in_order([&] { return place_entry(drive, to, name, own, made); },
                      [&] { return drive.disk.settle(); });
    if (status < 0) {
        // The new entry didn't succeed, so the old one becomes an ordinary entry again. The
        // cleanup below still runs, and the first error is returned.
        set_moving(drive, from, old.last, false);
    } else {
        status = in_order([&] { return erase_slots(drive, from, old); },
                          [&] {
                              return moved.is_directory() && &from != &to
                                         ? set_parent(drive, moved.start(), to)
                                         : 0;
                          },
                          [&] { return set_moving(drive, to, made.last, false); });
        // Leaves `work_moving` set, so the clean mark stays off for the checker.
        if (status < 0) return status;
    }
    const int cleaned =
        in_order([&] { return drive.disk.settle(); }, [&] { return end_work(drive, work_moving); });
    return status < 0 ? status : cleaned;
}

} // namespace

int remove_entry(volume &drive, directory &parent, const entry &gone) {
    // The start must be read before the slots are erased, as it is needed for freeing. A directory
    // has to be empty by now; nothing here looks.
    const slot own = parent.at(gone.last);
    const cluster start = own.start();
    if (own.is_directory()) drive.drop_directory(start);
    if (const int status = before_freeing(drive, own.size()); status < 0) return status;
    if (const int status = erase_slots(drive, parent, gone); status < 0) {
        miniexec(minor_error::entry_delete);
        return status;
    }
    // Comes last: if the clusters were freed while the entry still stood, they could belong to two
    // files.
    return free_chain(drive, start);
}

int move_entry(volume &drive, directory &from, const entry &old, directory &to,
               std::string_view name) {
    // A copy, because the slot itself is erased or overwritten on the way. It keeps start, size
    // and creation time.
    slot_bytes own = from.at(old.last).copy();
    const slot moved(own.data());
    // A directory moved into itself or below would be cut off from the root.
    if (moved.is_directory() && lies_inside(drive, to, moved.start())) return -OS_EINVAL;
    stamp(moved);

    entry made;
    int status = 0;
    // Renaming within a directory may find room in the same sector, which saves the marks and the
    // steps.
    const auto beside = &from == &to ? from.find_room_beside(old, slots_for(name)) : std::nullopt;
    if (beside) {
        // One sector holds both names and changes from one to the other at once.
        from.remove(old);
        status = in_order([&] { return from.place(*beside, name, own, made); },
                          [&] { return store_slot(drive, from, made.last); },
                          [&] { return drive.disk.settle(); });
    } else {
        status = move_in_steps(drive, from, old, to, name, own, made);
    }
    // Files in use are known by directory and slot, so they have to follow, but not after a
    // failure.
    if (status >= 0) drive.moved(from.start(), old.last, to.start(), made.last);
    return status;
}

} // namespace fat
