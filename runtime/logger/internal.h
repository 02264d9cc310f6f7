// What the writing side, the handler thread and the readers of the logger share.
#pragma once

#include "runtime/logger/logger.h"
#include "runtime/logger/text_ring.h"

#include <array>
#include <mutex>

namespace logger {

// Writers in any context, one reader. The lock is held for a copy of one message or one gulp.
template <std::size_t capacity> class shared_ring {
  public:
    void append(std::string_view text) {
        std::lock_guard hold(lock_);
        ring_.append(text);
    }
    std::size_t take(std::span<char> out) {
        std::lock_guard hold(lock_);
        return ring_.take(out);
    }

  private:
    std::mutex lock_;
    text_ring<capacity> ring_;
};

inline constexpr std::size_t pipe_size = 32 * 1024;

struct log_pipe {
    int levels;
    shared_ring<pipe_size> ring{};
};

// In the order in which the handler empties them.
using pipe_table = std::array<log_pipe, 4>;
extern pipe_table pipes;

bool is_initialised();

// The recent lines of some levels, for a reader that comes late.
struct log_backlog {
    int levels;
    text_ring<64 * 1024> ring{};
};
using backlog_table = std::array<log_backlog, 4>;

// ---------------------------------------------------------------- the handler

// False when Linux gives no thread.
bool start_handler();
void set_handler_priority(int priority);

// Tells the handler that there is something to do. From any context; never waits.
void wake_handler();

// ---------------------------------------------------------------- readers

// New readers get the backlog that suits them; `line` is its end already. The others get the line.
void serve_readers(const backlog_table &backlogs, int levels, std::string_view line);
void set_reader_priorities(int priority);

} // namespace logger
