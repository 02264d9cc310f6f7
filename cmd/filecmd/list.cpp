// LIST. Some devices never end ("/svars", "/spipe/x"), and reading them waits: a task of its own
// does that, while the console looks after its operator.
#include "cmd/filecmd/commands.h"

#include "fs/posix/descriptor.h"
#include "runtime/pipes/pipes.h"
#include "runtime/sync/guarded.h"
#include "runtime/terminal/terminal.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"

#include <array>
#include <atomic>
#include <memory>
#include <string>

namespace {

constexpr std::size_t longest_line = 1023;
constexpr std::int64_t look_ticks = 10; // how soon the operator is noticed while nothing comes

struct source {
    explicit source(const std::string &path) : file(path, posix::RDONLY) {
        OS_PIPE_CREATE(&text, "LIST", memory.data(), memory.size());
    }

    posix::descriptor file;
    os_pipe text;
    std::array<std::byte, 16384> memory;
    std::atomic<int> error{0};
    std::atomic<bool> ended{false};
    os_guarded<bool> is_read{"LIST"}; // while the reader's task is there
};

// What the task holds, however it ends.
struct reader {
    std::shared_ptr<source> from;
    ~reader() {
        from->ended = true;
        *from->is_read.lock() = false;
    }
};

void read_task(std::intptr_t, void *argument) {
    const std::unique_ptr<reader> own(static_cast<reader *>(argument));
    source &from = *own->from;
    std::array<char, 4096> part{};
    int count = 0;
    while ((count = posix::read(from.file.fd(), part.data(), part.size())) > 0)
        os_pipe_send_wait(&from.text, part.data(), static_cast<std::size_t>(count));
    if (count < 0) from.error = os_error();
}

// Whatever ends its lines, and wherever zeros stand, the console gets lines.
class line_printer {
  public:
    ~line_printer() {
        if (!line_.empty()) end_line();
    }
    void take(char c) {
        if (c == '\n' || line_.size() == longest_line) end_line();
        if (c != '\n' && c != '\r' && c != '\0') line_ += c;
    }

  private:
    void end_line() {
        tn_printf("%s\r\n", line_.c_str());
        line_.clear();
    }
    std::string line_;
};

void print(source &from) {
    line_printer lines;
    std::array<char, 4096> part{};
    while (!tn_output_lost() && !tn_interrupted()) {
        const bool was_last = from.ended;
        const int count =
            OS_PIPE_RECV_WAIT(&from.text, part.data(), part.size(), was_last ? 0 : look_ticks);
        if (count <= 0 && was_last) return;
        for (int i = 0; i < count; ++i) lines.take(part[static_cast<std::size_t>(i)]);
        if (count <= 0) std::fflush(OS_THREAD_STDOUT_GET());
    }
}

} // namespace

void file_list(const file_words &words) {
    if (words.empty()) {
        tn_printf("Usage: LIST PATH\r\n");
        return;
    }
    const auto from = std::make_shared<source>(words[0]);
    if (!from->file) {
        tn_printf("Can't open input file %s\r\n", words[0].c_str());
        return;
    }
    *from->is_read.lock() = true;
    auto own = std::make_unique<reader>();
    own->from = from;
    os_task *const task = create_task("LIST", read_task, 0, own.get(), 16384, 10);
    if (task == nullptr) {
        tn_printf("LIST: memory allocation failure\r\n");
        return;
    }
    static_cast<void>(own.release()); // the task's own from now on
    print(*from);
    if (from->error != 0) tn_printf("Error reading input file, %s\r\n", os_error_text(from->error));
    const auto is_read = from->is_read.lock();
    if (*is_read) os_thread_delete(task_thread(task));
}
