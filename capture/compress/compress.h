// Compression: codes the raw pictures that image collection makes, and hands them over. It starts
// the whole way of a picture: display buffers, collection, pre-trigger buffers.
//
// The task "Compress" codes one picture after the other; "Hostwrite" hands them to the consumer,
// who copies what he wants to keep.
#pragma once

#include "capture/collection/img_collection.h"

#include <cstddef>

// Once, when the grab engines run. `source.finished` is called for every stream of every request
// that `source.next` gave, in "Hostwrite" when it was coded; and for pictures from before an event
// (COLLECT_PRETRIGGER).
void compress_init(bool ntsc, const collection_calls &source);
// 1 once it has finished.
int compress_ready();

// Codes a picture as bare JPEG data, with a Q factor of 1 to 255. Its bytes, or 0 or less when it
// failed. Threads only.
int compress_frame_to_jpeg(const image_descriptor &image, int quality, void *destination,
                           std::size_t limit);

// Leaves the state of the memory for coded pictures in the log.
void compress_print_ring();
