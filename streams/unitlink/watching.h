// How other units watch those of their cameras that this one shows: what is set here is told there.
#pragma once

#include <string>

namespace unitlink {

// Takes up what motion detection sets, and asks for what those cameras offer.
void begin_to_set_up_cameras();

// Whether the camera comes from that unit.
bool comes_from(int camera, const std::string &host);
// Tells it how to watch the camera: false when it can't be reached.
bool tell_settings(int camera);

} // namespace unitlink
