#include "sysvars/notify/notify.h"

#include "platform/kernel/kernel.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/errors.h"
#include "sysvars/registry/internal.h"

#include <algorithm>

namespace {

constexpr std::int64_t keepalive_ms = 30'000;
constexpr std::int64_t keepalive_ticks = keepalive_ms / 1000 * os_ticks_per_second();
constexpr std::size_t enough_text = 32 * 1024;

struct stream {
    bool open = false; // guarded by the registry's lock
    std::atomic<bool> closing{false};
    os_sem reader; // taken while somebody reads or sends

    // The reader's own.
    int group = -1;
    std::uint64_t seen = 0; // the last change that it knows of
    std::string text;       // whole lines
    std::size_t position = 0;
    bool waits = true;
    std::int64_t got_text_at = 0; // a reader that doesn't wait
    sv_notify_writer writer = nullptr;
    void *handle = nullptr;
};

std::array<stream, 31> streams;

stream *stream_of(int number) {
    sv_guard guard;
    if (number < 0 || static_cast<std::size_t>(number) >= streams.size()) return nullptr;
    stream &chosen = streams[static_cast<std::size_t>(number)];
    return chosen.open ? &chosen : nullptr;
}

std::uint32_t event_of(const stream &of) {
    return 1U << (&of - streams.data());
}

int open_stream(int group) {
    sv_start();
    sv_guard guard;
    const auto free = std::ranges::find(streams, false, &stream::open);
    if (free == streams.end()) return -1;
    OS_SEM_CREATE(&free->reader, "sv_reader", 1);
    free->open = true;
    free->closing = false;
    free->group = group;
    free->seen = sysvars::last_change();
    free->waits = true;
    free->text.clear();
    free->position = 0;
    return static_cast<int>(free - streams.begin());
}

// What changed since the last call, as far as it makes a good portion.
void collect(stream &reader) {
    reader.text.clear();
    reader.position = 0;
    sv_guard guard;
    const sysvars::record *each = sysvars::first_changed_after(reader.seen);
    for (; each != nullptr && reader.text.size() < enough_text; each = each->changed_after) {
        reader.seen = each->changed_at;
        if (reader.group >= 0 && each->group != reader.group) continue;
        if (sysvars::type_of(*each) == SV_FUNCTION) continue; // it has no value
        sysvars::append_text(reader.text, *each,
                             {.with_name = true, .masked = true, .one_line = true});
        reader.text += "\r\n";
    }
}

// Waits for the next change. Whether there has been none for so long that the reader is told so.
bool stays_quiet(stream &reader) {
    if (!reader.waits) return kernel::now_ms() - reader.got_text_at >= keepalive_ms;
    return OS_EVENT_FLAG_TIMEDWAIT(&sysvars::change_events, event_of(reader),
                                   OS_EVENT_ANY | OS_EVENT_CONSUME, nullptr, keepalive_ticks) != 0;
}

// Waits for the next line, or what is left of it; empty when the stream is being closed, or for who
// doesn't wait.
std::string_view rest_of_line(stream &reader) {
    while (reader.position == reader.text.size()) {
        if (reader.closing) return {};
        collect(reader);
        if (!reader.text.empty()) break;
        if (stays_quiet(reader))
            reader.text = "notify_keepalive=1\r\n";
        else if (!reader.waits)
            return {};
    }
    const std::size_t end = reader.text.find('\n', reader.position) + 1;
    return std::string_view(reader.text).substr(reader.position, end - reader.position);
}

void send_changes(std::intptr_t number, void *) {
    stream &sender = streams[static_cast<std::size_t>(number)];
    for (;;) {
        const std::string_view line = rest_of_line(sender);
        if (line.empty() || sender.writer(sender.handle, line.data(), line.size()) == -1) break;
        sender.position += line.size();
    }
    os_sem_post(&sender.reader);
}

} // namespace

int sv_notify_attach(const char *name, void *handle, sv_notify_writer writer, int group) {
    const int number = open_stream(group);
    if (number < 0) return -1;
    stream &sender = streams[static_cast<std::size_t>(number)];
    sender.writer = writer;
    sender.handle = handle;
    OS_SEM_WAIT(&sender.reader); // until the thread has ended
    if (create_task(name, send_changes, number, nullptr, 8192, 10) != nullptr) return number;
    log_printf(LOG_ERROR, "SYS_VARS: Couldn't create notify task\n");
    os_sem_post(&sender.reader);
    sv_notify_close(number);
    return -1;
}

int sv_notify_detach(int stream) {
    return sv_notify_close(stream);
}

int sv_notify_open(const char *, int) {
    return open_stream(-1);
}

int sv_notify_read(int number, void *buffer, std::size_t length) {
    stream *reader = stream_of(number);
    if (reader == nullptr) return -1;
    os_sem_guard hold(reader->reader);
    const std::string_view line = rest_of_line(*reader);
    if (line.empty()) {
        os_error() = reader->closing ? OS_EBADF : OS_EAGAIN;
        return -1;
    }
    reader->got_text_at = kernel::now_ms();
    const std::size_t count = line.copy(static_cast<char *>(buffer), length);
    reader->position += count;
    return static_cast<int>(count);
}

int sv_notify_ioctl(int number, std::uint32_t what, void *argument) {
    stream *reader = stream_of(number);
    if (reader == nullptr || what != SV_NOTIFY_SET_BLOCKING || argument == nullptr) return -1;
    os_sem_guard hold(reader->reader);
    reader->waits = *static_cast<const int *>(argument) != 0;
    reader->got_text_at = kernel::now_ms();
    return 0;
}

int sv_notify_close(int number) {
    stream *closed = stream_of(number);
    if (closed == nullptr) return -1;
    closed->closing = true;
    os_event_flag_set(&sysvars::change_events, event_of(*closed), OS_EVENT_OR);
    OS_SEM_WAIT(&closed->reader);
    sv_guard guard;
    closed->open = false;
    return 0;
}
