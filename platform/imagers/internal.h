// What the files of this module share.
#pragma once

#include "platform/cameras/cameras.h"

namespace imagers {

void attach_tw9910(int inputs);

} // namespace imagers
