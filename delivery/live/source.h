// Where a viewer's pictures come from: the transmission profiles, through a queue of his own.
#pragma once

#include "delivery/live/request.h"
#include "runtime/sync/sync.h"
#include "store/profiles/profiles.h"

#include <memory>

class live_source {
  public:
    // Null when it can't be done.
    static std::unique_ptr<live_source> open(const live_request &wanted, int buffers);
    ~live_source();
    live_source(const live_source &) = delete;
    live_source &operator=(const live_source &) = delete;

    // The next picture; empty when none comes within `ticks`. Of a camera's JPEG pictures only the
    // latest is read, so that viewers see what happens now.
    img_ref read(int ticks);
    // On to the next camera of those that are `shown`, which is returned.
    int step(mask64 shown);
    // Cameras whose pictures the viewer didn't take go on with a key picture: which ones.
    mask64 resume();

    int queue() const { return queue_; }
    // Somebody else has put a picture into the queue.
    void wake();
    int level() const { return level_; }

  private:
    live_source() = default;
    bool attach(const live_request &wanted, int buffers);
    img_ref take_next();
    img_ref take_latest(std::span<const img_struct *const> queued);

    int queue_ = -1;
    int level_ = 0;
    int camera_ = 0; // of the last picture
    bool is_video_ = false;
    bool has_lost_ = false; // pictures, since the last look at who goes on
    std::int64_t next_look_ = 0;
    os_event_flags events_;
    profile_session *session_ = nullptr;
    std::vector<const img_struct *> queued_;
};
