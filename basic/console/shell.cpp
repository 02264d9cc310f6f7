// The prompt on an operator's console.
#include "basic/console/internal.h"
#include "basic/processes/interpreter.h"
#include "fs/posix/descriptor.h"
#include "runtime/logger/logger.h"
#include "runtime/terminal/terminal.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <string>
#include <utility>

namespace {

std::atomic<int> readers{0};

struct reader {
    reader() { ++readers; }
    ~reader() { --readers; }
    reader(const reader &) = delete;
    reader &operator=(const reader &) = delete;
};

std::string read_all(const posix::descriptor &pipe) {
    std::string text;
    std::array<char, 4096> portion;
    int count = 0;
    while ((count = posix::read(pipe.fd(), portion.data(), portion.size())) > 0)
        text.append(portion.data(), static_cast<std::size_t>(count));
    return text;
}

void show(std::string_view text) {
    std::string lines;
    for (const char each : text)
        if (each != '\r' && each != '\0') lines += each == '\n' ? "\r\n" : std::string(1, each);
    if (!lines.empty()) vt_puts(lines.c_str());
}

// The end of what was printed while nobody looked.
void show_last(std::string text) {
    constexpr std::size_t most = 2000;
    if (text.size() > most) text.erase(0, text.find('\n', text.size() - most) + 1);
    show(text);
}

// Keys of the operator as the interpreter takes them: Enter is one line feed, whatever his terminal
// makes of it, and what his telnet client says of its options isn't for it.
class keyboard {
  public:
    // Nothing for what isn't a key.
    std::string translate(int key) {
        constexpr int iac = 255, first_verb = 251;
        const state before = std::exchange(state_, state::keys);
        if (before == state::option) return "";
        if (before == state::command) {
            if (key >= first_verb && key != iac) state_ = state::option;
            return "";
        }
        if (key == iac) state_ = state::command;
        const int last = std::exchange(last_, key);
        if (key == iac || key == '\0' || (key == '\n' && last == '\r')) return "";
        return std::string(1, key == '\r' ? '\n' : static_cast<char>(key));
    }

  private:
    enum class state { keys, command, option };
    state state_ = state::keys;
    int last_ = 0;
};

void converse(int socket, const posix::descriptor &output, const posix::descriptor &input) {
    constexpr int end_of_text = 4; // Ctrl-D
    constexpr int shortest_nap_ms = 10, longest_nap_ms = 200;
    keyboard keys;
    std::string typed;
    for (int nap = shortest_nap_ms;; nap = std::min(nap + 1, longest_nap_ms)) {
        if (const std::string printed = read_all(output); !printed.empty()) {
            show(printed);
            nap = shortest_nap_ms;
        }
        int key = tn_nothing;
        while (typed.size() < 1024 && (key = tn_getc()) >= 0) {
            if (key == end_of_text) break;
            typed += keys.translate(key);
        }
        // A full pipe takes nothing: the interpreter is busy.
        if (!typed.empty() && posix::write(input.fd(), typed.data(), typed.size()) > 0) {
            typed.clear();
            bas_wake();
            nap = shortest_nap_ms;
        }
        if (key == end_of_text || key == tn_gone) return;
        if (typed.empty())
            tn_wait_input(socket, nap);
        else
            kernel::thread_sleep(shortest_nap_ms);
    }
}

} // namespace

bool console_has_readers() {
    return readers > 0;
}

void bas_shell(int socket) {
    const posix::descriptor output(console_output_pipe, posix::RDONLY);
    const posix::descriptor input(console_input_pipe, posix::WRONLY);
    if (!output) log_printf(LOG_DEBUG, "failed to open ZUdadu output pipe\n");
    if (!input) log_printf(LOG_DEBUG, "failed to open ZUdadu input pipe\n");
    if (!output || !input) return;
    vt_puts(">>>>>ZUdadu Command Interpreter<<<<<<<<\r\n"
            "\rBASIC Interpreter/Shell, version 4.67\r\n");
    const reader here;
    show_last(read_all(output));
    {
        const bas_guard hold;
        console_greet();
    }
    converse(socket, output, input);
    log_printf(LOG_DEBUG, "BASIC: exit ZUdadu IO function\n");
}
