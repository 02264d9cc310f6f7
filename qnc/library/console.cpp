#include "qnc/library/console.h"

#include "net/sockets/sockets.h"
#include "qnc/library/connection.h"
#include "qnc/library/families.h"
#include "runtime/logger/logger.h"
#include "runtime/terminal/terminal.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "runtime/turn/turn.h"

#include <algorithm>
#include <cstdio>
#include <string>

namespace qnc {

namespace {

thread_local int peer = -1; // the socket of a connection
thread_local int operators = 0;

constexpr std::size_t longest_line = 1000;
constexpr int control_d = 4, backspace = 8, erase = 127;

struct console_of_run {
    std::string typed; // and not read yet
    bool has_ended = false;
    // Clients send "\r\n" or "\r\0" for Enter, also for the one that started the script.
    bool was_return = true;
    int in_vain = 0;
    char last_shown = '\0';
};

console_of_run &own(const qnc_call &call) {
    return call.belongings.get<console_of_run>();
}

[[noreturn]] void end_lost(const qnc_call &call) {
    log_printf(LOG_DEBUG, "QNCSTUB: %.*s ends, its connection is lost\n",
               static_cast<int>(call.file.size()), call.file.data());
    throw qnc_exit{};
}

void count_lost(const qnc_call &call) {
    constexpr int patience = 100;
    if (peer >= 0 && ++own(call).in_vain >= patience) end_lost(call);
}

void echo(std::string_view text) {
    std::FILE *const output = OS_THREAD_STDOUT_GET();
    if (output == nullptr) return;
    std::fwrite(text.data(), 1, text.size(), output);
    std::fflush(output);
}

// A key of an operator, however long he takes; EOF when he is gone or silent for 15 minutes. The
// debug port, which background scripts have in place of a console, gives zeros for ever.
int wait_for_key(const qnc_call &call) {
    constexpr std::uint32_t patience_ms = 900'000;
    constexpr int shortest_nap_ms = 10, longest_nap_ms = 200, most_zeros = 16;
    const std::uint32_t deadline = timer_deadline(patience_ms);
    int nap = shortest_nap_ms;
    for (int zeros = 0; zeros < most_zeros;) {
        const int key = tn_getc();
        const bool is_rest_of_enter = key == '\n' && own(call).was_return;
        if (key > 0) own(call).was_return = key == '\r';
        if (is_rest_of_enter) continue;
        if (key == tn_stop) throw qnc_fault{QNC_INTERRUPTED, call.place};
        if (key > 0) {
            turn_act_for_person(true);
            return key;
        }
        if (key == 0) ++zeros;
        if (key == 0) continue;
        if (key == tn_gone || timer_deadline_passed(deadline)) return EOF;
        timer_sleep_ticks(nap);
        nap = std::min(nap + 1, longest_nap_ms);
    }
    return EOF;
}

bool read_line(const qnc_call &call, console_of_run &console) {
    std::string line;
    for (;;) {
        const int key = wait_for_key(call);
        if (key == EOF || (key == control_d && line.empty())) return false;
        if (key == '\r' || key == '\n') {
            echo("\r\n");
            console.typed = line + '\n';
            return true;
        }
        if (key == backspace || key == erase) {
            if (!line.empty()) echo("\b \b");
            if (!line.empty()) line.pop_back();
        } else if (line.size() < longest_line) {
            line += static_cast<char>(key);
            echo({&line.back(), 1});
        }
    }
}

// Terminals go to the left of the next line only when they are told to.
std::string from_the_left(std::string_view text, char &before) {
    std::string shown;
    for (const char each : text) {
        if (each == '\n' && before != '\r') shown += '\r';
        shown += before = each;
    }
    return shown;
}

void flush() {
    if (std::FILE *const output = OS_THREAD_STDOUT_GET()) std::fflush(output);
}

// What has come on the connection; with a socket that doesn't wait EOF may only mean "not yet".
int get_from_peer(const qnc_call &call) {
    const int key = tn_getc();
    if (key >= 0) return key;
    own(call).has_ended = key == tn_gone;
    if (key == tn_gone) count_lost(call);
    return EOF;
}

int take_typed(console_of_run &console) {
    const auto character = static_cast<unsigned char>(console.typed.front());
    console.typed.erase(0, 1);
    return character;
}

// ---------------------------------------------------------------- functions

qnc_result print_text(const qnc_call &call) {
    bool is_out = true;
    const int count =
        print(call, 0, [&](std::string_view text) { is_out = console_put(call, text) && is_out; });
    console_show();
    return is_out ? count : EOF;
}

qnc_result scan_text(const qnc_call &call) {
    console_source input(call);
    return scan(call, 0, input);
}

qnc_result put_character(const qnc_call &call) {
    const char character = static_cast<char>(call.integer(0));
    const bool is_out = console_put(call, {&character, 1});
    console_show();
    return is_out ? static_cast<unsigned char>(character) : EOF;
}

qnc_result put_line(const qnc_call &call) {
    return console_put(call, call.text(0)) && console_put(call, "\n") ? 0 : EOF;
}

// Without the line's end, and without a limit but that of the script's memory.
qnc_result get_line(const qnc_call &call) {
    qnc_address target = call.address(0);
    int character = console_get(call);
    if (character == EOF) return qnc_result::of_pointer(0, QNC_CHAR);
    for (; character != EOF && character != '\n'; character = console_get(call))
        call.memory.write(target++, 1)[0] = static_cast<std::uint8_t>(character);
    call.memory.write(target, 1)[0] = 0;
    return qnc_result::of_pointer(call.address(0), QNC_CHAR);
}

// At once, and unseen. What is left of a line that an operator typed before is no new key.
qnc_result get_key(const qnc_call &call) {
    console_of_run &console = own(call);
    if (peer >= 0 && !console.typed.empty()) return take_typed(console);
    flush();
    return peer >= 0 ? get_from_peer(call) : wait_for_key(call);
}

qnc_result clear_screen(const qnc_call &call) {
    console_put(call, "\x1b[2J\x1b[H");
    console_show();
    return 0;
}

qnc_result move_cursor(const qnc_call &call) {
    vt_goto(static_cast<std::uint16_t>(call.integer(0)),
            static_cast<std::uint16_t>(call.integer(1)));
    return 0;
}

constexpr qnc_builtin rows[] = {
    {"printf", 2, "p*", print_text, true},
    {"cprintf", 3, "p*", print_text, true},
    {"scanf", 1, "p*", scan_text, true},
    {"getchar", 55, "", [](const qnc_call &call) -> qnc_result { return console_get(call); }, true},
    {"putchar", 56, "i", put_character, true},
    {"gets", 57, "p", get_line, true},
    {"puts", 58, "p", put_line, true},
    {"getch", 59, "", get_key, true},
    {"putch", 60, "i", put_character, true},
    {"clrscr", 61, "", clear_screen, true},
    {"cursor", 62, "ii", move_cursor, true}, // column, row
};

} // namespace

int console_get(const qnc_call &call) {
    console_of_run &console = own(call);
    if (!console.typed.empty()) return take_typed(console);
    flush();
    if (peer >= 0) return get_from_peer(call);
    if (!console.has_ended) console.has_ended = !read_line(call, console);
    return console.typed.empty() ? EOF : take_typed(console);
}

int console_unget(const qnc_call &call, int character) {
    if (own(call).typed.size() > longest_line) return EOF;
    own(call).typed.insert(0, 1, static_cast<char>(character));
    return static_cast<unsigned char>(character);
}

bool console_put(const qnc_call &call, std::string_view text, std::int32_t stream) {
    std::FILE *const output =
        stream == CONSOLE_ERROR ? OS_THREAD_STDERR_GET() : OS_THREAD_STDOUT_GET();
    if (output == nullptr) return false;
    std::string with_returns;
    if (operators > 0) text = with_returns = from_the_left(text, own(call).last_shown);
    const bool is_out = std::fwrite(text.data(), 1, text.size(), output) == text.size();
    if (std::ferror(output) != 0) count_lost(call);
    return is_out;
}

void console_show() {
    if (operators > 0) flush();
}

bool console_has_ended(const qnc_call &call) {
    return own(call).has_ended && own(call).typed.empty();
}

void console_begin_anew(const qnc_call &call) {
    own(call).has_ended = false;
}

bool console_is_served() {
    return peer >= 0 || operators > 0;
}

void console_watch(const qnc_call &call) {
    constexpr std::int64_t may_read_on = 0;
    if (qnc_operator::has_stopped()) throw qnc_fault{QNC_INTERRUPTED, call.place};
    if (peer >= 0 && sock_has_left(peer, may_read_on)) end_lost(call);
}

int console_source::peek() {
    const int next = console_get(call_);
    if (next != EOF) console_unget(call_, next);
    return next;
}

constinit const functions console_functions = rows;

} // namespace qnc

qnc_connection::qnc_connection(int socket) {
    qnc::peer = socket;
}

qnc_connection::~qnc_connection() {
    qnc::peer = -1;
}

qnc_operator::qnc_operator() {
    ++qnc::operators;
}

qnc_operator::~qnc_operator() {
    --qnc::operators;
}

bool qnc_operator::is_there() {
    return qnc::operators > 0;
}

bool qnc_operator::has_stopped() {
    constexpr std::uint32_t between_looks_ms = 100;
    thread_local std::uint32_t last_look = 0;
    if (!is_there() || timer_ticks_since(last_look) < between_looks_ms) return false;
    last_look = timer_get_ticks();
    return tn_look() == tn_stop;
}
