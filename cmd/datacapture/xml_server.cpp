#include "cmd/datacapture/handlers.h"
#include "cmd/datacapture/reader.h"

#include "fs/posix/descriptor.h"
#include "net/sockets/sockets.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"

#include <atomic>
#include <memory>
#include <optional>

#include <sys/socket.h>

namespace {

// How long a client that keeps its connection for one message is waited for, and its answer.
int patience_of(const daemon_entry &entry) {
    constexpr int usual_ms = 500;
    return entry.timeout > 0 ? entry.timeout : usual_ms;
}

// Sends the client what the reply path holds. A task of its own does that, since reading a path may
// wait for whoever writes there, however long.
class reply_sender {
  public:
    reply_sender(int socket, const daemon_entry &entry);
    // Nothing is sent any more; a read that still waits is given up.
    ~reply_sender();
    reply_sender(const reply_sender &) = delete;
    reply_sender &operator=(const reply_sender &) = delete;

    std::uint32_t silent_ms() const { return timer_ticks_since(from_->last_sent); }

  private:
    struct source {
        int socket;
        std::string path;
        std::size_t size;
        std::atomic<std::uint32_t> last_sent{timer_get_ticks()};
        os_guarded<bool> runs{"xmlreply"};
        kernel::semaphore ended{0};
    };
    // What the task holds, however it ends.
    struct task_end {
        std::shared_ptr<source> from;
        ~task_end() {
            *from->runs.lock() = false;
            from->ended.post();
        }
    };
    static void run(std::intptr_t, void *argument);
    static void send_replies(source &from);

    std::shared_ptr<source> from_;
    os_task *task_ = nullptr;
};

reply_sender::reply_sender(int socket, const daemon_entry &entry)
    : from_(std::make_shared<source>(socket, entry.reply_path,
                                     static_cast<std::size_t>(entry.total_field_size))) {
    constexpr int priority = 10;
    *from_->runs.lock() = true;
    auto own = std::make_unique<task_end>(from_);
    task_ = create_task("xmlreply", run, 0, own.get(), 8192, priority);
    if (task_ != nullptr)
        static_cast<void>(own.release()); // the task's own from now on
    else
        log_printf(LOG_DEBUG, "DAEMON: Unable to create reply task %s\n", "xmlreply");
}

reply_sender::~reply_sender() {
    {
        const auto runs = from_->runs.lock();
        if (*runs) os_thread_delete(task_thread(task_));
    }
    shutdown(from_->socket, SHUT_WR); // of a client who reads nothing
    from_->ended.wait();
}

void reply_sender::run(std::intptr_t, void *argument) {
    const std::unique_ptr<task_end> own(static_cast<task_end *>(argument));
    log_printf(LOG_DEBUG, "DAEMON: Starting XML reply task\n");
    send_replies(*own->from);
    log_printf(LOG_DEBUG, "DAEMON: Finishing XML reply task\n");
}

void reply_sender::send_replies(source &from) {
    constexpr int patience_ms = 10'000;
    constexpr int longest_nap = 20; // ticks, where reading doesn't wait
    const posix::descriptor path(from.path, posix::RDONLY);
    if (!path) {
        log_printf(LOG_DEBUG, "DAEMON: Unable to open reply path %s\n", from.path.c_str());
        return;
    }
    log_printf(LOG_DEBUG, "DAEMON: Reply path %s opened successfully\n", from.path.c_str());
    std::string reply(from.size, '\0');
    for (int nap = 1;;) {
        const int count = posix::read(path.fd(), reply.data(), reply.size());
        if (count <= 0) {
            OS_SLEEP(nap);
            nap = std::min(nap + 1, longest_nap);
            continue;
        }
        const sock_block block(reply.data(), static_cast<std::size_t>(count));
        if (sock_write(from.socket, {&block, 1}, patience_ms) != 0) return;
        from.last_sent = timer_get_ticks();
        nap = 1;
    }
}

// ---------------------------------------------------------------- messages

class message_taker {
  public:
    message_taker(int socket, const daemon_entry &entry)
        : socket_(socket), reader_(socket, static_cast<std::size_t>(entry.total_field_size)),
          entry_(entry), path_(entry.path1, posix::WRONLY | posix::CREAT | posix::TRUNC) {
        if (!path_)
            log_printf(LOG_DEBUG, "DAEMON: failed to open path1 (%s, %s)\n", entry.path1.c_str(),
                       os_error_text(-path_.error()));
    }
    explicit operator bool() const { return static_cast<bool>(path_); }

    // False once the client has gone.
    bool take_one() {
        const int patience = entry_.persistent ? packet_reader::forever : patience_of(entry_);
        packet_reader::outcome end;
        do { // but no zero bytes that only fill up the last message
            end = comes_in_pieces_ ? reader_.read(message_, ends_, patience)
                                   : reader_.read_some(message_, ends_, patience);
        } while (entry_.delim < 0 && message_ == std::string_view("\0", 1));
        if (entry_.delim < 0 && message_.ends_with('\0')) {
            comes_in_pieces_ = true; // whoever ends one message ends all of them
            reader_.take_filling(message_);
        }
        if (!message_.empty()) write();
        return end != packet_reader::outcome::gone;
    }

  private:
    void write() {
        log_printf(LOG_DEBUG, "DAEMON: valid, byte_count=%zu\n", message_.size());
        if (posix::write(path_.fd(), message_.data(), message_.size()) !=
            static_cast<int>(message_.size()))
            log_printf(LOG_DEBUG, "DAEMON: error writing to %s, byte_count=%zu\n",
                       entry_.path1.c_str(), message_.size());
        pause();
    }

    // Whoever reads a pipe tells messages apart by the time between them. A client who left
    // thousands behind doesn't keep his place for as long as that takes.
    void pause() {
        constexpr int pause_ticks = 5;
        constexpr int longest_ms = 5'000;
        constexpr std::int64_t no_answer = 10'000; // for so long: he needn't be there for one
        if (sock_has_left(socket_, no_answer)) {
            if (!left_at_) left_at_ = timer_get_ticks();
            if (timer_ticks_since(*left_at_) > longest_ms) return;
        }
        OS_SLEEP(pause_ticks);
    }

    int socket_;
    packet_reader reader_;
    const daemon_entry &entry_;
    // Many clients end their messages with a zero byte, others with nothing at all: those who
    // stay for more are heard at once until they have shown which.
    const std::string ends_ = entry_.delim > 255
                                  ? std::string()
                                  : std::string(1, static_cast<char>(std::max(entry_.delim, 0)));
    bool comes_in_pieces_ = entry_.delim < 0 ? !entry_.persistent : entry_.delim <= 255;
    const posix::descriptor path_;
    std::string message_;
    std::optional<std::uint32_t> left_at_; // since when the client sends nothing more
};

} // namespace

void xml_server(int socket, const daemon_entry &entry) {
    log_printf(LOG_DEBUG,
               "DAEMON: Starting xml_server, total field size = %d, path=%s, reply_path=%s\n",
               entry.total_field_size, entry.path1.c_str(), entry.reply_path.c_str());
    const reply_sender replies(socket, entry);
    if (message_taker messages(socket, entry); messages) {
        while (messages.take_one() && entry.persistent) {
        }
    }
    // The one message may have an answer.
    const std::uint32_t asked = timer_get_ticks();
    const auto silent_ms = [&] { return std::min(timer_ticks_since(asked), replies.silent_ms()); };
    if (!entry.persistent)
        while (silent_ms() < static_cast<std::uint32_t>(patience_of(entry)) &&
               !sock_has_left(socket, silent_ms()))
            OS_SLEEP(1);
    log_printf(LOG_DEBUG, "DAEMON: Closing xml_server\n");
}
