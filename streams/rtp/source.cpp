#include "streams/rtp/source.h"

#include "pictures/buffqueue/buffqueue.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"

namespace {

constexpr int queued_pictures = 20;

void arrived(const collection_request *, void *events, void *, int) {
    os_event_flag_set(static_cast<os_event_flags *>(events), 1, OS_EVENT_OR);
}

} // namespace

rtp_source::rtp_source(mask64 cameras, const char *sender)
    : cameras_(cameras), sender_(sender), last_report_(timer_get_ticks()) {
    OS_EVENT_FLAG_CREATE(&events_, "RTP");
    queue_ = buffqueue_create(imgrequest_queue_size(queued_pictures));
    if (queue_ < 0) return;
    session_ = profile_attach_live({.cameras = cameras,
                                    .level = PROFILE_MPEG_HI,
                                    .queue = queue_,
                                    .complete = arrived,
                                    .argument1 = &events_});
}

rtp_source::~rtp_source() {
    if (session_ != nullptr) profile_detach_live(session_);
    if (queue_ >= 0) buffqueue_delete(queue_);
    os_event_flag_delete(&events_);
}

// A camera whose pictures found no room goes on with a key picture.
img_ref rtp_source::read(int ticks) {
    if (timer_ticks_since(last_look_) >= 1000) {
        last_look_ = timer_get_ticks();
        profile_restart_live(session_, 0);
    }
    img_ref img;
    if (buffqueue_read(queue_, &img, nullptr) < 0) {
        std::uint32_t occurred = 0;
        OS_EVENT_FLAG_TIMEDWAIT(&events_, 1, OS_EVENT_ANY | OS_EVENT_CONSUME, &occurred, ticks);
        buffqueue_read(queue_, &img, nullptr);
    }
    if (img && sender_ != nullptr) count(*img);
    return img;
}

void rtp_source::count(const img_struct &img) {
    constexpr std::uint32_t minute = 60'000;
    ++pictures_;
    bytes_ += img.data.size();
    const std::uint32_t passed = timer_ticks_since(last_report_);
    if (passed < minute) return;
    log_printf(LOG_DEBUG,
               "MULTICAST: %s task, transmitted camera mask 0x%08X %u pix @ %u pps, %llu (%lluM) "
               "bytes\n",
               sender_, static_cast<unsigned>(cameras_), pictures_, pictures_ / (passed / 1000),
               static_cast<unsigned long long>(bytes_),
               static_cast<unsigned long long>(bytes_ >> 20));
    last_report_ = timer_get_ticks();
    pictures_ = 0;
    bytes_ = 0;
}
