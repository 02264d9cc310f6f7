/*
 * Counts the uses of raw pictures and frees a picture's memory with its last use. A picture either
 * has scaled memory of its own, which counts against the limit, or wraps a grabbed buffer, which
 * doesn't. Both begin with one use; use_image adds one for a further holder and release_image
 * takes one back.
 */
#include "capture/collection/internal.h"

#include "runtime/logger/logger.h"

namespace collecting {

namespace {

// Pictures that wait for slow users take memory from all others.
constexpr int most_images = 100;
std::atomic<int> images{0};

} // namespace

collected_image *make_image(int width, int height) {
    // Counting before the test keeps two threads from both taking the last place: with 100 out,
    // the next one sees 101 and takes its count back.
    if (++images > most_images) {
        --images;
        log_printf(LOG_DEBUG, "IMG_COLLECTION: add_to_image_pool, image pool is full\n");
        return nullptr;
    }
    // The stride is the width rounded up to a multiple of 4: 353 gives 356.
    image_descriptor *const scaled =
        image_create(width, height, (width + 3) / 4 * 4, image_format::ycc420);
    if (scaled == nullptr) {
        --images;
        return nullptr;
    }
    return new collected_image{.picture = *scaled, .uses = 1, .scaled = scaled};
}

collected_image *wrap_buffer(const collection &one) {
    return new collected_image{
        .picture = image_over(one.buffer->img_buff, one.width, one.lines, one.stride),
        .uses = 1,
        .buffer = one.buffer};
}

void use_image(collected_image &image) {
    ++image.uses;
}

void release_image(collected_image *image) {
    if (image == nullptr || --image->uses > 0) return;
    if (image->scaled != nullptr) {
        image_free(image->scaled);
        --images;
    }
    if (image->buffer != nullptr) dispbuff_free(image->buffer, false);
    delete image;
}

} // namespace collecting

void img_collection_free_image(PICREQ &request) {
    collecting::release_image(std::exchange(request.image, nullptr));
}
