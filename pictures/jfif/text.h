// The text lines in a JPEG file's comment.
#pragma once

#include "pictures/jfif/jfif.h"

#include <string>

namespace jfif {

std::string describe(const pic_struct &picture);
std::string describe(const jfif_label &label);

} // namespace jfif
