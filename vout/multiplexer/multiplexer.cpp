/*
 * Sends picture buffers one after the other over a DMA channel, each behind a header block, and
 * frees them once they are sent or dropped. An idle link takes a picture at once; otherwise its
 * channel joins a linked list, from which the end of each transfer starts the next. Until
 * vmux_start has set a DMA channel, pictures are dropped.
 */
#include "vout/multiplexer/multiplexer.h"

#include "board/dma/dma.h"
#include "platform/chip/chip.h"
#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace {

// Counts channels, each of which holds one picture at most; the one under way comes on top.
constexpr int most_waiting = 10;
constexpr std::size_t header_size = 4096;

// Everything here is guarded by the masking of interrupts, since transfers end in one.
struct {
    int dma_channel = -1;
    std::byte *header = nullptr;
    dma_request request;
    DISP_BUFF *sent = nullptr; // under way
    vmux_channel *first = nullptr;
    vmux_channel *last = nullptr;
    int waiting = 0;
    vmux_counts counts;
    std::uint64_t told_bytes = 0;
    std::int64_t told_at = 0;
} collector;

// What the multiplexer needs to know of the picture behind it.
void write_header(const DISP_BUFF &buffer, int channel) {
    std::memset(collector.header, 0, header_size);
    const std::uint32_t words[] = {
        static_cast<std::uint32_t>(channel),
        static_cast<std::uint32_t>(buffer.camera),
        static_cast<std::uint32_t>(buffer.width),
        static_cast<std::uint32_t>(buffer.lines),
        static_cast<std::uint32_t>(buffer.stride),
        buffer.display_mode,
        buffer.timestamp,
    };
    std::byte *at = collector.header;
    for (const std::uint32_t word : words) {
        bytes::store_le32(at, word);
        at += sizeof(word);
    }
}

// Call it with interrupts masked and nothing under way. After true the buffer belongs to the
// transfer, whose end frees it; after false it is still the caller's.
bool send(DISP_BUFF *buffer, int channel) {
    constexpr std::uint32_t row_unit = 128;
    // Two bytes a pixel, rounded up to 128: a width of 360 gives 720 and so 768 bytes. With a
    // stride of 1024 the remaining 256 are skipped after each line.
    const auto row =
        (static_cast<std::uint32_t>(buffer->width) * 2 + row_unit - 1) / row_unit * row_unit;
    const auto stride = static_cast<std::uint32_t>(buffer->stride);
    write_header(*buffer, channel);
    collector.request = {};
    collector.request.channel = static_cast<unsigned>(collector.dma_channel);
    collector.request.runs = {dma_run{collector.header, header_size, 1, 0},
                              dma_run{buffer->img_buff, std::min(row, stride),
                                      static_cast<std::uint32_t>(buffer->lines),
                                      stride - std::min(row, stride)}};
    // Captures nothing, since send overwrites the request that holds it while it still runs.
    collector.request.done = [](dma_request *, dma_status) {
        DISP_BUFF *const finished = std::exchange(collector.sent, nullptr);
        // Goes on after a picture that can't be sent, until one is under way or the list is empty;
        // stopping at a failure would leave the others without a transfer to wake them.
        while (collector.first != nullptr && collector.sent == nullptr) {
            vmux_channel *const next = collector.first;
            collector.first = next->next;
            --collector.waiting;
            next->waits = false;
            DISP_BUFF *const its = std::exchange(next->buffer, nullptr);
            if (!send(its, next->number)) dispbuff_free(its, false);
        }
        dispbuff_free(finished, false);
    };
    // Set before the request is queued, so that its end finds the buffer however soon it comes.
    collector.sent = buffer;
    if (const int status = dma_exec_request(&collector.request); status != 0) {
        log_printf(LOG_DEBUG, "VMUX_COLLECTOR_DRV: Error %d queuing payload\n", status);
        collector.sent = nullptr;
        ++collector.counts.dropped;
        return false;
    }
    collector.counts.bytes +=
        header_size + std::uint64_t{row} * static_cast<unsigned>(buffer->lines);
    return true;
}

} // namespace

void vmux_start(int dma_channel) {
    if (collector.header == nullptr)
        collector.header = static_cast<std::byte *>(chip::arena_allocate(header_size));
    // Without memory for the header the channel stays at -1, which makes vmux_display_enqueue drop
    // what it gets.
    collector.dma_channel = collector.header != nullptr ? dma_channel : -1;
}

int vmux_display_enqueue(DISP_BUFF *buffer, vmux_channel *channel) {
    DISP_BUFF *dropped = nullptr;
    {
        kernel::interrupt_mask masked;
        if (channel->waits) {
            // The channel keeps its place in the list, and the older picture isn't counted as
            // dropped.
            dropped = std::exchange(channel->buffer, buffer);
        } else if (collector.dma_channel < 0 ||
                   (collector.sent != nullptr && collector.waiting == most_waiting)) {
            ++collector.counts.dropped;
            dropped = buffer;
        } else if (collector.sent == nullptr) {
            if (!send(buffer, channel->number)) dropped = buffer;
        } else {
            channel->buffer = buffer;
            channel->waits = true;
            // The channel may still carry the link from its last wait. The list uses the caller's
            // object itself, which must therefore outlast the wait.
            channel->next = nullptr;
            (collector.first != nullptr ? collector.last->next : collector.first) = channel;
            collector.last = channel;
            ++collector.waiting;
        }
    }
    // Freed after the block, when interrupts are no longer masked.
    if (dropped != nullptr) dispbuff_free(dropped, false);
    return 0;
}

void vmux_stats() {
    const vmux_counts now = vmux_get_counts();
    const std::int64_t time = os_current_time();
    // At least 1, so that two calls within a second don't divide by zero. 150 MiB in 10 seconds
    // are logged as 15.
    const std::int64_t seconds = std::max<std::int64_t>(
        (time - std::exchange(collector.told_at, time)) / os_ticks_per_second(), 1);
    const std::uint64_t sent = now.bytes - std::exchange(collector.told_bytes, now.bytes);
    log_printf(LOG_DEBUG, "VMUX_RECEIVER_DRV: vmux_stats TX %dMiB/s,\n",
               static_cast<int>((sent >> 20) / static_cast<std::uint64_t>(seconds)));
}

vmux_counts vmux_get_counts() {
    // Keeps the end of a transfer from changing one count while both are copied.
    kernel::interrupt_mask masked;
    return collector.counts;
}
