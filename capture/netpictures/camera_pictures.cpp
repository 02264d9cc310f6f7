/*
 * Decodes the pictures of one network camera for as long as somebody asks for them. ask() notes
 * from any thread what is wanted and wakes the task; run() then attaches to the camera, feeds the
 * decoder and leaves the result in picture_, from where take() gives it away. There is at most one
 * finished picture, and a newer one replaces it. What the threads share is guarded by lock_, while
 * queue, decoder and attachment belong to the task alone. start() has to succeed before a wish can
 * be fulfilled.
 */
#include "capture/netpictures/camera_pictures.h"

#include "cameras/camfail/camfail.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <string>
#include <utility>

namespace netpictures {

namespace {

constexpr int queue_size = 60;              // pictures, while the coprocessor is busy
constexpr std::uint32_t patience_ms = 5000; // until a camera that nobody asks for isn't decoded
constexpr std::uint32_t quick_ms = 100;     // from one picture to the next of a quick user
// The least time between two reports of a failure by ask(), counted for all users of the camera
// together.
constexpr std::uint32_t tell_failure_ms = 1900;

} // namespace

camera_pictures::camera_pictures(int camera, void (*news)()) : camera_(camera), news_(news) {
    OS_SEM_CREATE(&work_, "netpictures", 0);
}

// A failed start leaves is_started_ false, so a later call tries again.
bool camera_pictures::start() {
    if (is_started_) return true;
    const std::string name = "NETPIC" + std::to_string(camera_);
    const auto entry = [](std::intptr_t, void *self) {
        static_cast<camera_pictures *>(self)->run();
    };
    is_started_ = create_task(name.c_str(), entry, 0, this, 0x8000, 8) != nullptr;
    return is_started_;
}

// ---------------------------------------------------------------- from any thread

bool camera_pictures::ask(int lines) {
    constexpr std::uint32_t remembered_ms = 2000;
    const bool has_failed = mask64_test_bit(camfail_get_mask(), static_cast<unsigned>(camera_ - 1));
    const std::uint32_t now = timer_get_ticks();
    bool is_new = false;
    bool tells_failure = false;
    {
        const std::lock_guard hold(lock_);
        // Noted even if a picture lies ready, because this time is what keeps the task decoding.
        last_asked_ = now;
        // The highest wish holds for two seconds after it was last made. If one user wants 512
        // lines and another 256, both are served with 512, and the picture doesn't change its size
        // between them.
        if (lines >= lines_ || now - lines_asked_ > remembered_ms) {
            lines_ = lines;
            lines_asked_ = now;
        }
        // Compares wishes, not real heights. A camera with 360 lines can't fulfil a wish for 512,
        // but its picture was made for 512 and has to satisfy it.
        if (picture_ != nullptr && made_for_ >= lines) return true;
        // Only the first wish since the last picture posts the semaphore; further ones would add
        // wakes for nothing.
        is_new = !std::exchange(is_wanted_, true);
        tells_failure = has_failed && now - last_failure_ > tell_failure_ms;
        if (tells_failure) last_failure_ = now;
    }
    if (is_new) os_sem_post(&work_);
    return tells_failure;
}

DISP_BUFF *camera_pictures::take() {
    const std::lock_guard hold(lock_);
    // Cleared even when there is no picture, so that the next ask() counts as new and wakes the
    // task.
    is_wanted_ = false;
    if (picture_ != nullptr)
        is_taken_quickly_ =
            timer_ticks_since(std::exchange(last_taken_, timer_get_ticks())) <= quick_ms;
    return std::exchange(picture_, nullptr);
}

// ---------------------------------------------------------------- the task

int camera_pictures::control(collection_request *request, int command, void *, int) {
    if (command != IMGREQUEST_PICTURE_OFFERED) return -1; // nothing is collected
    const bool is_picture = request->camera > 0 && request->compression[0] != COMPRESS_ANALYTICS;
    // Network pictures are offered with a negative stream; those that the unit codes itself have a
    // stream of their own and are left alone.
    return request->stream < 0 && is_picture ? 1 : 0; // sound has no camera
}

void camera_pictures::run() {
    for (;;) {
        OS_SEM_WAIT(&work_);
        // Arriving pictures post the same semaphore, so wakes may be left over from an earlier
        // time. They end here.
        if (!is_asked_for()) continue;
        // end() follows a failed begin() too and has to cope with parts that were never made.
        if (begin())
            while (is_asked_for()) serve();
        end();
    }
}

bool camera_pictures::is_asked_for() const {
    const std::lock_guard hold(lock_);
    return last_asked_ != 0 && timer_ticks_since(last_asked_) < patience_ms;
}

// Somebody waits for the next picture, or is so quick that he will when it comes.
bool camera_pictures::is_wanted_soon() const {
    const std::lock_guard hold(lock_);
    return is_wanted_ || (is_taken_quickly_ && timer_ticks_since(last_asked_) <= quick_ms);
}

bool camera_pictures::begin() {
    // Requester and queue are made once and kept; only the attachment comes and goes.
    if (requester_ < 0)
        requester_ = imgrequest_create_requester(control, this, timer_get_ticks(),
                                                 mask64{1} << static_cast<unsigned>(camera_ - 1));
    if (queue_ < 0) queue_ = buffqueue_create(queue_size);
    if (requester_ < 0 || queue_ < 0) return false;
    const auto wake = [](const collection_request *, void *work, void *, int) {
        os_sem_post(static_cast<os_sem *>(work));
    };
    attachment_ = imgrequest_attach_to_requester(requester_, {.queue = queue_,
                                                              .flags = ATTACH_DROP_AND_RESTART,
                                                              .complete = wake,
                                                              .complete_argument1 = &work_});
    log_printf(LOG_DEBUG, "NETPICTURES: camera %d is decoded\n", camera_);
    return attachment_ != nullptr;
}

void camera_pictures::end() {
    // Detached first, so that nothing new arrives while the queue is emptied.
    if (attachment_ != nullptr)
        imgrequest_detach_from_requester(requester_, std::exchange(attachment_, nullptr));
    for (img_ref img; queue_ >= 0 && buffqueue_read(queue_, &img, nullptr) > 0;) img.reset();
    single_.reset();
    decoder_.rest();
    // take() also clears is_wanted_. If an old wish stayed, ask() would post nothing and the task
    // would sleep on.
    if (DISP_BUFF *const left = take()) dispbuff_free(left, false);
    log_printf(LOG_DEBUG, "NETPICTURES: camera %d isn't decoded any more\n", camera_);
}

void camera_pictures::serve() {
    img_ref next;
    if (buffqueue_read(queue_, &next, nullptr) > 0) {
        // Single pictures aren't needed by others: the newest one will do.
        if (!pic_is_jpeg(*next->picture)) return decode(*next);
        single_ = std::move(next);
        return;
    }
    // The reference that exchange() returns lives until decode() is done, and so does the picture.
    if (single_ && is_wanted_soon()) return decode(*std::exchange(single_, {}));
    // Waits a second at most, so that run() notices the end of the asking even if the camera sends
    // nothing.
    os_sem_timedwait(&work_, os_ticks_per_second());
}

// ---------------------------------------------------------------- decoding

// A place for the picture in its own shape, and as high as it is wanted. Null when nobody wants it.
DISP_BUFF *camera_pictures::make_buffer(const img_struct &img) {
    if (!is_wanted_soon()) return nullptr;
    {
        const std::lock_guard hold(lock_);
        // Remembered from before the decoding: a higher wish that comes meanwhile must not count
        // as fulfilled.
        making_for_ = lines_;
    }
    if (const auto found = find_picture_size(img)) size_ = *found;
    if (size_.width <= 0 || size_.height <= 0) return nullptr;
    const int lines = std::max(std::min(making_for_, shown_size(size_).height) & ~1, 2);
    // Keeps the shape and rounds to the nearest multiple of 8: 640x480 at 256 lines gives 341,
    // which becomes 344.
    const int width = std::max((size_.width * lines / size_.height + 4) & ~7, 8);
    const int stride = 2 * width;
    DISP_BUFF *const buffer =
        dispbuff_allocate_size(static_cast<std::size_t>(stride) * static_cast<std::size_t>(lines));
    if (buffer == nullptr) return nullptr; // others have the memory: a later picture finds some
    buffer->camera = camera_;
    buffer->width = width;
    buffer->lines = lines;
    buffer->stride = stride;
    return buffer;
}

void camera_pictures::decode(const img_struct &img) {
    DISP_BUFF *const buffer = make_buffer(img);
    // A JPEG stands alone and can be left out. Video is decoded even without a place for it, as
    // later pictures build on it.
    if (buffer == nullptr && pic_is_jpeg(*img.picture)) return;
    const image_descriptor output = buffer != nullptr ? image_over(buffer->img_buff, buffer->width,
                                                                   buffer->lines, buffer->stride)
                                                      : image_descriptor{};
    const bool is_good = decoder_.decode(img, output);
    if (buffer == nullptr) return;
    is_good ? put(buffer) : dispbuff_free(buffer, false);
}

void camera_pictures::put(DISP_BUFF *buffer) {
    DISP_BUFF *old = buffer;
    {
        const std::lock_guard hold(lock_);
        std::swap(old, picture_);
        made_for_ = making_for_;
        is_wanted_ = false;
    }
    if (old != nullptr) dispbuff_free(old, false);
    // Called without the lock, since whoever hears it may ask or take at once.
    news_();
}

} // namespace netpictures
