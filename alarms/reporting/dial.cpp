// "ADIAL": brings reports to the centres, as long as it takes.
#include "alarms/reporting/internal.h"

#include "alarms/reporting/settings.h"
#include "alarms/services/services.h"
#include "alarms/setstate/setstate.h"
#include "cameras/camfail/camfail.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"
#include "sysvars/errlog/errlog.h"

#include <algorithm>
#include <atomic>

namespace reporting {

namespace {

constexpr int snmp_reported = 12;

os_sem news;
std::atomic<bool> is_started{false};

bool has_centre() {
    return !centre(0).host.empty() || !centre(1).host.empty();
}

class dialler {
  public:
    [[noreturn]] void run() {
        lists_load();
        for (;;) {
            act_on_settings();
            receiver_look_at_settings();
            lists_save();
            const std::uint64_t resume_at = resume_camera_reports();
            std::uint64_t next = 0;
            const auto due = lists_due(&next);
            next = std::min(next, resume_at);
            if (!due.empty()) next = std::min(next, report(due));
            const std::uint64_t now = timer_get_ticks64();
            if (next <= now) continue;
            constexpr std::uint64_t longest_pause = 3'600'000;
            os_sem_timedwait(
                &news, static_cast<std::int64_t>(std::min(next - now, longest_pause)) / 10 + 1);
            while (os_sem_trywait(&news) == 0) continue;
        }
    }

  private:
    // When to go on.
    std::uint64_t report(const std::vector<waiting_report> &due) {
        if (!is_on() || !has_centre()) return ~std::uint64_t{0};
        // What is new doesn't wait because others do.
        const bool is_news = due.back().number > tried_;
        if (!is_news && timer_get_ticks64() < retry_at_) return retry_at_;
        tried_ = due.back().number;
        if (failures_ == 0)
            errlog_printf("Connection-Status: request connection for Alarm Reporting");

        std::string text;
        if (failures_ != 0)
            text = str_printf("Retry Info : Connected after %u total retries.\r\n", failures_);
        for (const waiting_report &each : due) text += each.text;
        for (int number = 0; number < centres; ++number) {
            if (!deliver(number, text)) continue;
            lists_confirm(due);
            note_success(due.size());
            return 0;
        }
        return note_failure();
    }

    void note_success(std::size_t reports) {
        for (std::size_t i = 0; i < reports; ++i) alarm_calls.count(snmp_reported);
        if (failures_ != 0)
            errlog_printf("Retry Info : Connected after %u total retries.", failures_);
        errlog_printf("Connection-Status : Connection closed, %zu reports delivered", reports);
        failures_ = 0;
        set_retry_count(0);
    }

    std::uint64_t note_failure() {
        ++failures_;
        set_retry_count(failures_);
        const std::uint32_t pause = retry_seconds(failures_);
        log_printf(LOG_DEBUG, "ALM_DIAL: connection failed, retry after %u seconds\n", pause);
        if (failures_ == 1)
            errlog_printf("Connection-Status : Connection to the alarm centre failed");
        if (failures_ == retry_limit())
            errlog_printf("Connection-Status: Retry limit %u reached, failed to send alarm",
                          failures_);
        return retry_at_ = timer_get_ticks64() + std::uint64_t{pause} * 1000;
    }

    std::uint32_t failures_ = 0;
    std::uint64_t tried_ = 0; // the newest report of the last attempt
    std::uint64_t retry_at_ = 0;
};

bool is_wanted(const char *what) {
    if (is_on()) return true;
    log_printf(LOG_DEBUG, "ALM_DIAL: (%s) remote reporting not enabled\n", what);
    return false;
}

void report_detector(std::uint32_t flag, const std::string &line) {
    if ((reporting_mode() & flag) != 0) report_exception(line);
}

} // namespace

void report_exception(const std::string &line) {
    if (is_wanted("exception")) lists_add(exception_text(line));
}

void wake() {
    if (is_started) os_sem_post(&news);
}

} // namespace reporting

using namespace reporting;

void alm_dial_init() {
    log_printf(LOG_DEBUG, "ALM_DIAL: launch embedded alarm handling\n");
    OS_SEM_CREATE(&news, "adial", 0);
    is_started = true;
    camfail_add_listener(report_camera);
    if (create_task(
            "ADIAL", [](std::intptr_t, void *) { dialler().run(); }, 0, nullptr, 8 * 1024, 10) ==
        nullptr)
        log_printf(LOG_ERROR, "ALM_DIAL: no task, alarms aren't reported\n");
}

void report_detector_repetitive(int detector) {
    report_detector(REPORT_REPETITIVE,
                    str_printf("Omit-Detector: %d reason - repetitive", detector));
}
void report_detector_stuck(int detector) {
    report_detector(REPORT_STUCK, str_printf("Omit-Detector: %d reason - stuck", detector));
}
void report_detector_tamper(int detector, bool open_circuit) {
    report_detector(REPORT_TAMPER, str_printf("Tamper: %s circuit tamper fault on detector %d",
                                              open_circuit ? "Open" : "Short", detector));
}

void report_zone(const zone_report &report) {
    if (is_wanted("multiple events"))
        lists_add(zone_text(report), report.is_entry_route ? alarm_entry_time() : 0);
}

void report_motion(int camera) {
    zone_report motion;
    motion.title = sys_camera_title(camera - 1);
    motion.level = "YELLOW";
    motion.camera = camera;
    if (camera >= 1 && camera <= most_cameras)
        mask64_set_bit(motion.cameras, static_cast<unsigned>(camera - 1));
    motion.time = timer_wall_seconds();
    motion.is_motion = true;
    report_zone(motion);
}

// The time to unset the system is over: whoever came in wasn't expected.
void report_state_change() {
    const system_set_state state = system_state();
    if (state != SET_STATE && state != OVERRIDE_STATE) return;
    log_printf(LOG_DEBUG, "ALM_DIAL: report %s alarms\n", state == SET_STATE ? "SET" : "OVERRIDE");
    lists_release();
}

void report_startup(const std::string &state_text) {
    if (is_wanted("start-up")) lists_add("System-Status: " + state_text + "\r\n");
}

void report_clear_confirmations() {
    lists_forget_entry();
}
