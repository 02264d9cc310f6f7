/*
 * Turns the size and duration of each transfer into read and write rates per disk. Drivers add to
 * running sums through disk_qos_update, and a once-a-second callback empties them on every tenth
 * call and recomputes the rates. The list's lock covers the set of disks, their registered flags
 * and their rates; `counting` covers the sums, so a driver reporting a transfer doesn't wait for
 * the list. Code that needs both takes the list first.
 */
#include "fs/qos/qos.h"

#include "platform/chip/chip.h"
#include "runtime/sync/guarded.h"
#include "runtime/threads/errors.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <mutex>
#include <utility>
#include <vector>

namespace {

constexpr int period_seconds = 10;
constexpr std::uint32_t ticks_per_ms = 48'000;

struct disk_list {
    std::vector<disk_qos_stats *> disks;
    bool is_evaluated = false;
};

os_guarded<disk_list> &registered() {
    static os_guarded<disk_list> the_list("QOS_SEM");
    return the_list;
}

std::mutex counting; // guards every disk's sums

// Nine parts old to one part new, in whole numbers: from 0, a steady rate of 500000 gives 50000,
// then 95000.
std::uint64_t smooth(std::uint64_t old, std::uint64_t now) {
    return (9 * old + now) / 10;
}

// Without a transfer the last rates stand.
void evaluate(disk_qos_rates &rates, std::uint64_t bytes, std::uint64_t busy_ticks,
              std::uint32_t period_ticks) {
    const std::uint32_t period_ms = period_ticks / ticks_per_ms;
    if (bytes == 0 || period_ms == 0) return;
    rates.rate = bytes * 1000 / period_ms;
    rates.smoothed_rate = smooth(rates.smoothed_rate, rates.rate);
    // Scales the rate up by the share of the period spent at work: 24 million busy ticks out of
    // 480 million make it twenty times higher. The divisor isn't zero here, since disk_qos_update
    // adds at least one tick along with any bytes.
    rates.busy_rate = rates.rate * period_ticks / busy_ticks;
    rates.smoothed_busy_rate = smooth(rates.smoothed_busy_rate, rates.busy_rate);
    rates.peak_busy_rate = std::max(rates.peak_busy_rate, rates.smoothed_busy_rate);
}

void evaluate(disk_qos_stats &disk) {
    const std::uint32_t now = disk_qos_timestamp();
    // Unsigned subtraction, so a wrap of the counter between two samples does no harm.
    const std::uint32_t period = now - disk.last_sample;
    disk.last_sample = now;
    for (disk_qos_stats::direction *each : {&disk.read, &disk.written}) {
        std::uint64_t bytes = 0;
        std::uint64_t ticks = 0;
        {
            const std::lock_guard hold(counting);
            bytes = std::exchange(each->period_bytes, 0);
            ticks = std::exchange(each->period_ticks, 0);
        }
        evaluate(each->rates, bytes, ticks, period);
    }
}

void every_second(std::uint32_t, void *) {
    static int seconds_left = period_seconds;
    if (--seconds_left > 0) return;
    seconds_left = period_seconds;
    const auto list = registered().lock();
    for (disk_qos_stats *disk : list->disks) evaluate(*disk);
}

} // namespace

void disk_qos_register(disk_qos_stats *stats) {
    const auto list = registered().lock();
    // If the timer refuses the callback the flag stays false, and the next disk to register tries
    // again.
    if (!list->is_evaluated)
        list->is_evaluated =
            timer_add_second_callback(every_second, nullptr, 0, "util/disk_qos.c") == 0;
    *stats = {};
    stats->created = timer_get_ticks64();
    stats->last_sample = disk_qos_timestamp();
    stats->registered = true;
    list->disks.push_back(stats);
}

void disk_qos_unregister(disk_qos_stats *stats) {
    const auto list = registered().lock();
    std::erase(list->disks, stats);
    stats->registered = false;
}

std::uint32_t disk_qos_timestamp() {
    return chip::hw_ticks();
}

void disk_qos_update(disk_qos_stats *stats, std::uint32_t start, std::uint32_t end,
                     std::uint32_t bytes, bool written) {
    // The signed difference survives a wrap of the counter. Equal or swapped stamps, and a span of
    // 2^31 ticks (about 44 seconds), come out as zero or negative and are dropped.
    const auto elapsed = static_cast<std::int32_t>(end - start);
    if (elapsed <= 0) return;
    disk_qos_stats::direction &direction = written ? stats->written : stats->read;
    const std::lock_guard hold(counting);
    direction.bytes += bytes;
    direction.period_bytes += bytes;
    direction.period_ticks += static_cast<std::uint32_t>(elapsed);
}

int disk_qos_get_stats(const disk_qos_stats *stats, disk_qos_report *report) {
    if (report == nullptr) return -OS_EINVAL;
    const auto list = registered().lock();
    if (!stats->registered) return -OS_ENXIO;
    const std::uint64_t age_ms = timer_get_ticks64() - stats->created;
    const std::lock_guard hold(counting);
    *report = {stats->read.bytes, stats->written.bytes, static_cast<std::uint32_t>(age_ms / 1000),
               stats->read.rates, stats->written.rates};
    return 0;
}
