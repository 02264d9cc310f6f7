// Inside fs/paths: the table of logical names.
#pragma once

#include <string>

// Puts the target in the place of the longest logical name that the path begins with. False when
// there is none. A target isn't looked up again.
bool fs_replace_logname(std::string &path);
