/*
 * Watches free memory and processor load, and warns when either stays or gets beyond its limits.
 * Each call of system_monitor() compares the pools with two adjustable limits, then takes a load
 * figure that system_load() hands out. What must last from one call to the next is kept in static
 * variables, and the load periods are counted in calls, so the timing holds only with one call a
 * second.
 */
#include "board/monitor/monitor.h"

#include "platform/kernel/kernel.h"
#include "platform/kernel/process.h"
#include "runtime/errorlog/errorlog.h"
#include "runtime/pools/pools.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <atomic>
#include <ctime>
#include <thread>

namespace {

sv_word least_free{4 << 20};
sv_word least_block{1 << 20};

bool memory_is_low() {
    const pool_figures memory = pool_mallinfo();
    // Either limit is enough: 10 MiB free in pieces below 1 MiB counts as low with the default
    // limits.
    return memory.free < least_free || memory.largest_free < least_block;
}

std::atomic<int> load{0};

// What of all processors was used between two looks, in thousandths.
class load_meter {
  public:
    int look() {
        const std::clock_t used = std::clock();
        const std::int64_t now = kernel::now_ns();
        const double available = static_cast<double>(now - before_) / 1e9 *
                                 std::max(std::thread::hardware_concurrency(), 1U);
        // Without elapsed time there is nothing to divide by. The starting point stays, so the
        // next look covers this stretch too.
        if (available <= 0) return 0;
        const double spent = static_cast<double>(used - used_before_) / CLOCKS_PER_SEC;
        used_before_ = used;
        before_ = now;
        // With 4 processors and 1 s elapsed, 2 s of processor time give 2 / 4, so 500.
        return static_cast<int>(std::clamp(spent / available, 0.0, 1.0) * 1000);
    }

  private:
    std::clock_t used_before_ = std::clock();
    std::int64_t before_ = kernel::now_ns();
};

void watch_load() {
    constexpr int high = 980;
    constexpr int period = 10;   // seconds
    constexpr int patience = 60; // periods
    // Each look moves the meter's starting point, so the second and the ten-second period need a
    // meter each.
    static load_meter of_second, of_period;
    static int seconds = 0;
    static int periods = 0;
    load = of_second.look();
    if (++seconds % period != 0) return;
    periods = of_period.look() > high ? periods + 1 : 0;
    // Equality makes it one warning for each unbroken run of high load, after 60 periods of 10 s;
    // one period at 980 or less starts the count again.
    if (periods == patience) critical_system_warning("Warning: high CPU system load");
}

} // namespace

int system_load() {
    return load;
}

void system_monitor_vars_create() {
    static const sv_definition table[] = {
        {"warn_min_free_heap", SV_UNSIGNED, &least_free, 4, 1, nullptr,
         "Free memory, in bytes, below which the unit warns"},
        {"warn_max_heap_block", SV_UNSIGNED, &least_block, 4, 1, nullptr,
         "Size of the largest free block, in bytes, below which the unit warns"},
    };
    sv_register(SV_SYSTEM, table);
}

// Warns once for each time that memory gets low.
void system_monitor(std::uint32_t seconds, void *) {
    static bool was_low = false;
    const bool is_low = memory_is_low();
    if (is_low && !was_low)
        critical_system_warning("Free memory critically low, may restart to recover");
    was_low = is_low;
    if (seconds % 60 == 0) kernel::process_trim_memory();
    watch_load();
}
