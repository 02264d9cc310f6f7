// This unit's cameras as streams, for other units that asked for them: their pictures go as packets
// into "/stream/ip/image" or "/stream/udp/image", from where the links to other units take them.
// Who reads "/stream/local/image" asks for cameras with STREAM_IOCTL_REQUEST (streams/streamfs) and
// a stream_request. A camera comes while it is switched on.
//
// Cameras count from 1. For threads.
#pragma once

#include "runtime/numbers/numbers.h"
#include "store/records/records.h"
#include "streams/imgstreams/imgstreams.h"

#include <cstdio>
#include <span>
#include <string_view>

// Once, after the cameras.
void local_streams_init();

// Has a stream to another unit started, changed or ended. A camera number there stands for one
// camera here: the latest that was asked for. Streams 0 to 5 are the levels of viewers, 6 what is
// recorded; 10 to 16 stand for the same, and 29 for 3. 0, or -1 for what there isn't.
int local_streams_request(const stream_request &request);

// Cameras that other units watch now, and what is heard there: a record for each block of sound.
mask64 local_streams_cameras();
void local_streams_post_sound(int camera, const aud_header &sound,
                              std::span<const std::uint8_t> samples);

// A picture beside the camera's own, a whole JPEG file, for whoever reads "/stream/local/image".
struct posted_picture {
    int camera = 0;
    std::string_view name; // what it shows
    int width = 0;
    int height = 0;
    std::span<const std::uint8_t> jpeg;
};
void local_streams_post_picture(const posted_picture &picture);

void local_streams_list(std::FILE *output);
