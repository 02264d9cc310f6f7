#include "board/dspload/dspload.h"

#include "board/ipc/ipc.h"
#include "board/rpc/rpc.h"
#include "platform/chip/chip.h"
#include "platform/dsp/dsp.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"

#include <atomic>
#include <cstring>

namespace {

std::atomic<int> started{0};

constexpr std::uint32_t ring_slots = 128;

void register_rings() {
    for (unsigned ring = 0; ring < dsp::ring_count; ++ring) {
        const void *const slots = chip::arena_allocate(ring_slots * dsp::slot_size, 4096);
        if (slots == nullptr) continue; // the rings' start reports it
        ipc_register_ring(ring, ring_slots, chip::bus_address(slots) | chip::uncached);
    }
}

void wait_for(unsigned core) {
    while (ipc_status(core).state != IPC_ANSWERED) OS_SLEEP(os_ticks_per_second() / 50);
}

void copy_log(std::intptr_t, void *) {
    char text[256];
    for (;; OS_SLEEP(os_ticks_per_second() / 5))
        while (const std::size_t length = dsp::read_log(text, sizeof text))
            log_write_raw(LOG_DEBUG, text, length);
}

} // namespace

std::span<const std::uint8_t> dsp_firmware() {
    static const dsp::firmware image = dsp::make_firmware();
    return image;
}

int dsp_load_image(const void *image, std::size_t size, std::uint32_t start, std::uint32_t end) {
    chip::clear_memory(start, end - start);
    std::memcpy(chip::host_pointer(start), image, size);
    log_printf(LOG_DEBUG,
               "CW5631_DSP: Loaded dsp.bin (%d bytes, start address 0x%X, end address 0x%X)\n",
               static_cast<int>(size), start, end);
    return 0;
}

int dsp_start(std::uint32_t start) {
    log_printf(LOG_DEBUG, "CW5631_DSP: Initialise RPC (shared data at 0x%p)\n",
               reinterpret_cast<void *>(std::uintptr_t{dsp::shared_page}));
    chip::clear_memory(dsp::shared_page, dsp::shared_page_size);
    rpc_init();
    register_rings();
    log_printf(LOG_DEBUG, "CW5631_DSP: Initialise IPC\n");
    if (ipc_init() != 0) log_printf(LOG_DEBUG, "CW5631_DSP: IPC initialisation failed\n");

    log_printf(LOG_DEBUG, "CW5631_DSP: Starting DSP\n");
    chip::write32(dsp::start_register, start);
    chip::write32(dsp::run_register, 1);
    log_printf(LOG_DEBUG, "CW5631_DSP: Wait for DSP to start\n");
    wait_for(dsp::core_dsp);
    log_printf(LOG_DEBUG, "CW5631_DSP: Wait for SAP to start\n");
    wait_for(dsp::core_sap);
    log_printf(LOG_DEBUG, "CW5631_DSP: DSP and SAP started!\n");
    started = 1;
    OS_SLEEP(os_ticks_per_second() / 5);

    const std::uint32_t version = dsp_interface_version();
    if (version != dsp::interface_version) {
        log_printf(LOG_DEBUG, "CW5631_DSP: Error! Bad DSP API version (0x%X)\n", version);
        return -1;
    }
    log_printf(LOG_DEBUG, "CW5631_DSP: API version 0x%X\n", version);
    if (create_task("dsplog", copy_log, 0, nullptr, 16384, 10) == nullptr)
        log_printf(LOG_DEBUG, "CW5631_DSP: Error starting log thread\n");
    dsp_start_heap_thread();
    return 0;
}

int dsp_started() {
    return started;
}
