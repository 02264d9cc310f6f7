/*
 * Gives one viewer a queue of images and a group of event flags, and lets a profile session fill
 * both. open() creates them and attaches the session; read() then hands out images, sleeping on
 * the flags only when the queue has nothing, while step() and resume() steer the session. The
 * collection callback reports an arrival or a loss through the flags, and read() remembers a loss
 * until resume() asks the session to go on. The destructor detaches the session first, because it
 * still refers to the queue and the flags.
 */
#include "delivery/live/source.h"

#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "sysvars/core/core.h"

#include <algorithm>

namespace {

constexpr std::uint32_t picture_has_come = 1;
constexpr std::uint32_t picture_was_lost = 512;

void collected(const collection_request *, void *events, void *, int status) {
    const std::uint32_t event = status == 1 ? picture_was_lost : picture_has_come;
    if (os_event_flag_set(static_cast<os_event_flags *>(events), event, OS_EVENT_OR) != 0)
        log_printf(LOG_DEBUG, "DISP_PIC: failed to set event flag\n");
}

} // namespace

std::unique_ptr<live_source> live_source::open(const live_request &wanted, int buffers) {
    std::unique_ptr<live_source> source(new live_source);
    return source->attach(wanted, buffers) ? std::move(source) : nullptr;
}

bool live_source::attach(const live_request &wanted, int buffers) {
    OS_EVENT_FLAG_CREATE(&events_, "DISP_PIC");
    queue_ = buffqueue_create(imgrequest_queue_size(buffers));
    // The negative queue_ also tells the destructor that there is no queue to delete.
    if (queue_ < 0) return false;
    queued_.resize(static_cast<std::size_t>(buffqueue_size(queue_)));
    is_video_ = wanted.format == picture_format::mp4 || wanted.format == picture_format::asf;
    level_ = profile_level_from_name(wanted.level, is_video_, std::max(wanted.camera - 1, 0));
    if (wanted.cameras == 0) return true; // only what others put into the queue
    session_ = profile_share_rec({.cameras = wanted.cameras,
                                  .level = level_,
                                  .queue = queue_,
                                  .complete = collected,
                                  .argument1 = &events_,
                                  .one_by_one = wanted.dwell > 0});
    return session_ != nullptr;
}

live_source::~live_source() {
    if (session_ != nullptr) profile_detach_live(session_);
    if (queue_ >= 0) buffqueue_delete(queue_);
    os_event_flag_delete(&events_);
}

img_ref live_source::read(int ticks) {
    img_ref img = take_next();
    if (img) return img;
    std::uint32_t occurred = 0;
    OS_EVENT_FLAG_TIMEDWAIT(&events_, picture_has_come | picture_was_lost,
                            OS_EVENT_ANY | OS_EVENT_CONSUME, &occurred, ticks);
    has_lost_ |= (occurred & picture_was_lost) != 0;
    // The queue is looked at again whatever ended the wait, so a timeout or a mere loss gives an
    // empty reference.
    return take_next();
}

int live_source::step(mask64 shown) {
    int camera = 0;
    // The limit ends the search when the session offers no camera that is shown; the one tried
    // last is then returned, and 0 without a session.
    for (int tried = 0; session_ != nullptr && tried < profile_cameras; ++tried) {
        camera = profile_live_step_dwell_cam(session_);
        if (camera < 1 || mask64_test_bit(shown, static_cast<unsigned>(camera - 1))) break;
    }
    return camera;
}

// Looking takes a lock that the viewers of all cameras share: not for each of their pictures.
mask64 live_source::resume() {
    const std::int64_t now = kernel::now_ms();
    // A loss is followed up at once; without one a look is due once a second.
    if (session_ == nullptr || (!has_lost_ && now < next_look_)) return 0;
    constexpr std::int64_t pause_ms = 1000;
    next_look_ = now + pause_ms;
    has_lost_ = false;
    return profile_restart_live(session_, 0);
}

void live_source::wake() {
    os_event_flag_set(&events_, picture_has_come, OS_EVENT_OR);
}

img_ref live_source::take_next() {
    img_ref img;
    if (is_video_) {
        buffqueue_read(queue_, &img, nullptr);
        return img;
    }
    const int count = buffqueue_get_entries(queue_, queued_);
    return count > 0 ? take_latest(std::span(queued_).first(static_cast<std::size_t>(count))) : img;
}

// The cameras in turn, so that a quick one doesn't keep the others away.
img_ref live_source::take_latest(std::span<const img_struct *const> queued) {
    // How far a camera lies behind the one served last. With 16 cameras and camera_ at 3, camera 4
    // gets 0, camera 2 gets 14 and camera 3 itself 15, so it comes last. The added multiple keeps
    // the dividend from going negative.
    const auto distance = [&](const img_struct *img) {
        return (img->picture->camera - camera_ - 1 + 2 * most_cameras) % most_cameras;
    };
    const img_struct *next = queued.front();
    for (const img_struct *each : queued)
        if (distance(each) < distance(next)) next = each;
    camera_ = next->picture->camera;

    img_ref latest;
    for (const img_struct *each : queued)
        if (each->picture->camera == camera_) buffqueue_take(queue_, each, &latest, nullptr);
    return latest;
}
