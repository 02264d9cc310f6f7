// Image collection: grabs or decodes what is wanted of a camera, and makes the pictures in the
// sizes that the streams want. Whoever registered for a stream gets its pictures, raw.
//
// Three threads work behind one another: "imgcollr" starts grabs, "imgcolld" decodes pictures that
// are to be coded again, "imgcollp" scales.
#pragma once

#include "capture/collection/requests.h"
#include "pictures/codecs/codecs.h"

#include <atomic>

// A raw picture, shared by the streams that want it in this size.
struct collected_image {
    image_descriptor picture;
    // The collection's.
    std::atomic<int> uses{0};
    image_descriptor *scaled = nullptr; // where the picture has memory of its own
    DISP_BUFF *buffer = nullptr;        // where it is the grabbed one
};

// Where requests come from, and where they end: each stream that was wanted is finished exactly
// once, whatever becomes of it.
struct collection_calls {
    // False when nothing is to be collected now.
    bool (*next)(pic_info &request);
    // The record and its data are lent for the call.
    void (*finished)(PICREQ &request);
};

// The source may have something again. Any context.
void img_collection_wake();
// Whether a grab of the camera can begin at once. When not, the source is woken as soon as it can:
// who doesn't wait for it lets the other cameras go on.
bool img_collection_can_grab(int camera);

// 0 or -1. Needs the grab engines and the display buffers.
int img_collection_init(bool ntsc, const collection_calls &source);

// Runs in "imgcollp" and must not wait. A copy of the request may be kept; its image is given back
// with img_collection_free_image. The handlers of coded streams also finish the request.
using stream_handler = void (*)(PICREQ &request);

// For camera 1 to 32 and stream 0 to 31; null takes the handler away. The handler before.
stream_handler register_stream_handler_func(int camera, int stream, stream_handler handler);

// From any thread. The request has no image afterwards.
void img_collection_free_image(PICREQ &request);

// Areas that nobody is to see: a bit for each pixel, the first one in bit 7, in the memory that
// both processors see. Asked for every picture, in "imgcollp"; null bits cover nothing. Nobody gets
// a picture that couldn't be covered.
struct image_cover_mask {
    const std::byte *bits = nullptr;
    int stride = 0;          // bytes a line
    bool has_failed = false; // there are such areas, but no memory for their bits
};
using cover_source = image_cover_mask (*)(int camera, int width, int height);
void img_collection_set_covers(cover_source source);
// Whether the camera has such areas. What a network camera made itself shows them: then it isn't
// used as it is.
void img_collection_set_covered(int camera, bool is_covered);
bool img_collection_is_covered(int camera);
