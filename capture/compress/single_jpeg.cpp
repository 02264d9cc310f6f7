// Single pictures for those who have a raw one.
#include "capture/compress/compress.h"

#include "runtime/logger/logger.h"
#include "runtime/release/release.h"
#include "runtime/sync/sync.h"

#include <algorithm>
#include <memory>

namespace {

// Kept from one picture to the next, since those who ask want many of one size.
struct {
    os_mutex lock; // guards the rest, and is held while a picture is coded
    visual_context context = 0;
    std::unique_ptr<cw_encoder, released_by<cw_encoder_close>> encoder;
    int width = 0;
    int height = 0;
} session;

bool prepare(const image_descriptor &image) {
    if (session.encoder != nullptr && session.width == image.width &&
        session.height == image.height)
        return true;
    if (session.context == 0) {
        session.context = visualContextCreate();
        if (visualContextInit(session.context) != 0) return false;
    }
    session.encoder.reset(cw_encoder_open(codec::jpeg, image.width, image.height, session.context));
    session.width = image.width;
    session.height = image.height;
    return session.encoder != nullptr;
}

} // namespace

int compress_frame_to_jpeg(const image_descriptor &image, int quality, void *destination,
                           std::size_t limit) {
    if (destination == nullptr) {
        log_printf(LOG_DEBUG, "COMPRESS: compress_frame_to_jpeg() - no destination buffer\r\n");
        return 0;
    }
    const os_mutex_guard hold(session.lock);
    cw_frame frame{.quality = std::clamp(quality, 1, 255)};
    const int size = prepare(image)
                         ? cw_encode_frame(session.encoder.get(), image, destination, limit, frame)
                         : -1;
    if (size > 0) return size;
    session.encoder.reset();
    log_printf(LOG_DEBUG, "COMPRESS: Error encoding to JPEG (%d)\r\n", size);
    return size;
}
