/*
 * Ends the process, restarts it and reports its crashes. An ending signal runs the leave hook and
 * is then raised again with its default action; a fatal one writes a line, calls the last-words
 * hook and replaces the process by exec. Both ways pass through `leave`, which takes the hook out
 * before running it. The hooks and arguments are file-level variables that have to be set at
 * start-up, before a signal needs them. What runs in a handler keeps to fixed buffers and direct
 * system calls.
 */
#include "platform/kernel/process.h"

#include "platform/kernel/internal.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <csignal>
#include <cstddef>
#include <cstdlib>
#include <vector>

#include <linux/close_range.h>
#include <malloc.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <ucontext.h>
#include <unistd.h>

namespace kernel {

namespace {

// Main's own array, not a copy. While it is null a restart ends the process with status 1 instead.
char **arguments = nullptr;
void (*last_words_hook)(int, std::uintptr_t) = nullptr;
std::atomic<void (*)()> leave_hook{nullptr};

constexpr std::array fatal_signals{SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGABRT};
constexpr std::array ending_signals{SIGINT, SIGTERM, SIGHUP, SIGQUIT};

std::atomic<bool> needs_every_thread{false};

// SIGQUIT is left out, so it isn't held back and still ends the process at once.
sigset_t orderly_signals() {
    sigset_t set;
    sigemptyset(&set);
    for (const int each : {SIGINT, SIGTERM, SIGHUP}) sigaddset(&set, each);
    return set;
}

void leave() {
    // The exchange lets one caller have the hook, so it isn't run twice when a signal arrives
    // during an ordinary exit.
    if (auto *put_back = leave_hook.exchange(nullptr)) put_back();
}

void on_ending_signal(int signal) {
    leave();
    // With the default action back, the raised signal ends the process, and the parent sees which
    // signal it was. Inside the handler the signal is blocked, so it strikes on return.
    std::signal(signal, SIG_DFL);
    std::raise(signal);
}

// What the unit's processor calls its exceptions.
enum class fault : char { undefined = '1', software = '2', code_fetch = '3', data = '4' };

struct processor_state {
    std::uintptr_t pc = 0;
    std::uintptr_t lr = 0;
    std::uintptr_t sp = 0;
    std::uintptr_t fp = 0;
};

processor_state interrupted_state(const void *context) {
    const mcontext_t &state = static_cast<const ucontext_t *>(context)->uc_mcontext;
#if defined(__x86_64__)
    const auto at = [&](int index) { return static_cast<std::uintptr_t>(state.gregs[index]); };
    // This processor keeps return addresses on the stack and has no link register, so `lr` stays
    // 0.
    return {.pc = at(REG_RIP), .sp = at(REG_RSP), .fp = at(REG_RBP)};
#elif defined(__aarch64__)
    return {.pc = state.pc, .lr = state.regs[30], .sp = state.sp, .fp = state.regs[29]};
#else
    (void)state;
    return {};
#endif
}

fault kind_of(int signal, std::uintptr_t address, std::uintptr_t pc) {
    switch (signal) {
    case SIGSEGV:
    // A fault address equal to the program counter means that fetching the instruction failed: a
    // call through a null pointer gives 0 for both. A store to 0x1000 from ordinary code differs
    // and counts as data.
    case SIGBUS: return address == pc ? fault::code_fetch : fault::data;
    case SIGABRT: return fault::software;
    default: return fault::undefined;
    }
}

// Text put together by signal-safe means.
class safe_line {
  public:
    // What doesn't fit into the 512 characters is dropped, so a long thread name can't overrun the
    // buffer.
    safe_line &operator<<(const char *text) {
        while (*text != '\0' && length_ < text_.size()) text_[length_++] = *text++;
        return *this;
    }
    safe_line &operator<<(char character) { return *this << std::array{character, '\0'}.data(); }
    // Writes hexadecimal without prefix or leading zeros, filling the digits from the back: 0x1000
    // gives "1000". The loop runs once before its test, so 0 gives "0".
    safe_line &operator<<(std::uintptr_t value) {
        std::array<char, 2 * sizeof value + 1> digits{};
        std::size_t first = digits.size() - 1;
        do digits[--first] = "0123456789ABCDEF"[value & 15];
        while ((value >>= 4) != 0);
        return *this << &digits[first];
    }
    void write_out() const {
        [[maybe_unused]] const auto written = write(STDERR_FILENO, text_.data(), length_);
    }

  private:
    std::array<char, 512> text_{};
    std::size_t length_ = 0;
};

void on_fatal_signal(int signal, siginfo_t *info, void *context) {
    // A second fault, in here, ends the process the ordinary way.
    for (const int each : fatal_signals) std::signal(each, SIG_DFL);
    const auto address = reinterpret_cast<std::uintptr_t>(info->si_addr);
    const processor_state at = interrupted_state(context);
    const fault kind = kind_of(signal, address, at.pc);
    const thread *self = thread_self();
    const std::uintptr_t none = 0; // there is no supervisor mode to tell of
    safe_line line;
    line << "Except: " << static_cast<char>(kind)
         << (kind == fault::code_fetch ? "(bad code addr)"
             : kind == fault::data     ? "(bad data addr)"
                                       : "")
         << " pc=" << at.pc << ",lr=" << at.lr << ",sp=" << at.sp << ",fp=" << at.fp
         << " except_addr=" << address << ",svc_lr=" << none << ",svc_sp=" << none << " ("
         << (self != nullptr ? self->name.c_str() : "No thread") << ")\n";
    // Written before the hook runs, so the line is out even when the hook itself faults.
    line.write_out();
    if (last_words_hook != nullptr) last_words_hook(signal, address);
    process_restart();
}

} // namespace

void provide_fault_stack() {
#if !defined(__SANITIZE_ADDRESS__) // which brings its own
    // An alternate stack belongs to one thread, hence `thread_local` and a call from each thread.
    // After a stack overflow the ordinary stack has no room for the handler's frame, and the crash
    // would go unreported.
    thread_local std::array<std::byte, 16 * 1024> space;
    stack_t stack{};
    stack.ss_sp = space.data();
    stack.ss_size = space.size();
    sigaltstack(&stack, nullptr);
#endif
}

void process_remember(int, char **argv) {
    arguments = argv;
    std::signal(SIGPIPE, SIG_IGN);
}

void process_on_leave(void (*put_back)()) {
    leave_hook = put_back;
    // Covers an ordinary exit. Exec and `_exit` skip such functions, so `process_restart` calls
    // `leave` itself.
    std::atexit(leave);
    for (const int each : ending_signals) std::signal(each, on_ending_signal);
}

void process_hold_ending() {
    const sigset_t held = orderly_signals();
    // Threads inherit the mask of their creator. One started earlier would have the signals
    // unblocked and take them itself.
    pthread_sigmask(SIG_BLOCK, &held, nullptr);
}

int process_wait_for_end() {
    const sigset_t held = orderly_signals();
    int signal = 0;
    while (sigwait(&held, &signal) != 0) {
    }
    // Until here a second signal would stay pending. Unblocked, it meets its handler or default
    // action at once.
    pthread_sigmask(SIG_UNBLOCK, &held, nullptr);
    return signal;
}

void process_ask_to_end() {
    // Sent to the process, not to the calling thread, so that the thread in `sigwait` can take it.
    kill(getpid(), SIGTERM);
}

void process_end(int signal) {
    on_ending_signal(signal);
    // Reached only when the raise didn't end the process, for instance because the signal is
    // blocked.
    _exit(1);
}

void process_need_threads(bool every_one) {
    needs_every_thread = every_one;
}

void thread_is_missing(const char *name) {
    if (!needs_every_thread) return;
    safe_line line;
    line << "karto: no thread for " << name << ", starting again\n";
    line.write_out();
    // A second's pause keeps a shortage that lasts from turning into a tight loop of restarts.
    constexpr timespec moment{1, 0};
    nanosleep(&moment, nullptr);
    process_restart();
}

void process_trim_memory() {
    malloc_trim(0);
}

std::size_t process_stack_used(std::uintptr_t stack_base, std::size_t stack_size) {
    constexpr std::size_t page = 4096;
    constexpr std::size_t beside = 8 * page; // a neighbour's: the base isn't known exactly
    // With base 0x100100 and 256 KiB, `begin` is 0x108000 and `end` 0x140000, which makes 56
    // pages. If 3 of them are resident, the answer is 12,288 bytes.
    const std::uintptr_t begin = (stack_base + beside) & ~(page - 1);
    const std::uintptr_t end = (stack_base + stack_size) & ~(page - 1);
    if (stack_size == 0 || end <= begin) return 0;
    std::vector<unsigned char> pages((end - begin) / page);
    if (mincore(reinterpret_cast<void *>(begin), end - begin, pages.data()) != 0) return 0;
    return page * static_cast<std::size_t>(
                      std::ranges::count_if(pages, [](unsigned char each) { return each & 1; }));
}

void process_restart() {
    leave();
    // Marks the descriptors above standard error to close at the exec instead of closing them now:
    // other threads run until then and may still use theirs.
    syscall(SYS_close_range, STDERR_FILENO + 1, ~0U, CLOSE_RANGE_CLOEXEC);
    sigset_t none;
    sigemptyset(&none);
    // The signal mask survives an exec. Coming from a handler, the fatal signal is blocked, and
    // the new process would start with it blocked.
    sigprocmask(SIG_SETMASK, &none, nullptr);
    if (arguments != nullptr) execv("/proc/self/exe", arguments);
    _exit(1);
}

void process_guard(void (*last_words)(int, std::uintptr_t)) {
    last_words_hook = last_words;
    provide_fault_stack();
    struct sigaction action {};
    action.sa_sigaction = on_fatal_signal;
    // SA_ONSTACK puts the handler on the stack from `provide_fault_stack`. The actions hold for
    // the whole process, that stack only for the thread that set it up.
    action.sa_flags = SA_SIGINFO | SA_RESETHAND | SA_ONSTACK;
    for (const int each : fatal_signals) sigaction(each, &action, nullptr);
}

} // namespace kernel
