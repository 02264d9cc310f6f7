// Commands to the modem, and its answers: it echoes what it's told, then come lines, and "OK" or a
// refusal.
#include "vehicle/sms/internal.h"

#include "board/uart/uart.h"
#include "net/modem/modem.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <array>
#include <iterator>

namespace sms {

namespace {

constexpr int patience_ms = 10'000;
constexpr int network_patience_ms = 60'000; // so long may a text be on its way
constexpr std::size_t most_lines = 1000;

// The next line that says something. Noise ends after the patience, too, and a modem that is pulled
// out says nothing more.
std::optional<std::string> next_line(int line, int wait_ms) {
    constexpr std::size_t longest = 512;
    const std::uint64_t until = timer_get_ticks64() + static_cast<std::uint64_t>(wait_ms);
    std::string text;
    while (timer_get_ticks64() < until) {
        char next = 0;
        if (posix::read(line, &next, 1) != 1) {
            if (!is_plugged_in(line)) break;
            OS_SLEEP(1);
        } else if (next != '\r' && next != '\n') {
            if (text.size() < longest) text += next;
        } else if (text = one_line(text); !text.empty()) {
            return text;
        }
    }
    return std::nullopt;
}

ending ending_of(const std::string &line) {
    if (line == "OK") return ending::ok;
    const bool is_refusal =
        line == "ERROR" || line.starts_with("+CMS ERROR") || line.starts_with("+CME ERROR");
    return is_refusal ? ending::refused : ending::silent;
}

// It says so by itself, at any time, and not as a part of an answer.
bool is_call(const std::string &line) {
    constexpr std::array names = {"RING", "NO CARRIER", "+CRING:", "+CMTI:", "+CREG:"};
    return std::ranges::any_of(names, [&](const char *name) { return line.starts_with(name); });
}

// What follows within `doubt_ms` shows that the end wasn't one, unless it is a call.
answer hear(int line, std::string echo, int wait_ms, int doubt_ms = 0) {
    answer heard;
    auto next = next_line(line, wait_ms);
    while (next && heard.lines.size() < most_lines) {
        if (!echo.empty() && *next == echo) {
            echo.clear();
            next = next_line(line, wait_ms);
            continue;
        }
        if (ending_of(*next) == ending::silent) {
            heard.lines.push_back(std::move(*next));
            next = next_line(line, wait_ms);
            continue;
        }
        auto more = doubt_ms > 0 ? next_line(line, doubt_ms) : std::nullopt;
        std::vector<std::string> calls;
        for (; more && is_call(*more) && calls.size() < most_lines;
             more = next_line(line, doubt_ms))
            calls.push_back(std::move(*more));
        if (!more) {
            heard.end = ending_of(*next);
            heard.last = std::move(*next);
            return heard;
        }
        heard.lines.push_back(std::move(*next));
        std::ranges::move(calls, std::back_inserter(heard.lines));
        next = std::move(more);
    }
    return heard;
}

void say(int line, const std::string &text) {
    posix::ioctl(line, UART_FLUSH_INPUT, nullptr);
    modem_send_string(line, text, 0);
}

// The prompt begins a line, which has no end.
bool await_prompt(int line, std::string &refusal) {
    const std::uint64_t until = timer_get_ticks64() + patience_ms;
    std::string text;
    while (timer_get_ticks64() < until) {
        char next = 0;
        if (posix::read(line, &next, 1) != 1) {
            OS_SLEEP(1);
        } else if (next == '\r' || next == '\n') {
            if (ending_of(text) == ending::refused) {
                refusal = text;
                return false;
            }
            text.clear();
        } else if (next == '>' && text.empty()) {
            return true;
        } else if (text.size() < 64) {
            text += next;
        }
    }
    return false;
}

} // namespace

std::string answer::value(std::string_view name) const {
    for (const std::string &each : lines)
        if (each.starts_with(name)) return std::string(str_trim(each.substr(name.size())));
    return "";
}

answer ask(int line, const std::string &command) {
    say(line, command + "\r");
    return hear(line, command, patience_ms);
}

bool is_plugged_in(int line) {
    std::uint32_t value = 0;
    return posix::ioctl(line, UART_GET_DSR, &value) >= 0 && value != 0;
}

bool wakes_up(int line) {
    constexpr int pause_ms = 100;
    constexpr int wait_ms = 3000;
    posix::ioctl(line, UART_FLUSH_INPUT, nullptr);
    return modem_send_string(line, "AT\r", pause_ms) == 0 &&
           hear(line, "AT", wait_ms).end == ending::ok;
}

answer ask_for_texts(int line, const std::string &command) {
    constexpr int doubt_ms = 500;
    say(line, command + "\r");
    return hear(line, command, patience_ms, doubt_ms);
}

delivery sms_send_gsm(int line, const std::string &number, const std::string &text) {
    constexpr std::size_t longest = 160;
    constexpr const char *send = "\x1a";
    constexpr const char *cancel = "\x1b";
    const int type = number.starts_with('+') ? 145 : 129;
    log_printf(LOG_DEBUG, "SMS_DRV: send number (%s) & wait for prompt\n", number.c_str());
    say(line, str_printf("AT+CMGS=\"%s\",%d\r", number.c_str(), type));
    std::string refusal;
    if (!await_prompt(line, refusal)) {
        // Else the next command would be a text.
        modem_send_string(line, cancel, 0);
        log_printf(LOG_DEBUG, "SMS_DRV: failed to return > prompt\n");
        return {refusal.empty() ? outcome::no_modem : outcome::refused, refusal};
    }
    const std::string sent(utf8_cut(one_line(text), longest));
    modem_send_string(line, sent + send, 0);
    const answer heard = hear(line, sent, network_patience_ms);
    const std::string reference = heard.value("+CMGS:");
    log_printf(LOG_DEBUG, "SMS_DRV: response <%s>, <%s>\n", reference.c_str(), heard.last.c_str());
    if (heard.end == ending::silent && !is_plugged_in(line)) return {outcome::no_modem, ""};
    // It may be on its way without an answer, and a second one costs money.
    return {heard.end == ending::refused ? outcome::refused : outcome::sent,
            heard.last.empty() ? "none" : heard.last};
}

} // namespace sms
