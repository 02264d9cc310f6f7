#include "platform/kernel/kernel.h"
#include "runtime/logger/internal.h"

#include <memory>
#include <new>
#include <vector>

struct log_reader {
    explicit log_reader(int wanted)
        : levels(wanted), wants_backlog(wanted != LOG_SYSLOG), owner(kernel::thread_self()) {}

    const int levels;
    bool wants_backlog; // under the list's lock
    kernel::thread *const owner;
    logger::shared_ring<64 * 1024> ring;
    kernel::flag_word arrived;

    void give(std::string_view text) {
        if (text.empty()) return;
        ring.append(text);
        arrived.set(1);
    }
};

namespace logger {

namespace {

struct {
    std::mutex lock;
    std::vector<std::unique_ptr<log_reader>> all;
} readers;

void give_backlog(log_reader &reader, const backlog_table &backlogs) {
    reader.wants_backlog = false;
    for (const log_backlog &backlog : backlogs) {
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
    std::unique_ptr<log_reader> reader(new (std::nothrow) log_reader(levels));
    log_reader *const handle = reader.get();
    if (handle == nullptr) {
        log_printf(LOG_DEBUG, "LOGGER: Could not allocate space for logger pipe\n");
        return nullptr;
    }
    {
        std::lock_guard hold(readers.lock);
        readers.all.push_back(std::move(reader));
    }
    wake_handler();
    return handle;
}

int logger_detach(log_reader *reader) {
    // Off the list before anything of it goes: the handler may be writing to it.
    std::lock_guard hold(readers.lock);
    if (std::erase_if(readers.all, [&](const auto &each) { return each.get() == reader; }) == 1)
        return 0;
    log_printf(LOG_DEBUG, "LOGGER: Bad pointer passed to detach\n");
    return -1;
}

int logger_read(log_reader *reader, void *buffer, std::size_t length) {
    for (;;) {
        const int count = logger_try_read(reader, buffer, length);
        if (count > 0 || length == 0) return count;
        reader->arrived.wait(1, kernel::flag_word::mode::any, true);
    }
}

int logger_try_read(log_reader *reader, void *buffer, std::size_t length) {
    return static_cast<int>(reader->ring.take({static_cast<char *>(buffer), length}));
}
