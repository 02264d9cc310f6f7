#include "analytics/feed/feed.h"

#include "cameras/resolution/resolution.h"
#include "runtime/interrupts/interrupts.h"

#include <utility>

namespace {

std::array<picture_feed *, 32> feeds; // by their streams

// The raw pictures come by themselves; the queue only tells of those that failed.
void empty_queue(seqcam_context *collector) {
    img_ref image;
    while (seqcam_read(collector, &image, nullptr) == 0) image.reset();
}

} // namespace

picture_feed::picture_feed(int stream, int interval_ms)
    : stream_(stream), interval_ms_(interval_ms) {
    OS_SEM_CREATE(&work_, "picture feed", 0);
    feeds.at(static_cast<std::size_t>(stream)) = this;
}

void picture_feed::arrive(PICREQ &collected) {
    constexpr std::size_t most_waiting = 4;
    picture_feed &own = *feeds.at(static_cast<std::size_t>(collected.stream));
    state &camera = own.of(collected.camera);
    PICREQ surplus;
    {
        const std::lock_guard hold(camera.lock);
        if (camera.waiting.size() == most_waiting) {
            surplus = camera.waiting.back();
            camera.waiting.pop_back();
        }
        camera.waiting.push_back(collected);
    }
    if (surplus.image != nullptr) img_collection_free_image(surplus);
    os_sem_post(&own.work_);
}

bool picture_feed::plane_of(const PICREQ &picture, luma *plane) {
    const image_descriptor &image = picture.image->picture;
    if (image.format != image_format::ycc420 && image.format != image_format::gray) return false;
    *plane = {static_cast<const std::uint8_t *>(image.planes[0]) +
                  static_cast<std::ptrdiff_t>(image.y) * image.stride + image.x,
              image.width, image.height, image.stride};
    return true;
}

bool picture_feed::next(int camera, PICREQ *picture) {
    state &own = of(camera);
    const std::lock_guard hold(own.lock);
    if (own.waiting.empty()) return false;
    *picture = own.waiting.front();
    own.waiting.pop_front();
    return true;
}

void picture_feed::collect(int camera, priority wanted) {
    state &own = of(camera);
    if (own.wanted == wanted) return;
    own.wanted = wanted;
    if (own.collector != nullptr) {
        seqcam_destroy(std::exchange(own.collector, nullptr));
        register_stream_handler_func(camera, stream_, nullptr);
        PICREQ picture;
        while (next(camera, &picture)) img_collection_free_image(picture);
    }
    if (wanted == none) return;
    register_stream_handler_func(camera, stream_, arrive);
    own.collector = seqcam_init({.sequence = mask64{1} << (camera - 1),
                                 .priority = wanted,
                                 .queue_size = 4,
                                 .resolution = RES_CIF,
                                 .interval = interval_ms_,
                                 .stream = stream_,
                                 .drop_and_restart = true,
                                 .hook = empty_queue});
    if (own.collector == nullptr) own.wanted = none;
}

void picture_feed::wait() {
    os_sem_timedwait(&work_, os_ticks_per_second());
}
