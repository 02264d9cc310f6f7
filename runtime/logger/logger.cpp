/*
 * Turns a call from any context into one stamped line of limited length and puts it into the ring
 * of its level, from which the handler thread takes it. log_printf passes through log_vprintf,
 * which builds stamp and message in one buffer on the caller's stack, looks up the pipe and wakes
 * the handler. Until log_init has started that thread, the same line goes to direct_output
 * instead, and raw bytes are dropped. log_direct uses that output whether the logger is up or not.
 */
#include "runtime/format/format.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/internal.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <atomic>
#include <charconv>
#include <cstdio>

namespace logger {

namespace {

constexpr std::size_t longest_message = 192;
constexpr std::size_t longest_direct = 512;
constexpr std::size_t longest_stamp = 24 + os_name_size;

std::atomic<bool> initialised{false};

void write_to_console(const char *text, std::size_t length) {
    std::fwrite(text, 1, length, stderr);
}

std::atomic<void (*)(const char *, std::size_t)> direct_output{write_to_console};

char *append(char *to, std::string_view text) {
    return to + text.copy(to, text.size());
}

// "0001234: 'name' ". Every message pays for this, so it is written by hand.
char *write_stamp(char *to) {
    std::array<char, 16> digits;
    const auto ticks = static_cast<std::uint32_t>(os_current_time());
    const char *const end = std::to_chars(digits.data(), digits.data() + digits.size(), ticks).ptr;
    const auto count = end - digits.data();
    // Ticks 1234 give 4 digits, so three zeros go in front; from 7 digits on nothing is padded. At
    // most 10 digits and 5 other characters stand beside the name, within the 24 that
    // longest_stamp allows.
    if (count < 7)
        to = append(to, std::string_view("0000000").substr(static_cast<std::size_t>(count)));
    to = append(to, {digits.data(), end});
    to = append(to, ": ");
    // Outside a thread there is no name to show, so the stamp ends after the colon.
    if (OS_CURRENT_CONTEXT() != OS_CONTEXT_THREAD) return to;
    to = append(to, "'");
    to = append(to, os_thread_current_name());
    return append(to, "' ");
}

log_pipe *pipe_for(int level) {
    // Levels are compared whole, not as a mask: LOG_ERROR | LOG_DEBUG is 17 and finds no pipe.
    const int wanted = level == LOG_DEBUG2 ? int{LOG_DEBUG} : level;
    const auto found = std::find_if(pipes.begin(), pipes.end(),
                                    [&](const log_pipe &pipe) { return pipe.levels == wanted; });
    return found != pipes.end() ? &*found : nullptr;
}

bool has_lines(std::string_view text) {
    while (text.ends_with('\n') || text.ends_with('\r')) text.remove_suffix(1);
    return text.find('\n') != text.npos || text.find('\r') != text.npos;
}

// Names and texts of strangers must not write lines of their own: only the format does.
void keep_to_format(std::span<char> message, const char *format) {
    const std::string_view text(message.data(), message.size());
    if (!has_lines(text) || has_lines(format)) return;
    // has_lines found a break before the last ordinary character, so there is such a character,
    // and the breaks after it stay: "a\nb\n" becomes "a b\n".
    const std::size_t end = text.find_last_not_of("\r\n");
    std::ranges::replace_if(
        message.first(end), [](char each) { return each == '\n' || each == '\r'; }, ' ');
}

int write(log_pipe &pipe, std::string_view text) {
    if (text.empty()) return 0;
    // Text first, then the wake-up, so that the handler finds it when it looks.
    pipe.ring.append(text);
    wake_handler();
    return static_cast<int>(text.size());
}

} // namespace

pipe_table pipes{{{LOG_ERROR}, {LOG_DEBUG}, {LOG_USER}, {LOG_SYSLOG}}};

bool is_initialised() {
    return initialised;
}

} // namespace logger

using namespace logger;

int log_vprintf(int level, const char *format, std::va_list arguments) {
    char text[longest_stamp + longest_message];
    char *const message = write_stamp(text);
    const int size = xvsprintf({message, longest_message}, format, arguments, longest_message);
    if (size == 0) return 0;
    keep_to_format({message, static_cast<std::size_t>(size)}, format);
    const std::string_view line(text, message + size);
    if (!initialised) {
        direct_output.load()(line.data(), line.size());
        return static_cast<int>(line.size());
    }
    if (log_pipe *pipe = pipe_for(level)) return write(*pipe, line);
    // LOG_DEBUG has a pipe, so these calls don't end up here a second time.
    log_printf(LOG_DEBUG, "LOGGER: Bad log level %d (%s)\n", level, format);
    log_printf(LOG_DEBUG, "LOGGER: Status was %d on message %s\n", 0, text);
    return 0;
}

int log_printf(int level, const char *format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    const int written = log_vprintf(level, format, arguments);
    va_end(arguments);
    return written;
}

int log_write_raw(int level, const void *data, std::size_t length) {
    log_pipe *pipe = initialised ? pipe_for(level) : nullptr;
    return pipe != nullptr ? write(*pipe, {static_cast<const char *>(data), length}) : 0;
}

void log_direct(const char *format, ...) {
    char text[longest_direct];
    std::va_list arguments;
    va_start(arguments, format);
    const int size = xvsprintf(text, format, arguments, sizeof text);
    va_end(arguments);
    direct_output.load()(text, static_cast<std::size_t>(size));
}

void log_set_direct_output(void (*output)(const char *text, std::size_t length)) {
    direct_output = output != nullptr ? output : write_to_console;
}

int log_init(const char *device) {
    // A second call succeeds and ignores its device.
    if (initialised) return 0;
    log_set_output(device);
    if (!start_handler()) {
        log_direct("LOGGER: Error spawning Error Handler thread\n");
        return -1;
    }
    // Set last: before there is a thread to empty the rings, messages must take the direct way,
    // and after a failure log_init can be called again.
    initialised = true;
    return 0;
}

void log_set_priority(int priority) {
    set_reader_priorities(priority);
    set_handler_priority(priority);
}
