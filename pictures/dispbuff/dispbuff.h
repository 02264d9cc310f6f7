// The pool of uncompressed pictures: grabbed frames, scaled copies, decoded pictures.
//
// A buffer is a record that points to picture memory in one piece, which the coprocessor and the
// video-input port reach too. Each of a picture's holders has a record of its own, and the memory
// goes back with the last. Every context may call; nothing here waits. The console's "DBINFO" tells
// who took what is in use.
#pragma once

#include "board/display/display.h"

#include <cstddef>
#include <cstdint>

struct dispbuff_picture;

struct disp_area {
    int x = 0;
    int y = 0;
    int width = 0; // 0: nothing
    int lines = 0;
    bool operator==(const disp_area &) const = default;
};

// The queues that hold it are counted in display_links::queued_count, by those who queue it.
struct DISP_BUFF : display_links {
    // The holders' description of the picture; copies get it too.
    readable<int> camera;
    int width = 0;
    int lines = 0;
    int stride = 0;                       // bytes from line to line
    readable<std::uint32_t> display_mode; // display_mode_bits of the display driver

    // On a monitor.
    disp_area shown{};           // where the picture goes, in pixels of the output
    disp_area segment{};         // what turns black when the segment's size changes
    int plane = 0;               // pictures of plane 1 lie behind those of plane 0
    disp_area private_area{};    // of the output, never to be seen
    std::uint32_t timestamp = 0; // milliseconds, by which pictures are paced; 0 is shown at once

    // The pool's.
    std::byte *img_buff = nullptr; // null for a size of 0
    std::size_t size = 0;          // as asked for
    int segments = 0;              // of picture memory
    const char *file = "";         // who took it
    int line = 0;
    dispbuff_picture *picture = nullptr; // null in the free list
};

inline constexpr std::size_t dispbuff_segment_size = 51840;

// Creates the pool, once: 0, or -1 when there is no memory for it.
int dispbuff_init(int segments);

// Null when the pool has no room.
DISP_BUFF *dispbuff_allocate_size(std::size_t size, const char *file = __builtin_FILE(),
                                  int line = __builtin_LINE());
// Another record for the same picture.
DISP_BUFF *dispbuff_dup(const DISP_BUFF *buffer, const char *file = __builtin_FILE(),
                        int line = __builtin_LINE());

// Called once, with the last record, before the picture's memory is free again.
void dispbuff_on_release(DISP_BUFF *buffer, void (*released)(DISP_BUFF *buffer));

// With `decrement_queued` one of the queues lets go. The record is free once none holds it.
void dispbuff_free(DISP_BUFF *buffer, bool decrement_queued, const char *file = __builtin_FILE(),
                   int line = __builtin_LINE());

// In segments; any pointer may be null.
int dispbuff_get_stats(int *max_segments, int *allocated, int *max_allocated);
