// For tests: a file system in memory, "MEM_FS", with the file layer above it and no disk below. It
// can be made to fail, and each test reads and changes the files directly.
#pragma once

#include "fs/api/api.h"
#include "platform/kernel/kernel.h"

#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <string>

namespace memfs {

// One file or directory. The map holds it under its path, and each open file holds a share of it
// as well, so its data outlives removal or renaming until the last one is closed. All handles on a
// path see the same data.
struct node {
    std::string data;
    bool is_directory = false;
    // Writing leaves it alone, so a time that a test sets here stays.
    std::uint32_t modify_time = 0;
};

// Mounts with all paths in one map; a test uses one at a time.
struct volume {
    // Held by each operation for its whole work on the map, the nodes and the counters. It can't
    // be locked twice by one thread, so helpers that are called under it must not take it.
    std::mutex lock;
    std::map<std::string, std::shared_ptr<node>> nodes; // "/DIR/name"
    // With 2, two writes succeed and the third fails. It goes on failing at 0, unless fails_once
    // is set.
    int writes_left = -1;                               // then -OS_EIO; -1: no limit
    bool fails_once = false;                            // and works again afterwards
    std::string unreadable;                             // a file that can only be written
    std::int64_t bad_byte = -1; // a place that stores something else than what it's given
    std::int64_t write_ms = 0;  // that each write takes
    // Directories count too. Back at 0 once everything opened has been closed.
    int open_files = 0;
};

inline volume &the_volume() {
    static volume it;
    return it;
}

// The state is a shared pointer on the heap, made by open_node and deleted by forget; between the
// two it is valid.
inline std::shared_ptr<node> &node_of(fte &file) {
    return *static_cast<std::shared_ptr<node> *>(file.state);
}

inline int forget(fte &file) {
    const std::lock_guard hold(the_volume().lock);
    delete &node_of(file);
    --the_volume().open_files;
    return 0;
}

inline std::int64_t read(fte &file, void *buffer, std::size_t length) {
    const std::lock_guard hold(the_volume().lock);
    const std::string &data = node_of(file)->data;
    // A position past the end, after a seek or when another handle cut the file, reads 0 bytes.
    const auto start = std::min(static_cast<std::size_t>(file.position), data.size());
    const std::size_t count = data.copy(static_cast<char *>(buffer), length, start);
    file.position += static_cast<std::int64_t>(count);
    return static_cast<std::int64_t>(count);
}

inline std::int64_t write(fte &file, const void *buffer, std::size_t length) {
    // Before the lock is taken, so that other threads can use the volume while a slow write waits.
    if (the_volume().write_ms > 0) kernel::thread_sleep(the_volume().write_ms);
    const std::lock_guard hold(the_volume().lock);
    if (the_volume().writes_left == 0) {
        // Lifts the limit for good: this write fails and later ones succeed.
        if (the_volume().fails_once) the_volume().writes_left = -1;
        return -OS_EIO;
    }
    if (the_volume().writes_left > 0) --the_volume().writes_left;
    std::string &data = node_of(file)->data;
    // Looked up at each write, so that two handles that append don't overwrite each other.
    if ((file.open_flags & posix::APPEND) != 0)
        file.position = static_cast<std::int64_t>(data.size());
    const auto end = static_cast<std::size_t>(file.position) + length;
    // Fills a gap with zeros: 5 bytes at position 20 of a 10-byte file make it 25 long, with zeros
    // from 10 to 19. An overwrite inside the file never shortens it.
    if (data.size() < end) data.resize(end);
    std::memcpy(data.data() + file.position, buffer, length);
    if (const std::int64_t bad = the_volume().bad_byte;
        bad >= file.position && bad < static_cast<std::int64_t>(end))
        data[static_cast<std::size_t>(bad)] ^= 1;
    file.position += static_cast<std::int64_t>(length);
    return static_cast<std::int64_t>(length);
}

inline std::int64_t seek(fte &file, std::int64_t offset, int whence) {
    const std::lock_guard hold(the_volume().lock);
    const std::int64_t from[] = {0, file.position,
                                 static_cast<std::int64_t>(node_of(file)->data.size())};
    // The range of whence is tested first, since it is the index into from. A refused seek leaves
    // the position alone; one past the end is allowed and doesn't grow the file.
    if (whence < 0 || whence > 2 || from[whence] + offset < 0) return -OS_EINVAL;
    return file.position = from[whence] + offset;
}

inline void describe(const node &each, posix::stat_record &record) {
    record.mode = posix::MODE_ALL | (each.is_directory ? posix::MODE_DIR : posix::MODE_REG);
    record.links = 1;
    record.size = each.data.size();
    record.modify_time = each.modify_time;
}

inline constexpr fs_file_ops file_ops{
    .read = read,
    .write = write,
    .lseek = seek,
    .control = [](fte &file, int command, std::intptr_t argument) -> std::int64_t {
        const std::lock_guard hold(the_volume().lock);
        if (command == FS_FILE_SET_LENGTH)
            node_of(file)->data.resize(static_cast<std::size_t>(argument));
        return command == FS_FILE_SET_LENGTH || command == FS_FILE_FLUSH ? 0 : -OS_ENOTSUP;
    },
    .fstat =
        [](fte &file, posix::stat_record &record) {
            const std::lock_guard hold(the_volume().lock);
            describe(*node_of(file), record);
            return 0;
        },
    .close = forget,
};

// The entries below a directory follow it in the map.
inline constexpr fs_dir_ops dir_ops{
    .read =
        [](fte &directory, fs_dir_entry &entry) {
            const std::lock_guard hold(the_volume().lock);
            // Map keys have no mount point: with the volume at "/MEM", the directory "/MEM/DIR"
            // gives "/DIR/", and the root gives "/".
            const std::string prefix =
                directory.path.substr(directory.mount->mount_point.size()) + "/";
            // The position counts the entries handed out, not bytes. Each call walks the map from
            // its start and passes over that many matches, so the third call skips two.
            int skip = static_cast<int>(directory.position++);
            for (const auto &[name, each] : the_volume().nodes) {
                // A second slash after the prefix means an entry of a deeper directory, such as
                // "/DIR/SUB/x" when "/DIR/" is listed.
                if (!name.starts_with(prefix) || name.find('/', prefix.size()) != std::string::npos)
                    continue;
                if (skip-- > 0) continue;
                name.copy(entry.name, sizeof entry.name - 1, prefix.size());
                entry.size = each->data.size();
                return 1;
            }
            return 0;
        },
    .rewind =
        [](fte &directory) {
            directory.position = 0;
            return 0;
        },
    .close = forget,
};

// The caller holds the lock, as it must for open_node.
inline std::shared_ptr<node> find(const std::string &path) {
    const auto found = the_volume().nodes.find(path);
    return found != the_volume().nodes.end() ? found->second : nullptr;
}

inline int open_node(fte &file, std::shared_ptr<node> each) {
    file.state = new std::shared_ptr<node>(std::move(each));
    file.ops = &file_ops;
    file.dir_ops = &dir_ops;
    ++the_volume().open_files;
    return 0;
}

// Serves files and directories alike. Only the map's share goes; open files keep theirs.
inline int remove(mte &, const char *path) {
    const std::lock_guard hold(the_volume().lock);
    return the_volume().nodes.erase(path) > 0 ? 0 : -OS_ENOENT;
}

inline int rename(mte &, const char *from, const char *to) {
    const std::lock_guard hold(the_volume().lock);
    if (find(to) != nullptr) return -OS_EEXIST;
    // Takes the map element out and puts it back under the new key, so the node itself isn't
    // copied and open files still refer to it.
    auto moved = the_volume().nodes.extract(from);
    if (moved.empty()) return -OS_ENOENT;
    moved.key() = to;
    the_volume().nodes.insert(std::move(moved));
    return 0;
}

inline constexpr fs_ops ops{
    .open =
        [](mte &, const char *path, int flags, std::uint32_t, fte &file) {
            const std::lock_guard hold(the_volume().lock);
            if (path == the_volume().unreadable && (flags & posix::CREAT) == 0) return -OS_EIO;
            std::shared_ptr<node> found = find(path);
            if (found == nullptr && (flags & posix::CREAT) == 0) return -OS_ENOENT;
            // The path alone makes the file: no parent directory has to exist.
            if (found == nullptr) found = the_volume().nodes[path] = std::make_shared<node>();
            if (found->is_directory) return -OS_EACCES;
            // Empties the shared data, so other handles on the file see it cut as well.
            if ((flags & posix::TRUNC) != 0) found->data.clear();
            return open_node(file, found);
        },
    .unlink = remove,
    .mkdir =
        [](mte &, const char *path, std::uint32_t) {
            const std::lock_guard hold(the_volume().lock);
            // emplace leaves an existing entry untouched, and that is how a name in use is
            // noticed.
            return the_volume().nodes.emplace(path, std::make_shared<node>(node{{}, true})).second
                       ? 0
                       : -OS_EEXIST;
        },
    .rmdir = remove,
    .rename = rename,
    .opendir =
        [](mte &, const char *path, fte &directory) {
            const std::lock_guard hold(the_volume().lock);
            // The root is the empty path and has no entry in the map, so a temporary node stands
            // in for it, here and in stat.
            const bool is_root = path[0] == '\0';
            const std::shared_ptr<node> found = is_root ? std::make_shared<node>() : find(path);
            return found != nullptr ? open_node(directory, found) : -OS_ENOENT;
        },
    .stat =
        [](mte &, const char *path, posix::stat_record &record) {
            const std::lock_guard hold(the_volume().lock);
            const bool is_root = path[0] == '\0';
            if (!is_root && path == the_volume().unreadable) return -OS_EIO;
            const std::shared_ptr<node> found =
                is_root ? std::make_shared<node>(node{{}, true}) : find(path);
            if (found == nullptr) return -OS_ENOENT;
            describe(*found, record);
            return 0;
        },
};

// An empty volume at the mount point.
inline int mount(const char *mount_point) {
    // Only the files and the write limit are reset. The other switches keep what an earlier test
    // gave them.
    the_volume().nodes.clear();
    the_volume().writes_left = -1;
    if (fs_init() < 0) return -1;
    // Registered once in the process; later mounts use the first result, even if it was a failure.
    static const int registered = fs_filesys_register("MEM_FS", {}, ops);
    if (registered < 0) return -1;
    return fs_mount("", mount_point, "MEM_FS");
}

} // namespace memfs
