/*
 * Asks the coprocessor for its interface version and its heap figures, and can start a task that
 * watches the heap. The task reads once a minute and logs at every fifth good reading, or at once
 * when memory is short.
 */
#include "board/rpc/rpc.h"

#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"

namespace {

constexpr std::uint32_t low_kib = 8192;
constexpr int readings_per_line = 5;

void watch_heap(std::intptr_t, void *) {
    for (int readings = 0;;) {
        OS_SLEEP(60 * os_ticks_per_second());
        dsp_heap_info heap;
        if (dsp_read_heap_info(&heap) != 0) continue;
        ++readings;
        // Compared in KiB: of 64 MiB with 57 used, 65536 - 58368 = 7168 are free, which is below
        // 8192 and is logged without waiting for the fifth reading.
        if ((heap.total >> 10) - (heap.used >> 10) >= low_kib && readings < readings_per_line)
            continue;
        log_printf(LOG_DEBUG, "ZR_TOOLS: DSP heap used %uMB/%uMB\n", heap.used >> 20,
                   heap.total >> 20);
        readings = 0;
    }
}

} // namespace

std::uint32_t dsp_interface_version() {
    rpc_request<1> request(dsp::subsystem::system);
    // A failed call gives 0, so callers can't tell it from a version 0.
    if (cwrpc_call(1, request) == 0) return request.get(0);
    log_printf(LOG_DEBUG, "ZR_TOOLS: Could not obtain DSP version\n");
    return 0;
}

int dsp_read_heap_info(dsp_heap_info *info) {
    rpc_request<6> request(dsp::subsystem::system);
    request.set(0, 666); // a good answer clears it
    if (cwrpc_call(2, request) != 0 || request.get(0) != 0) return -1;
    *info = {.total = request.get(1), .used = request.get(4)};
    return 0;
}

void dsp_start_heap_thread() {
    if (create_task("dspheap", watch_heap, 0, nullptr, 16384, 10) == nullptr)
        log_printf(LOG_DEBUG, "ZR_TOOLS: Error starting mallinfo thread\n");
}
