// What programs print. The pipe keeps the newest 32 KiB for whoever opens a console.
#include "basic/console/internal.h"
#include "basic/processes/interpreter.h"
#include "basic/processes/interpreter_state.h"
#include "fs/posix/posix.h"
#include "platform/kernel/kernel.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <array>

namespace {

std::FILE *output = nullptr;
int pipe_fd = -1;
bool is_read = true; // whoever has a console open takes what comes

void nap() {
    const bas_pause pause;
    constexpr int nap_ms = 10;
    const auto sleep = [] {
        kernel::thread_sleep(nap_ms);
        return true;
    };
    kernel::leave_later(sleep, false);
}

// Somebody who types LIST gets it whole, as long as his console takes it. A program waits for
// nobody.
void send(const char *text, std::size_t length) {
    constexpr int patience = 100;
    for (int naps = 0; posix::write(pipe_fd, text, length) <= 0; ++naps) {
        is_read = is_read && naps < patience;
        if (is_read && console_has_readers() && (bas_process_now() < 0 || !bas_is_running())) {
            nap();
            continue;
        }
        std::array<char, 4096> oldest;
        if (posix::read(pipe_fd, oldest.data(), oldest.size()) <= 0) return;
    }
}

ssize_t write_output(void *, const char *text, std::size_t length) {
    constexpr std::size_t portion = 4096;
    for (std::size_t done = 0; done < length; done += portion)
        send(text + done, std::min(portion, length - done));
    return static_cast<ssize_t>(length);
}

} // namespace

void console_open_output() {
    pipe_fd = posix::open(console_output_pipe, posix::RDWR);
    cookie_io_functions_t functions{};
    functions.write = write_output;
    output = fopencookie(nullptr, "w", functions);
    std::setvbuf(output, nullptr, _IOLBF, BUFSIZ);
}

void console_output_is_read() {
    is_read = true;
}

std::FILE *bas_output() {
    return output != nullptr ? output : OS_THREAD_STDOUT_GET();
}
