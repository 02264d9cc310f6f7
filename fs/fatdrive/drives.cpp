/*
 * Hands out the records of mounted volumes, open files and open directories from fixed pools, and
 * makes the operations on one drive take turns. One lock covers all pools; it is held only while a
 * record is searched, taken or given back, so a returned pointer lasts until somebody gives its
 * record back. A drive's gate is found by its number, which is the record's place in the pool, and
 * it outlives the volume. So a caller can get a number from find_drive(), wait in drive_hold, and
 * then ask drive_with() whether the volume is still there.
 */
#include "fs/fatdrive/drives.h"

#include "runtime/text/text.h"

#include <cstring>
#include <ctime>

namespace fat {

namespace {

struct drive_gates {
    std::array<os_sem, 64> gates;
    bool created = true;

    drive_gates() {
        char name[] = "fs drvA";
        for (os_sem &gate : gates) {
            // The creation stands before `&&`, so one failure is remembered without keeping the
            // later gates from being created.
            created = OS_SEM_CREATE(&gate, name, 1) == 0 && created;
            // The array has 8 characters with its final null, so index 6 is the letter: gate 0 is
            // "fs drvA", gate 1 "fs drvB".
            ++name[std::size(name) - 2];
        }
    }
};

drive_gates &all_gates() {
    // Built on the first call, even if several threads arrive together.
    static drive_gates the_gates;
    return the_gates;
}

} // namespace

// The number must be 0 to 63; nothing checks it here. The hold on cancelling is the first member
// and so is released last, after the gate.
drive_hold::drive_hold(int number)
    : gate_(all_gates().gates[static_cast<std::size_t>(number)]), guard_(gate_) {}

// ---------------------------------------------------------------- records

void taken_record::mark_taken() {
    const char *const name =
        OS_THREAD_CURRENT_POINTER() != nullptr ? os_thread_current_name() : "no thread";
    // One character less is copied, so a long name keeps the final null that the fresh record has.
    std::strncpy(thread.data(), name, thread.size() - 1);
    since = last_used = std::time(nullptr);
    taken = true;
}

void taken_record::mark_used() {
    last_used = std::time(nullptr);
}

os_guarded<engine_records> &records() {
    static os_guarded<engine_records> the_records("FS CRIT");
    return the_records;
}

int rtfs_engine_start() {
    return all_gates().created ? 1 : 0;
}

volume *take_drive(dte *device, int &status) {
    const auto held = records().lock();
    // Set before the search, so that the early return already carries its reason.
    status = -OS_EBUSY;
    for (const drive_record &each : held->drives)
        if (each.drive != nullptr && each.drive->disk.device() == device) return nullptr;
    status = -OS_ENFILE;
    drive_record *const taken = held->drives.take();
    if (taken == nullptr) return nullptr;
    status = 0;
    taken->drive =
        std::make_unique<volume>(static_cast<int>(held->drives.index_of(*taken)), device);
    return taken->drive.get();
}

void give_back_drive(volume &drive) {
    const auto held = records().lock();
    // Giving back resets the record and so destroys the volume; `drive` must not be used after
    // this.
    for (drive_record &each : held->drives)
        if (each.drive.get() == &drive) held->drives.give_back(each);
}

int find_drive(const char *device_name) {
    const auto held = records().lock();
    for (const drive_record &each : held->drives)
        if (each.drive != nullptr && stricmp(each.drive->disk.device()->name, device_name) == 0)
            return each.drive->number;
    return -1;
}

volume *drive_with(int number) {
    const auto held = records().lock();
    return (held->drives.begin() + number)->drive.get();
}

open_file *take_file(std::string path, int flags) {
    const auto held = records().lock();
    open_file *const taken = held->files.take();
    if (taken == nullptr) return nullptr;
    // The pool has just reset the record, so these come after take(). Drive and file are still
    // null, and sharing_of() passes over the record until the caller sets them.
    taken->path = std::move(path);
    taken->flags = flags;
    return taken;
}

void give_back_file(open_file &file) {
    records().lock()->files.give_back(file);
}

directory_stream *take_stream(std::string path) {
    const auto held = records().lock();
    directory_stream *const taken = held->streams.take();
    if (taken != nullptr) taken->path = std::move(path);
    return taken;
}

void give_back_stream(directory_stream &stream) {
    records().lock()->streams.give_back(stream);
}

sharing sharing_of(const volume &drive, const node &file) {
    sharing found;
    const auto held = records().lock();
    for (const open_file &each : held->files) {
        if (!each.taken || each.drive != &drive || each.file != &file) continue;
        found.writer |= may_write(each.flags);
        // The single-writer bit counts only together with writing, while the exclusive bit counts
        // for readers too.
        found.single_writer |= may_write(each.flags) && (each.flags & open_single_writer) != 0;
        found.exclusive |= (each.flags & open_exclusive) != 0;
    }
    return found;
}

bool is_being_listed(const volume &drive, cluster start) {
    const auto held = records().lock();
    // A directory is recognised by its first cluster, so streams opened through different paths
    // are found alike.
    return std::ranges::any_of(held->streams, [&](const directory_stream &each) {
        return each.taken && each.drive == &drive && each.start == start;
    });
}

} // namespace fat
