/*
 * Makes packet streams reachable as files below "/stream". A path is parsed into kind, slot and
 * name, and openers that agree on all three share one stream_object from a single locked list. The
 * list's lock also covers the count of openers, so that the last close marks the stream as closed
 * and removes it in one step. A file keeps a further reference in its state and its access mode in
 * its number. Packets pass through the object, by the file calls or by stream_give and
 * stream_take, which wait on its events until a deadline. streams_init has to run before a path
 * can be opened.
 */
#include "streams/streamfs/streamfs.h"

#include "fs/api/api.h"
#include "runtime/commands/commands.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"
#include "streams/streamfs/object.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <new>
#include <vector>

namespace {

constexpr std::size_t usual_size = 0x80000;
constexpr std::size_t largest_default = 0x100000;

// Taken before a stream's own lock.
os_guarded<std::vector<stream_ref>> &streams() {
    // Built at first use, so it is ready whatever the order in which the statics of other files
    // are set up.
    static os_guarded<std::vector<stream_ref>> all("streams");
    return all;
}
std::array<stream_source, STREAM_KINDS> sources; // set while services start
std::atomic<void (*)()> listener{nullptr};
// Atomic because control_mount changes them without the lock that open holds while it reads them.
// A change counts for streams created later.
std::atomic<std::uint32_t> default_sizes[2] = {usual_size, usual_size}; // of readers, of others

// ---------------------------------------------------------------- names

struct stream_path {
    stream_kind kind = STREAM_LOCAL;
    // Stays -1 unless the first word is "slot" and a number, so also for "local".
    int slot = -1;
    std::string name;
};

// "/slot3/image": the first word says where it comes from.
int parse(const char *path, stream_path *found) {
    const std::string text = path;
    // An empty path or a lone separator is the mount itself and names no stream.
    if (text.size() < 2) return -OS_EINVAL;
    const std::size_t separator = text.find_first_of("/\\", 1);
    if (separator == std::string::npos) return -122;
    // All behind the second separator is the name, further separators included: "/ip/a/b" gives
    // "a/b". Names that agree in their first 127 characters mean the same stream.
    found->name = text.substr(separator + 1, 127);
    if (found->name.empty()) return -222;
    const std::string word = str_lower_copy(text.substr(1, separator - 1));
    const auto number_behind = [&word](std::string_view prefix) {
        // substr throws when it starts behind the end, hence the limit for words shorter than the
        // prefix.
        const std::string rest = word.substr(std::min(prefix.size(), word.size()));
        // Four digits at most keep atoi within its range. "slot12" gives 12; "slot" and "slots"
        // give -1.
        const bool is_number = word.starts_with(prefix) && rest.size() <= 4 && str_is_digits(rest);
        return is_number && !rest.empty() ? std::atoi(rest.c_str()) : -1;
    };
    found->slot = number_behind("slot");
    // A numbered slot is a local stream: "slot2" leaves the kind at STREAM_LOCAL and sets only the
    // slot.
    if (found->slot >= 0) return 0;
    // Only the beginning counts, so "ip" and "ip7" are the same kind. A word that fits nothing
    // stays local with slot -1, and "/foo/x" is therefore the stream "/local/x".
    if (word.starts_with("ip")) found->kind = STREAM_TCP;
    if (word.starts_with("udp")) found->kind = STREAM_UDP;
    if (word.starts_with("rtsp")) found->kind = STREAM_RTSP;
    if (number_behind("vmux") >= 0) found->kind = STREAM_VMUX;
    return 0;
}

// The caller holds the list's lock. The reference returned keeps the object alive after the lock
// is gone, even when the last opener closes meanwhile.
stream_ref find_in(const std::vector<stream_ref> &all, const stream_path &wanted) {
    const auto found = std::ranges::find_if(all, [&wanted](const stream_ref &each) {
        return each->is(wanted.kind, wanted.slot, wanted.name);
    });
    return found != all.end() ? *found : nullptr;
}

// ---------------------------------------------------------------- open and close

struct open_stream {
    stream_ref stream;
};
open_stream &state_of(fte &file) {
    return *static_cast<open_stream *>(file.state);
}

void release(const stream_ref &stream) {
    // Held from the count to the removal, or open could find a stream that is just being closed. A
    // source that still has a reference learns of the end by is_closed.
    const auto all = streams().lock();
    if (--stream->opens > 0) return;
    stream->is_closed = true;
    std::erase(*all, stream);
}

// Those whose packets come from elsewhere start with their first reader.
int start_source(const stream_ref &stream) {
    const bool has_source = stream->kind() != STREAM_LOCAL;
    // A second reader waits here while the first one starts the source, then sees
    // STREAM_HAS_WRITER, which the source has set by stream_attach, and starts nothing.
    const os_mutex_guard only_one(stream->starting);
    if (!has_source || (stream->attached & STREAM_HAS_WRITER) != 0) return 0;
    // A source may give its error with either sign; the default's 19 becomes -19.
    return -std::abs(sources[stream->kind()].start(stream));
}

int open(mte &, const char *path, int flags, std::uint32_t, fte &file) {
    stream_path wanted;
    if (const int result = parse(path, &wanted); result != 0) return result;
    if (wanted.kind == STREAM_VMUX) return -OS_ENODEV; // no board here has one
    const std::uint32_t mode = static_cast<std::uint32_t>(flags) & posix::RDWR;
    stream_ref stream;
    {
        const auto all = streams().lock();
        stream = find_in(*all, wanted);
        if (stream == nullptr) {
            // Only the first opener's mode chooses the size; whoever joins later takes the stream
            // as it is.
            const std::size_t size = default_sizes[mode == posix::RDONLY ? 0 : 1];
            stream = std::make_shared<stream_object>(wanted.kind, wanted.slot, wanted.name, size);
            all->push_back(stream);
        }
        // Counted under the same lock as the search, so that release can't remove the stream
        // between the two.
        ++stream->opens;
    }
    stream->modes |= mode;
    // Noted before start_source looks at it: a stream that a file writes needs no source.
    if (mode == posix::WRONLY) stream->attached |= STREAM_HAS_WRITER;
    if (mode == posix::RDONLY) stream->attached |= STREAM_HAS_READER;
    if (const int result = start_source(stream); result != 0) {
        // The count went up above, so each failure from here on has to give it back, or the stream
        // would stay in the list for good.
        release(stream);
        return result;
    }
    auto *const state = new (std::nothrow) open_stream{stream};
    if (state == nullptr) {
        release(stream);
        return -OS_ENOMEM;
    }
    file.state = state;
    // read and write judge by this mode, without asking the stream.
    file.number = mode;
    return 0;
}

int close(fte &file) {
    // Takes the state over, so that it is freed on return; the stream itself lives on while others
    // hold references.
    const std::unique_ptr<open_stream> own(&state_of(file));
    release(own->stream);
    return 0;
}

// ---------------------------------------------------------------- packets

std::int64_t read(fte &file, void *buffer, std::size_t length) {
    if (file.number == posix::WRONLY) return -OS_ENODEV;
    // The last argument takes the packet out of the stream; STREAM_IOCTL_PEEK passes false and
    // leaves it there.
    const int count = state_of(file).stream->read(buffer, length, true);
    if (count > 0) file.position += count;
    return count;
}

std::int64_t write(fte &file, const void *data, std::size_t length) {
    if (file.number == posix::RDONLY) return -STREAM_WRONG_MODE;
    // Goes by stream_write and not straight to the object, so that the listener hears of packets
    // from files, too.
    const int count =
        stream_write(state_of(file).stream, {static_cast<const std::uint8_t *>(data), length});
    if (count > 0) file.position += count;
    return count;
}

// Moves only the file's count of bytes, not the place in the stream: read takes the next packet
// regardless. At position 13, an offset of 2 with whence 1 gives 15.
std::int64_t seek(fte &file, std::int64_t offset, int whence) {
    if (whence != 0 && whence != 1) return -OS_EINVAL;
    return file.position = offset + (whence == 1 ? file.position : 0);
}

int tell_status(stream_object &stream, std::uint32_t code, stream_status &status) {
    const bool writes_only = stream.modes == posix::WRONLY;
    // Both changes come before the status is filled in, so that it shows what holds after them.
    if (code == STREAM_IOCTL_SET_SIZE) stream.set_size(status.value);
    if (code == STREAM_IOCTL_PURGE) stream.purge();
    status.is_writer = writes_only ? 1 : 0;
    status.attached = stream.attached;
    switch (code) {
    case STREAM_IOCTL_GET_SIZE: status.value = static_cast<std::uint32_t>(stream.size()); break;
    case STREAM_IOCTL_GET_LEVEL:
        // For this request the field carries the stream's kind instead.
        status.is_writer = static_cast<std::uint32_t>(stream.kind());
        status.value =
            stream.is_connected() ? static_cast<std::uint32_t>(stream.level(writes_only)) : 0;
        break;
    case STREAM_IOCTL_GET_SPACE:
        // The value is filled in even where the result is -1 for want of a connection.
        status.value = static_cast<std::uint32_t>(stream.space());
        return stream.is_connected() ? 0 : -1;
    case STREAM_IOCTL_PURGE: status.value = 0; break;
    default: break;
    }
    return 0;
}

int control_stream(fte &file, std::uint32_t code, void *argument) {
    const stream_ref &stream = state_of(file).stream;
    switch (code) {
    case 0x20001000:
    case 0x20001001: return 0; // nothing waits to be flushed
    case STREAM_IOCTL_REQUEST:
    case STREAM_IOCTL_GET_OBJECT:
    case STREAM_IOCTL_PEEK:
    case STREAM_IOCTL_PURGE:
    case STREAM_IOCTL_SET_SIZE:
    case STREAM_IOCTL_GET_SIZE:
    case STREAM_IOCTL_GET_LEVEL:
    case STREAM_IOCTL_GET_SPACE: break;
    // Sorted out before the argument is looked at: an unknown code gives OS_ENOTSUP even with a
    // null argument.
    default: return -OS_ENOTSUP;
    }
    if (argument == nullptr) return -OS_EINVAL;
    if (code == STREAM_IOCTL_REQUEST) return sources[stream->kind()].request(stream, argument);
    // The argument has to be a constructed stream_ref, since the assignment lets go of what it
    // held. The copy keeps the object alive after the file is closed, but doesn't count as an
    // opener.
    if (code == STREAM_IOCTL_GET_OBJECT) {
        *static_cast<stream_ref *>(argument) = stream;
        return 0;
    }
    if (code == STREAM_IOCTL_PEEK) {
        const auto &into = *static_cast<stream_peek *>(argument);
        return stream->read(into.buffer, into.length, false);
    }
    return tell_status(*stream, code, *static_cast<stream_status *>(argument));
}

constexpr fs_file_ops file_ops = {
    .read = read, .write = write, .lseek = seek, .ioctl = control_stream, .close = close};

// ---------------------------------------------------------------- the mount

struct default_size {
    std::uint32_t index; // 0 readers, 1 others
    std::uint32_t size;
};
constexpr std::uint32_t set_default = 0x4008F008, get_default = 0xC008F009;

int control_mount(mte &, const char *, std::uint32_t code, void *argument) {
    if (code != set_default && code != get_default) return -OS_ENOTSUP;
    auto *const wanted = static_cast<default_size *>(argument);
    // The index is checked before it reaches the array of two.
    if (wanted == nullptr || wanted->index > 1) return -OS_EINVAL;
    if (code == set_default && wanted->size > largest_default) return -OS_EINVAL;
    if (code == set_default)
        default_sizes[wanted->index] = wanted->size;
    else
        wanted->size = default_sizes[wanted->index];
    return 0;
}

int open_with_ops(mte &mount, const char *path, int flags, std::uint32_t mode, fte &file) {
    const int result = open(mount, path, flags, mode, file);
    // Set only after success, so that close and the others never meet a file without its state.
    if (result == 0) file.ops = &file_ops;
    return result;
}

} // namespace

int streams_init() {
    static bool is_ready = false;
    if (is_ready) return 0;
    const fs_ops ops = {.open = open_with_ops, .control = control_mount};
    int result = fs_filesys_register("STREAM_FS", {6, 0, 0}, ops);
    if (result != 0) {
        log_printf(LOG_ERROR, "STREAMS: stream_fs_register, status %d\n", result);
        return result;
    }
    // The mount refers to the file system by the name registered above.
    result = fs_mount("", "/stream", "STREAM_FS");
    if (result != 0) log_printf(LOG_ERROR, "STREAMS: mount /stream, status %d\n", result);
    tn_cmd_add(
        "EHOST_STREAMS", [](tn_session *) { return streams_list(OS_THREAD_STDOUT_GET()), 0; },
        "List established streams\r\n");
    is_ready = result == 0;
    return result;
}

void stream_set_source(stream_kind kind, const stream_source &source) {
    // at() throws for a kind outside the table.
    sources.at(kind) = source;
}

stream_kind stream_kind_of(const stream_object &stream) {
    return stream.kind();
}
const std::string &stream_name_of(const stream_object &stream) {
    return stream.name();
}

stream_ref stream_find(stream_kind kind, int slot, const std::string &name) {
    // The lock lasts to the end of the statement, so the reference is copied under it. It doesn't
    // raise the count of openers.
    return find_in(*streams().lock(), {kind, slot, name});
}

void stream_attach(const stream_ref &stream, stream_attachment side) {
    // For a side that has no file of its own. It isn't counted in opens, so an attached source
    // doesn't keep a stream open.
    stream->modes |= side == STREAM_HAS_WRITER ? posix::WRONLY : posix::RDONLY;
    stream->attached |= side;
}

bool stream_is_open(const stream_object &stream) {
    return !stream.is_closed;
}

std::int64_t stream_lag(const stream_object &stream) {
    return stream.lag();
}

int stream_write(const stream_ref &stream, std::span<const std::uint8_t> packet) {
    const int count = stream->write(packet);
    if (count > 0)
        if (void (*const written)() = listener) written();
    return count;
}

int stream_give(const stream_ref &stream, std::vector<std::uint8_t> &packet, int patience_ms) {
    // One deadline for all attempts: with 100 ms, a giver woken after 40 who finds the room taken
    // again waits at most 60 more. With 0 it tries just once.
    const std::int64_t until = kernel::now_ms() + patience_ms;
    for (;;) {
        const int count = stream->give(packet);
        if (count > 0)
            if (void (*const written)() = listener) written();
        // Only a lack of room is worth waiting for; a count or another error goes back at once.
        if (count != -OS_EAGAIN) return count;
        const std::int64_t left = until - kernel::now_ms();
        if (left <= 0 || !stream->has_room.wait(left)) return -OS_EAGAIN;
    }
}

stream_bytes stream_take(const stream_ref &stream, int patience_ms) {
    const std::int64_t until = kernel::now_ms() + patience_ms;
    for (;;) {
        // Tried before the time is looked at, so a packet already there comes even with a patience
        // of 0.
        if (stream_bytes packet = stream->take()) return packet;
        const std::int64_t left = until - kernel::now_ms();
        if (left <= 0 || !stream->has_news.wait(left)) return nullptr;
    }
}

void streams_set_listener(void (*written)()) {
    listener = written;
}

void streams_list(std::FILE *output) {
    // In the order of stream_kind, which is the index below.
    constexpr const char *kinds[] = {"Local", "EHost", "Ether TCP", "Ether UDP", "VMUX", "RTSP"};
    // A copy, so that slow output doesn't hold up those who open and close; its references keep
    // the streams alive meanwhile.
    const std::vector<stream_ref> all = *streams().lock();
    for (const stream_ref &each : all)
        std::fprintf(output,
                     "Stream %s, slot %d, type %s, size %zu, space %zu, level %zu, status %u\r\n",
                     each->name().c_str(), each->slot(), kinds[each->kind()], each->size(),
                     each->space(), each->level(false), each->attached.load());
}
