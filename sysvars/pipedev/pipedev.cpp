/*
 * Keeps a table of up to 256 named pipes, in which a handle is the index of a pipe. Opening looks
 * a name up and either adds a link or creates the pipe in the first free place; the last close
 * empties that place. Reads, writes and control requests copy a shared pointer under the table's
 * lock and work on the pipe after releasing it, so a waiting thread doesn't hold up the table.
 * Whether they wait is set per pipe, and so is shared by all who have the name open.
 */
#include "sysvars/pipedev/pipedev.h"

#include "runtime/logger/logger.h"
#include "runtime/pipes/pipes.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdio>
#include <memory>
#include <string>
#include <string_view>

namespace {

constexpr std::size_t pipe_size = 32768;

// The kernel pipe is given the address of `memory`, so an object has to stay where it was built
// and can't be copied.
struct named_pipe {
    os_pipe pipe;
    std::array<std::byte, pipe_size> memory;
    std::string name;
    std::atomic<int> links{1}; // open handles
    // Atomic because pipe_ioctl sets these flags without holding the table's lock. A new pipe
    // waits for neither.
    std::atomic<bool> read_waits{false};
    std::atomic<bool> write_waits{false};

    explicit named_pipe(const std::string &chosen) : name(chosen) {
        OS_PIPE_CREATE(&pipe, name.c_str(), memory.data(), memory.size());
    }
    ~named_pipe() { OS_PIPE_DELETE(&pipe); }
    named_pipe(const named_pipe &) = delete;
    named_pipe &operator=(const named_pipe &) = delete;
};

// A handle is a place in the table. Readers and writers hold the pipe itself, so that it outlasts a
// close by somebody else.
using pipe_table = std::array<std::shared_ptr<named_pipe>, 256>;

os_guarded<pipe_table> &pipes() {
    static os_guarded<pipe_table> the_pipes("Pipe table sem");
    return the_pipes;
}

// A negative handle turns into a huge unsigned number, so one comparison covers both ends of the
// table. The log says "illegal" for a handle outside the table and "bad" for an empty place.
std::shared_ptr<named_pipe> pipe_of(int handle, const char *caller) {
    const auto place = static_cast<std::size_t>(handle);
    const bool is_legal = place < std::tuple_size_v<pipe_table>;
    if (is_legal) {
        if (std::shared_ptr<named_pipe> pipe = (*pipes().lock())[place]) return pipe;
    }
    log_printf(LOG_DEBUG, "PIPE_DRV: %s, %s pipe handle\n", caller, is_legal ? "bad" : "illegal");
    os_error() = OS_EBADF;
    return nullptr;
}

// "pipe/console" gives "CONSOLE"; empty without a name.
std::string name_in(std::string_view path) {
    // The search starts at the second character so that a leading separator isn't taken for the
    // one before the name. Later separators stay in the name: "pipe/a/b" gives "A/B".
    std::size_t separator = path.find('/', 1);
    if (separator == std::string_view::npos) separator = path.find('\\', 1);
    if (separator == std::string_view::npos) return {};
    return str_upper_copy(path.substr(separator + 1));
}

void print(std::FILE *stream, named_pipe &each) {
    int senders = 0;
    int receivers = 0;
    int stored = 0;
    {
        // The three numbers are taken under the pipe's own lock so that they belong to one moment;
        // the slow printing comes after it.
        const std::lock_guard hold(each.pipe.lock);
        senders = static_cast<int>(each.pipe.senders.size());
        receivers = static_cast<int>(each.pipe.receivers.size());
        stored = static_cast<int>(each.pipe.available);
    }
    std::fprintf(stream,
                 "Pipe %s, senders waiting %d, receivers waiting %d, links %d, bytes stored %d\r\n",
                 each.name.c_str(), senders, receivers, each.links.load(), stored);
}

} // namespace

bool pipe_exists(const char *name) {
    const std::string wanted = str_upper_copy(name);
    const auto table = pipes().lock();
    return std::ranges::any_of(
        *table, [&](const auto &pipe) { return pipe != nullptr && pipe->name == wanted; });
}

int pipe_open(const char *path, int) {
    std::string name = name_in(path);
    if (name.empty()) {
        log_printf(LOG_DEBUG, "PIPE_DRV: specify pipe name\n");
        return -1;
    }
    if (name.size() >= os_name_size) {
        // Cut before the search, so long names that agree in the first os_name_size - 1 characters
        // share a pipe.
        name.resize(os_name_size - 1);
        log_printf(LOG_DEBUG, "PIPE_DRV: Warning - pipe name truncated to %s\n", name.c_str());
    }
    // Held from the search to the insertion; otherwise two threads opening the same new name could
    // each create a pipe.
    const auto table = pipes().lock();
    auto place = std::ranges::find_if(
        *table, [&name](const auto &pipe) { return pipe != nullptr && pipe->name == name; });
    if (place != table->end()) {
        ++(*place)->links;
    } else {
        place = std::ranges::find(*table, nullptr);
        if (place == table->end()) {
            log_printf(LOG_DEBUG, "PIPE_DRV: exceeded max pipe count\n");
            return -1;
        }
        *place = std::make_shared<named_pipe>(name);
    }
    return static_cast<int>(place - table->begin());
}

int pipe_close(int handle) {
    const auto place = static_cast<std::size_t>(handle);
    if (place >= std::tuple_size_v<pipe_table>) {
        log_printf(LOG_DEBUG, "PIPE_DRV: illegal pipe handle\n");
        os_error() = OS_EBADF;
        return -1;
    }
    const auto table = pipes().lock();
    std::shared_ptr<named_pipe> &pipe = (*table)[place];
    // The count changes under the table's lock, as it does in pipe_open. The reset gives up only
    // the table's share: a thread still inside a read or write keeps the pipe until it returns.
    if (pipe != nullptr && --pipe->links == 0) pipe.reset();
    return 0;
}

int pipe_write(int handle, const void *data, std::size_t length) {
    const auto target = pipe_of(handle, "pipe_write");
    if (target == nullptr) return -1;
    const int sent = target->write_waits ? os_pipe_send_wait(&target->pipe, data, length)
                                         : OS_PIPE_SEND_TRYWAIT(&target->pipe, data, length);
    // A message that didn't get through is reported as 0, not as an error.
    return sent < 0 ? 0 : static_cast<int>(length);
}

int pipe_read(int handle, void *buffer, std::size_t length) {
    const auto source = pipe_of(handle, "pipe_read");
    if (source == nullptr) return -1;
    // More than the pipe can hold is never asked for: 40,000 becomes 32,768.
    length = std::min(length, pipe_size);
    return source->read_waits ? os_pipe_recv(&source->pipe, buffer, length)
                              : os_pipe_recv_trywait(&source->pipe, buffer, length);
}

// Waits whatever `read_waits` says.
int pipe_sread(int handle, void *buffer, std::size_t length) {
    const auto source = pipe_of(handle, "pipe_sread");
    if (source == nullptr) return -1;
    return os_pipe_recv(&source->pipe, buffer, std::min(length, pipe_size));
}

int pipe_ioctl(int handle, std::uint32_t request, void *argument) {
    const auto target = pipe_of(handle, "ioctl()");
    if (target == nullptr) return -1;
    // An unknown request is refused before `argument` is touched, so it may be null there. The
    // error number itself is the result.
    if (request != PIPE_READ_WAITS && request != PIPE_WRITE_WAITS) return OS_EINVAL;
    (request == PIPE_READ_WAITS ? target->read_waits : target->write_waits) =
        *static_cast<const int *>(argument) != 0;
    return 0;
}

void pipe_list_print() {
    std::FILE *stream = OS_THREAD_STDOUT_GET();
    if (stream == nullptr) return;
    // Copying the table keeps its pipes alive while they are printed, without blocking opens and
    // closes.
    const pipe_table now = *pipes().lock();
    for (const auto &each : now)
        if (each != nullptr) print(stream, *each);
}
