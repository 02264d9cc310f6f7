// The flash partition "aux", for a short secret that must not lie on a drive. Its latest value
// survives power cuts (docs/formats/keys.md). For threads; its owner calls from one at a time.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

// Nothing when the board has no such partition or it can't be read; empty when there is no value.
std::optional<std::vector<std::uint8_t>> aux_read();
// False when there is no room for it; the old value stays then.
bool aux_write(std::span<const std::uint8_t> value);
bool aux_erase();
