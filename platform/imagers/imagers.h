// The board's camera front end, between the cameras and the video-input port: a video decoder with
// four inputs, or an image sensor. The machine file says which.
#pragma once

namespace imagers {

// Connects it with the I2C bus, the port and the cameras. After chip::power_on.
void attach();

} // namespace imagers
