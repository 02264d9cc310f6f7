// What a capture service takes for lines of 64 bytes, against reading them whole and opening,
// writing and closing the same pipe for each.
#include "cmd/datacapture/datacapture.h"

#include "board/tooldev/tooldev.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "tests/support/bench.h"
#include "tests/support/tcp_pair.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <ctime>

namespace {

constexpr const char *pipe_path = "/tool/pipe/bench";
constexpr std::size_t line_size = 64;
constexpr int lines = 500; // that a pipe holds
constexpr int rounds = 200;

double thread_seconds() {
    timespec time{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
}

void read_whole(int socket, const daemon_entry &) {
    std::array<char, line_size> line{};
    while (recv(socket, line.data(), line.size(), MSG_WAITALL) == line_size) {
        const int pipe = posix::open(pipe_path, posix::WRONLY);
        posix::write(pipe, line.data(), line.size());
        posix::close(pipe);
    }
}

double serve(const daemon_entry &entry, daemon_handler handler) {
    const std::string text = std::string(line_size - 1, 'x') + '\n';
    const int pipe = posix::open(pipe_path, posix::RDONLY);
    double taken = 0;
    for (int round = 0; round < rounds; ++round) {
        tcp_pair peer;
        for (int i = 0; i < lines; ++i) send(peer.client, text.data(), text.size(), 0);
        peer.close_client();
        const double begin = thread_seconds();
        handler(peer.server, entry);
        taken += thread_seconds() - begin;
        std::array<char, line_size * lines> all{};
        if (posix::read(pipe, all.data(), all.size()) != int{line_size * lines}) std::abort();
    }
    posix::close(pipe);
    return taken;
}

} // namespace

int main() {
    bench::use_one_core();
    kernel::start();
    kernel::thread_adopt("bench", 21);
    log_set_direct_output([](const char *, std::size_t) {});
    tool_mount();
    daemon_entry entry;
    entry.input_format = "text";
    entry.total_field_size = line_size;
    entry.persistent = true;
    entry.path1 = pipe_path;
    data_capture_prepare(entry);
    double plain = serve(entry, read_whole);
    double service = serve(entry, entry.handler);
    for (int run = 0; run < 4; ++run) {
        plain = std::min(plain, serve(entry, read_whole));
        service = std::min(service, serve(entry, entry.handler));
    }
    std::printf("a line takes %.2f us, plain %.2f us\n", service / lines / rounds * 1e6,
                plain / lines / rounds * 1e6);
    bench::at_most("data_capture_lines", service / plain, 2);
    std::fflush(nullptr);
    std::_Exit(0);
}
