// What the files of this module share.
#pragma once

#include "vehicle/gps/gps.h"

#include <string>

namespace gps {

// What pictures show from now on, as whole lines.
void show(gps_position position, std::string lines);
void show_nothing();

} // namespace gps
