// Reports to responders, which take the lines of alarm reports.
#include "transfer/syslog/internal.h"

#include "alarms/reporting/reporting.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/task_queue.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "runtime/times/times.h"

namespace syslogd {

namespace {

constexpr std::size_t most_waiting = 100;
constexpr int pause_seconds = 10;

struct queued {
    std::size_t responder;
    std::string text;
};
task_queue<queued> waiting("SYSLOG_REP", most_waiting);

void deliver(const queued &one) {
    const responder to = get_responder(one.responder);
    if (to.host.empty()) return;
    for (int attempt = 0; attempt <= to.retries; ++attempt) {
        if (attempt > 0) OS_SLEEP(pause_seconds * os_ticks_per_second());
        log_printf(LOG_DEBUG, "REPORT_SENDER: Sending remote report\n");
        if (report_deliver(to.host, to.port, one.text)) return;
    }
    log_printf(LOG_ERROR, "REPORT_SENDER: %s takes no report\n", to.host.c_str());
}

void report_task(std::intptr_t, void *) {
    for (;;) deliver(waiting.take());
}

} // namespace

std::string report_text(const remote_report &report) {
    constexpr std::size_t longest = 1024;
    const std::string time = time_text(report.time, "%H:%M:%S on %d-%m-%Y");
    const std::string head = "System-Status: " + report.status.substr(0, longest / 2) +
                             "\r\nActivating-Channel: " + report.channel +
                             "\r\nActivating-Detector: " + report.detector +
                             "\r\nResponse-Area: " + report.area +
                             "\r\nResponse-Level: " + report.level + "\r\n";
    return head + "Rec-Index: " + time + "\r\nAlarm-Time: " + time +
           str_printf("\r\nRec-Julian: %lld\r\n", static_cast<long long>(report.time));
}

void report_send(std::size_t responder, const remote_report &report) {
    if (!waiting.add({responder, report_text(report)}))
        log_printf(LOG_ERROR, "REPORT_SENDER: %zu reports wait, one is dropped\n", most_waiting);
}

void start_reports() {
    create_task("SYSLOG_REP", report_task, 0, nullptr, 128 * 1024, 10);
}

} // namespace syslogd
