#include "runtime/terminal/terminal.h"

#include "runtime/interrupts/interrupts.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <array>
#include <cstdarg>
#include <cstdio>
#include <string>
#include <string_view>
#include <utility>

#include <poll.h>

namespace {

constexpr std::size_t line_columns = 76;
constexpr int shortest_nap_ms = 10;
constexpr int longest_nap_ms = 200;
// A prompt that nobody answers gives up, as a session without input does.
constexpr std::uint32_t patience_ms = 900'000;

struct sequence {
    unsigned bit;
    const char *text;
};
constexpr std::array common_sequences{
    sequence{VT_BOLD, "\x1b[1m"},      sequence{VT_DIM, "\x1b[2m"},
    sequence{VT_UNDERLINE, "\x1b[4m"}, sequence{VT_BLINK, "\x1b[5m"},
    sequence{VT_REVERSE, "\x1b[7m"},   sequence{VT_HIDDEN, "\x1b[8m"},
};

std::string sequences(unsigned attributes) {
    std::string text;
    for (const sequence &each : common_sequences)
        if ((attributes & each.bit) != 0) text += each.text;
    return text;
}

std::FILE *output() {
    std::FILE *stream = OS_THREAD_STDOUT_GET();
    return stream != nullptr ? stream : stderr;
}

} // namespace

void vt_set_attributes(unsigned attributes) {
    std::string text = attributes == 0 ? "\x1b[0m" : sequences(attributes);
    if ((attributes & (VT_DOUBLE_WIDTH | VT_DOUBLE_HEIGHT)) != 0) text += "\x1b#6";
    if ((attributes & VT_SINGLE_WIDTH) != 0) text += "\x1b#5";
    std::fputs(text.c_str(), output());
}

void vt_goto(std::uint16_t column, std::uint16_t row) {
    std::fprintf(output(), "\x1b[%d;%dH", row, column);
}

int vt_printf(unsigned attributes, const char *format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    const std::string text = str_vprintf(format, arguments);
    va_end(arguments);
    std::string before = attributes == 0 ? "\x1b[0m" : sequences(attributes);
    if ((attributes & VT_DOUBLE_WIDTH) != 0) before += "\x1b#6";
    const auto write = [&](const char *half) {
        std::fprintf(output(), "%s%s%s\x1b[0m", before.c_str(), half, text.c_str());
    };
    if ((attributes & VT_DOUBLE_HEIGHT) != 0) {
        write("\x1b#3");
        write("\x1b#4");
    } else if ((attributes & VT_SECOND_HALVES) != 0) {
        write("\x1b#:");
        write("\x1b#;");
    } else {
        write("");
    }
    return static_cast<int>(text.size());
}

int tn_printf(const char *format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    const int length = std::vfprintf(output(), format, arguments);
    va_end(arguments);
    return length;
}

void vt_clear_line() {
    std::fputs("\x1b[2K", output());
}
void vt_clear_screen() {
    std::fputs("\x1b[2J", output());
}
void vt_newline() {
    std::fputs("\r\n", output());
}
void vt_puts(const char *text) {
    std::fputs(text, output());
    std::fflush(output());
}

bool tn_output_lost() {
    return std::ferror(output()) != 0;
}

namespace {

thread_local std::string typed_ahead;
thread_local std::function<bool()> operator_is_over;

int read_key() {
    if (operator_is_over && operator_is_over()) {
        typed_ahead.clear();
        return tn_gone;
    }
    std::FILE *input = OS_THREAD_STDIN_GET();
    if (input == nullptr) return tn_gone;
    std::clearerr(input);
    os_error() = 0;
    const int key = std::fgetc(input);
    if (key != EOF) return key;
    return os_error() == OS_EPIPE ? tn_gone : tn_nothing;
}

// What a telnet client says of its options: their numbers aren't keys.
bool ends_with_option(std::string_view typed) {
    constexpr char iac = '\xff';
    constexpr std::uint8_t will = 251;
    return typed.size() >= 3 && typed[typed.size() - 3] == iac &&
           static_cast<std::uint8_t>(typed[typed.size() - 2]) >= will &&
           typed[typed.size() - 2] != iac;
}

} // namespace

tn_operator::tn_operator(std::function<bool()> is_over) {
    operator_is_over = std::move(is_over);
}

tn_operator::~tn_operator() {
    operator_is_over = nullptr;
}

int tn_getc() {
    if (typed_ahead.empty()) return read_key();
    const auto key = static_cast<unsigned char>(typed_ahead.front());
    typed_ahead.erase(0, 1);
    return key;
}

int tn_look() {
    constexpr std::size_t most_typed_ahead = 64 * 1024;       // a whole script may be behind
    constexpr std::string_view telnet_interrupt = "\xff\xf4"; // what a telnet client makes of it
    for (;;) {
        const int key = read_key();
        if (key < 0) return key;
        typed_ahead += static_cast<char>(key);
        if ((key == tn_stop && !ends_with_option(typed_ahead)) ||
            typed_ahead.ends_with(telnet_interrupt)) {
            typed_ahead.clear();
            return tn_stop;
        }
        if (typed_ahead.size() > most_typed_ahead) typed_ahead.pop_back();
    }
}

void tn_wait_input(int socket, int ms) {
    if (socket < 0) {
        timer_sleep_ticks(ms);
        return;
    }
    kernel::outside_kernel waiting;
    pollfd input{socket, POLLIN, 0};
    poll(&input, 1, ms);
}

namespace {

constexpr int key_up = 256, key_down = 257;

// Keys without a character come as ESC, "[" or "O", and a letter.
class special_keys {
  public:
    // The key, or 0 while it isn't over and for those that mean nothing here.
    int read(int key) {
        constexpr int escape = 27;
        const int before = std::exchange(seen_, key == escape ? 1 : 0);
        if (key == escape) return 0;
        const bool is_number = key >= '0' && key < '@';
        if (before == 1 ? key == '[' || key == 'O' : before == 2 && is_number) {
            seen_ = 2;
            return 0;
        }
        if (before != 2 || key < '@') return key;
        return key == 'A' ? key_up : key == 'B' ? key_down : 0;
    }

  private:
    int seen_ = 0; // how much of one
};

enum class answer { text, secret, command };

int ask(const char *prompt, char *line, std::size_t size, answer wanted) {
    const bool is_secret = wanted == answer::secret;
    const bool edits_prompt = line == prompt;
    const std::string shown = edits_prompt ? "" : prompt;
    std::string text = edits_prompt ? prompt : "";
    const std::size_t columns =
        edits_prompt ? line_columns : line_columns - std::min(shown.size(), line_columns - 1);
    const std::size_t limit = std::min(columns, size - 1);
    vt_puts(prompt);

    const auto finish = [&](int result) {
        std::snprintf(line, size, "%s", text.c_str());
        return result;
    };
    const auto redraw = [&] {
        vt_clear_line();
        vt_puts(("\r" + shown + (is_secret ? std::string(text.size(), '*') : text)).c_str());
    };
    const auto recall = [&](const char *other) {
        if (other == nullptr) return;
        text = std::string(other).substr(0, limit);
        redraw();
    };
    const std::uint32_t deadline = timer_deadline(patience_ms);
    int nap = shortest_nap_ms;
    special_keys special;
    for (;;) {
        int key = tn_getc();
        if (key < 0) {
            if (key == tn_gone || timer_deadline_passed(deadline)) return finish(-1);
            timer_sleep_ticks(nap);
            nap = std::min(nap + 1, longest_nap_ms);
            continue;
        }
        nap = shortest_nap_ms;
        key = special.read(key);
        switch (key) {
        case '\0': break;
        case key_up:
            if (wanted == answer::command) recall(history_previous());
            break;
        case key_down:
            if (wanted == answer::command) recall(history_next());
            break;
        case 249: return finish(1);
        case 248: return finish(2);
        case '\r':
        case '\n':
            if (text.empty()) break;
            vt_puts("\r\n");
            return finish(0);
        case '\b':
        case 127:
            if (!text.empty()) text.pop_back();
            redraw();
            break;
        default:
            if (text.size() == limit) text.pop_back();
            text += static_cast<char>(key);
            std::fputc(is_secret ? '*' : key, output());
            std::fflush(output());
        }
    }
}

} // namespace

int tn_prompt_line(const char *prompt, char *line, std::size_t size) {
    return ask(prompt, line, size, answer::text);
}

int tn_prompt_command(const char *prompt, char *line, std::size_t size) {
    return ask(prompt, line, size, answer::command);
}

int tn_prompt_secret(const char *prompt, char *line, std::size_t size) {
    return ask(prompt, line, size, answer::secret);
}

tn_answer tn_ask(const char *question) {
    std::array<char, 80> answer{};
    if (tn_prompt_line(question, answer.data(), answer.size()) < 0) return tn_answer::nobody;
    return answer[0] == 'y' || answer[0] == 'Y' ? tn_answer::yes : tn_answer::no;
}

// ---------------------------------------------------------------- history

namespace {

constexpr std::size_t history_lines = 10;

thread_local struct {
    std::array<std::array<char, 80>, history_lines> lines{};
    std::size_t count = 0;
    std::size_t next = 0;     // the line that is filled next
    std::size_t position = 0; // while browsing; `count` behind the newest
} history;

const char *history_at_position() {
    return history
        .lines[(history.next + history_lines - history.count + history.position) % history_lines]
        .data();
}

} // namespace

void history_add(const char *line) {
    auto &entry = history.lines[history.next];
    std::snprintf(entry.data(), entry.size(), "%s", line);
    history.next = (history.next + 1) % history_lines;
    history.count = std::min(history.count + 1, history_lines);
    history.position = history.count;
}

const char *history_previous() {
    if (history.position == 0) return nullptr;
    --history.position;
    return history_at_position();
}

const char *history_next() {
    if (history.position + 1 >= history.count) return nullptr;
    ++history.position;
    return history_at_position();
}
