// Sends pictures over a DMA link to a video multiplexer, on boards that have one: this board
// hasn't, and drops what it is given, so nobody calls this.
//
// Any thread may queue. One channel's picture is under way at a time.
#pragma once

#include "pictures/dispbuff/dispbuff.h"

#include <cstdint>

struct vmux_channel {
    int number = 0;
    DISP_BUFF *buffer = nullptr; // the next one to send
    bool waits = false;
    vmux_channel *next = nullptr;
};

// The DMA channel that the link hangs on; below 0 there is none.
void vmux_start(int dma_channel);

// Takes the buffer. A newer picture of a channel that still waits takes the older one's place.
// Always 0.
int vmux_display_enqueue(DISP_BUFF *buffer, vmux_channel *channel);

// What was sent since the last call goes into the log.
void vmux_stats();

struct vmux_counts {
    std::uint64_t bytes = 0;
    int dropped = 0;
};
vmux_counts vmux_get_counts();
