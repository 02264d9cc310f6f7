/*
 * Lets a writer work on a companion and copies that over the file at close, so that the file
 * changes as a whole. open() takes a writer's turn first and `contents` second, finishes an
 * interrupted copy, and then points `working_` at the file or, for a writer, at the companion.
 * write() changes the companion alone; close() sums and seals it before the file is touched. Open
 * readers notice a replacement by the generation count. Deleting and renaming take turn and lock
 * in the same order as open().
 */
#include "fs/update/update_file.h"

#include "fs/update/trailer.h"
#include "runtime/threads/errors.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace {

// Data and trailer together have to fit in 32 bits: 4294967295 - 12 = 4294967283.
constexpr std::int64_t largest_length =
    std::numeric_limits<std::uint32_t>::max() - std::int64_t{update_trailer_size};

} // namespace

// ---------------------------------------------------------------- opening

int update_file::open(const char *path, int flags, std::uint32_t mode) {
    file_ = share_file(path);
    if (file_ == nullptr) return -OS_EINVAL;
    access_ = flags & posix::RDWR;
    mode_ = mode;
    const bool is_writer = access_ != posix::RDONLY;
    if (is_writer) {
        // Waited for before `contents` is locked: the writer before needs that lock to close, and
        // would never get it from somebody who holds it while waiting for the turn.
        if (const int status = turn_.take(file_); status < 0) return status;
    }
    const os_mutex_guard hold(file_->contents);
    // While somebody writes, the companion is unfinished and the file is whole, so there is
    // nothing to recover. A writer that got its turn finds the flag down.
    const int status = file_->is_being_written ? 0 : recover(*file_);
    if (is_writer) return status < 0 ? status : open_writer(flags);
    // A companion that can't be copied now, on a write-protected card, is complete all the same.
    return open_reader(status < 0 ? file_->companion : file_->path, posix::RDONLY);
}

int update_file::open_reader(const std::string &path, int access) {
    working_ = posix::descriptor(path, access);
    return working_ ? measure() : working_.error();
}

// The length of the data: what the trailer says, or the whole file without one.
int update_file::measure() {
    std::optional<update_trailer> trailer;
    const int status = update_read_trailer(working_.fd(), trailer);
    if (status < 0) return status;
    length_ = trailer ? trailer->length : posix::lseek(working_.fd(), 0, 2);
    // Lets read() see later that the file was replaced and has to be measured again.
    generation_ = file_->generation;
    return length_ < 0 ? -os_error() : 0;
}

int update_file::open_writer(int flags) {
    // Opened as a writer would, so that a protected file is refused now and not when it's replaced.
    const int status = open_reader(file_->path, posix::RDWR);
    const bool may_create = (flags & posix::CREAT) != 0;
    const bool is_new = status == -OS_ENOENT && may_create;
    if (status < 0 && !is_new) return status;
    if (!is_new && may_create && (flags & posix::EXCL) != 0) return -OS_EEXIST;
    if (length_ > largest_length) return -OS_ENOSPC;

    const posix::descriptor old = std::move(working_);
    // Opened without TRUNC, so the companion keeps its room on the drive. Bytes from an earlier
    // use can therefore lie behind `length_`.
    working_ = posix::descriptor(file_->companion, posix::RDWR | posix::CREAT, mode_);
    if (!working_) return working_.error();
    // Set before the copy below, so that the destructor cleans up after a failing one. Until the
    // flag falls, readers leave the companion alone.
    has_companion_ = file_->is_being_written = true;
    if (is_new || (flags & posix::TRUNC) != 0) {
        // A new file has to be stored even if nothing is written. Emptying an empty one changes
        // nothing, and closing then leaves it alone.
        modified_ = is_new || length_ != 0;
        length_ = 0;
        return 0;
    }
    return update_copy(old.fd(), working_.fd(), static_cast<std::uint32_t>(length_));
}

update_file::~update_file() {
    if (!has_companion_) return;
    // The turn is still held here, as `turn_` is destroyed after this body. So the flag lowered
    // below can't be one that the next writer has raised.
    working_.close();
    const os_mutex_guard hold(file_->contents);
    file_->is_being_written = false;
}

// ---------------------------------------------------------------- reading and writing

std::int64_t update_file::read(std::int64_t &position, void *buffer, std::size_t length) {
    if ((access_ & posix::RDONLY) == 0) return -OS_EACCES;
    const os_mutex_guard hold(file_->contents);
    // The file was replaced since this reader measured it. If that copy broke off it is finished
    // first, and the length is then taken from the new trailer.
    if (access_ == posix::RDONLY && generation_ != file_->generation) {
        int status = file_->is_being_written ? 0 : recover(*file_);
        if (status == 0) status = measure();
        if (status < 0) return status;
    }
    // With length 3 and position 5 this gives 0 and not -2, which would turn into a huge count.
    const std::int64_t left = std::max<std::int64_t>(length_ - position, 0);
    const std::size_t count = std::min(length, static_cast<std::size_t>(left));
    if (count == 0) return 0;
    if (posix::lseek(working_.fd(), position, 0) < 0) return -os_error();
    const int moved = posix::read(working_.fd(), buffer, count);
    if (moved < 0) return -os_error();
    position += moved;
    return moved;
}

std::int64_t update_file::write(std::int64_t &position, const void *buffer, std::size_t length) {
    if ((access_ & posix::WRONLY) == 0) return -OS_EACCES;
    // The position is tested first, so the subtraction can't go below zero.
    if (position > largest_length || length > static_cast<std::size_t>(largest_length - position))
        return -OS_ENOSPC;
    int status = 0;
    // Length 10 and position 12 put zeros at 10 and 11. Seeking past them isn't enough, since the
    // companion may hold older bytes there.
    if (position > length_) status = update_write_zeros(working_.fd(), length_, position);
    if (status == 0 && posix::lseek(working_.fd(), position, 0) < 0) status = -os_error();
    const int moved = status == 0 ? posix::write(working_.fd(), buffer, length) : 0;
    if (moved < 0) status = -os_error();
    // A later write that succeeds doesn't clear this, so close() still discards the companion.
    if (status < 0) return first_error_ = status;
    position += moved;
    length_ = std::max(length_, position);
    modified_ = true;
    return moved;
}

int update_file::fstat(posix::stat_record &record) const {
    if (posix::fstat(working_.fd(), &record) < 0) return -os_error();
    // The size on the volume includes the trailer and any padding.
    record.size = static_cast<std::uint64_t>(length_);
    return 0;
}

// ---------------------------------------------------------------- replacing the file

int update_file::close() {
    if (first_error_ < 0) discard();
    if (first_error_ < 0 || !modified_) return first_error_;
    return store();
}

// What was written must not be found sealed, even in part.
void update_file::discard() {
    working_.close();
    posix::unlink(file_->companion.c_str());
}

int update_file::store() {
    update_trailer trailer{static_cast<std::uint32_t>(length_), 0};
    // Read back from the companion, because the writes may have come in any order and overlapped.
    int status = update_sum_data(working_.fd(), trailer.length, trailer.data_sum);
    if (status == 0) status = update_seal(working_.fd(), trailer);
    if (status < 0) {
        discard();
        return status;
    }
    // From here on the new contents win, whatever happens.
    const os_mutex_guard hold(file_->contents);
    // Both change before the copy. Should it fail, the next one to look finds a finished companion
    // and recovers it, and open readers measure again.
    file_->is_being_written = false;
    ++file_->generation;
    return apply_companion(*file_, working_.fd(), trailer, mode_);
}

// ---------------------------------------------------------------- names

int update_unlink(const char *path) {
    const std::shared_ptr<shared_file> file = share_file(path);
    if (file == nullptr) return -OS_EINVAL;
    writer_turn turn;
    if (const int status = turn.take(file); status < 0) return status;
    const os_mutex_guard hold(file->contents);
    // The file is whole without its companion, should the power go between the two.
    if (const int status = recover(*file); status < 0) return status;
    // There may be no companion, so only the result for the file itself counts.
    posix::unlink(file->companion.c_str());
    return posix::unlink(file->path.c_str()) < 0 ? -os_error() : 0;
}

int update_rename(const char *from, const char *to) {
    const std::shared_ptr<shared_file> source = share_file(from);
    const std::shared_ptr<shared_file> target = share_file(to);
    if (source == nullptr || target == nullptr) return -OS_EINVAL;
    // Going on would also mean waiting for a turn that this call already holds.
    if (source == target) return -OS_EEXIST;
    // Two renames that cross must not wait for each other.
    const auto [first, second] =
        std::minmax(source, target, [](const auto &a, const auto &b) { return a->path < b->path; });
    writer_turn first_turn;
    writer_turn second_turn;
    if (const int status = first_turn.take(first); status < 0) return status;
    if (const int status = second_turn.take(second); status < 0) return status;
    const os_mutex_guard hold_first(first->contents);
    const os_mutex_guard hold_second(second->contents);
    // The target too: a companion still sealed there would later be copied over the file that was
    // moved in.
    for (const auto &each : {source, target})
        if (const int status = recover(*each); status < 0) return status;
    if (posix::rename(source->path.c_str(), target->path.c_str()) < 0) return -os_error();
    // It says "applied" and could as well stay behind.
    posix::rename(source->companion.c_str(), target->companion.c_str());
    return 0;
}
