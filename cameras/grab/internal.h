// What the files of this module share.
#pragma once

#include "cameras/grab/img_grab.h"

namespace grabbing {

// False when the front end or a port can't be used.
bool start_engines(int standard);

// The engines' work runs in deferred routines, one at a time: call these there.
void take_request(img_grab *request);
void withdraw_request(img_grab *request);

} // namespace grabbing
