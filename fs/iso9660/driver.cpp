// The operations behind "ISO9660" in the file-system switch.
#include "fs/iso9660/iso9660.h"

#include "fs/api/api.h"
#include "fs/iso9660/volume.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <cstring>
#include <memory>

namespace iso {

namespace {

constexpr std::uint32_t file_permissions = 0x16D0000;
constexpr std::uint32_t hidden_permissions = 0x490000;
constexpr std::uint32_t special_mode = 4; // what only other systems understand

// The state is set by `mount_disc` and belongs to the mount until `umount`.
volume &volume_of(const mte &mount) {
    return *static_cast<volume *>(mount.state);
}

// A record with any flag besides hidden and folder is neither file nor directory. It gets the
// special mode alone, without permissions.
std::uint32_t mode_of(const record &each) {
    if (!each.is_directory() && !each.is_file()) return special_mode;
    return (each.is_directory() ? posix::MODE_DIR : posix::MODE_REG) |
           ((each.flags & is_hidden) != 0 ? hidden_permissions : file_permissions);
}

// The first sector serves as the inode number. A record holds one time, which stands for all
// three.
posix::stat_record describe(const mte &mount, const record &each) {
    posix::stat_record described;
    described.mode = mode_of(each);
    described.inode = each.data.start;
    described.device = volume_of(mount).device()->info.unit;
    described.links = 1;
    described.size = each.data.size;
    described.access_time = described.modify_time = described.change_time = each.time;
    return described;
}

// Runs `work(volume, record)` on what the path leads to.
template <typename operation> int on_path(mte &mount, const char *path, operation work) {
    // The lock is held from the check of the disc until `work` is done: another thread could
    // otherwise change the disc or reuse the sector buffer that the record's name points into.
    // `work` must therefore not keep the name.
    volume &disc = volume_of(mount);
    const os_mutex_guard hold(disc.lock);
    if (const int status = disc.check_disc(); status < 0) return status;
    record found;
    const int status = disc.find(path, found);
    return status < 0 ? status : work(disc, found);
}

// Runs `work(volume, opened)` if the disc of the file or directory still lies in the drive.
template <typename opened, typename operation> auto on_opened(fte &file, operation work) {
    // The way in for calls on something already open. `check_disc` has to come first, since it is
    // what raises the disc number when another disc lies in the drive. The same disc put in again
    // keeps its number, and the call goes on.
    volume &disc = volume_of(*file.mount);
    const os_mutex_guard hold(disc.lock);
    auto &its = *static_cast<opened *>(file.state);
    using result = decltype(work(disc, its));
    // No disc at all and a different disc end alike: the handle is marked and the caller gets
    // -OS_EACCES.
    if (disc.check_disc() < 0 || disc.disc_number() != its.disc) {
        file.invalidated = true;
        return static_cast<result>(-OS_EACCES);
    }
    return work(disc, its);
}

// The state is an untyped pointer, so the type must be the one that `open` or `opendir` made. The
// disc isn't asked for: a file can be closed after its disc is gone.
template <typename opened> int close(fte &file) {
    const std::unique_ptr<opened> its(static_cast<opened *>(file.state));
    return 0;
}

// ---------------------------------------------------------------- files

struct open_file {
    // The disc's number when the file was opened, which `on_opened` compares with the present one.
    std::uint32_t disc;
    extent data;
    posix::stat_record described;
    std::uint32_t held = 0; // the sector in `part`; 0: none
    sector_bytes part{};
};

// Part of one sector: the beginning or the end of what is read.
std::int64_t read_part(volume &disc, open_file &file, std::uint32_t position, void *buffer,
                       std::size_t length) {
    // Gives at most what is left of one sector, and `read` comes back for the rest. Position 5000
    // lies in the third sector at byte 904, so up to 1144 bytes come from here.
    const std::uint32_t sector = file.data.start + position / sector_size;
    const std::uint32_t start = position % sector_size;
    // Small reads one after another in the same sector ask the device once.
    if (file.held != sector) {
        // A failed read may leave `part` half overwritten, so it counts as empty until the whole
        // sector is there.
        file.held = 0;
        const std::int64_t count = fs_device_read(disc.device(), std::int64_t{sector} * sector_size,
                                                  file.part.size(), file.part.data());
        if (count != sector_size) return count < 0 ? count : -OS_EIO;
        file.held = sector;
    }
    length = std::min<std::size_t>(length, sector_size - start);
    std::memcpy(buffer, &file.part[start], length);
    return static_cast<std::int64_t>(length);
}

// Whole sectors go straight into the caller's buffer, and the rest goes through `part`. 5000 bytes
// from position 100 come in three pieces: 1948 to the end of the first sector, 2048 directly, and
// 1004 from the third.
std::int64_t read_piece(volume &disc, open_file &file, std::uint32_t position, void *buffer,
                        std::size_t length) {
    if (position % sector_size != 0 || length < sector_size)
        return read_part(disc, file, position, buffer, length);
    // Widened before the addition and multiplication, as a byte address on a disc can go beyond 32
    // bits.
    const std::int64_t place =
        (std::int64_t{file.data.start} + position / sector_size) * sector_size;
    const std::int64_t count =
        fs_device_read(disc.device(), place, length / sector_size * sector_size, buffer);
    // Without this, a device that returns nothing would keep the loop in `read` going for ever.
    return count == 0 ? -OS_EIO : count;
}

std::int64_t read(fte &file, void *buffer, std::size_t length) {
    return on_opened<open_file>(file, [&](volume &disc, open_file &its) -> std::int64_t {
        const std::int64_t size = its.data.size;
        // `seek` lets the position lie behind the end. This also keeps the subtraction below
        // positive.
        if (file.position >= size) return 0;
        length = std::min(length, static_cast<std::size_t>(size - file.position));
        std::size_t done = 0;
        while (done < length) {
            const std::int64_t count =
                read_piece(disc, its, static_cast<std::uint32_t>(file.position),
                           static_cast<char *>(buffer) + done, length - done);
            // An error counts only if nothing was read before it. Otherwise the caller gets the
            // bytes so far, and the position stands behind them, so the next read tries the
            // failing place again.
            if (count < 0 && done == 0) return count;
            if (count < 0) break;
            done += static_cast<std::size_t>(count);
            file.position += count;
        }
        return static_cast<std::int64_t>(done);
    });
}

// Works without the lock and without looking at the disc, so a change of disc shows at the next
// read. In a file of 9000 bytes, -10 from the end gives 8990. A place behind the end is allowed,
// one before the beginning isn't.
std::int64_t seek(fte &file, std::int64_t offset, int whence) {
    const std::int64_t size = static_cast<open_file *>(file.state)->data.size;
    const std::int64_t start = whence == 0 ? 0 : whence == 1 ? file.position : size;
    // Compares before adding, so that the sum can't overflow. A wrong `whence` has taken `size` as
    // its start above and is refused here.
    if (whence < 0 || whence > 2 || offset < -start || offset > INT64_MAX - start)
        return -OS_EINVAL;
    return file.position = start + offset;
}

constexpr fs_file_ops file_operations{
    .read = read,
    .write = [](fte &, const void *, std::size_t) -> std::int64_t { return -OS_EACCES; },
    .lseek = seek,
    .fstat =
        [](fte &file, posix::stat_record &described) {
            // Answers from the copy made at opening, but still refuses once another disc lies in
            // the drive.
            return on_opened<open_file>(file, [&](volume &, const open_file &its) {
                described = its.described;
                return 0;
            });
        },
    .close = close<open_file>,
};

int open(mte &mount, const char *path, int flags, std::uint32_t, fte &file) {
    // Comes before the search for the path: opening a missing file for writing gives -OS_EACCES
    // too, not -OS_ENOENT.
    if ((flags & (posix::WRONLY | posix::TRUNC)) != 0) return -OS_EACCES;
    return on_path(mount, path, [&](volume &disc, const record &found) {
        // The reads count on consecutive sectors, which an interleaved file doesn't have.
        if (!found.is_file() || found.is_interleaved) return -OS_EACCES;
        // Owned by `file.state` until `close` deletes it. The extent and the description are
        // copies, so later reads don't need the record.
        file.state = new open_file{disc.disc_number(), found.data, describe(mount, found)};
        file.ops = &file_operations;
        return 0;
    });
}

// ---------------------------------------------------------------- directories

struct open_directory {
    // Number of the disc it was opened on, as in `open_file`.
    std::uint32_t disc;
    listing place;
};

// Whoever copies a disc puts its names behind a folder of his own: none may lead out of there.
bool is_harmless(std::string_view name) {
    // The version and the spaces behind the name are cut off before the comparison, so "..;1" and
    // ".. " count as "..". The characters are checked in the whole name, version included.
    const std::string_view bare = str_trim_right_set(name.substr(0, name.find(';')), " ");
    return !bare.empty() && bare != "." && bare != ".." && std::ranges::all_of(name, [](char c) {
        return c >= ' ' && c <= '~' && c != '/' && c != '\\';
    });
}

// Turns the two one-byte names into "." and "..". An empty result tells `read_entry` to pass over
// the record.
std::string_view listed_name(const record &found) {
    if (found.name == std::string_view("\0", 1)) return ".";
    if (found.name == "\1") return "..";
    return is_harmless(found.name) ? found.name : "";
}

// 1 with an entry, 0 at the end, or minus an error number. Records with an empty listed name are
// skipped within the same call, so they don't look like the end.
int read_entry(fte &directory, fs_dir_entry &entry) {
    return on_opened<open_directory>(directory, [&](volume &disc, open_directory &its) {
        record found;
        std::string_view name;
        while (name.empty()) {
            const int status = disc.next(its.place, found);
            if (status <= 0) return status;
            name = listed_name(found);
        }
        // `copy` writes no terminating zero: the entry has to come in cleared for the name to end.
        // Longer names are cut.
        name.copy(entry.name, sizeof entry.name - 1);
        entry.mode = mode_of(found);
        entry.size = found.data.size;
        entry.modify_time = found.time;
        entry.data_address = std::uint64_t{found.data.start} * sector_size;
        return 1;
    });
}

constexpr fs_dir_ops directory_operations{
    .read = read_entry,
    .rewind =
        [](fte &directory) {
            // The disc number stays, so rewinding doesn't make a directory of an earlier disc
            // readable again.
            static_cast<open_directory *>(directory.state)->place.position = 0;
            return 0;
        },
    .close = close<open_directory>,
};

int opendir(mte &mount, const char *path, fte &directory) {
    return on_path(mount, path, [&](volume &disc, const record &found) {
        // Also refuses folders that are empty, interleaved or reach out of the volume, before
        // `next` relies on their extent.
        if (!disc.leads_on(found)) return -OS_ENOTDIR;
        directory.state = new open_directory{disc.disc_number(), {found.data}};
        directory.dir_ops = &directory_operations;
        return 0;
    });
}

// ---------------------------------------------------------------- the volume

int close_and_return(dte *device, int status) {
    fs_device_close(device);
    return status;
}

// The device stays open only if the mount succeeds; each failure after opening it goes through
// `close_and_return`.
int mount_disc(mte &mount) {
    constexpr std::uint32_t kind = 0xF000FF00;
    int status = 0;
    dte *const device = fs_device_open(mount.device_name.c_str(), &status);
    if (device == nullptr) return status;
    // Only the bits in the mask decide; other type bits may be set.
    if ((device->info.type & kind) != FS_TYPE_OPTICAL) return close_and_return(device, -OS_ENOTBLK);
    auto disc = std::make_unique<volume>(device);
    if (status = disc->check_disc(); status < 0) return close_and_return(device, status);
    mount.device = device;
    mount.state = disc.release(); // the mount's until it is unmounted
    return 0;
}

int umount(mte &mount) {
    // Takes the volume back from the mount. It is deleted when the function returns, after the
    // device has been closed.
    const std::unique_ptr<volume> disc(&volume_of(mount));
    return fs_device_close(mount.device);
}

// The code decides what `argument` points to: an `fs_volume_info` or a `std::string`.
int control(mte &mount, const char *path, std::uint32_t code, void *argument) {
    if (code != FS_VOL_INFO && code != FS_VOL_REAL_PATH) return -OS_ENOTSUP;
    if (argument == nullptr) return -OS_EINVAL;
    volume &disc = volume_of(mount);
    const os_mutex_guard hold(disc.lock);
    if (const int status = disc.check_disc(); status < 0) return status;
    if (code == FS_VOL_INFO) {
        auto &info = *static_cast<fs_volume_info *>(argument);
        info = {.capacity = disc.size(),
                .data_start = std::uint64_t{disc.root().start} * sector_size};
        strncpy_term(info.type, mount.type->name);
        strncpy_term(info.device, mount.device_name);
        return 0;
    }
    record found;
    // `find` appends each name as the disc spells it, so the result has the disc's upper and lower
    // case, whatever the caller wrote.
    std::string real = mount.mount_point;
    const int status = disc.find(path, found, &real);
    // People and rules leave the version away.
    if (real.ends_with(";1")) real.resize(real.size() - 2);
    // Left as it was on an error, though `real` may hold part of the path by then.
    if (status == 0) *static_cast<std::string *>(argument) = real;
    return status;
}

// The further parameters make one function fit the different signatures of the operations that
// write.
template <typename... rest> int refuse(mte &, const char *, rest...) {
    return -OS_EACCES;
}

constexpr fs_ops operations{
    .mount = mount_disc,
    .umount = umount,
    .open = open,
    .unlink = refuse<>,
    .mkdir = refuse<std::uint32_t>,
    .rmdir = refuse<>,
    .rename = refuse<const char *>,
    .link = refuse<const char *>,
    .opendir = opendir,
    .stat =
        [](mte &mount, const char *path, posix::stat_record &described) {
            return on_path(mount, path, [&](volume &, const record &found) {
                described = describe(mount, found);
                return 0;
            });
        },
    .control = control,
    .format = [](const char *, const char *) { return -OS_EACCES; },
};

} // namespace

} // namespace iso

void iso9660_register() {
    fs_filesys_register("ISO9660", {2, 0, 0}, iso::operations);
}
