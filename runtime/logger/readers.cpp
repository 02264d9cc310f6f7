/*
 * Hands the handler's lines on to attached readers, each with a ring of its own, so that a slow
 * one loses its oldest text and holds up nobody. logger_attach puts a reader on the list,
 * serve_readers fills its ring, and logger_read or logger_try_read empties it through a reading
 * object. One lock guards the list; shared ownership keeps a reader's memory until the last call
 * on it has ended.
 */
#include "platform/kernel/kernel.h"
#include "runtime/logger/internal.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <new>
#include <vector>

struct log_reader {
    explicit log_reader(int wanted) : levels(wanted), wants_backlog(wanted != LOG_SYSLOG) {}

    const int levels;
    bool wants_backlog;              // under the list's lock
    kernel::thread *owner = nullptr; // who reads at this moment; under the list's lock
    std::atomic<bool> is_detached{false};
    logger::shared_ring<64 * 1024> ring;
    kernel::flag_word arrived;

    void give(std::string_view text) {
        if (text.empty()) return;
        // Before the flag: a reader that woke first would find nothing and wait again.
        ring.append(text);
        arrived.set(1);
    }
};

namespace logger {

namespace {

struct {
    std::mutex lock;
    std::vector<std::shared_ptr<log_reader>> all;
} readers;

// A thread's call for text. The reader stays while it lasts, though somebody else detaches it.
class reading {
  public:
    // The handle isn't followed, only compared with the list; one that isn't there leaves the
    // object false.
    explicit reading(const log_reader *handle) {
        std::lock_guard hold(readers.lock);
        const auto found =
            std::ranges::find(readers.all, handle, &std::shared_ptr<log_reader>::get);
        if (found == readers.all.end()) return;
        reader_ = *found;
        reader_->owner = kernel::thread_self();
    }
    ~reading() {
        if (reader_ == nullptr) return;
        // Released before reader_ is, so a reader that nobody else holds is freed outside the
        // lock.
        std::lock_guard hold(readers.lock);
        reader_->owner = nullptr;
    }
    reading(const reading &) = delete;
    reading &operator=(const reading &) = delete;
    explicit operator bool() const { return reader_ != nullptr && !reader_->is_detached; }

    int take(void *buffer, std::size_t length) {
        return static_cast<int>(reader_->ring.take({static_cast<char *>(buffer), length}));
    }
    void wait() {
        reader_->arrived.wait(1, kernel::flag_word::mode::any, true);
        if (reader_->is_detached) reader_->arrived.set(1); // others may wait, too
    }

  private:
    std::shared_ptr<log_reader> reader_;
};

void give_backlog(log_reader &reader, const backlog_table &backlogs) {
    reader.wants_backlog = false;
    for (const log_backlog &backlog : backlogs) {
        // Equal, not overlapping: LOG_ERROR | LOG_DEBUG needs a backlog of exactly 17, and a
        // reader without a match gets none.
        if (backlog.levels != reader.levels) continue;
        for (const std::string_view piece : backlog.ring.pieces()) reader.give(piece);
    }
}

} // namespace

void serve_readers(const backlog_table &backlogs, int levels, std::string_view line) {
    std::lock_guard hold(readers.lock);
    for (const auto &reader : readers.all) {
        if (reader->wants_backlog) {
            give_backlog(*reader, backlogs);
        } else if ((reader->levels & levels) != 0) {
            reader->give(line);
        }
    }
}

void set_reader_priorities(int priority) {
    // Reaches only threads that are in a read at this moment. The kernel gets 31 - priority, so 10
    // becomes 21.
    std::lock_guard hold(readers.lock);
    for (const auto &reader : readers.all)
        if (reader->owner != nullptr) kernel::thread_set_priority(reader->owner, 31 - priority);
}

} // namespace logger

using namespace logger;

log_reader *logger_attach(int levels) {
    if (!is_initialised()) {
        log_printf(LOG_DEBUG, "LOGGER: Cannot attach to logger until it is initialised\n");
        return nullptr;
    }
    std::shared_ptr<log_reader> reader(new (std::nothrow) log_reader(levels));
    log_reader *const handle = reader.get();
    if (handle == nullptr) {
        log_printf(LOG_DEBUG, "LOGGER: Could not allocate space for logger pipe\n");
        return nullptr;
    }
    {
        std::lock_guard hold(readers.lock);
        readers.all.push_back(std::move(reader));
    }
    // Brings the backlog at once, not with the next message.
    wake_handler();
    return handle;
}

int logger_detach(log_reader *reader) {
    // Off the list before anything of it goes: the handler may be writing to it.
    std::lock_guard hold(readers.lock);
    const auto found = std::ranges::find(readers.all, reader, &std::shared_ptr<log_reader>::get);
    if (found == readers.all.end()) {
        log_printf(LOG_DEBUG, "LOGGER: Bad pointer passed to detach\n");
        return -1;
    }
    (*found)->is_detached = true;
    (*found)->arrived.set(1);
    // Drops the list's share only; a call still under way keeps the reader and ends by the flag
    // set above.
    readers.all.erase(found);
    return 0;
}

int logger_read(log_reader *reader, void *buffer, std::size_t length) {
    // A detached reader ends the loop before take, even with text left in its ring.
    for (reading call(reader); call; call.wait()) {
        const int count = call.take(buffer, length);
        // Without the test for 0 a read of no bytes would wait, though it can never get any.
        if (count > 0 || length == 0) return count;
    }
    return -1;
}

int logger_try_read(log_reader *reader, void *buffer, std::size_t length) {
    reading call(reader);
    return call ? call.take(buffer, length) : -1;
}
