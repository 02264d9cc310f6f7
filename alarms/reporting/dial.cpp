// "ADIAL": brings reports to the centres, as long as it takes.
#include "alarms/reporting/internal.h"

#include "alarms/reporting/settings.h"
#include "alarms/services/services.h"
#include "alarms/setstate/setstate.h"
#include "cameras/camfail/camfail.h"
#include "drives/setup/setup.h"
#include "net/interfaces/interfaces.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"
#include "sysvars/errlog/errlog.h"

#include <algorithm>
#include <atomic>
#include <optional>

namespace reporting {

namespace {

constexpr int snmp_reported = 12;

// news wakes the task that reports, changes the one that stores. wake() posts both.
os_sem news, changes;
std::atomic<bool> is_started{false};
std::atomic<bool> is_network_back{false};

bool has_centre() {
    return !centre(0).host.empty() || !centre(1).host.empty();
}

// The largest value, so it drops out of each std::min with a real time.
constexpr std::uint64_t never = ~std::uint64_t{0};

// Makes one pass out of many posts. Callers drain before they look at the lists again, so a post
// that is swallowed here is still acted on.
void drain(os_sem &sem) {
    while (os_sem_trywait(&sem) == 0) continue;
}

// The file is for power cuts: no report waits for a slow card.
void keep_stored(std::intptr_t, void *) {
    for (;;) {
        // A failed save is tried again after ten seconds, without waiting for another change.
        if (lists_save())
            OS_SEM_WAIT(&changes);
        else
            OS_SLEEP(10 * os_ticks_per_second());
        drain(changes);
    }
}

// Only the ADIAL task uses this object, so its members have no lock. Other tasks reach it through
// the lists, the atomic flags and the news semaphore.
class dialler {
  public:
    [[noreturn]] void run() {
        // Loaded before the storing task starts, which could otherwise save the lists before they
        // hold what was stored.
        lists_load();
        if (create_task("ADIAL_SAVE", keep_stored, 0, nullptr, 8 * 1024, 10) == nullptr)
            log_printf(LOG_ERROR, "ALM_DIAL: no task, reports that wait aren't stored\n");
        for (;;) {
            act_on_settings();
            receiver_look_at_settings();
            // Comes before report_due(), so that a line about a camera that has calmed down can go
            // out in the same pass.
            std::uint64_t next = resume_camera_reports();
            if (is_on() && has_centre()) next = std::min(next, report_due());
            const std::uint64_t now = timer_get_ticks64();
            // report_due() returns 0 after an attempt, which leads straight to another look at the
            // lists.
            if (next <= now) continue;
            constexpr std::uint64_t longest_pause = 3'600'000;
            // The cap keeps the wait small even when nothing is due. The added 1 makes up for the
            // remainder lost in the division: 25 ms left give 3, not 2.
            os_sem_timedwait(
                &news, static_cast<std::int64_t>(std::min(next - now, longest_pause)) / 10 + 1);
            drain(news);
        }
    }

  private:
    // What is new doesn't wait because others do. When to go on.
    std::uint64_t report_due() {
        // The exchange takes the flag, so each return of the network is acted on once. A retry
        // time of 0 has passed already, which makes waiting reports eligible now.
        if (is_network_back.exchange(false)) {
            retry_by_network_at_ = 0;
            short_pauses_ = retry_limit();
        }
        const std::uint64_t now = timer_get_ticks64();
        std::uint64_t next = 0;
        // The flag is true as soon as either retry time has come; both the ordinary one and the
        // one for the network can open the way.
        const auto due = lists_due(&next, now >= std::min(retry_at_, retry_by_network_at_));
        if (due.empty()) {
            for (const std::uint64_t each : {retry_at_, retry_by_network_at_})
                if (each > now) next = std::min(next, each);
            return next;
        }
        // A cable that flickers mustn't cost a call each time.
        const bool may_call =
            now >= retry_at_ || std::ranges::count(due, true, &waiting_report::is_new) != 0;
        // If only the network's retry time has come and no report is new, the attempt is made
        // without calls, and centres behind a dialled profile fail at once.
        report(due, may_call);
        return 0;
    }

    void report(const std::vector<waiting_report> &due, bool may_call) {
        if (failures_ == 0)
            errlog_printf("Connection-Status: request connection for Alarm Reporting");

        std::string text;
        if (failures_ != 0)
            text = str_printf("Retry Info : Connected after %u total retries.\r\n", failures_);
        for (const waiting_report &each : due) text += each.text;
        bool is_uncertain = false;
        const int first = first_centre();
        // Goes round the centres from the preferred one and stops at the first that takes the
        // text. With two centres and first = 1 the order is 1, 0.
        for (int i = 0; i < centres; ++i) {
            const delivery result = deliver((first + i) % centres, text, may_call);
            if (result == delivery::DONE) return note_success(due);
            is_uncertain = is_uncertain || result == delivery::UNCERTAIN;
        }
        const std::uint64_t now = timer_get_ticks64();
        // The uncertain centre is asked about only after all have been tried, so a definite
        // success elsewhere wins.
        if (is_uncertain && has_changed(now)) return note_success(due);
        // Each failed attempt uses up one short pause. When none is left, the network's retry time
        // is never, until the network returns again.
        retry_by_network_at_ =
            short_pauses_ != 0 ? now + std::uint64_t{1000} * retry_seconds(0) : never;
        if (short_pauses_ != 0) --short_pauses_;
        // An attempt without calls neither counts as a failure nor moves retry_at_, so the
        // ordinary retry still comes when it was due.
        if (may_call) note_failure();
    }

    // No centre hangs for a whole day: one that is silent for so long, while nobody else takes a
    // report, has stopped closing its connections.
    bool has_changed(std::uint64_t now) {
        // The clock starts at the first uncertain attempt and runs on through plain failures; only
        // a success resets it. With the default, an uncertain attempt 24 hours later is taken as
        // delivered.
        if (!uncertain_since_) uncertain_since_ = now;
        if (now - *uncertain_since_ < longest_hang_ms) return false;
        expect_silence();
        return true;
    }

    void note_success(const std::vector<waiting_report> &reports) {
        lists_confirm(reports);
        for (std::size_t i = 0; i < reports.size(); ++i) alarm_calls.count(snmp_reported);
        if (failures_ != 0)
            errlog_printf("Retry Info : Connected after %u total retries.", failures_);
        errlog_printf("Connection-Status : Connection closed, %zu reports delivered",
                      reports.size());
        uncertain_since_.reset();
        failures_ = 0;
        // Zero lies in the past, so whatever comes next may be sent, and may call, at once.
        retry_at_ = 0;
        retry_by_network_at_ = never;
        set_retry_count(0);
    }

    void note_failure() {
        ++failures_;
        set_retry_count(failures_);
        // Uses the count that includes this failure, so the first one asks for retry_seconds(1); 0
        // is kept for the short pauses.
        const std::uint32_t pause = retry_seconds(failures_);
        log_printf(LOG_DEBUG, "ALM_DIAL: connection failed, retry after %u seconds\n", pause);
        if (failures_ == 1)
            errlog_printf("Connection-Status : Connection to the alarm centre failed");
        // Reaching the limit is only logged, once; attempts go on after it.
        if (failures_ == retry_limit())
            errlog_printf("Connection-Status: Retry limit %u reached, failed to send alarm",
                          failures_);
        retry_at_ = timer_get_ticks64() + std::uint64_t{pause} * 1000;
    }

    std::uint32_t failures_ = 0;
    std::uint64_t retry_at_ = 0;
    // After the network was away, centres there are tried as if it were the first time.
    std::uint64_t retry_by_network_at_ = never;
    std::uint32_t short_pauses_ = 0;
    std::optional<std::uint64_t> uncertain_since_; // whether a centre has what it was told
};

bool is_wanted(const char *what) {
    if (is_on()) return true;
    log_printf(LOG_DEBUG, "ALM_DIAL: (%s) remote reporting not enabled\n", what);
    return false;
}

// Who leaves isn't reported: the end of the time for leaving drops what is still held then.
void report_at_door(std::string text) {
    const system_set_state state = system_state();
    constexpr std::uint32_t beyond = 10;
    const bool is_leaving = state == SET_IN_PROGRESS || state == OVERRIDE_IN_PROGRESS;
    // While leaving, the hold outlasts the exit time, 40 for an exit time of 30, so the report
    // can't go out before that time ends. On coming in, it is held for the entry time.
    lists_add(std::move(text), is_leaving ? alarm_exit_time() + beyond : alarm_entry_time(),
              is_leaving);
}

void report_detector(std::uint32_t flag, const std::string &line) {
    if ((reporting_mode() & flag) != 0) report_exception(line);
}

} // namespace

// In milliseconds: 24 hours.
std::atomic<std::uint32_t> longest_hang_ms{86'400'000};

void report_exception(const std::string &line) {
    if (is_wanted("exception")) lists_add(exception_text(line));
}

void network_has_returned() {
    // Set before the wake, so that the task finds it when it looks.
    is_network_back = true;
    wake();
}

void wake() {
    // Before alm_dial_init() has created the semaphores there is nothing to post. What was added
    // until then is found on the task's first pass.
    if (!is_started) return;
    os_sem_post(&news);
    os_sem_post(&changes);
}

} // namespace reporting

using namespace reporting;

void alm_dial_init() {
    log_printf(LOG_DEBUG, "ALM_DIAL: launch embedded alarm handling\n");
    OS_SEM_CREATE(&news, "adial", 0);
    OS_SEM_CREATE(&changes, "adial_save", 0);
    take_recorded_arc_id();
    // Only after both semaphores exist, and before the listeners are registered, whose reports may
    // call wake().
    is_started = true;
    drv_on_application_drive(lists_store_anew);
    net_on_return_add([](const char *) { network_has_returned(); });
    camfail_add_listener(report_camera);
    if (create_task(
            "ADIAL", [](std::intptr_t, void *) { dialler().run(); }, 0, nullptr, 8 * 1024, 10) ==
        nullptr)
        log_printf(LOG_ERROR, "ALM_DIAL: no task, alarms aren't reported\n");
}

void report_detector_repetitive(int detector) {
    // Needs both the detector's own flag in the mode and, in report_exception(), reporting
    // switched on.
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
    if (!is_wanted("multiple events")) return;
    // On the entry route it may be someone with a right to be there, so the report is held;
    // elsewhere it is added without a hold.
    if (report.is_entry_route)
        report_at_door(zone_text(report));
    else
        lists_add(zone_text(report));
}

void report_motion(int camera) {
    zone_report motion;
    motion.title = sys_camera_title(camera - 1);
    motion.level = "YELLOW";
    motion.camera = camera;
    // Cameras count from 1, bits from 0. A number out of range sets no bit, but the motion is
    // still reported.
    if (camera >= 1 && camera <= most_cameras)
        mask64_set_bit(motion.cameras, static_cast<unsigned>(camera - 1));
    motion.time = timer_wall_seconds();
    motion.is_motion = true;
    report_zone(motion);
}

// The time to unset the system is over: whoever came in wasn't expected.
void report_state_change() {
    const system_set_state state = system_state();
    // Any other state, such as setting still in progress, leaves held reports as they are.
    if (state != SET_STATE && state != OVERRIDE_STATE) return;
    log_printf(LOG_DEBUG, "ALM_DIAL: report %s alarms\n", state == SET_STATE ? "SET" : "OVERRIDE");
    lists_release();
}

void report_startup(const std::string &state_text) {
    // Bypasses exception_text(), so the line brings its own line end.
    if (is_wanted("start-up")) lists_add("System-Status: " + state_text + "\r\n");
}

void report_clear_confirmations() {
    lists_forget_entry();
}
