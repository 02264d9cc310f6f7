// What waits to be sent. A message stays until somebody has it, but one that is refused holds up
// nobody.
#include "vehicle/sms/internal.h"

#include "alarms/reporting/reporting.h"
#include "net/hosts/hosts.h"
#include "net/ipv4/ipv4.h"
#include "net/sockets/sockets.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "sysvars/errlog/errlog.h"
#include "sysvars/pipedev/pipedev.h"

#include <algorithm>
#include <array>
#include <utility>

namespace sms {

namespace {

constexpr const char *pipe_path = "/tool/pipe/sms_msg";
constexpr std::size_t longest_line = 255;

// Alarms don't take the pipe, where a program's positions may wait since the morning.
os_guarded<std::deque<std::string>> &alarm_lines() {
    static os_guarded<std::deque<std::string>> the_lines("sms_alarms");
    return the_lines;
}

bool sms_send_network(const std::string &text, const std::string &server) {
    constexpr int text_server_port = 87;
    const auto address = net_look_up("SMS_DRV", server);
    return address &&
           report_deliver(ip_text(*address), sock_port_at(*address, text_server_port), text + "\n");
}

} // namespace

outbox::outbox() : pipe_(pipe_path, posix::RDONLY) {}

// When there are too many, as after days without a modem: the oldest regular report goes, since an
// alarm may come; else the oldest of those that were refused.
bool outbox::make_room() {
    constexpr std::size_t most_waiting = 100;
    if (waiting_.size() < most_waiting) return true;
    const auto report = std::ranges::find_if(
        waiting_, [](const message &each) { return each.text.starts_with("TIMED"); });
    if (report != waiting_.end()) {
        log_printf(LOG_DEBUG, "SMS_DRV: given up: %s\n", report->text.c_str());
        waiting_.erase(report);
        return true;
    }
    const auto refused =
        std::ranges::find_if(waiting_, [](const message &each) { return each.not_before_ms != 0; });
    if (refused == waiting_.end()) return false;
    errlog_printf("Text message to %s given up: %s", refused->destination.c_str(),
                  refused->text.c_str());
    waiting_.erase(refused);
    return true;
}

void outbox::take_alarms() {
    constexpr std::size_t most_waiting = 200;
    const auto lines = alarm_lines().lock();
    for (; !lines->empty() && waiting_.size() < most_waiting; lines->pop_front())
        take_line(lines->front(), true);
}

void outbox::take_line(const std::string &taken_line, bool is_alarm) {
    const std::string line = one_line(taken_line);
    const std::size_t comma = line.find(',');
    if (comma == line.npos) return;
    message taken;
    taken.destination = one_line(line.substr(0, comma));
    taken.text = one_line(line.substr(comma + 1));
    log_printf(LOG_DEBUG, "SMS_DRV: to <%s>, message: %s\n", taken.destination.c_str(),
               taken.text.c_str());
    taken.is_alarm = is_alarm;
    const auto first_other = std::ranges::find(waiting_, false, &message::is_alarm);
    waiting_.insert(is_alarm ? first_other : waiting_.end(), std::move(taken));
}

void outbox::fetch() {
    take_alarms();
    std::array<char, 128> bytes;
    while (make_room()) {
        const int count = posix::read(pipe_.fd(), bytes.data(), bytes.size());
        if (count <= 0) return;
        for (const char each : std::string_view(bytes.data(), static_cast<std::size_t>(count))) {
            if (each == '\n')
                take_line(std::exchange(line_, {}), false);
            else if (line_.size() < longest_line)
                line_ += each;
        }
    }
}

outbox::fate outbox::deliver(message &own, modem &by, const settings &now) {
    const char *const to = own.destination.c_str();
    if (!now.server.empty() && sms_send_network(own.text, now.server)) {
        log_printf(LOG_DEBUG, "SMS_DRV: message delivered over TCP-IP network\n");
        log_sent("TCP", own.destination, own.text, "");
        return fate::done;
    }
    const std::string number = phone_number(own.destination);
    if (number.empty() && now.server.empty()) {
        errlog_printf("Text message to \"%s\" not sent: that is no telephone number", to);
        return fate::done;
    }
    if (number.empty()) return fate::refused;
    if (!by.is_ready()) {
        if (!std::exchange(own.is_noted, true)) log_waiting(own.destination, own.text);
        return fate::waits;
    }
    log_printf(LOG_DEBUG, "SMS_DRV: attempt to send over GSM network\n");
    const delivery made = sms_send_gsm(by.line(), number, own.text);
    if (made.result == outcome::sent) {
        log_printf(LOG_DEBUG, "SMS_DRV: message delivered over GSM network\n");
        log_sent("SMS", own.destination, own.text, made.response);
        return fate::done;
    }
    log_printf(LOG_DEBUG, "SMS_DRV: failed to send: %s\n", own.text.c_str());
    if (made.result == outcome::no_modem) by.set_up_again();
    if (!std::exchange(own.is_noted, true))
        log_sent("SMS", own.destination, own.text, made.response.empty() ? "none" : made.response);
    return fate::refused;
}

void outbox::work(modem &by, const settings &now) {
    constexpr std::uint64_t without_way_ms = 5000;
    constexpr std::uint64_t after_refusal_ms = 60'000;
    fetch();
    const std::uint64_t begin = timer_get_ticks64();
    if (begin < next_try_ms_) return;
    const auto next = std::ranges::find_if(
        waiting_, [&](const message &each) { return each.not_before_ms <= begin; });
    if (next == waiting_.end()) return;
    const fate result = deliver(*next, by, now);
    if (result == fate::waits) {
        next_try_ms_ = timer_get_ticks64() + without_way_ms;
        return;
    }
    message taken = std::move(*next);
    waiting_.erase(next);
    if (result == fate::done) return;
    taken.not_before_ms = timer_get_ticks64() + after_refusal_ms;
    waiting_.push_back(std::move(taken));
}

int send_line(const std::string &destination, const std::string &text) {
    if (!pipe_exists("sms_msg")) return -1; // nobody reads it
    const posix::descriptor pipe(pipe_path, posix::WRONLY);
    const std::string line = destination + "," + text + "\n";
    return pipe && posix::write(pipe.fd(), line.data(), line.size()) > 0 ? 0 : -1;
}

int send_alarm(const std::string &destination, const std::string &text) {
    constexpr std::size_t most_lines = 100;
    if (!pipe_exists("sms_msg")) return -1;
    {
        const auto lines = alarm_lines().lock();
        if (lines->size() < most_lines) {
            lines->push_back((destination + "," + text).substr(0, longest_line));
            return 0;
        }
    }
    return send_line(destination, text);
}

} // namespace sms
