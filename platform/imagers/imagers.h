// The board's camera front end, between the cameras and the video-input ports: video decoders with
// the cameras at their inputs, or an image sensor. The machine file says which.
#pragma once

#include <span>

namespace imagers {

struct front_end_chip {
    const char *name; // as the machine file has it
    void (*attach)();
};
// All that there are; the first one is the default.
std::span<const front_end_chip> chips();

// Connects it with the I2C bus, the ports and the cameras. After chip::power_on.
void attach();

} // namespace imagers
