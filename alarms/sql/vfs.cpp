/*
 * Gives SQLite a file system whose databases lie in one folder of the application drive.
 * install_vfs drops the file systems SQLite brings along and registers unit_vfs as the default.
 * From then on full_name turns a name into a path, open_database builds an open_file from it, and
 * the table of methods reads, writes, locks and closes that file. Locks are kept in memory, in a
 * map that open files share by lower-cased path, and the map has no mutex, so two queries must not
 * run at the same time.
 */
#include "alarms/sql/vfs.h"

#include "board/eeprom/eeprom.h"
#include "fs/api/api.h"
#include "fs/posix/descriptor.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <map>
#include <new>

#include <fcntl.h>
#include <sqlite3.h>
#include <sys/random.h>

namespace sql {

// The slash at the end matters: is_inside takes what follows this text as the bare file name.
std::string folder() {
    return path_join(eeprom_boot.appdrive, "/sql/");
}

// One plain name, without a way into another folder or drive. The 48 characters include what
// SQLite appends: with "-journal" behind it, a database name has 40 left.
bool is_file_name(std::string_view name) {
    return !name.empty() && name.size() <= 48 && name.find_first_of("/\\:") == name.npos &&
           name != "." && name != "..";
}

namespace {

// Queries run one after the other, but one of them may open a database twice, and the drive doesn't
// tell "TILL.DB" from "till.db".
struct file_locks {
    // Open files with a lock of whatever level, the writer among them.
    int readers = 0;
    const void *writer = nullptr; // reserved or more
    // Set from PENDING on, so that a waiting writer isn't held up by ever new readers.
    bool keeps_readers_out = false;
};
// An entry exists only while some open file holds a lock: lock_file creates it, and unlock_file
// erases it with the last reader.
std::map<std::string, file_locks> locks;

// Lives in memory that SQLite allocates by szOsFile. open_database constructs it there and
// close_file destroys it, without freeing the memory.
struct open_file {
    sqlite3_file base; // first, as SQLite wants it
    posix::descriptor file;
    std::string path;
    std::string lock_name;
    bool is_temporary = false;
    int lock = SQLITE_LOCK_NONE;
};

open_file &of(sqlite3_file *file) {
    return *reinterpret_cast<open_file *>(file);
}

std::int64_t size_of(const open_file &own) {
    posix::stat_record found;
    return posix::fstat(own.file.fd(), &found) == 0 ? static_cast<std::int64_t>(found.size) : -1;
}

// Settings must still be stored when somebody's lists have filled the drive.
bool has_room(const open_file &own, std::int64_t more) {
    // One MiB stays free: growing a file by 4096 bytes needs 1,052,672 free ones. If the free
    // space can't be read, the write may go ahead and fail by itself. The growth must not be
    // negative, as it is made unsigned.
    constexpr std::uint64_t kept_free = 1 << 20;
    std::uint64_t free = 0;
    return posix::fsctl(own.path.c_str(), FS_VOL_FREE_BYTES, &free) != 0 ||
           free >= kept_free + static_cast<std::uint64_t>(more);
}

// ---------------------------------------------------------------- files

int unlock_file(sqlite3_file *file, int level) {
    open_file &own = of(file);
    if (own.lock <= level) return SQLITE_OK;
    const auto found = locks.find(own.lock_name);
    // Above SHARED this file is the writer itself, so it may clear both marks without looking
    // whose they are.
    if (own.lock > SQLITE_LOCK_SHARED) {
        found->second.writer = nullptr;
        found->second.keeps_readers_out = false;
    }
    // Going down to SHARED keeps the file among the readers; the count drops only when the lock
    // goes altogether.
    if (level == SQLITE_LOCK_NONE && --found->second.readers == 0) locks.erase(found);
    own.lock = level;
    return SQLITE_OK;
}

// Climbs through the levels and stops at the one asked for. Say A reads and B, holding RESERVED,
// wants EXCLUSIVE: readers is 2, so B gets SQLITE_BUSY but stays PENDING, and new readers are
// refused. Once A unlocks, readers is 1 and B's next try succeeds.
int lock_file(sqlite3_file *file, int level) {
    open_file &own = of(file);
    if (own.lock >= level) return SQLITE_OK;
    file_locks &held = locks[own.lock_name];
    const bool is_others = held.writer != nullptr && held.writer != &own;
    // A writer that has only reserved still lets others read; a second writer is refused in either
    // case.
    if (is_others && (level > SQLITE_LOCK_SHARED || held.keeps_readers_out)) return SQLITE_BUSY;
    if (own.lock == SQLITE_LOCK_NONE) ++held.readers;
    own.lock = std::max(own.lock, SQLITE_LOCK_SHARED);
    if (level == SQLITE_LOCK_SHARED) return SQLITE_OK;
    held.writer = &own;
    own.lock = SQLITE_LOCK_RESERVED;
    if (level == SQLITE_LOCK_RESERVED) return SQLITE_OK;
    held.keeps_readers_out = true;
    own.lock = SQLITE_LOCK_PENDING;
    // This file is one of the readers, so more than one means that somebody else still reads.
    if (held.readers > 1) return SQLITE_BUSY;
    own.lock = level;
    return SQLITE_OK;
}

// The file's own reservation counts as well as another's.
int check_reserved(sqlite3_file *file, int *result) {
    const auto found = locks.find(of(file).lock_name);
    *result = found != locks.end() && found->second.writer != nullptr ? 1 : 0;
    return SQLITE_OK;
}

// The order matters: unlocking needs lock_name and unlinking needs path, and both die with the
// destructor. A failed close is reported, but only after the rest has been cleared away.
int close_file(sqlite3_file *file) {
    open_file &own = of(file);
    unlock_file(file, SQLITE_LOCK_NONE);
    const int status = own.file.close();
    if (own.is_temporary) posix::unlink(own.path.c_str());
    own.~open_file();
    return status == 0 ? SQLITE_OK : SQLITE_IOERR_CLOSE;
}

// Reading 100 bytes at 4000 of a file of 4096 gives 96 bytes, four zeros and
// SQLITE_IOERR_SHORT_READ. SQLite relies on the zeros; without them it would take leftovers of its
// buffer for content. An offset at or beyond the end is never sought, and gives zeros throughout.
int read_file(sqlite3_file *file, void *into, int length, sqlite3_int64 offset) {
    const open_file &own = of(file);
    auto *const bytes = static_cast<char *>(into);
    int done = 0;
    if (offset < size_of(own)) {
        if (posix::lseek(own.file.fd(), offset, 0) != offset) return SQLITE_IOERR_READ;
        // One read may bring less than asked for; only a count of zero is the end of the file.
        while (done < length) {
            const int count =
                posix::read(own.file.fd(), bytes + done, static_cast<std::size_t>(length - done));
            if (count < 0) return SQLITE_IOERR_READ;
            if (count == 0) break;
            done += count;
        }
    }
    if (done == length) return SQLITE_OK;
    std::fill(bytes + done, bytes + length, '\0');
    return SQLITE_IOERR_SHORT_READ;
}

bool write_whole(const open_file &own, const void *data, int length) {
    return posix::write(own.file.fd(), data, static_cast<std::size_t>(length)) == length;
}

// Writing 500 bytes at 10,000 of a file of 1000 makes it grow by 9500. Room for that is checked
// before a byte is written, then 9000 zeros fill the gap in pieces of 4096, 4096 and 808, and the
// data follow.
int write_file(sqlite3_file *file, const void *data, int length, sqlite3_int64 offset) {
    const open_file &own = of(file);
    const std::int64_t size = size_of(own);
    if (size < 0) return SQLITE_IOERR_WRITE;
    // Writes within the present size skip the check, so a full drive doesn't keep SQLite from
    // changing pages that exist already.
    if (offset + length > size && !has_room(own, offset + length - size)) return SQLITE_FULL;
    // No file has holes.
    if (offset > size) {
        log_printf(LOG_DEBUG, "SQLITE: lseek didn't make it, extending file by %d bytes\n",
                   static_cast<int>(offset - size));
        const std::string zeros(4096, '\0');
        if (posix::lseek(own.file.fd(), size, 0) != size) return SQLITE_IOERR_WRITE;
        for (std::int64_t rest = offset - size; rest > 0;) {
            const int count = static_cast<int>(std::min<std::int64_t>(rest, 4096));
            if (!write_whole(own, zeros.data(), count)) return SQLITE_FULL;
            rest -= count;
        }
    }
    // Needed without a gap too, as the position is wherever the last read or write left it.
    if (posix::lseek(own.file.fd(), offset, 0) != offset) return SQLITE_IOERR_WRITE;
    return write_whole(own, data, length) ? SQLITE_OK : SQLITE_IOERR_WRITE;
}

int truncate_file(sqlite3_file *file, sqlite3_int64 size) {
    return posix::ftruncate(of(file).file.fd(), size) == 0 ? SQLITE_OK : SQLITE_IOERR_TRUNCATE;
}

int sync_file(sqlite3_file *file, int) {
    return posix::fsync(of(file).file.fd()) == 0 ? SQLITE_OK : SQLITE_IOERR_FSYNC;
}

int file_size(sqlite3_file *file, sqlite3_int64 *size) {
    *size = size_of(of(file));
    return *size >= 0 ? SQLITE_OK : SQLITE_IOERR_FSTAT;
}

// Version 1 has no shared memory, so the members from xShmMap on aren't looked at, and SQLite
// could use WAL only with exclusive locking. The zero from xDeviceCharacteristics promises
// nothing, such as atomic writes, that would let SQLite save on its journal.
const sqlite3_io_methods methods = {
    .iVersion = 1,
    .xClose = close_file,
    .xRead = read_file,
    .xWrite = write_file,
    .xTruncate = truncate_file,
    .xSync = sync_file,
    .xFileSize = file_size,
    .xLock = lock_file,
    .xUnlock = unlock_file,
    .xCheckReservedLock = check_reserved,
    .xFileControl = [](sqlite3_file *, int, void *) { return SQLITE_NOTFOUND; },
    .xSectorSize = [](sqlite3_file *) { return 512; },
    .xDeviceCharacteristics = [](sqlite3_file *) { return 0; },
    .xShmMap = nullptr,
    .xShmLock = nullptr,
    .xShmBarrier = nullptr,
    .xShmUnmap = nullptr,
    .xFetch = nullptr,
    .xUnfetch = nullptr,
};

// ---------------------------------------------------------------- names

bool is_inside(std::string_view path) {
    const std::string own = folder();
    return path.starts_with(own) && is_file_name(path.substr(own.size()));
}

std::string temporary_name() {
    // Counts up for each name, so temporary files that are open together don't share one.
    static std::atomic<unsigned> number{0};
    return folder() + "tmp/tmp" + std::to_string(++number) + ".dat";
}

int open_database(sqlite3_vfs *, const char *name, sqlite3_file *file, int flags, int *out_flags) {
    // SQLite calls xClose after a failed open unless this is null, and until the end of this
    // function there is no open_file to close.
    file->pMethods = nullptr;
    if (name != nullptr && !is_inside(name)) return SQLITE_CANTOPEN;
    const std::string path = name != nullptr ? name : temporary_name();
    int mode = (flags & SQLITE_OPEN_READONLY) != 0 ? posix::RDONLY : posix::RDWR;
    if ((flags & SQLITE_OPEN_CREATE) != 0) mode |= posix::CREAT;
    if ((flags & SQLITE_OPEN_EXCLUSIVE) != 0) mode |= posix::EXCL;
    if (name == nullptr) mode |= posix::TRUNC;
    posix::descriptor opened(path, mode);
    if (!opened) return SQLITE_CANTOPEN;
    const bool is_temporary = name == nullptr || (flags & SQLITE_OPEN_DELETEONCLOSE) != 0;
    // From here on the descriptor belongs to the open_file, and pMethods leads SQLite to the
    // functions above. Before this line, a return closes the file by itself.
    new (file) open_file{{&methods}, std::move(opened), path, str_lower_copy(path), is_temporary};
    if (out_flags != nullptr) *out_flags = flags;
    return SQLITE_OK;
}

int delete_file(sqlite3_vfs *, const char *name, int) {
    if (!is_inside(name)) return SQLITE_IOERR_DELETE;
    posix::stat_record found;
    // A missing file has a code of its own, so that SQLite can tell it from one that wouldn't go.
    if (posix::stat(name, &found) != 0) return SQLITE_IOERR_DELETE_NOENT;
    return posix::unlink(name) == 0 ? SQLITE_OK : SQLITE_IOERR_DELETE;
}

// Answers whether the file exists, also when SQLite asks if it can be read or written. A name
// outside the folder is simply absent, not an error.
int has_access(sqlite3_vfs *, const char *name, int flags, int *result) {
    posix::stat_record found;
    // An empty journal isn't one.
    *result = is_inside(name) && posix::stat(name, &found) == 0 &&
                      (flags != SQLITE_ACCESS_EXISTS || found.size != 0)
                  ? 1
                  : 0;
    return SQLITE_OK;
}

// "till.db" becomes "/nvd0/sql/till.db", and a path already inside stays as it is. "../x.db"
// becomes "/nvd0/sql/../x.db", whose part behind the folder has a slash, and is refused. A path as
// long as the buffer is refused too, as the zero behind it must fit.
int full_name(sqlite3_vfs *, const char *name, int size, char *full) {
    const std::string path = is_inside(name) ? name : folder() + name;
    if (!is_inside(path) || path.size() >= static_cast<std::size_t>(size)) return SQLITE_CANTOPEN;
    std::memcpy(full, path.c_str(), path.size() + 1);
    return SQLITE_OK;
}

// ---------------------------------------------------------------- the rest

int random_bytes(sqlite3_vfs *, int count, char *into) {
    return static_cast<int>(getrandom(into, static_cast<std::size_t>(count), 0));
}

int sleep_for(sqlite3_vfs *, int microseconds) {
    // At least one tick: 500 microseconds give 1, and 25,000 give 26.
    timer_sleep_ticks(microseconds / 1000 + 1);
    return microseconds;
}

// Milliseconds since noon of 24 November 4714 BC.
int julian_time(sqlite3_vfs *, sqlite3_int64 *time) {
    // Julian day 2440587.5, the start of 1970, times 86,400,000 milliseconds a day.
    constexpr sqlite3_int64 of_1970 = 210'866'760'000'000;
    *time = of_1970 + sqlite3_int64{timer_wall_seconds()} * 1000;
    return SQLITE_OK;
}
int julian_days(sqlite3_vfs *vfs, double *days) {
    sqlite3_int64 time = 0;
    julian_time(vfs, &time);
    *days = static_cast<double>(time) / 86'400'000;
    return SQLITE_OK;
}

// Not const, because SQLite links registered file systems through pNext. Version 2 brings
// xCurrentTimeInt64; the system call members would need version 3. With xDlOpen giving null, no
// extension library can be loaded.
sqlite3_vfs unit_vfs = {
    .iVersion = 2,
    .szOsFile = sizeof(open_file),
    .mxPathname = 128,
    .pNext = nullptr,
    .zName = "unit",
    .pAppData = nullptr,
    .xOpen = open_database,
    .xDelete = delete_file,
    .xAccess = has_access,
    .xFullPathname = full_name,
    .xDlOpen = [](sqlite3_vfs *, const char *) -> void * { return nullptr; },
    .xDlError = [](sqlite3_vfs *, int size, char *text) { sqlite3_snprintf(size, text, "no"); },
    .xDlSym = [](sqlite3_vfs *, void *, const char *) -> void (*)() { return nullptr; },
    .xDlClose = [](sqlite3_vfs *, void *) {},
    .xRandomness = random_bytes,
    .xSleep = sleep_for,
    .xCurrentTime = julian_days,
    .xGetLastError = [](sqlite3_vfs *, int, char *) { return 0; },
    .xCurrentTimeInt64 = julian_time,
    .xSetSystemCall = nullptr,
    .xGetSystemCall = nullptr,
    .xNextSystemCall = nullptr,
};

} // namespace

// "file:" names choose another file system, the host's: they are off, and those are gone.
int install_vfs() {
    constexpr sqlite3_int64 most_memory = 64 << 20;
    // Must come before sqlite3_initialize, after which SQLite refuses this setting.
    int status = sqlite3_config(SQLITE_CONFIG_URI, 0);
    // Registers the host's file systems, so the loop that removes them has to follow, and unit_vfs
    // has to come after the loop or it would be removed as well.
    if (status == SQLITE_OK) status = sqlite3_initialize();
    while (sqlite3_vfs *const host = sqlite3_vfs_find(nullptr)) sqlite3_vfs_unregister(host);
    if (status == SQLITE_OK) status = sqlite3_vfs_register(&unit_vfs, 1);
    // Beyond 64 MiB SQLite's allocations fail, so a greedy query ends with an error instead of
    // eating the unit's memory.
    sqlite3_hard_heap_limit64(most_memory);
    return status;
}

} // namespace sql
