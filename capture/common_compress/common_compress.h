// The front end of compression, one channel for each codec: takes collections from the request
// scheduler and turns what the codec made of them into pictures, with header and comment text.
//
// The coded data is copied here, once; from then on references travel. Any thread may finish a
// request; whoever finishes the last one of a collection hands it out.
#pragma once

#include "capture/collection/requests.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

// Once. 0 or -1.
int common_compress_init(int channels);

// How coded data leaves a codec's memory. Without it the channel's pictures fail.
struct codec_functions {
    void (*read)(int channel, const std::byte *from, std::span<std::uint8_t> to) = nullptr;
};
// 0, or -1 for a bad channel.
int common_compress_add_funcs(int channel, const codec_functions &functions);

// The next collection for the codec; false when there is none. Each of its streams ends in
// pic_finished, whatever becomes of it.
bool common_compress_next(int channel, pic_info &request);
void pic_finished(PICREQ &request);

// Codes a JPEG picture again, as viewers with that transmission profile (0 to 5) get their
// pictures: none when it would become larger, or after five seconds. Threads only.
img_ref set_recompress_request(const img_struct *source, int profile, bool key);

// What the front end has to tell and ask other services. Each sets its own entry when it starts.
struct picture_services {
    // A picture of the camera has come.
    void (*camera_works)(int camera) = [](int) {};
    // Resolution and first picture of a transmission profile; false when there is none.
    bool (*transmission)(int camera, int profile, schedule_stream *stream) =
        [](int, int, schedule_stream *) { return false; };
};
extern picture_services picture_calls;
