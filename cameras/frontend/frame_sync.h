// The frame-sync lines that the front ends of this board have, each decoder its own: a line rises
// when a picture begins and falls when it ends.
#pragma once

#include "cameras/frontend/frontend.h"

void frame_sync_init(int decoder);

// As dmsd_int_attach and dmsd_int_control.
dmsd_handler frame_sync_attach(int decoder, int event, dmsd_handler handler);
int frame_sync_control(int decoder, int event, int enable);
