// Open directories.
#include "fs/fatdrive/driver.h"

#include "fs/fat/dos_time.h"
#include "fs/paths/paths.h"
#include "runtime/logger/logger.h"

#include <cstring>

namespace fat {

namespace {

// While a file is open, its node knows the size and the first cluster better than the slot in the
// directory, which may lag behind until the file is stored.
void describe(volume &drive, directory &parent, const entry &found, fs_dir_entry &out) {
    const slot own = parent.at(found.last);
    const node *const used = drive.in_use(parent.start(), found.last);
    found.name.copy(out.name, sizeof out.name - 1);
    out.mode = fs_attrib_to_mode(own.attributes());
    out.size = used != nullptr ? used->size : own.size();
    out.modify_time = static_cast<std::uint32_t>(rtfs_dos_to_time({own.date(), own.time()}));
    out.first_cluster = used != nullptr ? used->clusters.first() : own.start();
    out.data_address = address_of(drive, out.first_cluster);
}

// Runs `work(drive, stream)` as one operation, if nobody has closed the directory meanwhile.
template <typename operation> int on_stream(fte &listing, operation work) {
    volume &drive = drive_of(*listing.mount);
    const drive_hold hold(drive);
    auto *const stream = static_cast<directory_stream *>(listing.state);
    return stream != nullptr ? work(drive, *stream) : -OS_EBADF;
}

int read(fte &listing, fs_dir_entry &out) {
    return on_stream(listing, [&](volume &drive, directory_stream &stream) {
        int status = rtfs_check_drive(drive);
        directory *const listed = status < 0 ? nullptr : drive.open_directory(stream.start, status);
        // Null either after a failed check or when the directory can't be opened; `status` holds
        // the reason in both cases.
        if (listed == nullptr) return status;
        stream.last_used = std::time(nullptr);
        while (const auto found = listed->next(stream.next)) {
            // Moved on before the tests below, so that an entry that is skipped isn't met again;
            // `last` is the entry's last slot, so the search goes on behind it.
            stream.next = found->last + 1;
            const slot own = listed->at(found->last);
            const bool hidden = (own.attributes() & attr_hidden) != 0 && !has_system_access();
            if (hidden || own.is_label() || !matches(stream.pattern, found->name)) continue;
            describe(drive, *listed, *found, out);
            // 1 means that `out` is filled, 0 that the directory is at its end, and a negative
            // number is an error.
            return 1;
        }
        return 0;
    });
}

int rewind(fte &listing) {
    return on_stream(listing, [](volume &, directory_stream &stream) {
        stream.next = 0;
        return 0;
    });
}

std::int64_t control(fte &listing, int command, std::intptr_t argument) {
    if (command != FS_DIR_PATTERN) return -OS_ENOTSUP;
    const auto *const pattern = reinterpret_cast<const char *>(argument);
    // Checked before the stream is touched, so a refused pattern leaves the old one and the place
    // in the listing alone.
    if (pattern == nullptr || *pattern == 0 || std::strlen(pattern) > longest_name)
        return -OS_EINVAL;
    return on_stream(listing, [&](volume &, directory_stream &stream) {
        // Besides the drive's hold, the lock on the records is taken, as the pattern belongs to a
        // record that others can look at.
        const auto others_look = records().lock();
        stream.pattern = pattern;
        stream.next = 0;
        return 0;
    });
}

int close(fte &listing) {
    return on_stream(listing, [&](volume &, directory_stream &stream) {
        // The state is cleared under the same hold, so that a later call finds null and gets
        // -OS_EBADF.
        give_back_stream(stream);
        listing.state = nullptr;
        return 0;
    });
}

constexpr fs_dir_ops listing_operations{
    .read = read,
    .rewind = rewind,
    .control = control,
    .close = close,
};

} // namespace

int rtfs_opendir(mte &mount, const char *path, fte &listing) {
    const kernel::cancel_hold finish;
    // The record is taken before the drive is asked, so failures below have to give it back.
    directory_stream *const stream = take_stream(mount.mount_point + path);
    if (stream == nullptr) {
        log_printf(LOG_DEBUG, "RTFS_FS: rtfs_opendir, rtfs alloc dstat fail, %s/%s\n",
                   mount.mount_point.c_str(), path);
        return -OS_EMFILE;
    }
    const int status = on_drive(mount, [&](volume &drive) {
        int found = 0;
        const directory *const listed = drive.find_directory(path, found);
        if (listed == nullptr) return found;
        const auto others_look = records().lock();
        stream->drive = &drive;
        // Only the start cluster is kept; read opens the directory by it at each call, and
        // rtfs_rmdir refuses to remove a directory that is being listed.
        stream->start = listed->start();
        return 0;
    });
    if (status < 0) {
        give_back_stream(*stream);
        return status;
    }
    listing.state = stream;
    listing.number = mount.number;
    listing.dir_ops = &listing_operations;
    return 0;
}

} // namespace fat
