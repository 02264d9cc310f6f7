// Pre-trigger buffers: the last pictures of each camera that an event may want to show from before
// it.
//
// Pictures are held, not copied; only those that an event asks for are, since they get headers of
// their own. Any thread may call.
#pragma once

#include "pictures/images/images.h"
#include "runtime/numbers/numbers.h"

#include <cstddef>
#include <cstdint>

// In the flags of a picture: it is the last one from before an event.
inline constexpr std::uint32_t pretrig_last = 0x200;

// Creates the settings and the task "Archiver". Once, before "stored settings".
void pretrig_init();

// Pictures of the camera are kept for so long, in addition to those that the setting asks for.
void pretrig_keep_seconds(int camera, int seconds);

// Whether pictures of the camera are kept, as the settings are now.
bool pretrig_has_buffer(int camera);

// Keeps the picture, and forgets the camera's oldest one when there are too many. 0, or -1 for a
// camera without a buffer.
int pretrig_codec_data_write(const img_ref &picture);

// Bytes of text and coded data that are held for the cameras.
std::size_t pretrig_bytes_held(mask64 cameras);

// Sends the pictures of the camera, oldest first, to the queues below. In every context. 0, or -1
// for a camera that there isn't.
int pretrig_archive(int camera);

// The next event doesn't need the camera's pictures up to now. Those that are to be sent stay.
void pretrig_forget(int camera);

// Where they go: up to two buffer queues, of the record domains. -1 takes one away.
void pretrig_set_queue(int domain, int queue);
