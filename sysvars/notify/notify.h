// Streams of changed variables, for whoever wants to follow the unit: a line "name=value" for each
// variable that was set, secrets masked. A slow reader misses no variable, only values that didn't
// last. After half a minute without a change comes "notify_keepalive=1", so that a stream whose
// reader has gone is noticed.
//
// For threads.
#pragma once

#include <cstddef>
#include <cstdint>

// Gets one line with its "\r\n". A result of -1 ends the stream.
using sv_notify_writer = int (*)(void *handle, const char *text, std::size_t length);

// Starts a thread of that name, which passes every change in the group, or with -1 every change,
// to the writer. A stream number, or -1 when there are 31 already.
int sv_notify_attach(const char *name, void *handle, sv_notify_writer writer, int group = -1);
// Every attached stream needs it, also one that its writer has ended. Waits for the writer.
int sv_notify_detach(int stream);

// The device "/tool/svars": the same lines for a reader with a thread of its own.
int sv_notify_open(const char *path, int flags);
int sv_notify_read(int stream, void *buffer, std::size_t length); // waits; the count, or -1
int sv_notify_close(int stream);
inline constexpr std::uint32_t SV_NOTIFY_SET_BLOCKING = 9; // int: 0 for reads that don't wait
int sv_notify_ioctl(int stream, std::uint32_t what, void *argument);
