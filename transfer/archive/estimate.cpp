/*
 * Judges whether archives keep pace with recording, going by the number of files left after each
 * copy. estimate_progress stores a sample, compares the present count with the oldest one kept,
 * and raises the late input, clears it or leaves it as it is; end_estimate counts the failures in
 * a row. Samples and counters have no lock: forget_estimate, which may run on another thread, sets
 * just must_forget, and estimate_refresh does the clearing on the archives' task.
 */
#include "transfer/archive/estimate.h"

#include "alarms/zones/zones.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "transfer/archive/settings.h"

#include <algorithm>
#include <atomic>
#include <deque>

namespace archives {

namespace {

constexpr int late_input = 8; // from 0
constexpr int failing_input = 16;

struct sample {
    int files_left;
    std::int64_t seconds; // of the unit's run, since clocks are set
};
std::deque<sample> samples;
std::int64_t alert_at = 0; // 0: there is no reason
int failures = 0;
std::atomic<bool> must_forget{false};

std::int64_t seconds_now() {
    return static_cast<std::int64_t>(timer_get_ticks64() / 1000);
}

// Only a change reaches the log and the zone input. alert_at is cleared ahead of that test, since
// the waiting time may be running while the input is still off.
void set_late(bool is_late) {
    static std::atomic<bool> told{false};
    if (!is_late) alert_at = 0;
    if (told.exchange(is_late) == is_late) return;
    if (is_late) log_printf(LOG_ERROR, "### Alert - archive aint gonna make it\n");
    zone_set_system_input(late_input, is_late);
}

// With 200 partitions and a threshold of 50 the limit is 100 files: 101 start the 600 seconds, and
// a call that still finds a grown backlog after them raises the input.
void falls_behind(int files_left, int partitions, std::int64_t now) {
    constexpr int patience = 600;
    const int limit = partitions * std::clamp<int>(settings.threshold_percent, 0, 100) / 100;
    if (files_left <= limit) return;
    if (alert_at == 0) {
        log_printf(LOG_DEBUG, "### Setting alert time - 10 mins\n");
        alert_at = now + patience;
    }
    if (now >= alert_at) set_late(true);
}

// Ten samples at least 121 seconds apart: once the queue is full, the oldest lies 18 minutes or
// more back.
void take_sample(int files_left, std::int64_t now) {
    constexpr std::size_t most = 10;
    constexpr int apart = 121;
    if (!samples.empty() && now < samples.back().seconds + apart) return;
    samples.push_back({files_left, now});
    if (samples.size() > most) samples.pop_front();
}

} // namespace

void estimate_progress(int files_left, rec_domain domain) {
    settings.files_left = files_left;
    const std::int64_t now = seconds_now();
    take_sample(files_left, now);
    const auto partitions = static_cast<int>(
        fs_domain_partitions(domain == REC_DOMAIN_ALL ? REC_DOMAIN_PRIMARY : domain));
    constexpr int last_ones = 3; // which recording takes next
    // There is one even at the first call, as take_sample fills an empty queue.
    const sample &before = samples.front();
    const int done = before.files_left - files_left;
    if (files_left >= std::max(partitions - last_ones, 2)) {
        set_late(true);
    } else if (files_left < 2) {
        log_printf(LOG_DEBUG, "### Archive is up to date\n");
        set_late(false);
    } else if (done > 0 && now > before.seconds) {
        // 20 files fewer in 600 seconds with 40 left: 600 * 40 / 20 = 1200, shown as 00:20:00.
        const std::int64_t left = (now - before.seconds) * files_left / done;
        log_printf(LOG_DEBUG, "############ Time left: %02d:%02d:%02d\n",
                   static_cast<int>(left / 3600), static_cast<int>(left / 60 % 60),
                   static_cast<int>(left % 60));
        set_late(false);
    } else if (done < 0) {
        falls_behind(files_left, partitions, now);
    }
}

void end_estimate(bool succeeded) {
    constexpr int most_failures = 10;
    failures = succeeded ? 0 : failures + 1;
    if (!succeeded) log_printf(LOG_DEBUG, "### Consecutive fails: %d\n", failures);
    if (succeeded) {
        samples.clear(); // what comes next has nothing to do with them
        set_late(false);
    }
    // The 11th failure in a row raises the input; later ones don't set it again.
    if (succeeded || failures == most_failures + 1)
        zone_set_system_input(failing_input, !succeeded);
}

void forget_estimate() {
    must_forget = true;
}

void estimate_refresh() {
    if (!must_forget.exchange(false)) return;
    samples.clear();
    failures = 0;
    set_late(false);
    zone_set_system_input(failing_input, false);
}

} // namespace archives
