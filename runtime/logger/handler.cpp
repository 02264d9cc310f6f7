// The thread "LoggerHandler": from the pipes to the output device, the backlogs and the readers.
#include "runtime/logger/internal.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"

#include <atomic>
#include <string>

namespace logger {

namespace {

constexpr std::size_t longest_line = 190;
constexpr std::size_t longest_device_name = 64;

os_thread_record handler_thread;

kernel::semaphore work{0};
std::atomic<bool> work_is_announced{false};

// ---------------------------------------------------------------- the output device

std::atomic<bool> output_is_on{false};
std::atomic<bool> output_was_on{false};
kernel::semaphore output_first_on{0};

struct {
    std::mutex lock;
    std::string device;
    bool is_new = false;
    // Until the file layer is there: "/tool/nil".
    log_device_calls calls{
        [](const char *) { return 0; },
        [](int, const void *, std::size_t size) { return static_cast<int>(size); }, [](int) {}};
} choice;

class output_device {
  public:
    void follow_choice() {
        std::string name;
        const log_device_calls old_calls = calls_;
        {
            std::lock_guard hold(choice.lock);
            const bool try_again = handle_ < 0 && output_is_on;
            if (!choice.is_new && !try_again) return;
            choice.is_new = false;
            name = choice.device;
            calls_ = choice.calls;
        }
        if (handle_ >= 0) old_calls.close(handle_);
        handle_ = calls_.open(name.c_str());
        if (handle_ >= 0) return;
        output_is_on = false;
        log_printf(LOG_ERROR, "LOGGER: Error opening %s (%d)\n", name.c_str(), os_error());
    }

    void write(std::string_view line) const {
        if (output_is_on && handle_ >= 0) calls_.write(handle_, line.data(), line.size());
    }

  private:
    log_device_calls calls_{};
    int handle_ = -1;
};

// ---------------------------------------------------------------- lines

// Takes text apart into lines that end in "\r\n" and hold nothing unprintable. A long line comes in
// pieces.
class line_cutter {
  public:
    explicit line_cutter(std::string_view text) : rest_(text) {}

    // Empty when there is nothing left. Valid until the next call.
    std::string_view next() {
        std::size_t size = 0;
        while (!rest_.empty() && size < longest_line) {
            const char character = rest_.front();
            rest_.remove_prefix(1);
            if (character == '\n' && last_ != '\r') line_[size++] = '\r';
            line_[size++] = last_ = shown(character);
            if (character == '\n') break;
        }
        return {line_.data(), size};
    }

  private:
    static char shown(char character) {
        constexpr std::string_view kept("\r\n\t\0", 4);
        const bool printable = character >= 32 && character <= 126;
        return printable || kept.find(character) != kept.npos ? character : '.';
    }

    std::string_view rest_;
    std::array<char, longest_line + 2> line_{};
    char last_ = 0;
};

// ---------------------------------------------------------------- the thread

class log_handler {
  public:
    // False when there was nothing to read.
    bool pass() {
        bool found = false;
        serve_readers(backlogs_, 0, {});
        device_.follow_choice();
        for (log_pipe &pipe : pipes) {
            const std::size_t size = pipe.ring.take(gulp_);
            found |= size > 0;
            line_cutter lines({gulp_.data(), size});
            for (auto line = lines.next(); !line.empty(); line = lines.next())
                deliver(pipe.levels, line);
        }
        return found;
    }

  private:
    void deliver(int levels, std::string_view line) {
        device_.write(line);
        for (log_backlog &backlog : backlogs_) {
            if ((backlog.levels & levels) != 0 && !backlog.ring.append(line))
                backlog.ring.drop_to_line_start();
        }
        serve_readers(backlogs_, levels, line);
    }

    output_device device_;
    std::array<char, pipe_size> gulp_{};
    backlog_table backlogs_{{{LOG_DEBUG}, {LOG_ERROR}, {LOG_ERROR | LOG_DEBUG}, {LOG_USER}}};
};

void handler_main(std::intptr_t, void *) {
    static log_handler handler;
    output_first_on.wait();
    for (;;) {
        while (handler.pass()) kernel::thread_linger();
        // Whoever writes from now on wakes the handler again; the last pass takes what came before.
        work_is_announced = false;
        handler.pass();
        work.wait();
    }
}

} // namespace

bool start_handler() {
    return OS_THREAD_CREATE(&handler_thread, "LoggerHandler", handler_main, 0, nullptr,
                            &handler_thread, 16384, 8) == 0;
}

void set_handler_priority(int priority) {
    if (is_initialised()) os_thread_force_priority(&handler_thread, priority);
}

void wake_handler() {
    if (!work_is_announced && !work_is_announced.exchange(true)) work.post();
}

} // namespace logger

using namespace logger;

void log_set_output(const char *device) {
    const std::string_view name(device);
    std::lock_guard hold(choice.lock);
    if (name.size() > longest_device_name || stricmp(choice.device, name) == 0) return;
    choice.device = name;
    choice.is_new = true;
    wake_handler();
}

int log_enable_output(int on) {
    output_is_on = on != 0;
    if (on != 0 && !output_was_on.exchange(true)) output_first_on.post();
    wake_handler();
    return on != 0 ? 1 : 0;
}

bool log_output_is_enabled() {
    return output_is_on;
}

void log_set_device_calls(const log_device_calls &calls) {
    std::lock_guard hold(choice.lock);
    choice.calls = calls;
    choice.is_new = !choice.device.empty();
    wake_handler();
}
