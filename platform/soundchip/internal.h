#pragma once

#include "platform/soundchip/soundchip.h"

namespace soundchip {

// How often as loud a sound is behind an input or output; 0 where it is muted.
double input_gain(int input, int loudest);
double output_gain(int output);

std::int16_t saturated(double sample);

} // namespace soundchip
