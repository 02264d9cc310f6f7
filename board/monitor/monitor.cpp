#include "board/monitor/monitor.h"

#include "runtime/errorlog/errorlog.h"
#include "runtime/pools/pools.h"
#include "sysvars/registry/sysvars.h"

namespace {

sv_word least_free{4 << 20};
sv_word least_block{1 << 20};

bool memory_is_low() {
    const pool_figures memory = pool_mallinfo();
    return memory.free < least_free || memory.largest_free < least_block;
}

} // namespace

void system_monitor_vars_create() {
    static const sv_definition table[] = {
        {"warn_min_free_heap", SV_UNSIGNED, &least_free, 4, 1, nullptr,
         "Free memory, in bytes, below which the unit warns"},
        {"warn_max_heap_block", SV_UNSIGNED, &least_block, 4, 1, nullptr,
         "Size of the largest free block, in bytes, below which the unit warns"},
    };
    sv_register(SV_SYSTEM, table);
}

// Once for each time that memory gets low.
void system_monitor(std::uint32_t, void *) {
    static bool was_low = false;
    const bool is_low = memory_is_low();
    if (is_low && !was_low)
        critical_system_warning("Free memory critically low, may restart to recover");
    was_low = is_low;
}
