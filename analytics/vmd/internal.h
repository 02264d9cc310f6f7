#pragma once

#include "analytics/vmd/vmd.h"

#include <optional>
#include <string>

namespace vmd {

// Settings have changed, or a camera: "VMD_CLI" looks at all of them.
void look_again();

// ---------------------------------------------------------------- activity

void create_activity_settings(int cameras);
vmd_activity_config activity_config(int camera);
// A camera that turns shows nothing but movement.
void take_activity(int camera, const vmd_activity_results &results, bool is_inhibited);
void write_activity(int camera, std::string &text, std::uint32_t *flags);

} // namespace vmd
