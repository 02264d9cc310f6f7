#include "platform/kernel/process.h"

#include <array>
#include <atomic>
#include <csignal>
#include <cstddef>
#include <cstdlib>
#include <cstring>

#include <linux/close_range.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace kernel {

namespace {

char **arguments = nullptr;
void (*last_words_hook)(int, std::uintptr_t) = nullptr;
std::atomic<void (*)()> leave_hook{nullptr};

constexpr std::array fatal_signals{SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGABRT};
constexpr std::array ending_signals{SIGINT, SIGTERM, SIGHUP, SIGQUIT};

void leave() {
    if (auto *put_back = leave_hook.exchange(nullptr)) put_back();
}

void on_ending_signal(int signal) {
    leave();
    std::signal(signal, SIG_DFL);
    std::raise(signal);
}

std::size_t append(char *line, std::size_t at, const char *text) {
    const std::size_t length = std::strlen(text);
    std::memcpy(line + at, text, length);
    return at + length;
}

std::size_t append_hex(char *line, std::size_t at, std::uintptr_t value) {
    for (int shift = 8 * sizeof value - 4; shift >= 0; shift -= 4)
        line[at++] = "0123456789ABCDEF"[(value >> shift) & 15];
    return at;
}

void on_fatal_signal(int signal, siginfo_t *info, void *) {
    // A second fault, in here, ends the process the ordinary way.
    for (const int each : fatal_signals) std::signal(each, SIG_DFL);
    const auto address = reinterpret_cast<std::uintptr_t>(info->si_addr);
    std::array<char, 128> line{};
    std::size_t length = append(line.data(), 0, "Except: signal 0x");
    length = append_hex(line.data(), length, static_cast<std::uintptr_t>(signal));
    length = append(line.data(), length, " at 0x");
    length = append_hex(line.data(), length, address);
    length = append(line.data(), length, ", restarting\r\n");
    [[maybe_unused]] const auto written = write(STDERR_FILENO, line.data(), length);
    if (last_words_hook != nullptr) last_words_hook(signal, address);
    process_restart();
}

} // namespace

void process_remember(int, char **argv) {
    arguments = argv;
    std::signal(SIGPIPE, SIG_IGN);
}

void process_on_leave(void (*put_back)()) {
    leave_hook = put_back;
    std::atexit(leave);
    for (const int each : ending_signals) std::signal(each, on_ending_signal);
}

void process_restart() {
    leave();
    syscall(SYS_close_range, STDERR_FILENO + 1, ~0U, CLOSE_RANGE_CLOEXEC);
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
    if (arguments != nullptr) execv("/proc/self/exe", arguments);
    _exit(1);
}

void process_guard(void (*last_words)(int, std::uintptr_t)) {
    last_words_hook = last_words;
    struct sigaction action {};
    action.sa_sigaction = on_fatal_signal;
    action.sa_flags = SA_SIGINFO | SA_RESETHAND;
    for (const int each : fatal_signals) sigaction(each, &action, nullptr);
}

} // namespace kernel
