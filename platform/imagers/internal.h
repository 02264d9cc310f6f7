// What the files of this module share.
#pragma once

#include "platform/imagers/exposure.h"

namespace imagers {

void attach_tw9910();
void attach_mt9v136();
void attach_mt9d131();
void attach_ov10633();

// In front of a sensor.
iris &lens();

} // namespace imagers
