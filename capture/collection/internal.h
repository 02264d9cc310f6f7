// What the files of the image collection share.
#pragma once

#include "cameras/grab/img_grab.h"
#include "capture/collection/img_collection.h"
#include "capture/decompress/decompress.h"
#include "platform/chip/chip.h"
#include "runtime/pipes/record_queue.h"

#include <cstdint>

namespace collecting {

// One request on its way. Its buffer holds the raw picture, once there is one.
struct collection {
    pic_info request;
    int status = PICTURE_GOOD;
    DISP_BUFF *buffer = nullptr;
    int width = 0;
    int lines = 0;
    int stride = 0;           // bytes
    bool both_fields = false; // the lines of two fields take turns
    std::uint32_t seconds = 0;
    std::uint32_t milliseconds = 0;

    img_grab grab;
    decomp_request decoding;
};

struct state {
    bool ntsc = false;
    collection_calls source{};
    record_queue<collection> empty;  // "empty_pic_q"
    record_queue<collection> filled; // "proc_pic_q": grabbed, decoded or failed
};
extern state shared;

// ---------------------------------------------------------------- requests

// Gets the raw picture of the collection, which goes into `filled` when it is there or has failed.
void fetch_live(collection &one);
void fetch_decoded(collection &one);
void fetch_from_buffer(collection &one);

void fail(collection &one, picture_status why);

// Another grab of the camera may begin.
void leave_grab_place(int camera);

// ---------------------------------------------------------------- pictures

stream_handler handler_of(int camera, int stream);

// One use for the caller. Null when there are too many pictures, or no memory.
collected_image *make_image(int width, int height);
// A picture as it was grabbed or decoded; it takes the buffer over.
collected_image *wrap_buffer(const collection &one);
void use_image(collected_image &image);
void release_image(collected_image *image);

// Makes the pictures that the request's streams want and hands them out.
void process(visual_context context, collection &one);

} // namespace collecting
