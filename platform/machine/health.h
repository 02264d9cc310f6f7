// What disks and sticks say of their health. A file "hdd0.health" or "usb0.health" in the unit's
// folder holds it, a line for each SMART attribute: its number and its value, as "5 40" for forty
// sectors that had to be replaced. It may change while the unit runs.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

namespace machine {

// The block that disks answer SMART READ DATA with. Nothing from a drive ("usb0") that has no such
// file: it doesn't watch itself.
std::optional<std::array<std::uint8_t, 512>> smart_data(const std::string &drive);

} // namespace machine
