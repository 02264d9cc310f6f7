// How the profiles' settings are stored: a value for each camera.
#pragma once

#include "store/profiles/profiles.h"
#include "sysvars/registry/sysvars.h"

#include <array>
#include <span>
#include <string>

namespace profiles {

using camera_values = std::array<sv_int, profile_cameras>;

inline int value_of(const camera_values &values, int camera) {
    return values.at(static_cast<std::size_t>(camera));
}

// One setting in a group of alike ones: its name is the group's with `suffix`.
struct profile_setting {
    const char *suffix;
    int otherwise;
    const char *help;
};
// Registers `settings`, each with its element of `storage`, and sets the defaults.
void register_profile(const std::string &group, std::span<const profile_setting> settings,
                      std::span<camera_values> storage);

} // namespace profiles
