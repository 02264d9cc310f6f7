// What this board does for the framestore and display drivers: its limits, and small helpers over
// the queues of display buffers and over picture memory.
#pragma once

#include "runtime/numbers/numbers.h"

#include <array>
#include <cstdint>

// ---------------------------------------------------------------- limits

// This board scales no pictures on their way to the framestore and has no port to prepare: -1.
int plat_fsto_scale_hook();
int plat_fsto_port_ready();
int plat_fsto_port_active();

// The largest output picture; 0.
int plat_max_output_res(int *width, int *height);

// On-screen text needs no lock here; 0.
int plat_bosd_lock();

// ---------------------------------------------------------------- queues

// The part of a display buffer by which the queues of a segment's two fields hold it.
struct display_links {
    std::array<display_links *, 2> next{};
    readable<int> queued_count; // how many queues hold it
};

struct display_queue {
    display_links *head = nullptr;
    display_links *tail = nullptr;
};

struct display_segment {
    const void *source = nullptr; // what feeds it
    std::array<display_queue, 2> fields;
    int queued = 0; // buffers on their way to the monitor
};

// Interrupts are masked by the caller, as for every change of the queues.
void disp_queue_append(display_segment &segment, display_links &buffer, int field);

// Whether a segment wants another buffer.
bool disp_segment_active(const display_segment &segment);

// `mode` is the field mode that the picture is shown in.
bool disp_deint_field_ok(bool deinterlacing, int mode);

// ---------------------------------------------------------------- pictures

// Replaces each block of samples by its mean; blocks at the right and lower edge may be smaller.
// Samples lie `sample_step` bytes apart, lines `line_step` bytes.
void disp_block_average(std::uint8_t *start, int block_width, int block_height, int sample_step,
                        int line_step, int width, int height);
