// Every thread's standard streams, which start out as the debug port.
#include "runtime/logger/logger.h"
#include "runtime/threads/internal.h"

#include <atomic>

namespace {

using stream_opener = std::FILE *(*)(const char *path, const char *mode);
// Null before os_set_stream_opener and again after its use, so null alone doesn't tell whether the
// port was opened.
std::atomic<stream_opener> opener{nullptr};

std::atomic<std::FILE *> default_stdin{nullptr};
std::atomic<std::FILE *> default_stdout{nullptr};
std::atomic<std::FILE *> default_stderr{nullptr};

// Whoever takes the opener uses it, once for the life of the program.
void open_default_streams() {
    const stream_opener open = opener.exchange(nullptr);
    if (open == nullptr) return;
    std::FILE *in = open("/tool/dbg", "r");
    std::FILE *out = open("/tool/dbg", "w");
    std::FILE *err = open("/tool/dbg", "w");
    if (in == nullptr || out == nullptr || err == nullptr)
        log_printf(LOG_ERROR, "OS_THREAD_CREATE: Error opening a file (%p/%p/%p)\n",
                   static_cast<void *>(in), static_cast<void *>(out), static_cast<void *>(err));
    // A failure is only logged. The null is stored like the others, and given() then replaces that
    // stream alone: if just `err` failed, input and output still go to the debug port.
    default_stdin = in;
    default_stdout = out;
    default_stderr = err;
}

// Loads the atomic once, so the pointer that was tested is the one returned.
std::FILE *given(const std::atomic<std::FILE *> &stream, std::FILE *otherwise) {
    std::FILE *const opened = stream;
    return opened != nullptr ? opened : otherwise;
}

// The member pointer picks the stream, so the getters differ only in it and in the name they log.
// Null comes back without a record and also for a stream that was set to null; the log tells the
// two apart.
std::FILE *own_stream(std::FILE *os_thread_record::*stream, const char *caller) {
    const os_thread_record *self = OS_THREAD_CURRENT_POINTER();
    if (self == nullptr) {
        log_printf(LOG_ERROR, "%s: Couldn't get the current thread pointer\n", caller);
        return nullptr;
    }
    if (self->*stream == nullptr) log_printf(LOG_ERROR, "%s: Error: Not yet set\n", caller);
    return self->*stream;
}

int set_own_stream(std::FILE *os_thread_record::*stream, std::FILE *value, const char *caller) {
    os_thread_record *self = OS_THREAD_CURRENT_POINTER();
    if (self == nullptr)
        return log_printf(LOG_ERROR, "%s: Couldn't get the current thread pointer\n", caller);
    // The former stream isn't closed, because other threads may share it. Null is accepted, and
    // the getter then reports it as not yet set.
    self->*stream = value;
    return 1;
}

} // namespace

void os_set_stream_opener(stream_opener open) {
    opener = open;
}

// OS_THREAD_CREATE runs this in the creating thread, so it is the creator that opens the port.
// os_thread_begin_anew runs it too, and a stream set for the former work is dropped there.
void os_give_default_streams(os_thread_record &record) {
    open_default_streams();
    record.stdin_stream = given(default_stdin, stdin);
    record.stdout_stream = given(default_stdout, stdout);
    record.stderr_stream = given(default_stderr, stderr);
}

std::FILE *OS_THREAD_STDIN_GET() {
    return own_stream(&os_thread_record::stdin_stream, "OS_THREAD_STDIN_GET");
}
std::FILE *OS_THREAD_STDOUT_GET() {
    return own_stream(&os_thread_record::stdout_stream, "OS_THREAD_STDOUT_GET");
}
std::FILE *OS_THREAD_STDERR_GET() {
    return own_stream(&os_thread_record::stderr_stream, "OS_THREAD_STDERR_GET");
}
int OS_THREAD_STDIN_SET(std::FILE *stream) {
    return set_own_stream(&os_thread_record::stdin_stream, stream, "OS_THREAD_STDIN_SET");
}
int OS_THREAD_STDOUT_SET(std::FILE *stream) {
    return set_own_stream(&os_thread_record::stdout_stream, stream, "OS_THREAD_STDOUT_SET");
}
