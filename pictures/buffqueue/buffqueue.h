// Buffer queues: how pictures reach their users. A queue holds references to images in order; its
// writer never waits, and room is reserved for pictures that are still being compressed.
//
// A queue that was full takes nothing more until its reader has read, who then learns that pictures
// are missing: a run is lost in one piece, not in gaps. Any thread writes; one thread reads.
#pragma once

#include "pictures/images/images.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

enum buffqueue_error : int {
    BUFFQUEUE_INVALID = -1,
    BUFFQUEUE_FULL = -2,
    BUFFQUEUE_NONE_LEFT = -3,
    BUFFQUEUE_NOT_CREATED = -4,
    BUFFQUEUE_NO_MEMORY = -5,
    BUFFQUEUE_EMPTY = -6,
    BUFFQUEUE_NO_MORE = -7,
};
const char *buffqueue_error_text(int code);

// A handle, or an error. There are 1024 queues.
int buffqueue_create(int entries);
// 0 or an error. What is still queued is released.
int buffqueue_delete(int handle);

// ---------------------------------------------------------------- writing

// The queue takes a reference of its own when it takes the picture; the caller keeps his. The
// picture's bytes, or an error.
int buffqueue_write(int handle, const img_struct *img);

// Places kept free for pictures to come. Each is settled once: by buffqueue_write_reserved that
// succeeds, or by buffqueue_free_reserved_space, which returns what is still reserved.
int buffqueue_reserve_space(int handle, int entries);
int buffqueue_write_reserved(int handle, const img_struct *img);
int buffqueue_free_reserved_space(int handle, int entries);

// ---------------------------------------------------------------- reading

enum buffqueue_flags : std::uint32_t {
    BUFFQUEUE_LOST = 1, // pictures before this one didn't fit
};

// The oldest picture's bytes, or an error. `flags` may be null.
int buffqueue_read(int handle, img_ref *img, std::uint32_t *flags);

// The queued pictures, oldest first, without taking them: their number, or an error. They stay
// valid while only the caller reads the queue.
int buffqueue_get_entries(int handle, std::span<const img_struct *> entries);
// Takes one of them, wherever it stands. As buffqueue_read.
int buffqueue_take(int handle, const img_struct *entry, img_ref *img, std::uint32_t *flags);

// ---------------------------------------------------------------- figures

// Each a count, or BUFFQUEUE_INVALID.
int buffqueue_size(int handle);
int buffqueue_entries(int handle);
int buffqueue_space_available(int handle); // less what is reserved; may be negative

// The thread that read last; empty for an invalid handle.
std::string buffqueue_last_reader(int handle);
