/*
 * Reads a file in a task of its own, so that whoever wants the text can stop waiting when the
 * operator interrupts or the terminal's output is lost. The task sends parts through a pipe and
 * posts `news`; read() takes what is there and otherwise waits briefly before it looks at the
 * terminal again. Both sides share the source, which lasts until the later of them lets go.
 */
#include "fs/watched/watched.h"

#include "fs/posix/descriptor.h"
#include "runtime/pipes/pipes.h"
#include "runtime/sync/guarded.h"
#include "runtime/sync/sync.h"
#include "runtime/terminal/terminal.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"

#include <array>
#include <atomic>
#include <string_view>
#include <vector>

namespace {

constexpr std::size_t part_size = 32 * 1024;
constexpr std::int64_t look_ticks = 10; // how soon the operator is noticed while nothing comes

} // namespace

struct watched_file::source {
    explicit source(const std::string &path) : file(path, posix::RDONLY), memory(2 * part_size) {
        OS_PIPE_CREATE(&text, "watched", memory.data(), memory.size());
        OS_SEM_CREATE(&news, "watched", 0);
    }

    posix::descriptor file;
    os_pipe text;
    os_sem news; // something has come, or the end
    std::vector<std::byte> memory;
    std::atomic<int> error{0};
    std::atomic<bool> has_ended{false};
    os_guarded<bool> is_read{"watched"}; // while the reader's task is there
};

// What the task holds, however it ends. The file is closed before anybody hears of its end.
struct watched_file::reader {
    // Keeps the source alive through the destructor below, even if the watched_file is gone by
    // then.
    std::shared_ptr<source> from;
    ~reader() {
        from->file.close();
        from->has_ended = true;
        os_sem_post(&from->news);
        *from->is_read.lock() = false;
    }
};

void watched_file::read_task(std::intptr_t, void *argument) {
    const std::unique_ptr<reader> own(static_cast<reader *>(argument));
    source &from = *own->from;
    std::vector<char> part(part_size);
    int count = 0;
    while ((count = posix::read(from.file.fd(), part.data(), part.size())) > 0) {
        os_pipe_send_wait(&from.text, part.data(), static_cast<std::size_t>(count));
        os_sem_post(&from.news);
    }
    // Stored before `own` is destroyed and sets `has_ended`, so whoever sees the end also sees the
    // error.
    if (count < 0) from.error = os_error();
}

watched_file::watched_file(const std::string &path) : from_(std::make_shared<source>(path)) {
    if (!from_->file) return;
    *from_->is_read.lock() = true;
    // `is_read` is set by now, because the task may end and clear it before create_task returns.
    // Without a task, `own` clears it when this constructor ends.
    auto own = std::make_unique<reader>();
    own->from = from_;
    task_ = create_task("FILE_READ", read_task, 0, own.get(), 16384, 10);
    if (task_ != nullptr)
        static_cast<void>(own.release()); // the task's own from now on
    else
        os_error() = OS_ENOMEM;
}

watched_file::~watched_file() {
    // Held through the delete, so the task can't clear the flag and be gone in between.
    const auto is_read = from_->is_read.lock();
    if (*is_read) os_thread_delete(task_thread(task_));
}

int watched_file::read(char *buffer, std::size_t length) {
    while (!tn_output_lost() && !tn_interrupted()) {
        // Looked at before the pipe. The other way round, a last part sent after the pipe was
        // found empty would be lost.
        const bool was_last = from_->has_ended;
        const int count = os_pipe_recv_trywait(&from_->text, buffer, length);
        if (count > 0) return count;
        if (was_last) {
            os_error() = from_->error;
            return from_->error == 0 ? 0 : -1;
        }
        std::fflush(OS_THREAD_STDOUT_GET());
        os_sem_timedwait(&from_->news, look_ticks);
    }
    // The 0 below looks like the end of the file, and only this flag tells the two apart.
    was_stopped_ = true;
    return 0;
}

std::optional<std::string> watched_text(const std::string &path) {
    constexpr std::size_t longest_text = 4 * 1024 * 1024;
    watched_file file(path);
    if (!file) return std::nullopt;
    std::string text;
    std::array<char, 4096> part{};
    int count = 0;
    // The limit is tested before each read, so the text can exceed it by up to 4095 bytes. A
    // longer file is cut off, not refused.
    while (text.size() < longest_text && (count = file.read(part.data(), part.size())) > 0) {
        const std::string_view more(part.data(), static_cast<std::size_t>(count));
        text += more.substr(0, more.find('\0'));
        if (more.find('\0') != more.npos) break;
    }
    if (count < 0 || file.was_stopped()) return std::nullopt;
    return text;
}
