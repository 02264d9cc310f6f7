#pragma once

#include "streams/ipcams/ipcams.h"

#include <string_view>
#include <vector>

namespace ipcams {

std::vector<ipcam_type> parse_types(std::string_view text);
// Those of the application drive, or of the file that a new one gets.
std::vector<ipcam_type> load_types();

void list_types();

} // namespace ipcams
