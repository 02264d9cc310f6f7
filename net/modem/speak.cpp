// Commands to a modem, and its answers.
#include "net/modem/internal.h"

#include "board/uart/uart.h"
#include "fs/posix/posix.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"

#include <utility>

namespace modems {

namespace {

constexpr int patience_ms = 10'000;

constexpr std::size_t longest_line = 127;

// Adds what arrived; true when that makes a line that says something. Noise doesn't count, nor what
// would break a line of the log.
bool completes_line(std::string &text, char character) {
    if (character == '\r' || character == '\n') return !text.empty();
    if (character >= ' ' && character < 0x7f && text.size() < longest_line) text += character;
    return false;
}

// The next character, once it's there; nothing when the time is over, or when a call has begun,
// since the modem hears no commands then.
class listener {
  public:
    listener(int line, int milliseconds)
        : line_(line), until_(timer_get_ticks64() + static_cast<std::uint64_t>(milliseconds)),
          had_carrier_(has_carrier(line)) {}
    std::optional<char> next() {
        for (;;) {
            char character = 0;
            if (!had_carrier_ && has_carrier(line_)) return std::nullopt;
            const int count = posix::read(line_, &character, 1);
            if (count == 1) return character;
            if (count < 0 || timer_get_ticks64() >= until_) return std::nullopt;
            OS_SLEEP(1);
        }
    }
    // The next line that says something.
    std::optional<std::string> next_line() {
        std::string text;
        while (const auto character = next())
            if (completes_line(text, *character)) return text;
        return std::nullopt;
    }

  private:
    const int line_;
    const std::uint64_t until_;
    const bool had_carrier_;
};

void set_line(int line, std::uint32_t command, std::uint32_t value) {
    posix::ioctl(line, command, &value);
}

bool get_line(int line, std::uint32_t command) {
    std::uint32_t value = 0;
    return posix::ioctl(line, command, &value) >= 0 && value != 0;
}

bool command(int line, const std::string &text, const char *name, const char *what) {
    log_printf(LOG_DEBUG, "MODEMMGR: %s modem <%s>: %.*s\n", name, what,
               static_cast<int>(text.find('\r')), text.c_str());
    if (modem_send_string(line, text, 0) != 0) {
        log_printf(LOG_DEBUG, "MODEMMGR: Error sending <%s> to modem %s\n", what, name);
        return false;
    }
    if (modem_wait_ok(line) == 0) return true;
    log_printf(LOG_DEBUG, "MODEMMGR: %s modem <%s> failed to respond OK\n", name, what);
    return false;
}

} // namespace

void drop_input(int line) {
    posix::ioctl(line, UART_FLUSH_INPUT, nullptr);
}
void set_ready(int line, bool on) {
    set_line(line, UART_SET_DTR, on ? 1 : 0);
}
bool has_carrier(int line) {
    return get_line(line, UART_GET_CARRIER);
}
bool has_modem(int line) {
    return get_line(line, UART_GET_DSR);
}

std::optional<std::string> line_reader::next(int line) {
    char character = 0;
    while (posix::read(line, &character, 1) == 1)
        if (completes_line(text_, character)) return std::exchange(text_, {});
    return std::nullopt;
}

bool wake_modem(int line) {
    constexpr int pause_ms = 100;
    constexpr int answer_ms = 3500;
    drop_input(line);
    listener answers(line, answer_ms);
    if (modem_send_string(line, "\r\nAT\r", pause_ms) != 0) {
        log_printf(LOG_DEBUG, "MODEMMGR: Unable to send slow AT for auto-baud\n");
        return false;
    }
    while (const auto answer = answers.next_line()) {
        if (answer->size() > 1 && *answer != "AT") return true;
        if (*answer == "AT") log_printf(LOG_DEBUG, "MODEMMGR: Modem echoed command\n");
    }
    log_printf(LOG_DEBUG, "MODEMMGR: Slow AT timed out\n");
    return false;
}

std::string ask_type(int line) {
    constexpr int answer_ms = 50'000;
    drop_input(line);
    modem_send_string(line, "ATI\r", 0);
    listener answers(line, answer_ms);
    while (const auto answer = answers.next_line())
        if (answer->size() > 1 && *answer != "ATI") return *answer;
    log_printf(LOG_DEBUG, "MODEMMGR: Timed out on modem auto-detect. Use generic HAYES\n");
    return "HAYES";
}

} // namespace modems

using namespace modems;

int modem_send_string(int line, const std::string &text, int pause_ms) {
    for (const char each : text) {
        if (posix::write(line, &each, 1) != 1) return -1;
        if (pause_ms > 0) OS_SLEEP((pause_ms + 9) / 10);
    }
    return 0;
}

int modem_wait_ok(int line) {
    listener answers(line, patience_ms);
    while (const auto answer = answers.next_line())
        if (answer->starts_with("OK")) return 0;
    log_printf(LOG_DEBUG, "MODEMMGR: Timed out on wait OK\n");
    return -1;
}

int modem_wait_response(int line, char *buffer, std::size_t size, int lines) {
    listener answers(line, patience_ms);
    std::string text;
    while (text.size() + 1 < size) {
        const auto character = answers.next();
        if (!character) {
            log_printf(LOG_DEBUG, "MODEMMGR: Timed out on wait response\n");
            return -1;
        }
        if (text.empty() && (*character == '\r' || *character == '\n')) continue;
        if (*character == '\r' && --lines <= 0) break;
        text += *character;
    }
    strncpy_term({buffer, size}, text);
    return static_cast<int>(text.size());
}

int modem_initialise(int line, const std::string &code) {
    const modem_type *type = find_type(code);
    if (type == nullptr) {
        log_printf(LOG_DEBUG,
                   "MODEMMGR: Couldn't find %s modem initialisation details, using HAYES instead\n",
                   code.c_str());
        type = find_type("HAYES");
    }
    const char *const name = type->name.c_str();
    drop_input(line);
    set_ready(line, !type->negates_ready);
    if (!type->init.empty()) {
        if (!type->reset.empty() && !command(line, type->reset, name, "factory default")) return -1;
        if (!command(line, type->init, name, "initialisation")) return -1;
        if (!type->save.empty()) {
            OS_SLEEP(5 * os_ticks_per_second());
            if (!command(line, type->save, name, "save settings")) return -1;
        }
    }
    set_ready(line, true);
    return 0;
}
