// Inside streams/rtp: what the tasks of the cameras' groups share.
#pragma once

#include "runtime/numbers/numbers.h"
#include "streams/rtp/rtp.h"

#include <cstdint>

namespace rtp_groups {

inline constexpr int most_cameras = 32;

// Those that are sent to their groups now.
mask64 sent_cameras();

// The task "rtcp".
void hear_reports(std::intptr_t, void *);

// "mcastdisplaypic.cgi".
void add_picture_page();

} // namespace rtp_groups
