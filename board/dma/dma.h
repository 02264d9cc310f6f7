// The DMA executive: queues transfers for the chip's DMA channels, runs each channel's one after
// the other and calls their completion routines.
//
// Requests belong to the caller, who keeps them until they are completed. Any thread and any
// context.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// Copies within the memory go through this channel, one picture at a time.
inline constexpr unsigned dma_copy_channel = 0;

// Rows of bytes with a gap after each. The memory comes from the chip's arena.
struct dma_run {
    std::byte *memory = nullptr;
    std::uint32_t row_bytes = 0;
    std::uint32_t rows = 0; // 0: the run isn't used
    std::uint32_t skip = 0;
};

enum dma_status { DMA_DONE = 0, DMA_ABORTED = -2, DMA_FAILED = -3 };

struct dma_request {
    unsigned channel = 0;
    std::array<dma_run, 2> runs;
    bool row_per_line = false; // every line of the device begins a row
    bool copies = false;       // the first run's rows go where the second one lies, of equal size
    // With interrupts masked; may queue the request again.
    void (*done)(dma_request *request, dma_status status) = nullptr;
    void *context = nullptr;
    dma_request *next = nullptr; // the executive's
};

// 0; does nothing when called again.
int dma_exec_init();

// 0, or -1 for a channel that doesn't exist, memory that DMA can't reach or runs that don't fit.
[[nodiscard]] int dma_exec_request(dma_request *request);

// Copies the rows to where the other run lies, of equal size, and returns when they are there.
// Never in the middle of another copy. 0 or -1.
[[nodiscard]] int dma_exec_copy(const dma_run &from, const dma_run &to);

// Stops the channel at once and completes all its requests as aborted; the number of them.
int dma_exec_abort(unsigned channel);
