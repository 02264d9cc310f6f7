#include "fs/unzip/unzip.h"

#include "fs/api/api.h"
#include "fs/posix/descriptor.h"
#include "fs/tree/new_file.h"
#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "runtime/release/release.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <functional>
#include <locale.h>
#include <memory>
#include <vector>

#include <archive.h>
#include <archive_entry.h>

namespace {

constexpr std::size_t piece_size = 64 * 1024;

struct source {
    posix::descriptor file;
    std::int64_t allowance = 0; // bytes that may still be read
    std::array<char, piece_size> piece{};
};

la_ssize_t read_piece(archive *from, void *data, const void **buffer) {
    auto &own = *static_cast<source *>(data);
    const int count = posix::read(own.file.fd(), own.piece.data(), own.piece.size());
    own.allowance -= count;
    if (own.allowance < 0) {
        archive_set_error(from, EINVAL, "its files lie in each other");
        return -1;
    }
    *buffer = own.piece.data();
    return count;
}

la_int64_t seek(archive *, void *data, la_int64_t offset, int whence) {
    const std::int64_t place = posix::lseek(static_cast<source *>(data)->file.fd(), offset, whence);
    return place < 0 ? ARCHIVE_FATAL : place;
}

// Names come as they were written: "../x" and "C:\x" stay below the target, and what drives can't
// have in a name becomes "_".
std::string inner_path(std::string_view name) {
    if (name.size() > 1 && name[1] == ':') name.remove_prefix(2);
    std::string plain(name);
    std::ranges::replace(plain, '\\', '/');
    std::ranges::replace_if(
        plain, [](char c) { return c < ' ' || c > '~' || std::strchr(":*?\"<>|", c) != nullptr; },
        '_');
    std::string path;
    for (const std::string &each : str_split(plain, '/'))
        if (str_trim_right_set(each, ". ") != "") path += "/" + each;
    return path;
}

// Names in UTF-8 are damage to the library where a thread's language has no such letters.
class any_letters {
  public:
    any_letters() : all_(newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr)), before_(uselocale(all_)) {}
    ~any_letters() {
        uselocale(before_);
        if (all_ != nullptr) freelocale(all_);
    }
    any_letters(const any_letters &) = delete;
    any_letters &operator=(const any_letters &) = delete;

  private:
    locale_t all_;
    locale_t before_;
};

// What a file held stays until the new one is there as a whole.
class new_file {
  public:
    explicit new_file(std::string path)
        : path_(std::move(path)), arriving_(fs_arriving_path(path_)),
          file_(arriving_, posix::WRONLY | posix::CREAT | posix::TRUNC) {}
    ~new_file() {
        file_.close();
        if (!is_whole_) posix::unlink(arriving_.c_str());
    }
    new_file(const new_file &) = delete;
    new_file &operator=(const new_file &) = delete;

    bool write(const void *data, std::size_t length) const {
        return file_ && posix::write(file_.fd(), data, length) == static_cast<int>(length);
    }
    bool finish() {
        if (!file_ || posix::fsync(file_.fd()) != 0 || file_.close() != 0) return false;
        posix::unlink(path_.c_str());
        return is_whole_ = posix::rename(arriving_.c_str(), path_.c_str()) == 0;
    }

  private:
    std::string path_;
    std::string arriving_;
    posix::descriptor file_;
    bool is_whole_ = false;
};

// The data of one entry; false when it is damaged, or nobody takes it.
using taker = std::function<bool(const void *data, std::size_t length)>;
bool read_entry(archive *from, const taker &take) {
    std::vector<char> piece(piece_size);
    for (;;) {
        const la_ssize_t count = archive_read_data(from, piece.data(), piece.size());
        if (count == 0) return archive_errno(from) == 0;
        if (count < 0 || !take(piece.data(), static_cast<std::size_t>(count))) return false;
    }
}

void log_skipped(const std::string &path, const char *why) {
    log_printf(LOG_ERROR, "UNZIP:   skipping: %-22s  %s\n", path.c_str(), why);
}

// Calls `take` for each file, and `leave_out` for those that are enciphered; false ends it. 0, or
// -1 when any failed or the archive isn't whole.
using entry_taker = std::function<bool(archive *from, const std::string &path, bool is_folder)>;
using entry_leaver = std::function<bool(const std::string &path, const char *why)>;
bool fail(const std::string &path, const char *why) {
    log_skipped(path, why);
    return false;
}
int read_all(const std::string &name, const entry_taker &take, const entry_leaver &leave_out) {
    const any_letters names;
    const std::unique_ptr<archive, released_by<archive_read_free>> from(archive_read_new());
    const auto own = std::make_unique<source>();
    own->file = posix::descriptor(name, posix::RDONLY);
    posix::stat_record file;
    if (!own->file || posix::stat(name.c_str(), &file) != 0) return -1;
    // Once for its list and once for its files: more is needed only where a few bytes pretend to
    // be thousands of files.
    own->allowance = 2 * static_cast<std::int64_t>(file.size) + 16 * piece_size;
    // Only with the list at its end: without that a broken copy would look whole.
    archive_read_support_format_zip_seekable(from.get());
    archive_read_set_read_callback(from.get(), read_piece);
    archive_read_set_seek_callback(from.get(), seek);
    archive_read_set_callback_data(from.get(), own.get());
    int status = archive_read_open1(from.get());
    bool is_whole = status == ARCHIVE_OK;
    archive_entry *entry = nullptr;
    while (is_whole && (status = archive_read_next_header(from.get(), &entry)) == ARCHIVE_OK) {
        const char *const stored = archive_entry_pathname(entry);
        const std::string path = inner_path(stored != nullptr ? stored : "");
        const auto kind = archive_entry_filetype(entry);
        if (archive_entry_is_encrypted(entry) != 0) {
            is_whole = leave_out(path, "encrypted (not supported)");
        } else if (path.empty() || (kind != AE_IFREG && kind != AE_IFDIR)) {
            log_printf(LOG_DEBUG, "UNZIP: %.100s is no file, left out\n", path.c_str());
        } else {
            is_whole = take(from.get(), path, kind == AE_IFDIR);
        }
    }
    if (is_whole && status == ARCHIVE_EOF) return 0;
    const char *const why = archive_error_string(from.get());
    log_printf(LOG_ERROR, "UNZIP: %s: %s\n", name.c_str(), why != nullptr ? why : "unusable");
    return -1;
}

bool is_full(const std::string &archive) {
    return os_error() == OS_ENOSPC &&
           !tn_confirm((archive + ":  write error (disk full?).  Continue? (y/n/^C) ").c_str());
}

} // namespace

int unzip_test(const std::string &archive, const std::string &target) {
    std::uint64_t room = 0;
    std::uint32_t cluster = 0;
    if (!fs_is_mount_point(target.c_str()) ||
        posix::fsctl(target.c_str(), FS_VOL_FREE_BYTES, &room) != 0)
        return -OS_ENODEV;
    if (posix::fsctl(target.c_str(), FS_VOL_CLUSTER_SIZE, &cluster) != 0) cluster = 1;
    const auto taken = [&](std::uint64_t size) { return (size + cluster - 1) / cluster * cluster; };
    bool fits = true;
    const auto look_at = [&](auto *from, const std::string &path, bool is_folder) {
        if (is_folder) return true;
        std::uint64_t size = 0;
        if (!read_entry(from, [&](const void *, std::size_t length) {
                size += length;
                return fits = taken(size) <= room;
            }))
            return false;
        posix::stat_record old; // goes once the new one is there
        const bool has_old = posix::stat((target + path).c_str(), &old) == 0;
        room = room - taken(size) + (has_old ? taken(old.size) : 0);
        return true;
    };
    const int status = read_all(archive, look_at, fail);
    return fits ? status : -OS_ENOSPC;
}

int unzip_run(const std::string &archive, const std::string &target, bool asks) {
    log_printf(LOG_DEBUG, "UNZIP: %s onto %s\n", archive.c_str(), target.c_str());
    const std::size_t slash = target.find('/', 1);
    if (!target.starts_with('/') || !fs_is_mount_point(target.substr(0, slash).c_str())) {
        log_printf(LOG_ERROR, "UNZIP: %s is on no drive\n", target.c_str());
        return -1;
    }
    bool is_complete = true;
    const auto leave_out = [&](const std::string &path, const char *why) {
        is_complete = false;
        log_skipped(path, why);
        if (asks) tn_printf("   skipping: %-22s  %s\r\n", path.c_str() + 1, why);
        return asks;
    };
    const auto unpack = [&](auto *from, const std::string &path, bool is_folder) {
        const std::string whole = std::string(str_trim_right_set(target, "/")) + path;
        if (is_folder) return build_tree(whole.c_str()) == 0;
        build_tree_for_file(whole.c_str());
        new_file file(whole);
        if (read_entry(from, [&](const void *data,
                                 std::size_t length) { return file.write(data, length); }) &&
            file.finish())
            return true;
        const char *const damage = archive_error_string(from);
        leave_out(path, damage != nullptr ? damage : os_error_text(os_error()));
        return asks ? !is_full(archive) : os_error() != OS_ENOSPC;
    };
    const int status = read_all(archive, unpack, leave_out);
    return status == 0 && is_complete ? 0 : -1;
}
