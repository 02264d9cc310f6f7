// The monitor's picture as files.
#pragma once

#include "platform/videoout/videoout.h"

#include <string>

namespace videoout {

std::string as_jpeg(const picture &shown);
// Nothing is lost: every pixel in the colour that the monitor has.
std::string as_png(const picture &shown);

} // namespace videoout
