// What the sources of this module share.
#pragma once

#include "capture/recoding/recoding.h"

namespace recoding {

struct task {
    int camera = 0;
    int resolution = 0;
    int rate = 0; // pictures a second
};

// Starts the camera's thread. False when there can't be one.
bool start(const task &what);
// For that thread: whether it still has something to do. When not, it's to end.
bool is_needed(const task &what);
// It ends for want of something.
void ended(const task &what);

} // namespace recoding
