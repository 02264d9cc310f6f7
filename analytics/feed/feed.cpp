/*
 * Queues raw pictures for each camera and hands them to the thread that owns the feed. A picture
 * comes in through arrive, which finds the feed by its stream, then through add, which wakes the
 * owner from wait. The queue holds a picture until it is taken out, and whoever takes it out has
 * to free it.
 */
#include "analytics/feed/feed.h"

#include <utility>

static std::array<picture_feed *, 32> feeds; // by their streams

picture_feed::picture_feed(const feed_parameters &parameters) : parameters_(parameters) {
    OS_SEM_CREATE(&work_, "picture feed", 0);
    // One feed for each stream: a second one would take this place, and arrive would no longer
    // find the first.
    feeds.at(static_cast<std::size_t>(parameters_.stream)) = this;
}

void picture_feed::add(int camera, const PICREQ &picture) {
    state &own = of(camera);
    PICREQ surplus;
    {
        const std::lock_guard hold(own.lock);
        // The newest of the waiting pictures makes way, not the oldest: with A, B, C and D
        // waiting, E replaces D. most_waiting has to be at least 1, as back() needs an element.
        if (own.waiting.size() == parameters_.most_waiting) {
            surplus = own.waiting.back();
            own.waiting.pop_back();
        }
        own.waiting.push_back(picture);
    }
    // Done after the lock is released, so the taker doesn't wait for it. An entry for a lost
    // picture has no image to free.
    if (surplus.image != nullptr) img_collection_free_image(surplus);
    os_sem_post(&work_);
}

void picture_feed::arrive(PICREQ &collected) {
    feeds.at(static_cast<std::size_t>(collected.stream))->add(collected.camera, collected);
}

// The raw pictures come by themselves; the queue only tells of those that failed.
void picture_feed::look_for_lost(seqcam_context *collector) {
    auto &own = *static_cast<picture_feed *>(seqcam_user(collector));
    img_ref image;
    // Reads until the queue is empty. A failed grab is added as an empty PICREQ, which the
    // detector sees as a picture without pixels.
    while (seqcam_read(collector, &image, nullptr) == 0)
        if (own.parameters_.tells_lost &&
            (image->picture->flags & IMG_FAIL_REASON) == PICTURE_GRAB_FAILED)
            own.add(image->picture->camera, {});
}

grey_picture picture_feed::grey_of(const PICREQ &picture) {
    if (picture.image == nullptr) return {};
    const image_descriptor &image = picture.image->picture;
    if (image.format != image_format::ycc420 && image.format != image_format::gray) return {};
    // Points into the held picture, at the first pixel of its visible part, so it is good only
    // until that picture is freed.
    return {static_cast<const std::uint8_t *>(image.planes[0]) +
                static_cast<std::ptrdiff_t>(image.y) * image.stride + image.x,
            image.width, image.height, image.stride};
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
    // Makes it cheap to call this in every round of a loop.
    if (own.wanted == wanted) return;
    own.wanted = wanted;
    if (own.collector != nullptr) {
        // Both sources are taken away before the queue is emptied. The other way round, pictures
        // could come in behind the loop and stay held.
        seqcam_destroy(std::exchange(own.collector, nullptr));
        register_stream_handler_func(camera, parameters_.stream, nullptr);
        PICREQ picture;
        while (next(camera, &picture))
            if (picture.image != nullptr) img_collection_free_image(picture);
    }
    if (wanted == none) return;
    // Set before the collector starts, so that its first picture already finds a handler.
    register_stream_handler_func(camera, parameters_.stream, arrive);
    // Camera 1 is bit 0, so camera 3 gives a sequence of 0x4.
    own.collector = seqcam_init({.sequence = mask64{1} << (camera - 1),
                                 .priority = wanted,
                                 .queue_size = 4,
                                 .resolution = parameters_.resolution,
                                 .interval = parameters_.interval_ms,
                                 .stream = parameters_.stream,
                                 .drop_and_restart = true,
                                 .hook = look_for_lost,
                                 .user = this});
    // Otherwise the next call with the same priority would return at the top and never try again.
    if (own.collector == nullptr) own.wanted = none;
}

void picture_feed::wait(std::int64_t ticks) {
    os_sem_timedwait(&work_, ticks);
}

void picture_feed::wake() {
    os_sem_post(&work_);
}
