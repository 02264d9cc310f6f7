// What viewers see of a camera that has failed, and who has to be told.
#pragma once

#include "delivery/live/source.h"
#include "pictures/images/images.h"

// The picture that stands for the camera, from 1; 0 for none in particular. Viewers who ask within
// the same second share it. Empty when there is no memory.
img_ref live_failure_picture(int camera);

// Puts a failed picture into the viewer's queue for each of his cameras that has failed, now and
// from now on. Destroy it before the source.
class failure_watch {
  public:
    failure_watch(live_source &source, mask64 cameras);
    ~failure_watch();
    failure_watch(const failure_watch &) = delete;
    failure_watch &operator=(const failure_watch &) = delete;

    // Once more, for a failure that lasts.
    void remind() const;

  private:
    friend void tell_watches(int camera, bool failed);
    void tell(int camera) const;

    live_source &source_;
    const mask64 cameras_;
};

// Once, before anybody watches.
void live_failures_init();
