#include "basic/console/console.h"

#include "basic/console/internal.h"
#include "basic/lines/program.h"
#include "basic/lines/scan.h"
#include "basic/printing/printing.h"
#include "basic/processes/interpreter.h"
#include "basic/processes/processes.h"
#include "basic/processes/scheduler.h"
#include "fs/posix/posix.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <array>
#include <optional>
#include <string>
#include <utility>

namespace {

int input = -1;
std::string typed_ahead;           // beyond the line that was taken
std::optional<std::size_t> latest; // where in it begins what was entered after the last pause
std::int64_t entered_at = 0;
std::string line;   // while it is typed
std::string prompt; // that stands before it

// Prompts and what is typed are for somebody who looks.
void print(std::string_view text) {
    if (console_has_readers()) std::fwrite(text.data(), 1, text.size(), bas_output());
}

// A program that begins or ends changes the prompt. What was typed stays.
void show_prompt(const char *wanted) {
    if (prompt == wanted) return;
    if (!prompt.empty()) print("\n");
    prompt = wanted;
    print(prompt + line);
    std::fflush(bas_output());
}

void read_typed() {
    constexpr std::size_t most = 65536;
    if (typed_ahead.size() >= most) return; // the pipe keeps the rest
    std::array<char, 4096> text;
    const int count = posix::read(input, text.data(), text.size());
    if (count <= 0) return;
    const std::string_view came(text.data(), static_cast<std::size_t>(count));
    if (came.find('\n') != std::string_view::npos) {
        constexpr std::int64_t pause_ms = 500; // what is pasted comes faster
        const std::int64_t now = kernel::now_ms();
        if (now - entered_at >= pause_ms) latest = typed_ahead.rfind('\n') + 1;
        entered_at = now;
    }
    typed_ahead += came;
}

void drop_typed(std::size_t count) {
    typed_ahead.erase(0, count);
    if (latest) latest = *latest >= count ? std::optional(*latest - count) : std::nullopt;
}

// False at the end of the line.
bool take(char key) {
    constexpr char erase_line = 24; // Ctrl-X
    constexpr std::string_view rub_out = "\b \b";
    switch (key) {
    case '\n': print("\n"); return false;
    case '\r':
    case '\0': return true;
    case erase_line:
        for (; !line.empty(); line.pop_back()) print(rub_out);
        return true;
    case '\b':
    case 127:
        if (line.empty()) return true;
        line.pop_back();
        print(rub_out);
        return true;
    default:
        if (line.size() == bas_longest_line) return true;
        line += key;
        print({&key, 1});
        return true;
    }
}

std::optional<std::string> take_line() {
    read_typed();
    if (typed_ahead.empty()) return std::nullopt;
    const auto end = std::find_if_not(typed_ahead.begin(), typed_ahead.end(), take);
    const bool is_whole = end != typed_ahead.end();
    drop_typed(static_cast<std::size_t>(end - typed_ahead.begin()) + (is_whole ? 1 : 0));
    std::fflush(bas_output());
    if (!is_whole) return std::nullopt;
    prn_console().column = 1;
    prompt.clear();
    return std::exchange(line, {});
}

// What is typed is an answer.
bool is_asking() {
    return std::ranges::any_of(proc_all(), [](const auto &each) {
        return each->in_use && each->wait.state == BAS_WAITS_CONSOLE;
    });
}

// A typed command that isn't over, unless it went into the program.
bool is_command_running() {
    const bas_process &typed = *proc_find(-1);
    return typed.in_use && (typed.place.line == nullptr || typed.place.line->number < 0);
}

// An END that was pasted behind other commands is the last of them. Whoever enters it after a pause
// means the command that runs.
bool is_end_entered() {
    if (!latest) return false;
    const std::string_view entered = std::string_view(typed_ahead).substr(*latest);
    const std::size_t end = entered.find('\n');
    return end != std::string_view::npos && str_upper(str_trim(entered.substr(0, end))) == "END";
}

// What is typed waits for the end of a command, so that one pasted behind it doesn't cut it off.
// Only END does, and takes the place of what waits before it.
bool has_to_wait() {
    if (!is_command_running()) return false;
    read_typed();
    if (!is_end_entered()) return true;
    drop_typed(*latest);
    return false;
}

} // namespace

void console_open() {
    input = posix::open(console_input_pipe, posix::RDONLY);
    if (input < 0) log_printf(LOG_DEBUG, "BASIC: failed to open stdin in ZUdadu\n");
    console_open_output();
}

bool console_look() {
    if (is_asking() || has_to_wait()) return false;
    for (;;) {
        show_prompt(bas_is_running() ? "}}" : ">>");
        const std::optional<std::string> typed = take_line();
        if (!typed) return false;
        if (line_is_numbered(*typed)) {
            line_add(*typed);
            program_lines_typed();
            continue;
        }
        if (str_upper(*typed) == "RUN") program_forget_errors();
        program_type(*typed);
        return true;
    }
}

void console_greet() {
    prompt.clear();
    console_output_is_read();
}

void bas_console_ask(bas_process &process, std::function<void(std::string_view line)> take_answer) {
    bas_process_wait(process,
                     {.state = BAS_WAITS_CONSOLE,
                      .is_over =
                          [take_answer = std::move(take_answer)] {
                              std::optional<std::string> answer = take_line();
                              if (!answer && console_has_readers()) return false;
                              take_answer(answer.value_or(""));
                              return true;
                          }},
                     true);
}
