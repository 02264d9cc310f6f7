/*
 * Serves "/" as a directory whose entries are the current mount points. Opening it copies the
 * mount list into a listing that the directory's state owns; reading walks that copy, and closing
 * deletes it. Drivers get the path behind the mount point, so an empty path means "/" itself.
 * Whatever would create, change or open a file here is refused.
 */
#include "fs/api/root.h"

namespace {

struct listing {
    std::vector<fs_mount_record> mounts;
    std::size_t next = 0;
};

listing &listing_of(fte &directory) {
    return *static_cast<listing *>(directory.state);
}

int read_next(fte &directory, fs_dir_entry &entry) {
    listing &list = listing_of(directory);
    while (list.next < list.mounts.size()) {
        const std::string &name = list.mounts[list.next++].mount_point;
        // The root is a mount too and must not list itself: "/", "/a" and "/b" give two entries
        // and then 0.
        if (name == "/") continue;
        name.copy(entry.name, sizeof entry.name - 1);
        entry.mode = posix::MODE_DIR;
        return 1;
    }
    return 0;
}

int rewind(fte &directory) {
    // The new listing also starts with next at 0, so reading begins again and shows mounts made
    // since the opening.
    listing_of(directory) = {fs_get_mount_list()};
    return 0;
}

int close(fte &directory) {
    delete &listing_of(directory);
    return 0;
}

constexpr fs_dir_ops root_dir_ops{.read = read_next, .rewind = rewind, .close = close};

int open_listing(mte &, const char *path, fte &directory) {
    if (path[0] != '\0') return -OS_EACCES;
    directory.state = new listing{fs_get_mount_list()};
    directory.dir_ops = &root_dir_ops;
    return 0;
}

int stat_root(mte &, const char *path, posix::stat_record &record) {
    if (path[0] != '\0') return -OS_ENOENT;
    record.mode = posix::MODE_ALL | posix::MODE_DIR;
    record.links = 1;
    return 0;
}

int refuse(mte &, const char *) {
    return -OS_EACCES;
}
int refuse_two(mte &, const char *, const char *) {
    return -OS_EACCES;
}

} // namespace

constexpr fs_filesys_entry fs_root_type{
    .name = "ROOT_FS",
    .config = {0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF},
    .ops = {.umount = [](mte &) { return -OS_EACCES; },
            .open = [](mte &, const char *, int, std::uint32_t, fte &) { return -OS_EACCES; },
            .unlink = refuse,
            .mkdir = [](mte &, const char *, std::uint32_t) { return -OS_EACCES; },
            .rmdir = refuse,
            .rename = refuse_two,
            .link = refuse_two,
            .opendir = open_listing,
            .stat = stat_root,
            .control = [](mte &, const char *, std::uint32_t, void *) { return -OS_ENOTSUP; }},
};
