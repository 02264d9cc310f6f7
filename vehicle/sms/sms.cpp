// "SMS": one round a second.
#include "vehicle/sms/internal.h"

#include "alarms/services/services.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"

namespace sms {

namespace {

int send_own(const std::string &text) {
    const settings now = current();
    const std::string &to = now.destination.empty() ? now.server : now.destination;
    if (!to.empty()) return send_alarm(to, text);
    log_printf(LOG_DEBUG, "SMS_DRV: sms destination not set\n");
    return -1;
}

void report_start() {
    const settings now = current();
    if (now.destination.empty())
        log_printf(LOG_DEBUG, "MAIN: sms destination not set\n");
    else if (send_line(now.destination, report("STARTUP", (now.enabled & IN_WORDS) != 0)) != 0)
        log_printf(LOG_DEBUG, "MAIN: failed to open SMS pipe to report startup\n");
}

void sms_task(std::intptr_t, void *) {
    constexpr std::uint64_t signal_ms = 6000;
    outbox out;
    if (!out) {
        log_printf(LOG_ERROR, "SMS_DRV: failed to open message pipe for reading\n");
        return;
    }
    log_printf(LOG_DEBUG, "SMS_DRV: sms msg handler (client) started\n");
    report_start();
    modem own;
    inbox in;
    report_timer timer;
    script_pipe for_scripts;
    for (std::uint64_t signal_due_ms = 0;; OS_SLEEP(os_ticks_per_second())) {
        const settings now = current();
        timer.look(now);
        for_scripts.look(now);
        own.look(now);
        out.work(own, now);
        if (own.is_ready()) in.sms_poll_received(own, now);
        if (own.is_ready() && timer_get_ticks64() >= signal_due_ms) {
            own.read_signal();
            signal_due_ms = timer_get_ticks64() + signal_ms;
        }
    }
}

} // namespace

} // namespace sms

void sms_driver_start(int priority) {
    if (create_task("SMS", sms::sms_task, 0, nullptr, 64 * 1024, priority) == nullptr) {
        log_printf(LOG_ERROR, "SMS_DRV: failed to start; no text messages are sent\n");
        return;
    }
    alarm_calls.send_sms = sms::send_own;
    alarm_calls.position = sms::position_text;
}
