// The driver of the video-input ports: takes fields or frames from a port into memory, one or two
// at a time, and tells when each is there.
//
// Collecting works in every context. Buffers come from the chip's arena.
#pragma once

#include <cstddef>
#include <cstdint>

// What the board says about its ports; set before vi_setup_port.
struct vi_board {
    int ports = 4;
    // Written to a port's control register. Bit 17: the port runs on from field to field and two
    // collections may be queued. Bit 14: it counts lines of whole frames.
    std::uint32_t control = 1U << 17 | 1U << 14;
    bool crops = false;  // port 0
    int line_offset = 0; // where the picture begins in the signal
    int pixel_offset = 0;
    int extra_lines = 0;
    bool sets_last_line = false;        // the port must be told where the picture ends
    bool front_end_ends_linear = false; // the end of linear data comes from the camera's front end
};
void vi_set_board(const vi_board &board);

// How the camera front ends report an event (2: end of data); installed by them.
struct vi_front_end {
    void (*attach)(int camera, int event, void (*callback)(int camera)) = nullptr;
    void (*control)(int camera, int event, int enable) = nullptr;
};
void vi_set_front_end(const vi_front_end &calls);

// 0; -1 for a port that the board hasn't got. Later calls change nothing.
int vi_setup_port(int port);

struct vi_result {
    int status; // 0, or -3 when the transfer failed
    std::byte *buffer;
    unsigned number;     // of the collection, counted from 0
    std::uint32_t field; // its number: even ones are a frame's first
    std::uint32_t began; // when, by chip::hw_ticks()
};
// Called with interrupts masked for every collection that wasn't aborted.
using vi_callback = void (*)(int port, const vi_result &result);
int vi_set_callback(int port, vi_callback callback);

// Counts the port's fields while it collects, also those that are missing without a signal.
std::uint32_t vi_fields_passed(int port);

// Collects the next field: `lines` lines of `pixels` pixels, two bytes each, the next one
// `line_bytes` further on. 0, -1 for bad parameters, -2 when as many as possible are queued, -3
// when DMA refuses.
int vi_start_collect(int port, std::byte *buffer, int line_bytes, int lines, int pixels);
// The same for `size` bytes as they come, or fewer where the front end tells their end (port 0).
int vi_start_linear_collect(int port, std::byte *buffer, std::size_t size);

// Stops the port; its collections are over and not reported. 0, -1 for a bad port, -4 when there is
// none.
int vi_abort_collect(int port);

struct vi_window {
    int left, width, top, height;
};
// `flag` must be 0. 0, or -1 when the board doesn't crop.
int vi_set_crop(int flag, const vi_window &window);
