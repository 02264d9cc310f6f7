// What can be done with a path: opening, deleting, renaming, looking.
#include "fs/fatdrive/driver.h"

#include "fs/fat/dos_time.h"
#include "fs/paths/paths.h"
#include "runtime/logger/logger.h"

namespace fat {

// "SUB/A.TXT" is cut at 3 into the parent SUB and the name A.TXT. Without a slash the parent's
// path is empty, which is the root, and the whole path is the name. An empty path leaves an empty
// name, by which callers recognize the root.
target find_target(volume &drive, std::string_view path) {
    const std::size_t cut = path.rfind('/');
    target found;
    found.name = path.substr(cut == path.npos ? 0 : cut + 1);
    found.parent = drive.find_directory(path.substr(0, cut == path.npos ? 0 : cut), found.status);
    // A name that is too long isn't looked up, so it counts as not found.
    if (found.parent != nullptr && found.name.size() <= longest_name)
        found.found = found.parent->find(found.name);
    return found;
}

// ---------------------------------------------------------------- looking

posix::stat_record root_stat(const volume &drive) {
    posix::stat_record record;
    // The root has no slot in any directory from which mode and times could be read.
    record.mode = posix::MODE_DIR | posix::MODE_ALL;
    record.device = static_cast<std::uint16_t>(drive.number);
    record.links = 1;
    return record;
}

void fill_stat(volume &drive, const directory &parent, slot own, std::uint32_t number,
               posix::stat_record &record) {
    // `number` is the entry's last slot; together with the parent's start it identifies an open
    // file, whose size may be ahead of the slot's.
    const node *const used = drive.in_use(parent.start(), number);
    record = {};
    record.mode = fs_attrib_to_mode(own.attributes());
    record.device = static_cast<std::uint16_t>(drive.number);
    record.links = 1;
    record.size = used != nullptr ? used->size : own.size();
    // The one time taken from the slot serves for all three.
    record.access_time = record.modify_time = record.change_time =
        static_cast<std::uint32_t>(rtfs_dos_to_time({own.date(), own.time()}));
}

int rtfs_stat(mte &mount, const char *path, posix::stat_record &record) {
    return on_drive(mount, [&](volume &drive) {
        const target wanted = find_target(drive, path);
        if (wanted.parent == nullptr) return wanted.status;
        if (wanted.name.empty()) {
            record = root_stat(drive);
            return 0;
        }
        if (!wanted.found) return -OS_ENOENT;
        if (is_protected(wanted.own().attributes())) return -OS_EACCES;
        fill_stat(drive, *wanted.parent, wanted.own(), wanted.found->last, record);
        return 0;
    });
}

// ---------------------------------------------------------------- opening

namespace {

// Whether somebody else's use of the file rules this one out.
bool is_refused(const volume &drive, const node *used, int flags) {
    if (used == nullptr) return false;
    // Opening exclusively and emptying need the file unused, whatever the others do with it.
    if ((flags & (open_exclusive | posix::TRUNC)) != 0) return true;
    const sharing others = sharing_of(drive, *used);
    if (others.exclusive) return true;
    // Readers pass at this point. A writer is refused by a single writer, and one who wants to be
    // the single writer by any other writer.
    return may_write(flags) &&
           (others.single_writer || (others.writer && (flags & open_single_writer) != 0));
}

int check_existing(const volume &drive, std::uint8_t attributes, int flags) {
    if ((attributes & (attr_directory | attr_label)) != 0) return -OS_EACCES;
    // EXCL counts only together with CREAT. A directory of that name was answered above with
    // -OS_EACCES.
    if ((flags & posix::CREAT) != 0 && (flags & posix::EXCL) != 0) return -OS_EEXIST;
    const bool fixed = drive.write_protected || (attributes & attr_read_only) != 0;
    return (may_write(flags) && fixed) || is_protected(attributes) ? -OS_EACCES : 0;
}

int make_file(volume &drive, target &wanted, int flags, std::uint32_t mode) {
    if ((flags & posix::CREAT) == 0 || wanted.name.size() > longest_name) return -OS_ENOENT;
    const std::uint8_t attributes = fs_mode_to_attrib(mode);
    if (!may_write(flags) || drive.write_protected || is_protected(attributes)) return -OS_EACCES;
    // A name that can't be stored is answered like a missing one.
    if (!is_valid_long_name(significant(wanted.name))) return -OS_ENOENT;
    entry made;
    const int status =
        create_file(drive, *wanted.parent, significant(wanted.name), attributes, made);
    // Lets open_target go on with a new file just as with one that was there.
    if (status >= 0) wanted.found = made;
    return status;
}

int open_target(volume &drive, std::string_view path, int flags, std::uint32_t mode,
                open_file &opened) {
    target wanted = find_target(drive, path);
    if (wanted.parent == nullptr) return wanted.status;
    if (wanted.name.empty()) return -OS_EACCES;
    if (!is_valid_component(wanted.name)) return -OS_ENOENT;

    int status = 0;
    // Without CREAT a found entry is enough; with it, is_taken() decides whether the file is
    // opened or made.
    const bool exists = wanted.found && ((flags & posix::CREAT) == 0 || wanted.is_taken());
    if (exists) {
        if (is_refused(drive, drive.in_use(wanted.parent->start(), wanted.found->last), flags))
            return -OS_ESHARING;
        status = check_existing(drive, wanted.own().attributes(), flags);
    } else {
        status = make_file(drive, wanted, flags, mode);
    }
    if (status < 0) return status;

    // From here the node has one more user, so a failure has to release it again.
    node &file = drive.use(*wanted.parent, *wanted.found);
    // A new file is empty already, and a reader's TRUNC changes nothing.
    if (exists && (flags & posix::TRUNC) != 0 && may_write(flags) &&
        shorten_file(drive, file, 0) < 0) {
        drive.release(file);
        return -OS_EACCES;
    }
    const auto others_look = records().lock();
    opened.drive = &drive;
    opened.file = &file;
    return 0;
}

} // namespace

// The record is taken first and given back on any failure; `file` is filled in only after success,
// so a failed open leaves it as it was.
int rtfs_open(mte &mount, const char *path, int flags, std::uint32_t mode, fte &file) {
    const kernel::cancel_hold finish;
    open_file *const opened = take_file(mount.mount_point + path, flags);
    if (opened == nullptr) {
        log_printf(LOG_DEBUG, "RTFS_FS: rtfs_open, rtfs alloc file fail, %s/%s\n",
                   mount.mount_point.c_str(), path);
        return -OS_EMFILE;
    }
    const int status = on_drive(
        mount, [&](volume &drive) { return open_target(drive, path, flags, mode, *opened); });
    if (status < 0) {
        give_back_file(*opened);
        return status;
    }
    file.state = opened;
    file.number = mount.number;
    file.position = 0;
    file.ops = &file_operations;
    return 0;
}

// ---------------------------------------------------------------- making and removing

int rtfs_unlink(mte &mount, const char *path) {
    return on_drive(mount, [&](volume &drive) {
        const target gone = find_target(drive, path);
        if (gone.parent == nullptr) return gone.status;
        // An empty name is the root, which can't be deleted; otherwise nothing was found.
        if (!gone.found) return gone.name.empty() ? -OS_EACCES : -OS_ENOENT;
        const std::uint8_t attributes = gone.own().attributes();
        // Open files stay, since their nodes still refer to the entry and its clusters.
        if ((attributes & (attr_directory | attr_label | attr_read_only)) != 0 ||
            is_protected(attributes) || drive.write_protected ||
            drive.in_use(gone.parent->start(), gone.found->last) != nullptr)
            return -OS_EACCES;
        return remove_entry(drive, *gone.parent, *gone.found);
    });
}

namespace {

// Whether a folder may get this name.
int check_new_folder(const volume &drive, const target &made) {
    if (made.parent == nullptr) return made.status;
    if (made.name.empty()) return -OS_EEXIST;
    if (!is_valid_component(made.name) || made.name.size() > longest_name ||
        !is_valid_long_name(significant(made.name)))
        return -OS_ENOENT;
    // Asked before is_taken(), so on a write-protected drive even an existing name gives
    // -OS_EACCES.
    if (drive.write_protected) return -OS_EACCES;
    return made.is_taken() ? -OS_EEXIST : 0;
}

} // namespace

int rtfs_mkdir(mte &mount, const char *path, std::uint32_t) {
    return on_drive(mount, [&](volume &drive) {
        const target made = find_target(drive, path);
        if (const int status = check_new_folder(drive, made); status < 0) return status;
        // create_directories takes a list; here it has one name.
        const std::array names{significant(made.name)};
        return create_directories(drive, *made.parent, names);
    });
}

int create_folders(volume &drive, std::string_view path, const std::vector<std::string> &names) {
    target made;
    made.parent = drive.find_directory(path, made.status);
    std::vector<std::string_view> missing;
    // Names that exist are skipped. Any other error returns before the first folder is made,
    // because create_directories is called once, after all names have been checked.
    for (const std::string &name : names) {
        made.name = name;
        if (made.parent != nullptr) made.found = made.parent->find(name);
        const int status = check_new_folder(drive, made);
        if (status == 0) missing.push_back(significant(made.name));
        if (status < 0 && status != -OS_EEXIST) return status;
    }
    return missing.empty() ? 0 : create_directories(drive, *made.parent, missing);
}

int rtfs_rmdir(mte &mount, const char *path) {
    return on_drive(mount, [&](volume &drive) {
        const target gone = find_target(drive, path);
        if (gone.parent == nullptr) return gone.status;
        if (!gone.found) return gone.name.empty() ? -OS_EBUSY : -OS_ENOENT;
        if (!gone.own().is_directory()) return -OS_ENOTDIR;
        const cluster start = gone.own().start();
        // An open listing keeps only the directory's start cluster and would read on in clusters
        // that had been freed.
        if (is_being_listed(drive, start)) return -OS_EBUSY;
        if (drive.write_protected) return -OS_EACCES;
        int status = 0;
        directory *const emptied = drive.open_directory(start, status);
        if (emptied == nullptr) return status;
        return emptied->is_empty() ? remove_entry(drive, *gone.parent, *gone.found) : -OS_ENOTEMPTY;
    });
}

int rtfs_rename(mte &mount, const char *from, const char *to) {
    return on_drive(mount, [&](volume &drive) {
        const target made = find_target(drive, to);
        const target old = find_target(drive, from);
        // Whatever kept a parent from being found, the answer is -OS_ENOENT.
        if (made.parent == nullptr || old.parent == nullptr) return -OS_ENOENT;
        const std::string_view name = significant(made.name);
        // The target is looked at before the source, so a taken name is reported even when the
        // source is missing.
        if (made.is_taken() || made.name.empty()) return -OS_EEXIST;
        if (!old.found || !is_valid_component(made.name) || made.name.size() > longest_name ||
            !is_valid_long_name(name))
            return -OS_ENOENT;
        // Open files aren't refused: their node follows the entry to its new place, so that a
        // later store finds it.
        if (is_protected(old.own().attributes()) || old.own().is_label() || drive.write_protected)
            return -OS_EACCES;
        return move_entry(drive, *old.parent, *old.found, *made.parent, name);
    });
}

} // namespace fat
