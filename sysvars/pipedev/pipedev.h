// Named pipes between threads, behind "/tool/pipe/NAME" and "/tool/spipe/NAME". Whoever opens a
// name, in any case, gets the same pipe of 32 KiB; it lives while somebody has it open.
//
// For threads; the operations of two rows of the "/tool" table, which differ in `read` only. -1
// with the reason in os_error().
#pragma once

#include <cstddef>
#include <cstdint>

// Control requests: whether `pipe_read` and `pipe_write` wait. The argument is an int.
enum pipe_request : std::uint32_t { PIPE_READ_WAITS = 1, PIPE_WRITE_WAITS = 2 };

int pipe_open(const char *path, int flags);
int pipe_close(int handle);
// Whether somebody has a pipe of that name open.
bool pipe_exists(const char *name);
// The whole message or nothing: its length or 0.
int pipe_write(int handle, const void *data, std::size_t length);
// "PIPE": what is there. "SPIPE": waits for it.
int pipe_read(int handle, void *buffer, std::size_t length);
int pipe_sread(int handle, void *buffer, std::size_t length);
int pipe_ioctl(int handle, std::uint32_t request, void *argument);

// A line for each pipe to the calling thread's output.
void pipe_list_print();
